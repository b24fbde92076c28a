/*
 * Edits part of a long text by replacing exact snippets. A value that passed the schema is told
 * from a before/after pair by `isTextEdits`; `applyTextEdits` then works through the list and
 * gives either the new text or the index and reason of the first edit that failed, which
 * `textEditFailure` turns into a message.
 */
import { z } from 'zod';
import { isPlainRecord } from '../values/records.ts';

export const TemplateTextEditsSchema = z
  .strictObject({
    edits: z
      .array(
        z.strictObject({
          find: z
            .string()
            .min(1)
            .max(20_000)
            .describe(
              'Exact text copied from the current value, including spaces and line breaks. It must appear exactly once.',
            ),
          replace: z
            .string()
            .max(50_000)
            .describe('The new text for that snippet. An empty string deletes it.'),
        }),
      )
      .min(1)
      .max(50),
  })
  .describe(
    'Change part of a long text without resending it: {edits:[{find,replace}]}. Edits apply in order to the current saved text. Use {before,after} instead to replace the whole text.',
  );
type TemplateTextEdits = z.infer<typeof TemplateTextEditsSchema>;

type TextEditFault = 'missing' | 'repeated';
type TextEditOutcome =
  | { readonly ok: true; readonly value: string }
  | { readonly ok: false; readonly index: number; readonly reason: TextEditFault };

/** Tells text edits from a before/after pair. */
export function isTextEdits(value: unknown): value is TemplateTextEdits {
  // Looks only at the key, so the schema must have checked the shape of the edits before the
  // narrowed type is relied on.
  return isPlainRecord(value) && Object.hasOwn(value, 'edits');
}

/** Each edit finds the text as the earlier ones left it; one that could mean two places changes nothing. */
export function applyTextEdits(text: string, edits: TemplateTextEdits['edits']): TextEditOutcome {
  let value = text;
  for (const [index, { find, replace }] of edits.entries()) {
    const start = value.indexOf(find);
    if (start === -1) return { ok: false, index, reason: 'missing' };
    // Searching from start + 1 and not from the end of the match also catches overlaps: 'aa' in
    // 'aaa' is found at 0 and again at 1.
    if (value.includes(find, start + 1)) return { ok: false, index, reason: 'repeated' };
    // Slicing inserts `replace` literally; String.replace would give '$&' a special meaning.
    value = value.slice(0, start) + replace + value.slice(start + find.length);
  }
  return { ok: true, value };
}

export function textEditFailure(
  index: number,
  reason: TextEditFault,
): { readonly code: string; readonly message: string; readonly hint: string } {
  return reason === 'missing'
    ? {
        code: 'edit_text_missing',
        message: `The text to find in edit ${index + 1} is not in the current value.`,
        hint: 'Read the current value again and copy the text exactly, as the earlier edits leave it. Nothing was saved.',
      }
    : {
        code: 'edit_text_repeated',
        message: `The text to find in edit ${index + 1} appears more than once in the current value.`,
        hint: 'Copy more of the surrounding text, so that it names one place. Nothing was saved.',
      };
}
