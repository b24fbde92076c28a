import { isDiskFull } from '../disk-full.ts';

/** The bytes are not the pinned ones, so what was received of them is discarded. */
export class IntegrityError extends Error {
  override readonly name = 'IntegrityError';
}

/** A link, a second hard link or a special file stands where a plain file or folder belongs. */
export class UnsafePathError extends Error {
  override readonly name = 'UnsafePathError';
}

export type DownloadFailure = 'download' | 'integrity' | 'disk-space';

export function downloadFailureOf(error: unknown): DownloadFailure {
  if (error instanceof IntegrityError || error instanceof UnsafePathError) return 'integrity';
  return isDiskFull(error) ? 'disk-space' : 'download';
}
