/*
 * Builds the URL and body of a request from an operation and the tool's arguments. Arguments can
 * fill path segments, query values and the body, while the origin stays the operation's own;
 * whatever does not fit is thrown here, before a request exists.
 */
import {
  PATH_PLACEHOLDER,
  queryEntries,
  type ApiOperation,
} from '../../../contracts/connectors/definition-shape.ts';
import type { PlainRecord } from '../../../contracts/values/records.ts';
import { ApiConnectorError } from '../errors.ts';
import { requestBody } from '../send.ts';

/** A parameter may be called "constructor", and must then not find the inherited one. */
export function argumentOf(values: PlainRecord, name: string | undefined): unknown {
  return name !== undefined && Object.hasOwn(values, name) ? values[name] : undefined;
}

function encodedSegment(value: unknown): string {
  // The value must be a single segment: "a b?c#d" is encoded, but "a/b" and ".." are refused,
  // since encoding leaves dots alone and the URL parser would climb a level. Lone surrogates are
  // refused because encodeURIComponent throws on them.
  const isSegment = typeof value === 'string' && /^(?!\.\.?$)[^/\\\0-\x1f\x7f]+$/.test(value);
  if (!isSegment || !value.isWellFormed()) throw new ApiConnectorError('invalid_arguments');
  return encodeURIComponent(value);
}

export function buildHttpJsonTarget(
  operation: ApiOperation,
  values: PlainRecord,
  allowedOrigins: readonly string[],
): { url: URL; body: string | undefined } {
  const { origin } = operation;
  if (!allowedOrigins.includes(origin)) throw new ApiConnectorError('destination_denied');
  const path = operation.path.replaceAll(PATH_PLACEHOLDER, (_, name: string) =>
    encodedSegment(argumentOf(values, name)),
  );
  const url = URL.parse(path, origin);
  // A path starting with two slashes would be read as naming another host.
  if (url?.origin !== origin || !/^\/(?!\/)/.test(path)) throw new ApiConnectorError('destination_denied');

  for (const { argument, name } of queryEntries(operation)) {
    const value = argumentOf(values, argument);
    if (value === undefined) continue;
    if (typeof value !== 'string' && typeof value !== 'number' && typeof value !== 'boolean') {
      throw new ApiConnectorError('invalid_arguments');
    }
    url.searchParams.set(name, String(value));
  }
  // Set last, so a fixed value replaces an argument's value of the same name.
  for (const [name, value] of Object.entries(operation.fixedQuery ?? {})) url.searchParams.set(name, value);

  const body = argumentOf(values, operation.bodyArgument);
  return { url, body: body === undefined ? undefined : requestBody(body) };
}
