const MAX_CODE_LENGTH = 64;
const MAX_CAUSE_DEPTH = 3;

/** The one form of components, codes and attribute names: lower-case words joined by "." or "-". */
export function normalizeCode(value: string, fallback: string): string {
  const code = value
    .toLowerCase()
    .replace(/[^a-z0-9.-]+/g, '-')
    .replace(/^-+/, '')
    .replace(/(?<!-)-+$/, '')
    .slice(0, MAX_CODE_LENGTH);
  return code === '' ? fallback : code;
}

export function diagnosticIdentifier(value: unknown, fallback: string): string {
  return typeof value === 'string' ? normalizeCode(value, fallback) : fallback;
}

interface DiagnosticErrorClass {
  readonly errorCode: string;
  readonly errorName: string;
}

/** What may be said of a failure anywhere: its code and its name, nothing of its text. */
export function classifyDiagnosticError(error: unknown): DiagnosticErrorClass {
  if (typeof error !== 'object' || error === null) {
    return Object.freeze({ errorCode: 'unknown', errorName: 'unknown' });
  }
  const { code, name } = error as { readonly code?: unknown; readonly name?: unknown };
  return Object.freeze({
    errorCode: diagnosticIdentifier(code, 'unknown'),
    errorName: diagnosticIdentifier(name, 'error'),
  });
}

/** The same for the failure and up to three of the causes behind it. */
export function classifyDiagnosticCauses(error: unknown): Readonly<Record<string, string>> {
  const { errorCode, errorName } = classifyDiagnosticError(error);
  const classes: Record<string, string> = { errorCode, errorName };
  const visited = new Set<unknown>([error]);
  let current = error;
  for (let depth = 1; depth <= MAX_CAUSE_DEPTH; depth += 1) {
    if (typeof current !== 'object' || current === null) break;
    current = (current as { readonly cause?: unknown }).cause;
    if (typeof current !== 'object' || current === null || visited.has(current)) break;
    visited.add(current);
    const cause = classifyDiagnosticError(current);
    classes[`cause${depth}Code`] = cause.errorCode;
    classes[`cause${depth}Name`] = cause.errorName;
  }
  return Object.freeze(classes);
}
