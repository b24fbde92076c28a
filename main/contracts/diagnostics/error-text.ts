import { containsCredentialLikeValue } from '../safety/credentials.ts';
import { cutText, cutWhole } from '../values/text.ts';

const MAX_READ_LENGTH = 16_384;
const MAX_TEXT_LENGTH = 512;
const MAX_OUTPUT_LINES = 4;
const REDACTED = '[redacted]';
const OMITTED = '[data omitted]';

const EMBEDDED_DATA = /(?:^|\s+)(?:\{|\[\s*(?:["{[]|-?\d|true|false|null))/;

const CREDENTIAL_ASSIGNMENT = new RegExp(
  String.raw`\b(?:authorization|cookie|password|passwd|secret|client[_-]?secret|client[_-]?assertion|` +
    String.raw`code[_-]?verifier|pkce[_-]?verifier|authorization[_-]?code|oauth[_-]?code|oauth[_-]?state|state|` +
    String.raw`api[_-]?key|access[_-]?token|refresh[_-]?token|token)\b["']?\s*[:=]\s*` +
    String.raw`(?:"[^"\r\n]*"|'[^'\r\n]*'|[^\s,;]+)`,
  'gi',
);

// In this order: each rule counts on those before it.
const REDACTIONS: readonly (readonly [RegExp, string])[] = [
  [/-----BEGIN (?:(?!-----END )[\s\S])*-----END [^-]*-----/g, REDACTED],
  [/\b(?:Bearer|Basic)\s+[^\s,;]+/gi, REDACTED],
  [CREDENTIAL_ASSIGNMENT, REDACTED],
  [/(?:https?|wss?|file):\/\/[^\s<>]+/gi, '[destination]'],
  [/(?:[a-z]:[\\/]|\/)[^\s<>"']+/gi, '[location]'],
  [/(?<![\w.%+-])[\w.%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi, '[email]'],
  [/[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/gi, '[id]'],
  [/(["'`]).*?\1/g, '[quoted]'],
  [/(?:Detail:|Failing row contains|Key \()[\s\S]*$/, OMITTED],
  [/\b(?:prompt|messages?|input|output|request body|response body|tool arguments?)\s*[:=][\s\S]*$/i, OMITTED],
  [/\p{Cc}+/gu, ' '],
];

const EXPLAINED_CONTENT =
  /\b(?:prompt|messages?|input|output|request(?: body)?|response(?: body)?|tool arguments?)\s*[:=][\s\S]*$/i;

/** A failure's own words without what they touched: no secrets, places, people or data. */
export function redactDiagnosticErrorText(text: string, sensitiveValues: readonly string[] = []): string {
  let result = cutWhole(text, MAX_READ_LENGTH);
  const data = EMBEDDED_DATA.exec(result);
  if (data) result = `${result.slice(0, data.index)} ${OMITTED}`;
  for (const value of sensitiveValues) {
    if (value === '') continue;
    result = result.replaceAll(value, REDACTED);
    const encoded = encode(value);
    if (encoded !== null) result = result.replaceAll(encoded, REDACTED);
  }
  for (const [pattern, replacement] of REDACTIONS) result = result.replace(pattern, replacement);
  result = result.trim();
  return containsCredentialLikeValue(result) ? REDACTED : cutText(result, MAX_TEXT_LENGTH);
}

/** The last lines that a program wrote to standard error, redacted. Their "[pid:time:LEVEL:file]" heads are left out. */
export function redactErrorOutput(output: string): string {
  const lines = output.trim().split('\n').slice(-MAX_OUTPUT_LINES);
  const text = lines.map((line) => redactDiagnosticErrorText(line.replace(/^\[[^\]]*\]\s*/, ''))).join(' | ');
  return text.slice(-MAX_TEXT_LENGTH).toWellFormed();
}

/** What a model provider says in its answer, up to the first piece of content. */
export function explanation(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const text = cutWhole(value, MAX_READ_LENGTH / 2)
    .replace(/[[{][\s\S]*$/, OMITTED)
    .replace(EXPLAINED_CONTENT, OMITTED);
  return redactDiagnosticErrorText(text);
}

function encode(value: string): string | null {
  try {
    return encodeURIComponent(value);
  } catch {
    return null;
  }
}
