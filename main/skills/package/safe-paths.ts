/*
 * Two guards for the place a package will be written to: a synchronous one on how the path is
 * spelled, and one that needs the path to exist and answers its status.
 */
import type { Stats } from 'node:fs';
import { isCanonicalPath, statWithoutLinks } from '../../support/link-free-path.ts';
import { LINKED_PATH, refuse } from './error.ts';

export function requireCanonicalAbsolutePath(place: string, label: string): void {
  if (isCanonicalPath(place)) return;
  refuse('input_invalid', `${label} must be an absolute path without '.' or '..' segments.`);
}

export async function assertExistingPathIsSymlinkFree(place: string): Promise<Stats> {
  // A lookup that fails is an io_failure; one that succeeds without a status is refused as a
  // linked path.
  const status = await statWithoutLinks(place).catch((cause: unknown) =>
    refuse('io_failure', 'Filesystem path does not exist.', cause),
  );
  return status ?? refuse('input_invalid', LINKED_PATH);
}
