/** For the `catch` of a file operation: ignores ENOENT and rethrows anything else. */
export function ignoreMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error;
}
