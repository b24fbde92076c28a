import { isDeepStrictEqual } from 'node:util';
import { templateFailure, type TemplateFailure } from '../../../main/contracts/templates/results.ts';
import type { JsonValue } from '../../../main/contracts/values/json.ts';

/** Ends a template command with a failed result. Thrown only before the command's first write. */
export class Rejection extends Error {
  readonly result: TemplateFailure;

  constructor(result: TemplateFailure) {
    super(result.error.message);
    this.result = result;
  }
}

export function reject(
  code: string,
  path: string,
  message: string,
  hint = 'Correct this and call again.',
): never {
  throw new Rejection(templateFailure(code, message, `${hint} Nothing was saved.`, path));
}

interface Change<Value> {
  readonly before: unknown;
  readonly after: Value;
}

/** The new value, unless somebody has made the current one something else than the agent read or wants. */
export function merged<Value>(current: unknown, { before, after }: Change<Value>, path: string): Value {
  if (isDeepStrictEqual(current, before) || isDeepStrictEqual(current, after)) return after;
  const hint = 'Get the template again and reconcile your change. Nothing was saved.';
  const { error } = templateFailure('field_conflict', 'The current value differs from before.', hint, path);
  const values = { before, current, after } as Record<'before' | 'current' | 'after', JsonValue>;
  throw new Rejection({
    ok: false,
    error: { ...error, issues: error.issues.map((issue) => ({ ...issue, ...values })) },
  });
}

/** The new values of a patch of before/after pairs. */
export function mergedPatch(current: object, patch: Readonly<Record<string, Change<unknown>>>, path: string) {
  const values = new Map(Object.entries(current));
  return Object.fromEntries(
    Object.entries(patch).map(([field, change]) => [
      field,
      merged(values.get(field) ?? null, change, `${path}/${field}`),
    ]),
  );
}
