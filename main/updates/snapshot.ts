import type { Source } from '../contracts/values/listeners.ts';

export type UpdaterPhase =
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

export type UpdaterErrorCode =
  | 'updates_disabled'
  | 'native_updater_unavailable'
  | 'configuration_failed'
  | 'cleanup_failed'
  | 'policy_unavailable'
  | 'operation_cancelled'
  | 'check_failed'
  | 'download_failed'
  | 'invalid_native_response'
  | 'install_failed';

export interface VersionRequirement {
  readonly status: 'checking' | 'supported' | 'required' | 'unavailable';
  readonly minimumVersion: string | null;
}

export interface UpdaterSnapshot {
  /** Absent in a build without a minimum-version policy. */
  readonly versionRequirement?: VersionRequirement;
  readonly availableVersion: string | null;
  /** False for all three while an operation runs. */
  readonly canCheck: boolean;
  readonly canDownload: boolean;
  readonly canInstall: boolean;
  readonly changedAt: string;
  readonly currentVersion: string;
  readonly errorCode?: UpdaterErrorCode;
  readonly phase: UpdaterPhase;
  readonly preparingUpdate: boolean;
  readonly progressPercent: number | null;
  /** One more at each change. */
  readonly sequence: number;
}

/** No errors mean success. */
export interface UpdaterResult {
  readonly errors: readonly { readonly code: UpdaterErrorCode }[];
  readonly snapshot: UpdaterSnapshot;
}

/** Without this word the updater installs nothing: only the member may end the running work. */
export const DESKTOP_UPDATE_INSTALL_AUTHORIZATION = 'explicit_user_request';

/** What the tray, the window and the schedule use of the controller. */
export interface DesktopUpdater {
  readonly snapshot: UpdaterSnapshot;
  readonly subscribe: Source<UpdaterSnapshot>;
  checkForUpdate(): Promise<UpdaterResult>;
  downloadUpdate(): Promise<UpdaterResult>;
  installAndRestart(authorization: string): Promise<UpdaterResult>;
}

/** An unreadable policy does not make the feed's answer worthless. */
export function blocksDownload({ errors }: UpdaterResult): boolean {
  return errors.some(({ code }) => code !== 'policy_unavailable');
}
