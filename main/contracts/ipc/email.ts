const LONGEST_EMAIL = 320;
const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** The one rule for an address that a member types: what is left without outer white space, or null. */
export function trimmedEmail(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const email = value.trim();
  return email.length <= LONGEST_EMAIL && EMAIL_PATTERN.test(email) ? email : null;
}
