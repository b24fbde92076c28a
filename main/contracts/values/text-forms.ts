import { z } from 'zod';

export const OPAQUE_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;
export const SHA256_HEX_PATTERN = /^[0-9a-f]{64}$/;
export const CLOCK_TIME_PATTERN = /^(?:[01]\d|2[0-3]):[0-5]\d$/;

/** An identifier that its maker chose and nobody else takes apart. */
export const OpaqueIdSchema = z.string().regex(OPAQUE_ID_PATTERN);
/** The engine's identifiers of chats and messages. */
export const ChatIdSchema = z.string().regex(/^[A-Za-z0-9_-]{1,160}$/);
export const ClockTimeSchema = z.string().regex(CLOCK_TIME_PATTERN);
export const ContentHashSchema = z.string().regex(SHA256_HEX_PATTERN).brand<'ContentHash'>();
export const PaginationCursorSchema = z
  .string()
  .regex(/^[A-Za-z0-9_-]{1,1024}$/)
  .brand<'PaginationCursor'>();

/** Any scheme passes: a record that needs a certain one asks for it itself. */
export function absoluteUrl(longest: number) {
  return z.string().max(longest, { abort: true }).refine(isAbsoluteUrl, 'Expected an absolute URL.');
}

// The parser drops control characters and outer spaces, so what it reads would not be the text that was checked.
function isAbsoluteUrl(text: string): boolean {
  return !/\p{Cc}/u.test(text) && text.trim() === text && URL.canParse(text);
}

export const StorageObjectKeySchema = z
  .string()
  .min(1)
  .max(1024)
  .refine(isNormalRelativeKey, 'Expected a normalized relative Storage object key.')
  .brand<'StorageObjectKey'>();

function isNormalRelativeKey(key: string): boolean {
  return (
    !key.includes('\\') &&
    key.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..')
  );
}

export function isSha256Hex(value: unknown): value is string {
  return typeof value === 'string' && SHA256_HEX_PATTERN.test(value);
}
