export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Looks at the error alone, not at its causes. */
export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}
