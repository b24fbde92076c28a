/*
 * Reads and writes the envelope around an operation's answer: a success with its value and an
 * optional account of what is missing, or a failure with an issue and, if something was saved, a
 * commit receipt. Parsing checks the size, then the shape, then the value, while serializing keeps
 * only the known keys. For an outgoing answer the two are chained.
 */
import {
  COMMITTED_RESOURCES,
  MAX_UNREADABLE_ENTRIES,
  PRODUCT_ISSUES,
  type CommitReceipt,
  type ProductResult,
} from '../product/result.ts';
import {
  MAX_PRODUCT_AGGREGATE_JSON_CHARS,
  ProductContractError,
  asRecord,
  assertJsonBound,
  boundedString,
  exactKeys,
  list,
  named,
  oneOf,
  optional,
  parseBoolean,
  parseId,
  parseRevision,
  record,
  text,
  whole,
} from './primitives/index.ts';

export const parseCommitReceipt: (value: unknown) => CommitReceipt = record({
  resource: named('saved resource', oneOf(COMMITTED_RESOURCES)),
  id: named('saved resource id', parseId),
  revision: optional(parseRevision),
});

const parseFailure = record({
  // The caller has already compared ok with false, so this only gives the type.
  ok: (value): false => value as false,
  issue: named('product issue', oneOf(PRODUCT_ISSUES)),
  message: text(512),
  retryable: parseBoolean,
  commit: optional(parseCommitReceipt),
});

const parseMissing = record({
  unreadable: named('unreadable entries', list(text(512), MAX_UNREADABLE_ENTRIES)),
  cut: whole(0),
});

export function parseProductResult<Value>(
  value: unknown,
  parseValue: (value: unknown) => Value,
  longest: number = MAX_PRODUCT_AGGREGATE_JSON_CHARS,
): ProductResult<Value> {
  // Measured first, so an oversized response is refused before its fields are read.
  assertJsonBound(value, longest, 'Product response');
  const result = asRecord(value);
  if (result.ok === true) {
    const { missing } = result;
    exactKeys(result, ['ok', 'value', ...(missing === undefined ? [] : ['missing'])]);
    const value = parseValue(result.value);
    return missing === undefined ? { ok: true, value } : { ok: true, value, missing: parseMissing(missing) };
  }
  if (result.ok !== false) throw new ProductContractError('Product result status is invalid');
  const saved = result.issue === 'saved';
  // A commit receipt and the issue 'saved' come together or not at all. With 'saved' and no
  // commit, true is compared with false and the result is refused, as is a saved result marked
  // retryable.
  if (saved !== (result.commit !== undefined) || (saved && result.retryable !== false)) {
    throw new ProductContractError('Saved results require a non-retryable commit receipt');
  }
  return parseFailure(result);
}

/** The wire form of a result: only the keys of the contract, and the value as its serializer writes it. */
export function serializeProductResult<Value>(
  result: ProductResult<Value>,
  serialize: (value: Value) => unknown,
): ProductResult<unknown> {
  if (result.ok) {
    const { missing } = result;
    return { ok: true, value: serialize(result.value), ...(missing && { missing }) };
  }
  const { issue, message, retryable, commit } = result;
  return {
    ok: false,
    issue,
    message: boundedString(message, 'message', 512),
    retryable,
    ...(commit && { commit: parseCommitReceipt(commit) }),
  };
}

/** What may leave for the window: exactly what the parser accepted and rebuilt, in wire form. */
export function validatedResult<Value>(
  result: ProductResult<Value>,
  parseValue: (value: unknown) => Value,
  serialize: (value: Value) => unknown,
  longest?: number,
): ProductResult<unknown> {
  // The parser expects wire form and returns the parsed value, so the result is serialized, parsed
  // and serialized again. An undefined longest falls back to the parser's default limit.
  return serializeProductResult(
    parseProductResult(serializeProductResult(result, serialize), parseValue, longest),
    serialize,
  );
}
