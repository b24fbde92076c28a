import { z } from 'zod';
import { trimmedText } from '../values/trimmed-text.ts';

/** What the app adds to a member's message; the model sees that the app wrote it. */
export const PromptNoteSchema = z.strictObject({
  label: trimmedText(120).regex(/^[^"<>\r\n]*$/),
  text: trimmedText(16_000),
});
export type PromptNote = z.infer<typeof PromptNoteSchema>;

/** The note as the model reads it. Its text may quote others, who must not be able to end the app's own words early. */
export function promptNoteText({ label, text }: PromptNote): string {
  return `<app_note label="${label}">\n${text.replaceAll(/<(?=\s*\/\s*app_note)/gi, '&lt;')}\n</app_note>`;
}
