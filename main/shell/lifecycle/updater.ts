type UpdaterPhase =
  | 'unavailable'
  | 'idle'
  | 'checking'
  | 'update_available'
  | 'downloading'
  | 'ready'
  | 'installing'
  | 'error'
  | 'stopping'
  | 'stopped';

export interface UpdaterSnapshot {
  readonly phase: UpdaterPhase;
  readonly errorCode?: string;
  readonly currentVersion: string;
  readonly availableVersion: string | null;
  /** False for all three while an operation runs. */
  readonly canCheck: boolean;
  readonly canDownload: boolean;
  readonly canInstall: boolean;
  readonly progressPercent: number | null;
  readonly preparingUpdate: boolean;
  /** One more at each change. */
  readonly sequence: number;
  readonly changedAt: string;
}

/** No errors mean success. */
interface UpdaterResult {
  readonly snapshot: UpdaterSnapshot;
  readonly errors: readonly { readonly code: string }[];
}

/** Without this word the updater installs nothing: only the member may end the running work. */
export const DESKTOP_UPDATE_INSTALL_AUTHORIZATION = 'explicit_user_request';

export interface DesktopUpdater {
  readonly snapshot: UpdaterSnapshot;
  subscribe(listener: (snapshot: UpdaterSnapshot) => void): () => void;
  checkForUpdate(): Promise<UpdaterResult>;
  downloadUpdate(): Promise<UpdaterResult>;
  installAndRestart(authorization: typeof DESKTOP_UPDATE_INSTALL_AUTHORIZATION): Promise<UpdaterResult>;
}

/** The updater of a build that has none. */
export function createUnavailableUpdater(currentVersion: string): DesktopUpdater {
  const snapshot: UpdaterSnapshot = Object.freeze({
    phase: 'unavailable',
    currentVersion,
    availableVersion: null,
    canCheck: false,
    canDownload: false,
    canInstall: false,
    progressPercent: null,
    preparingUpdate: false,
    sequence: 0,
    changedAt: new Date().toISOString(),
  });
  const refuse = () => Promise.reject(new Error('This build has no updater.'));
  return {
    snapshot,
    subscribe: () => () => undefined,
    checkForUpdate: refuse,
    downloadUpdate: refuse,
    installAndRestart: refuse,
  };
}
