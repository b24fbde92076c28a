interface Participant {
  readonly name?: string | null;
  readonly address: string;
}

const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;

/** One or two letters that stand for a person in a round mark. */
export function participantInitials({ name, address }: Participant): string {
  const source = name?.trim() || address.split('@', 1)[0] || address;
  const letters = source
    .replace(/[._-]+/g, ' ')
    .split(/\s+/)
    .flatMap((word) => LETTER_OR_DIGIT.exec(word)?.[0] ?? []);
  const initials = [letters[0], letters.length > 1 && letters.at(-1)].filter(Boolean).join('');
  return Array.from(initials.toUpperCase()).slice(0, 2).join('') || '?';
}
