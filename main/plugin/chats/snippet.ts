const EXCERPT_RADIUS = 80;

/** The form in which texts are compared. */
export const comparable = (text: string) => text.toLocaleLowerCase().normalize('NFKD');

/** The text around the first place of a term that is in comparison form. */
export function snippet(text: string, term: string): string {
  const position = originalPosition(text, comparable(text).indexOf(term));
  const start = Math.max(0, position - EXCERPT_RADIUS);
  const end = Math.min(text.length, position + EXCERPT_RADIUS);
  const excerpt = text.slice(start, end).toWellFormed().replaceAll(/\s+/g, ' ').trim();
  return `${start > 0 ? '…' : ''}${excerpt}${end < text.length ? '…' : ''}`;
}

/** An accented letter takes two places in comparison form. */
function originalPosition(text: string, comparedPosition: number): number {
  let position = 0;
  let compared = 0;
  for (const character of text) {
    if (compared >= comparedPosition) break;
    compared += comparable(character).length;
    position += character.length;
  }
  return position;
}
