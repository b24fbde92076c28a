// JSON from other systems, whose ids often have more digits than a JavaScript number keeps.

/** Digits right after a quote are text, as many services send their ids. */
const UNQUOTED_LONG_NUMBER = /(?<!["\d])\d{16}/;
/** Takes whole texts too, so that no digits within them count. */
const TEXT_OR_LONG_NUMBER = /"[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]{15,}/g;
const WHOLE_NUMBER = /^-?\d+$/;

// Both are in Node.js, and not yet in TypeScript's library.
const json = JSON as unknown as {
  parse(
    text: string,
    reviver: (key: string, value: unknown, context: { source?: string }) => unknown,
  ): unknown;
  rawJSON(text: string): unknown;
  isRawJSON(value: unknown): boolean;
};

/** Like `JSON.parse`, but a whole number beyond the safe range becomes a string of its digits. */
export function parseExactJson(text: string): unknown {
  const value: unknown = JSON.parse(text);
  if (!UNQUOTED_LONG_NUMBER.test(text)) return value;
  // Parsing twice takes half the time of a reviver.
  const isUnsafe = (source: string) => WHOLE_NUMBER.test(source) && !Number.isSafeInteger(Number(source));
  return JSON.parse(
    text.replaceAll(TEXT_OR_LONG_NUMBER, (source) => (isUnsafe(source) ? `"${source}"` : source)),
  );
}

/** For a value that is written again: long numbers become opaque, and `JSON.stringify` writes them as they came. */
export function parseVerbatimJson(text: string): unknown {
  if (!UNQUOTED_LONG_NUMBER.test(text)) return JSON.parse(text);
  return json.parse(text, (_key, value, { source = '' }) =>
    typeof value === 'number' && /\d{16}/.test(source) ? json.rawJSON(source) : value,
  );
}

export function isVerbatimNumber(value: unknown): boolean {
  return json.isRawJSON(value);
}
