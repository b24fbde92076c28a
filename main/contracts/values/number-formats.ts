// Number format codes of spreadsheets (ECMA-376, "numFmt").

/** Quoted text, an escaped or padding character, or a bracket that counts no elapsed time. */
const LITERALS = /"[^"]*"|[\\_*].|\[(?!(?:h+|m+|s+)\])[^\]]*\]/gi;

/** The letters of a code that stand for parts of a date or a time, in lower case; empty for a plain number. */
export function timeLetters(code: string): string {
  const [first = ''] = code.replace(LITERALS, '').toLowerCase().split(';');
  return first.replace(/general|am\/pm|a\/p|[^dmyhs[]/g, '');
}

/** A code that shows minutes has hours or seconds beside them; any other "m" is a month. */
export function showsDate(code: string): boolean {
  return /[dy]|^m+$/.test(timeLetters(code));
}
