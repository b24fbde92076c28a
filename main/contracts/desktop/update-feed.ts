// What the update feed publishes, and where a download lies until it is installed.
import { z } from 'zod';

/** Below the feed's address. */
export const RELEASE_METADATA_NAME = 'latest.json';

export const PENDING_UPDATE_DIRECTORY = 'pending';
export const UPDATE_RECORD = 'update-info.json';
export const BLOCK_MAP = 'current.blockmap';

/** The `code` of the failure with which a download of a foreign signer is refused. */
export const INVALID_UPDATE_SIGNATURE = 'ERR_UPDATER_INVALID_SIGNATURE';

const PLAIN_FILE_NAME = /^[^\\/:*?"<>|\0]+$/;

export const updateRelease = z.object({
  version: z.string(),
  /** `url` may be relative to the feed; `sha512` is in Base64. */
  files: z.array(z.object({ url: z.string(), sha512: z.string(), size: z.int().positive() })),
});
export type UpdateRelease = z.infer<typeof updateRelease>;

/** The last segment of a published file's address, or null when that cannot be read. */
export function publishedFileName(url: string): string | null {
  try {
    return decodeURIComponent(new URL(url, 'https://feed.invalid/').pathname).split('/').at(-1) ?? null;
  } catch {
    return null;
  }
}

/** A name that stays inside the pending folder and takes the place of no record there. */
export function isPackageName(name: string): boolean {
  return PLAIN_FILE_NAME.test(name) && !['.', '..', UPDATE_RECORD, BLOCK_MAP].includes(name);
}
