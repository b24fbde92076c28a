/** Parses a text that may hold secrets. The parser's own refusal quotes the text; this one says nothing of it. */
export function parseSecretJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError('The text is not valid JSON.');
  }
}
