export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT';
}

/** For the `catch` of a file operation: ignores a missing file and rethrows anything else. */
export function ignoreMissing(error: unknown): undefined {
  if (!isMissing(error)) throw error;
}
