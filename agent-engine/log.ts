import process from 'node:process';

/** Only the kind of the failure: its message may hold a path, an address or a token. */
export function logFailure(step: string, error: unknown): void {
  const { name, code } = (error instanceof Error ? error : {}) as Partial<NodeJS.ErrnoException>;
  process.stderr.write(`ERROR ${step}: ${[name ?? 'unknown', code].filter(Boolean).join(' ')}\n`);
}
