import { z, type core } from 'zod';

/** The value that the writer read and the one it wants: the backend refuses the change when the first is outdated. */
export function changePair<Before extends z.ZodType, After extends z.ZodType>(before: Before, after: After) {
  return z.strictObject({ before, after });
}

export function samePair<Value extends z.ZodType>(value: Value) {
  return changePair(value, value);
}

type Report = (field: string, message: string) => void;

/** Runs a rule over several fields only once each of them is valid by itself. */
export function onceValid<Value>(rule: (value: Value, report: Report) => void) {
  return (value: Value, context: core.$RefinementCtx<Value>) => {
    if (context.issues.length > 0) return;
    rule(value, (field, message) =>
      context.addIssue({ code: 'custom', message, path: field === '' ? [] : [field] }),
    );
  };
}

interface RelatedFields {
  /** A change to one of these must say which execution type it was written for. */
  readonly dependent: readonly string[];
  /** A new execution type must say what becomes of these. */
  readonly context: readonly string[];
  readonly guarded: string;
}

/** Settings that only make sense together travel together, so that the backend can check the whole of them. */
export function requireRelatedChanges({ dependent, context, guarded }: RelatedFields) {
  return (changes: object, report: Report) => {
    const present = new Map<string, unknown>(Object.entries(changes));
    const type = present.get('execution_type') as { before: string; after: string } | undefined;
    const required = [
      ...(dependent.some((field) => present.has(field)) ? ['execution_type'] : []),
      ...(type !== undefined && type.before !== type.after ? context : []),
    ];
    if (present.size === 0) report('', 'Supply at least one before/after field change.');
    for (const field of required) {
      if (present.has(field)) continue;
      report(
        field,
        `Also include ${field} as {before, after}. Use the same value for both to keep it unchanged; it guards ${guarded}.`,
      );
    }
  };
}
