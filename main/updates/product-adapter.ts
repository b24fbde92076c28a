/*
 * Translates between the update controller and the product window. Snapshots go out as views with
 * fewer states and a ready-made message, whether the window subscribes or loads. Requests come in
 * as a load, which can drive the check and the download in turn, or as an install. A failed load
 * shows in the returned view, while a refused install throws an error with a code.
 */
import type { UpdaterView } from '../contracts/product-api/system/updater.ts';
import type { Listener } from '../contracts/values/listeners.ts';
import {
  blocksDownload,
  DESKTOP_UPDATE_INSTALL_AUTHORIZATION,
  type DesktopUpdater,
  type UpdaterErrorCode,
  type UpdaterPhase,
  type UpdaterSnapshot,
} from './snapshot.ts';

/**
 * An available update appears as idle, and so does a stopping service; only the message tells them
 * apart.
 */
const STATES: Readonly<Record<UpdaterPhase, UpdaterView['state']>> = {
  unavailable: 'error',
  idle: 'idle',
  checking: 'checking',
  update_available: 'idle',
  downloading: 'downloading',
  ready: 'ready',
  installing: 'installing',
  error: 'error',
  stopping: 'idle',
  stopped: 'idle',
};

class DesktopUpdaterProductAdapterError extends Error {
  override readonly name = 'DesktopUpdaterProductAdapterError';
  readonly code: UpdaterErrorCode | 'installer_unavailable';

  constructor(code: DesktopUpdaterProductAdapterError['code']) {
    super('The desktop update operation could not be completed.');
    this.code = code;
  }
}

/** The window never supplies or sees the address. */
interface Installer {
  readonly url: string | null;
  readonly open: (url: string) => Promise<void>;
}

/** Updates as the product window sees them and asks for them. */
export class DesktopUpdaterProductAdapter {
  readonly #controller: DesktopUpdater;
  readonly #installer: Installer;

  constructor(controller: DesktopUpdater, installer: Installer) {
    this.#controller = controller;
    this.#installer = installer;
  }

  subscribe(listener: Listener<UpdaterView>): () => void {
    return this.#controller.subscribe((snapshot) => listener(updaterView(snapshot)));
  }

  /** With `prepareUpdate` it returns only after the check and the whole download. */
  async load(prepareUpdate: boolean): Promise<UpdaterView> {
    let { snapshot } = this.#controller;
    if (!prepareUpdate) return updaterView(snapshot);
    // During a running check canCheck is false, so the phase is tested as well. Otherwise the load
    // would return before the answer is known.
    if (snapshot.canCheck || snapshot.phase === 'checking') {
      const checked = await this.#controller.checkForUpdate();
      ({ snapshot } = checked);
      if (blocksDownload(checked)) return updaterView(snapshot);
    }
    // The check's own snapshot decides here. With an update already downloaded, canDownload is
    // false and the view is returned as it is.
    if (snapshot.canDownload) ({ snapshot } = await this.#controller.downloadUpdate());
    return updaterView(snapshot);
  }

  async install(): Promise<null> {
    // Only the first error reaches the caller, and of it only the code.
    const [error] = (await this.#controller.installAndRestart(DESKTOP_UPDATE_INSTALL_AUTHORIZATION)).errors;
    if (error) throw new DesktopUpdaterProductAdapterError(error.code);
    return null;
  }

  async openInstaller(): Promise<null> {
    const { url, open } = this.#installer;
    if (url === null) throw new DesktopUpdaterProductAdapterError('installer_unavailable');
    await open(url);
    return null;
  }
}

function updaterView(snapshot: UpdaterSnapshot): UpdaterView {
  const { versionRequirement, currentVersion, availableVersion, progressPercent, canInstall } = snapshot;
  // The two spread fields are left out altogether when they have nothing to say, instead of being
  // undefined or false.
  return {
    ...(versionRequirement && { versionRequirement }),
    state: STATES[snapshot.phase],
    currentVersion,
    availableVersion,
    progressPercent,
    message: updaterMessage(snapshot),
    canInstall,
    ...(snapshot.preparingUpdate && { preparingUpdate: true }),
  };
}

/**
 * The phase goes before the error code. A ready update whose latest check failed keeps the state
 * "ready" but carries the "unavailable" message.
 */
function updaterMessage({ phase, errorCode }: UpdaterSnapshot): string | null {
  if (phase === 'update_available') return 'A desktop update is available.';
  if (phase === 'installing') return 'Installing the desktop update.';
  if (phase === 'stopping' || phase === 'stopped') return 'The desktop update service is stopping.';
  if (errorCode === 'updates_disabled') return 'Desktop updates are disabled.';
  return errorCode ? 'The desktop update service is unavailable.' : null;
}
