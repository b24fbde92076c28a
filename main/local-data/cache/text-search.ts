/** `foldCase` as an SQL function. */
export const FOLD_CASE = 'ostrel_fold_case';

/** SQLite's own `lower` is far quicker, and enough for ASCII but for "i", "k" and the apostrophe, which others fold to as well. */
export function foldFunction(foldedSearch: string): string {
  return /^[\0-&(-hjl-\x7f]*$/.test(foldedSearch) ? 'lower' : FOLD_CASE;
}
