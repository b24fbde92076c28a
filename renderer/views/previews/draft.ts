import { z } from 'zod';

/** Unsaved text of a file. `base` is the checksum of what the file held when the member began. */
export const DraftSchema = z.strictObject({ text: z.string(), base: z.number() });
export type Draft = z.infer<typeof DraftSchema>;

/** FNV-1a. It stands for the original text, which would take half the room of a stored draft. */
export function checksum(text: string): number {
  let sum = 0x81_1c_9d_c5;
  for (let index = 0; index < text.length; index += 1) {
    sum = Math.imul(sum ^ text.charCodeAt(index), 0x01_00_01_93);
  }
  return sum;
}
