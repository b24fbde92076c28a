// The language of the small interfaces that an agent shows in a chat. It is data only: no code or markup.
import { z } from 'zod';
import { areDistinct } from '../values/distinct.ts';
import { parseJson } from '../values/json.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { INLINE_UI_PROGRAM_MAX_LENGTH } from './cards.ts';

/**
 * One mistake repeated in each row of a table can raise dozens of issues, so the answer to the
 * agent is cut to this many.
 */
const MAX_PROBLEMS = 10;

const label = trimmedText(120);
/**
 * The key may be left out, but a title that is present must be a valid label.
 */
const title = label.exactOptional();
/**
 * A list that is present has at least one item, so a block cannot arrive with nothing to draw.
 */
const some = <Item extends z.ZodType>(item: Item, max: number) => z.array(item).min(1).max(max);

/**
 * Spread into every field type but the checkbox. As the objects are strict, a checkbox with
 * "required" is refused, not ignored.
 */
const field = { label, required: z.boolean().exactOptional() };
const FieldSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.enum(['text', 'long_text', 'number', 'date']), ...field }),
  z.strictObject({ type: z.literal('checkbox'), label }),
  z.strictObject({
    type: z.literal('choice'),
    ...field,
    options: z.array(label).min(2).max(12).refine(areDistinct, 'Options must differ.'),
  }),
]);

/**
 * The pattern is anchored at both ends and tested against the scheme alone, so "http" fails as
 * well as any custom scheme.
 */
const StepSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('continue_conversation'), message: trimmedText(2000) }),
  z.strictObject({ type: z.literal('open_url'), url: z.url({ protocol: /^https$/ }).max(2000) }),
]);

/**
 * The "type" value picks the one schema to check against, so problems speak of that block and not
 * of all the others. Labels must differ where the answer is told by label: a button sends its
 * label as the message, and a form sends "label: value" lines, so two equal ones could not be told
 * apart. In a table, 3 columns and a row of 2 cells fail under "rows".
 */
const BlockSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('text'), title, text: trimmedText(2000) }),
  z.strictObject({
    type: z.literal('cards'),
    title,
    items: some(z.strictObject({ title: label, text: trimmedText(500) }), 12),
  }),
  z.strictObject({
    type: z.literal('numbers'),
    title,
    items: some(z.strictObject({ label, value: z.union([trimmedText(40), z.number()]) }), 6),
  }),
  z
    .strictObject({
      type: z.literal('table'),
      title,
      columns: some(label, 8),
      rows: some(z.array(z.union([z.string().max(240), z.number()])), 50),
    })
    .refine(({ columns, rows }) => rows.every((row) => row.length === columns.length), {
      path: ['rows'],
      error: 'Every row needs one cell for each column.',
    }),
  z.strictObject({
    type: z.literal('bars'),
    title,
    unit: trimmedText(20).exactOptional(),
    items: some(z.strictObject({ label, value: z.number().min(0) }), 20),
  }),
  z.strictObject({
    type: z.literal('buttons'),
    title,
    labels: some(label, 6).refine(areDistinct, 'Labels must differ.'),
  }),
  z.strictObject({
    type: z.literal('follow_ups'),
    title,
    items: some(z.strictObject({ label, steps: some(StepSchema, 4).exactOptional() }), 6),
  }),
  z.strictObject({
    type: z.literal('form'),
    title: label,
    fields: some(FieldSchema, 10).refine(
      (fields) => areDistinct(fields.map((one) => one.label)),
      'Labels must differ.',
    ),
    submit: trimmedText(40).exactOptional(),
  }),
]);
/**
 * These limits are written out again by hand in INLINE_UI_INSTRUCTIONS. Change both together, or
 * the agent is told of a limit that the check does not apply.
 */
const ProgramSchema = some(BlockSchema, 12);

export type InlineField = z.infer<typeof FieldSchema>;
export type InlineBlock = z.infer<typeof BlockSchema>;

/**
 * "ok" tells the two cases apart, so a caller must test it before it can read the blocks or the
 * problems.
 */
type InlineUiCheck =
  | { readonly ok: true; readonly blocks: readonly InlineBlock[] }
  | { readonly ok: false; readonly problems: readonly string[] };

/**
 * Runs three checks in order and stops at the first that fails: length, JSON, then structure.
 * Nothing is thrown for a bad program; the problems come back as texts worded for the agent, which
 * can correct its call by them.
 */
export function checkInlineUiProgram(program: string): InlineUiCheck {
  // Checked first, so that an oversized text is never parsed. The length counts UTF-16 units, so
  // most emoji count as two or more.
  if (program.length > INLINE_UI_PROGRAM_MAX_LENGTH) {
    return {
      ok: false,
      problems: [`The program is longer than ${INLINE_UI_PROGRAM_MAX_LENGTH} characters.`],
    };
  }
  const json = parseJson(program);
  // JSON has no value "undefined", so it can stand for text that did not parse.
  if (json === undefined) {
    return {
      ok: false,
      problems: [
        'The program is not JSON text. Send ui as one string that holds the array of blocks, without Markdown fences.',
      ],
    };
  }
  // Valid blocks are a list and so truthy, which leaves "error" set on the path below.
  const { data: blocks, error } = ProgramSchema.safeParse(json);
  if (blocks) return { ok: true, blocks };
  // The path becomes a pointer into the program: a bad label in the third item of the first block
  // reads "/0/items/2/label: …". A problem with the program as a whole has an empty path and reads
  // "/: …".
  const problems = error.issues.map(({ path, message }) => `/${path.join('/')}: ${message}`);
  return { ok: false, problems: problems.slice(0, MAX_PROBLEMS) };
}

export const INLINE_UI_INSTRUCTIONS = `<ostrel_inline_ui>
show_ui draws a small interface in this chat. Use it where it is easier to take in than text: a few key numbers, a comparison, next steps to pick from, or several values that you need from the user. Otherwise answer in text.

Its \`ui\` argument is a JSON array of 1 to 12 blocks, as text. All texts are plain, without Markdown or links, and in the user's language. Every block may have a "title"; labels and titles have at most 120 characters.
- {"type":"text","text":"…"}
- {"type":"cards","items":[{"title":"…","text":"…"}]} (at most 12)
- {"type":"numbers","items":[{"label":"…","value":12}]} (at most 6; a value may be a short text)
- {"type":"table","columns":["…"],"rows":[["…"]]} (at most 8 columns and 50 rows; cells are texts or numbers)
- {"type":"bars","unit":"kg","items":[{"label":"…","value":12}]} (at most 20, none negative; unit is optional)
- {"type":"buttons","labels":["…"]} (at most 6 actions; a click sends the label as the user's next message)
- {"type":"follow_ups","items":[{"label":"…","steps":[{"type":"continue_conversation","message":"…"},{"type":"open_url","url":"https://…"}]}]} (at most 6 things the user may want next; a click runs the at most 4 steps, which the user sees, and without steps sends the label)
- {"type":"form","title":"…","submit":"…","fields":[{"type":"text","label":"…","required":true}]} (title is required, submit optional; at most 10 fields of type "text", "long_text", "number", "date", "checkbox", or "choice" with 2 to 12 "options"; a checkbox is never required)

A filled form arrives as the user's next message: its title, then one "label: value" line for each field that has a value. End your turn after showing a form, buttons or follow-ups. Never ask for a password or another secret in a form.
</ostrel_inline_ui>`;
