// What tools answer, as a script wants it: the data, or an error that it can catch.
import { TEMPORARY_DOWNLOAD_NOTE } from '../../cloud-client/transfers.ts';
import { TemplateResultSchema } from '../../contracts/templates/results.ts';
import { fieldsOf, isPlainRecord, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { parseExactJson } from '../../support/exact-json.ts';

const MAX_ISSUES = 5;

const words = (...parts: readonly unknown[]) =>
  parts.filter((part) => typeof part === 'string' && part).join(' ');
const coded = (code: unknown) => typeof code === 'string' && `(${code})`;

export function toolArguments(input: unknown): PlainRecord {
  if (!isPlainRecord(input)) throw new Error('Tool arguments must be an object.');
  return input;
}

export function connectorScriptValue(answer: unknown): unknown {
  const { isError, error, structuredContent } = fieldsOf(answer);
  const text = textOf(answer);
  if (isError === true) {
    const { message, recovery, code } = fieldsOf(error);
    throw new Error(words(message, recovery, coded(code)) || text || 'The connector tool failed.');
  }
  if (structuredContent !== undefined) return structuredContent;
  try {
    return parseExactJson(text);
  } catch {
    return text;
  }
}

export function computerScriptValue(result: unknown): unknown {
  const { isError, structuredContent } = fieldsOf(result);
  const text = textOf(result);
  if (isError === true) throw new Error(text || 'The computer tool failed.');
  return isPlainRecord(structuredContent) ? { ...structuredContent, ...(text && { text }) } : text;
}

export function productScriptValue(envelope: unknown): unknown {
  if (!isPlainRecord(envelope)) return envelope;
  const { schemaVersion: _version, ok, ...value } = envelope;
  if (ok !== false) return value;
  const { message, issues, code } = fieldsOf(value['error']);
  const details = itemsOf(issues)
    .slice(0, MAX_ISSUES)
    .map(fieldsOf)
    .map((issue) => `${String(issue['field'])}: ${String(issue['message'])}`);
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
function textOf(result: unknown): string {
  return itemsOf(fieldsOf(result)['content'])
    .map(fieldsOf)
    .flatMap(({ type, text }) =>
      type === 'text' && typeof text === 'string' && text !== TEMPORARY_DOWNLOAD_NOTE ? [text] : [],
    )
    .join('\n');
}
