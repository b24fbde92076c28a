export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT';
}

/** True also where a file stands in place of a folder on the way. */
export function isPathMissing(error: unknown): boolean {
  return isMissing(error) || (error as NodeJS.ErrnoException | null)?.code === 'ENOTDIR';
}

/** For the `catch` of a file operation: ignores a missing file and rethrows anything else. */
export function ignoreMissing(error: unknown): undefined {
  if (!isMissing(error)) throw error;
}
