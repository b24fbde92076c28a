// What tools answer, as a script wants it: the data, or an error that it can catch.
import { isDeepStrictEqual } from 'node:util';
import { TEMPORARY_DOWNLOAD_NOTE } from '../../cloud-client/transfers.ts';
import { TemplateResultSchema } from '../../contracts/templates/results.ts';
import { fieldsOf, isPlainRecord, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { parseExactJson } from '../../support/exact-json.ts';

const MAX_ISSUES = 5;

/**
 * Drops whatever is not a non-empty string, so callers can pass `false` or `undefined` for parts
 * that do not apply.
 */
const words = (...parts: readonly unknown[]) =>
  parts.filter((part) => typeof part === 'string' && part).join(' ');
const coded = (code: unknown) => typeof code === 'string' && `(${code})`;

export function toolArguments(input: unknown): PlainRecord {
  if (!isPlainRecord(input)) throw new Error('Tool arguments must be an object.');
  return input;
}

/**
 * A failed answer throws, preferring the error's own fields, then the texts, then a fixed
 * sentence. Otherwise structured data wins over the texts, and attachments from separate blocks
 * are added to it.
 */
export function connectorScriptValue(answer: unknown): unknown {
  const { isError, error, structuredContent } = fieldsOf(answer);
  const texts = textsOf(answer);
  if (isError === true) {
    const { message, recovery, code } = fieldsOf(error);
    throw new Error(
      words(message, recovery, coded(code)) || texts.join('\n') || 'The connector tool failed.',
    );
  }
  const blocks = texts.map((text) => ({ text, value: jsonOrText(text) }));
  // Saved files come in texts of their own, beside what the tool says. Its structured data may stand there once more.
  const saved = blocks.filter(
    ({ value }) => holdsOnlyAttachments(value) && !isDeepStrictEqual(value, structuredContent),
  );
  // The texts are joined before they are parsed, so `{"id":1}` and `{"id":2}` give a two-line
  // string, not the first or last object.
  const said = blocks
    .filter((block) => !saved.includes(block))
    .map(({ text }) => text)
    .join('\n');
  const value = structuredContent ?? jsonOrText(said);
  if (saved.length === 0) return value;
  // With nothing else said, the block is returned unchanged, so a single attachment object is not
  // wrapped in an array.
  if (saved.length === 1 && value === '') return saved[0]?.value;
  // Attachments need an object to sit in, so a text like 'Two pages.' becomes `{ text: 'Two
  // pages.' }`.
  const data = isPlainRecord(value) ? value : { ...(said && { text: said }) };
  // `flatMap` takes a lone attachment as well as an array, and the data's own come first:
  // `['a.pdf']` and then `PDF` give `['a.pdf', PDF]`.
  const attachments = [data, ...saved.map((block) => fieldsOf(block.value))].flatMap(
    (part) => part['attachments'] ?? [],
  );
  return { ...data, attachments };
}

function holdsOnlyAttachments(value: unknown): boolean {
  return isPlainRecord(value) && Object.keys(value).join() === 'attachments';
}

/**
 * Text that does not parse is an ordinary answer here, so the failure is swallowed and the text
 * itself returned.
 */
function jsonOrText(text: string): unknown {
  try {
    return parseExactJson(text);
  } catch {
    return text;
  }
}

export function computerScriptValue(result: unknown): unknown {
  const { isError, structuredContent } = fieldsOf(result);
  const text = textsOf(result).join('\n');
  if (isError === true) throw new Error(text || 'The computer tool failed.');
  // The joined text is spread last, so it replaces a `text` field of the structured data, but only
  // when it is not empty.
  return isPlainRecord(structuredContent) ? { ...structuredContent, ...(text && { text }) } : text;
}

export function productScriptValue(envelope: unknown): unknown {
  if (!isPlainRecord(envelope)) return envelope;
  const { schemaVersion: _version, ok, ...value } = envelope;
  // Only an explicit `false` is a failure; an envelope without `ok` passes as data.
  if (ok !== false) return value;
  const { message, issues, code } = fieldsOf(value['error']);
  const details = itemsOf(issues)
    .slice(0, MAX_ISSUES)
    .map(fieldsOf)
    .map((issue) => `${String(issue['field'])}: ${String(issue['message'])}`);
  // The inner `words` turns a missing or non-string message into '', which lets the fallback
  // sentence take its place.
  throw new Error(words(words(message) || 'The Ostrel tool failed.', ...details, coded(code)));
}

export function templateScriptValue(answer: unknown): unknown {
  const result = TemplateResultSchema.safeParse(answer).data;
  if (!result) throw new Error("The template tool's answer could not be read.");
  if (result.ok) {
    const { ok: _ok, ...value } = result;
    return value;
  }
  const { message, issues, code } = result.error;
  const details = issues
    .slice(0, MAX_ISSUES)
    .map((issue) =>
      words(issue.path && `${issue.path}:`, issue.message !== message && issue.message, issue.hint),
    );
  throw new Error(words(message, ...details, coded(code)));
}

/** A note to the agent, joined to the data, would make plain text of both. */
function textsOf(result: unknown): string[] {
  return itemsOf(fieldsOf(result)['content'])
    .map(fieldsOf)
    .flatMap(({ type, text }) =>
      type === 'text' && typeof text === 'string' && text !== TEMPORARY_DOWNLOAD_NOTE ? [text] : [],
    );
}
