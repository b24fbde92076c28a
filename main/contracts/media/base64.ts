import { z } from 'zod';

/** The length of the base64 text of so many bytes. */
export function base64Length(bytes: number): number {
  return Math.ceil(bytes / 3) * 4;
}

/** Standard base64 of at least one byte, at most as long as the text of `maxBytes`. */
export function base64Text(maxBytes: number) {
  return z
    .string()
    .min(4, { abort: true })
    .max(base64Length(maxBytes), { abort: true })
    .refine(isStandardBase64, 'Expected standard base64.');
}

function isStandardBase64(text: string): boolean {
  return text.length % 4 === 0 && /^[A-Za-z\d+/]+={0,2}$/.test(text);
}
