/*
 * Turns the updater's state into the texts and flags that a tray shows. The exported function
 * settles whether updates can be had at all, then chooses by phase, and a small builder fills in
 * whatever that phase leaves out. A phase therefore names just what differs from a silent tray.
 * Nothing is stored between calls: the same snapshot gives the same presentation.
 */
import type { UpdaterSnapshot } from '../../updates/snapshot.ts';

export interface TrayUpdatePresentation {
  readonly actionLabel: string;
  readonly actionEnabled: boolean;
  readonly statusBarTitle: string;
  readonly toolTipStatus: string | null;
  readonly windowsAnnouncement: 'downloading' | null;
}

export type PresentedUpdate = Pick<
  UpdaterSnapshot,
  'sequence' | 'phase' | 'progressPercent' | 'availableVersion' | 'errorCode'
>;

/** What the tray says of updates, and what its update entry does. */
export function createRuntimeTrayUpdatePresentation(
  updatesAvailable: boolean,
  snapshot: PresentedUpdate | null,
): TrayUpdatePresentation {
  // A missing snapshot counts as idle, so the tray offers a check before the updater has said
  // anything.
  const phase = snapshot?.phase ?? 'idle';
  if (!updatesAvailable) return present('Updates unavailable', false);
  // Progress and version bring their own leading space, so an absent value leaves no gap: 41.9
  // gives "Downloading update… 41%", null gives "Downloading update…".
  const progress = percentage(snapshot?.progressPercent);
  const version = snapshot?.availableVersion ? ` ${snapshot.availableVersion}` : '';
  switch (phase) {
    case 'idle':
      return present('Check for updates', true);
    case 'checking':
      return present('Checking for updates…', false);
    case 'update_available':
      return present('Update found — preparing download…', false, {
        statusBarTitle: '↓ Preparing',
        toolTipStatus: 'Preparing the Ostrel update…',
      });
    case 'downloading':
      return present(`Downloading update…${progress}`, false, {
        statusBarTitle: `↓${progress}`,
        toolTipStatus: `Downloading the Ostrel update…${progress}`,
        windowsAnnouncement: 'downloading',
      });
    case 'ready':
      return present(`Update${version} ready — restart Ostrel`, true, {
        statusBarTitle: '✓ Update ready',
        toolTipStatus: `Ostrel update${version} is ready to install`,
      });
    case 'installing':
      return present('Restarting Ostrel…', false, {
        toolTipStatus: 'Restarting Ostrel to apply the downloaded update…',
      });
    case 'error':
      // A quiet failure looks exactly like idle, with no title and no tooltip.
      if (isQuietFailure(snapshot)) return present('Check for updates', true);
      return present('Retry update', true, {
        statusBarTitle: '! Update failed',
        toolTipStatus: 'The Ostrel update failed — open the tray menu to retry',
      });
    case 'unavailable':
    case 'stopping':
    case 'stopped':
      return present('Updates unavailable', false);
  }
}

/** A failed look for updates needs nobody's attention: the next one comes by itself. */
function isQuietFailure(snapshot: PresentedUpdate | null): boolean {
  if (snapshot?.errorCode === 'check_failed') return true;
  // This code is quiet only while no version is known; once one is, the user sees "Retry update".
  return snapshot?.errorCode === 'invalid_native_response' && snapshot.availableVersion === null;
}

function present(
  actionLabel: string,
  actionEnabled: boolean,
  more: Partial<TrayUpdatePresentation> = {},
): TrayUpdatePresentation {
  // The spread comes last so that a phase's own values replace the silent defaults.
  return Object.freeze({
    actionLabel,
    actionEnabled,
    statusBarTitle: '',
    toolTipStatus: null,
    windowsAnnouncement: null,
    ...more,
  });
}

function percentage(progress: number | null | undefined): string {
  if (typeof progress !== 'number' || !Number.isFinite(progress)) return '';
  // Rounds down before clamping: 99.9 shows 99%, -3 shows 0% and 140 shows 100%.
  return ` ${Math.min(Math.max(Math.floor(progress), 0), 100)}%`;
}
