const MAX_CAUSE_DEPTH = 6;
const MAX_ATTEMPTS = 8;

const NOT_SENT_CODES: Readonly<Record<string, readonly string[]>> = {
  getaddrinfo: ['ENOTFOUND', 'EAI_AGAIN'],
  connect: ['ECONNREFUSED', 'ENETUNREACH', 'EHOSTUNREACH'],
};

/** True only when the failure proves that the request never left this computer, so that sending it again repeats nothing. */
export function failedBeforeSubmission(error: unknown): boolean {
  try {
    return provesNothingSent(error, 1, new Set());
  } catch {
    return false;
  }
}

function provesNothingSent(error: unknown, depth: number, visited: Set<object>): boolean {
  if (!(error instanceof Error) || depth > MAX_CAUSE_DEPTH || visited.has(error)) return false;
  visited.add(error);
  // One failure for each address of a host that was tried: a single one that got further spoils the proof.
  if (error instanceof AggregateError) {
    const attempts: readonly unknown[] = error.errors;
    return (
      attempts.length > 0 &&
      attempts.length <= MAX_ATTEMPTS &&
      attempts.every((attempt) => provesNothingSent(attempt, depth + 1, visited))
    );
  }
  const { code, syscall } = error as NodeJS.ErrnoException;
  if (code === 'UND_ERR_CONNECT_TIMEOUT') return true;
  if (code !== undefined && syscall !== undefined && NOT_SENT_CODES[syscall]?.includes(code)) return true;
  return provesNothingSent(error.cause, depth + 1, visited);
}
