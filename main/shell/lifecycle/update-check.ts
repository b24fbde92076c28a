/*
 * Takes the member from the tray entry to an installed update in one pass. The snapshot of the
 * updater decides which operations run, and each result replaces it before the next decision. The
 * pass ends in a notice, in a declined question or in the install.
 */
import type { DialogsPort, NoticesPort } from '../../../platform/ports.ts';
import { DESKTOP_UPDATE_INSTALL_AUTHORIZATION, type DesktopUpdater } from '../../updates/snapshot.ts';

/**
 * The position of 'Update and restart' among the buttons below; the two have to change together.
 */
const INSTALL = 1;

interface UpdateCheckOptions {
  readonly updater: DesktopUpdater | null;
  readonly dialogs: Pick<DialogsPort, 'ask'>;
  readonly notices: NoticesPort;
}

/** What the tray's update entry does: look, download, and ask before the running work ends for the install. */
export async function checkForUpdatesFromTray({
  updater,
  dialogs,
  notices,
}: UpdateCheckOptions): Promise<void> {
  if (!updater) {
    notices.show({
      title: 'Ostrel Runtime is starting',
      body: 'Update checking will be available when the Runtime is ready.',
    });
    return;
  }
  let { snapshot } = updater;
  // The order matters, since a check can make a download possible: from idle both run, from
  // update_available only the download, and from ready neither.
  for (const [allowed, operation] of [
    ['canCheck', () => updater.checkForUpdate()],
    ['canDownload', () => updater.downloadUpdate()],
  ] as const) {
    if (!snapshot[allowed]) continue;
    const { errors, snapshot: after } = await operation();
    snapshot = after;
    // What was downloaded before needs no network.
    if (errors.length > 0 && !snapshot.canInstall) return presentUpdateFailure(notices);
  }
  if (!snapshot.canInstall) {
    // Only the idle phase means that nothing newer was found; any other phase without an install
    // gets the second text.
    const upToDate = snapshot.phase === 'idle';
    notices.show({
      title: 'Ostrel Runtime updates',
      body: upToDate ? 'Ostrel Runtime is up to date.' : 'Updates are not available in this build.',
    });
    return;
  }
  const answer = await dialogs.ask({
    type: 'question',
    title: 'Install Ostrel Runtime update?',
    message: `Version ${snapshot.availableVersion ?? 'available'} is ready to install.`,
    detail: 'The Runtime will stop local work, install the update, and restart.',
    buttons: ['Later', 'Update and restart'],
    defaultButton: 0,
    cancelButton: 0,
  });
  // Later is both the default and the cancel button, so closing the question installs nothing.
  if (answer !== INSTALL) return;
  const { errors } = await updater.installAndRestart(DESKTOP_UPDATE_INSTALL_AUTHORIZATION);
  if (errors.length > 0) presentUpdateFailure(notices);
}

function presentUpdateFailure(notices: NoticesPort): void {
  notices.show({
    title: 'Ostrel Runtime update unavailable',
    body: 'The update could not be completed. Try again later from the Ostrel Runtime tray menu.',
  });
}
