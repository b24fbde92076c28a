// JSON from other systems, whose ids often have more digits than a JavaScript number keeps.

const LONG_NUMBER = /\d{16}/;
/** Digits right after a quote are text, as many services send their ids. */
const UNQUOTED_LONG_NUMBER = /(?<!["\d])\d{16}/;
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

function parse(text: string, keep: (source: string, value: number) => unknown): unknown {
  // A reviver makes parsing several times slower.
  if (!UNQUOTED_LONG_NUMBER.test(text)) return JSON.parse(text);
  return json.parse(text, (_key, value, { source }) =>
    typeof value === 'number' && source !== undefined && LONG_NUMBER.test(source)
      ? keep(source, value)
      : value,
  );
}

/** Like `JSON.parse`, but a whole number beyond the safe range becomes a string of its digits. */
export function parseExactJson(text: string): unknown {
  return parse(text, (source, value) =>
    WHOLE_NUMBER.test(source) && !Number.isSafeInteger(value) ? source : value,
  );
}

/** For a value that is written again: long numbers become opaque, and `JSON.stringify` writes them as they came. */
export function parseVerbatimJson(text: string): unknown {
  return parse(text, (source) => json.rawJSON(source));
}

export function isVerbatimNumber(value: unknown): boolean {
  return json.isRawJSON(value);
}
