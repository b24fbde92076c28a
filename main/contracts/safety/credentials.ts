import { isPlainRecord } from '../values/records.ts';

export const CREDENTIAL_REDACTION = '[credential redacted]';

/** Deeper values are refused: no record of the system nests this far, and a cyclic one would never end. */
export const MAX_CONTENT_DEPTH = 200;

// Every pattern reads a text in time proportional to its length, whatever the text; keep it so when adding one.
const KEY_BEGIN = /-----BEGIN (?:[A-Z ]+ )?PRIVATE KEY-----/g;
const KEY_END = /-----END (?:[A-Z ]+ )?PRIVATE KEY-----/g;

/** One line of a key that lost its end: a header, base64 or nothing. Keys in JSON texts have written-out line breaks. */
const KEY_LINE =
  /(?:\r?\n|\\r\\n|\\n)[ \t]*(?:[A-Za-z][A-Za-z\d-]*:[^\r\n\\]*|[A-Za-z\d+/=]+(?:…|\.{3})?[ \t]*)?(?=\r?\n|\\[rn]|["']|$)/y;

// A JSON Web Token. Starting at the run of characters around it, not at each "eyJ", keeps the reading linear.
const WEB_TOKEN = /(?<![\w-])(?=((?:[\w-]*?-)??)(eyJ[\w-]{8}))\1\2[\w-]*\.[\w-]{8,}\.[\w-]{12,}\b/g;

// "Authorization: Bearer authentication" is what people write about, not a key.
const BEARER_TOKEN = /\bBearer\s+(?!(?:authentication|authorization)(?![\w~+/=-]|\.\w))[\w.~+/=-]{12,}/gi;
const SECRET_KEY = /\bsk-[\w-]{16,}\b/g;

const OTHER_TOKENS: readonly RegExp[] = [
  /\b(?:gh[oprsu]|github_pat)[_-]\w{16,}\b/g,
  /\bsb_secret_[\w-]{16,}\b/g,
  /\bAIza[\w-]{30,}\b/g,
  /\bAKIA[A-Z\d]{16}\b/g,
  /\bxox[baprs]-[A-Za-z\d-]{16,}\b/g,
];

/** Before a bearer token. The header may stand in JSON, and that in a text. */
const AUTHORIZATION = /Authorization[\\"']*\s*:[\s\\"']*$/i;
const MAX_AUTHORIZATION_LENGTH = 40;

export function containsCredentialLikeValue(text: string): boolean {
  return redactCredentialLikeValues(text) !== text;
}

export function redactCredentialLikeValues(text: string): string {
  let redacted = redactPrivateKeys(text)
    .replace(BEARER_TOKEN, redactUnlessWords)
    .replace(SECRET_KEY, redactUnlessWords);
  // Web tokens cost more to look for than all others together.
  if (redacted.includes('eyJ')) redacted = redacted.replace(WEB_TOKEN, `$1${CREDENTIAL_REDACTION}`);
  for (const pattern of OTHER_TOKENS) redacted = redacted.replace(pattern, CREDENTIAL_REDACTION);
  return redacted;
}

/** Keeps what people write: "the bearer acknowledges", "sk-price-list-2026.xlsx". */
function redactUnlessWords(match: string, start: number, text: string): string {
  const runs = match.match(/[A-Za-z\d]{8,}/g) ?? [];
  const isGenerated = runs.some((run) => /\d[A-Za-z]|[a-z][A-Z].*[a-z][A-Z]/.test(run));
  const before = text.slice(Math.max(0, start - MAX_AUTHORIZATION_LENGTH), start);
  return isGenerated || AUTHORIZATION.test(before) ? CREDENTIAL_REDACTION : match;
}

/** Redacts every text of a JSON-like value. What needs no redaction is the very value given, not a copy. */
export function redactCredentialLikeContent<Value>(value: Value): Value {
  return redactValue(value, 0) as Value;
}

function redactValue(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return redactCredentialLikeValues(value);
  if (typeof value !== 'object' || value === null) return value;
  if (depth > MAX_CONTENT_DEPTH) throw new RangeError('The content is nested too deeply to be redacted.');
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (let index = 0; index < value.length; index += 1) {
      const redacted = redactValue(value[index], depth + 1);
      if (!Object.is(redacted, value[index])) (copy ??= value.slice())[index] = redacted;
    }
    return copy ?? value;
  }
  if (!isPlainRecord(value)) return value;
  let copy: Record<string, unknown> | undefined;
  for (const key of Object.keys(value)) {
    const redacted = redactValue(value[key], depth + 1);
    // The spread makes every key an own one, "__proto__" too, so that the assignment replaces just its value.
    if (!Object.is(redacted, value[key])) (copy ??= { ...value })[key] = redacted;
  }
  return copy ?? value;
}

function redactPrivateKeys(text: string): string {
  let redacted = '';
  let kept = 0;
  let endsFollow = true;
  for (let begin = find(KEY_BEGIN, text, 0); begin; begin = find(KEY_BEGIN, text, kept)) {
    const end: Place | undefined = endsFollow ? find(KEY_END, text, begin.end) : undefined;
    endsFollow = end !== undefined;
    redacted += text.slice(kept, begin.start) + CREDENTIAL_REDACTION;
    kept = end?.end ?? cutKeyEnd(text, begin.end);
  }
  return redacted + text.slice(kept);
}

/** Where a key without its END line stops: a cut text still shows most of the secret. */
function cutKeyEnd(text: string, begin: number): number {
  let end = begin;
  for (let line = find(KEY_LINE, text, end); line; line = find(KEY_LINE, text, end)) end = line.end;
  return end;
}

type Place = { readonly start: number; readonly end: number };

function find(pattern: RegExp, text: string, from: number): Place | undefined {
  pattern.lastIndex = from;
  const match = pattern.exec(text);
  return match ? { start: match.index, end: match.index + match[0].length } : undefined;
}
