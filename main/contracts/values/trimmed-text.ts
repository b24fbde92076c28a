import { z } from 'zod';

/** Text that loses its outer white space first and then has 1 to `longest` characters. */
export function trimmedText(longest: number) {
  return z.string().trim().min(1).max(longest);
}
