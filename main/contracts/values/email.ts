import { z } from 'zod';

const MAX_EMAIL_LENGTH = 320;
const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** The one rule for an address that a member types: what is left without outer white space, or null. */
export function trimmedEmail(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const email = value.trim();
  return email.length <= MAX_EMAIL_LENGTH && EMAIL_PATTERN.test(email) ? email : null;
}

/** The same rule for an address in a record; zod's own refuses valid ones, such as "r&d@…". */
export const EmailSchema = z.string().max(MAX_EMAIL_LENGTH).regex(EMAIL_PATTERN);
