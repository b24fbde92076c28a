// Updates. The layer never downloads or installs by itself.
import type { UpdateRelease } from '../../main/contracts/desktop/update-feed.ts';

export interface FeedSettings {
  readonly url: string;
  /** Asked before a download counts as done; a text refuses it. */
  readonly verifySignature?: (file: string) => Promise<string | null>;
}

export interface UpdateFeed {
  readonly cacheFolder: string;
  check(signal: AbortSignal): Promise<{ readonly release: UpdateRelease; readonly isNewer: boolean }>;
  /** Goes on where an earlier transfer ended. Returns the package's path once its digest and signature are good. */
  download(
    release: UpdateRelease,
    signal: AbortSignal,
    onProgress: (percent: number) => void,
  ): Promise<string>;
  /** Windows only. */
  quitAndInstall(installer: string, switches: readonly string[]): Promise<void>;
}

export interface UpdatesPort {
  openFeed(settings: FeedSettings): UpdateFeed;
}
