import { foldCase } from '../../main/contracts/values/text.ts';

const MAX_NAME_LENGTH = 64;

/** A title as the name of a skill: lower-case letters and digits, joined by single hyphens. */
export function skillNameOf(title: string): string {
  const letters = foldCase(title)
    .normalize('NFD')
    .replaceAll(/\p{Mark}/gu, '');
  const words = letters.match(/[a-z0-9]+/g) ?? [];
  return words.join('-').slice(0, MAX_NAME_LENGTH).replace(/-$/, '');
}
