import type { Detail, ProtocolSession } from '../chromium/protocol.ts';

/** The script's value, awaited if it is a promise. What the script throws is thrown here. */
export async function evaluateIn(
  session: ProtocolSession,
  expression: string,
  options: { readonly userGesture?: boolean; readonly contextId?: number } = {},
): Promise<unknown> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    ...options,
  });
  if (exceptionDetails) throw new Error(describeException(exceptionDetails));
  return result.value;
}

export function describeException({
  exception,
  text,
}: Detail<'Runtime.exceptionThrown'>['exceptionDetails']): string {
  return exception?.description?.split('\n', 1)[0] ?? (exception ? String(exception.value) : text);
}
