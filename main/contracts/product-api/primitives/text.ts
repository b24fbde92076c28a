/*
 * Checks text of several kinds. The functions that take a value, a label and a maximum do the
 * work, and the short factories at the end fix the maximum so that the result can serve as a field
 * of a record. Most build on `boundedString`, and accepted text comes back unchanged, except that
 * an e-mail address is trimmed.
 */
import { utf8Size } from '../../values/text.ts';
import type { Field } from '../../values/record-reader.ts';
import { trimmedEmail } from '../../values/email.ts';
import { ProductContractError, possiblyEmptyString } from './refusal.ts';

/**
 * The first character must be a letter or digit, so `a-1` passes and `-a` does not. The last `-`
 * in the class is literal.
 */
const MACHINE_TEXT_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._/+ -]*$/;
/**
 * Needs no slashes and ignores case, so `HTTPS:a` counts as a link.
 */
const LINK_PATTERN = /^(?:file|https?):/i;
const MAX_SECRET_LENGTH = 16_384;
const MAX_EMAIL_LENGTH = 320;

export function isLink(text: string): boolean {
  return LINK_PATTERN.test(text);
}

export function boundedString(value: unknown, label: string, maximum: number): string {
  // Only the empty text is caught here; a value that is no string is left to
  // `possiblyEmptyString`.
  if (value === '') throw new ProductContractError(`${label} is invalid`);
  return possiblyEmptyString(value, label, maximum);
}

/**
 * An empty text stays empty and does not become null.
 */
export function nullableString(value: unknown, label: string, maximum: number): string | null {
  return value === null ? null : possiblyEmptyString(value, label, maximum);
}

/** A text that the window hands back as it got it; a link in its place would be something to follow. */
export function nullableOpaqueString(value: unknown, label: string, maximum: number): string | null {
  if (value === null) return null;
  const text = boundedString(value, label, maximum);
  if (isLink(text)) throw new ProductContractError(`${label} must be opaque`);
  return text;
}

export function boundedMachineString(value: unknown, label: string, maximum: number): string {
  const text = boundedString(value, label, maximum);
  if (!MACHINE_TEXT_PATTERN.test(text)) throw new ProductContractError(`${label} is invalid`);
  return text;
}

export function boundedWriteOnlySecret(value: unknown, label: string): string {
  const text = boundedString(value, label, MAX_SECRET_LENGTH);
  // Tabs and line breaks are among the refused characters. The bytes are counted as well because
  // one unit can take up to three bytes in UTF-8.
  if (/[\0-\x1f\x7f]/.test(text) || utf8Size(text) > MAX_SECRET_LENGTH) {
    throw new ProductContractError(`${label} is invalid`);
  }
  return text;
}

export function parseAuthEmail(value: unknown): string {
  // The length is taken before trimming, so outer blanks count towards the limit.
  const email = typeof value === 'string' && value.length <= MAX_EMAIL_LENGTH ? trimmedEmail(value) : null;
  if (email === null) throw new ProductContractError('Invalid email input.');
  return email;
}

/** A text of 1 to `maximum` units. */
export function text(maximum: number): Field<string> {
  return (value, label) => boundedString(value, label, maximum);
}

/** A text of 0 to `maximum` units. */
export function openText(maximum: number): Field<string> {
  return (value, label) => possiblyEmptyString(value, label, maximum);
}

/** Null, or a text of 0 to `maximum` units. */
export function nullableText(maximum: number): Field<string | null> {
  return (value, label) => nullableString(value, label, maximum);
}

export function machineText(maximum: number): Field<string> {
  return (value, label) => boundedMachineString(value, label, maximum);
}
