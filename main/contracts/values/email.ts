import { z } from 'zod';

const LONGEST_EMAIL = 320;
const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** The one rule for an address that a member types: what is left without outer white space, or null. */
export function trimmedEmail(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const email = value.trim();
  return email.length <= LONGEST_EMAIL && EMAIL_PATTERN.test(email) ? email : null;
}

/** The same rule for an address in a record; zod's own refuses valid ones, such as "r&d@…". */
export const EmailSchema = z.string().max(LONGEST_EMAIL).regex(EMAIL_PATTERN);
