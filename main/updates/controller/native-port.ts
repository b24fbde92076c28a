import type { Source } from '../../contracts/values/listeners.ts';

export type NativeUpdaterEvent =
  | { readonly type: 'download_progress'; readonly percent: number }
  | { readonly type: 'background_preparation'; readonly preparing: boolean };

export interface FeedConfiguration {
  readonly autoDownload: false;
  readonly autoInstallOnAppQuit: false;
  readonly feedUrl: string;
}

/** Does the work that the controller decides on. An aborted signal must end the operation. */
export interface NativeUpdaterPort {
  readonly subscribe: Source<NativeUpdaterEvent>;
  configure(configuration: FeedConfiguration): Promise<void>;
  checkForUpdate(
    signal: AbortSignal,
  ): Promise<{ readonly available: boolean; readonly version: string | null }>;
  downloadUpdate(expectedVersion: string, signal: AbortSignal): Promise<{ readonly version: string }>;
  /** Resolves once the application is quitting to install. */
  installAndRestart(expectedVersion: string): Promise<void>;
  dispose(): Promise<void>;
}
