/*
 * Packs the state of a paged read into base64url text and unpacks it again, checking what comes
 * back because it arrives as a caller's argument.
 */
import { QUERY_NAME } from '../../../contracts/connectors/definition-shape.ts';
import { ApiConnectorError } from '../errors.ts';
import { decodeUtf8 } from '../send.ts';

const PAGE_TOKEN_PARAMETERS = 8;
export const MAXIMUM_TOKEN_CHARACTERS = 2048;

export function encodeToken(text: string): string {
  return Buffer.from(text).toString('base64url');
}

export function decodeToken(token: string): string | null {
  try {
    // atob throws on characters outside the alphabet, where Buffer's own base64 decoding would
    // skip them. Its result holds one byte per character, hence latin1.
    return decodeUtf8(Buffer.from(atob(token.replaceAll('-', '+').replaceAll('_', '/')), 'latin1'));
  } catch {
    return null;
  }
}

/** What a next link adds to the operation's own query. The token has no origin or path, so it cannot steer a call. */
export function encodePageToken(link: URL, declared: ReadonlySet<string>): string | undefined {
  // If the operation declares "$filter", a link with "from=3&$filter=x" leaves only "from=3".
  const continuation = [...link.searchParams].filter(([name]) => !declared.has(name));
  if (continuation.length === 0 || continuation.length > PAGE_TOKEN_PARAMETERS) return undefined;
  return encodeToken(new URLSearchParams(continuation).toString());
}

export function decodePageToken(token: string, declared: ReadonlySet<string>): [string, string][] {
  const parameters = [...new URLSearchParams(decodeToken(token) ?? '')];
  const isAllowed = ([name, value]: [string, string]) =>
    QUERY_NAME.test(name) && !declared.has(name) && value.length <= MAXIMUM_TOKEN_CHARACTERS;
  // A declared name is refused, so a token cannot replace an argument's value. Text that does not
  // decode gives no parameters and is refused too.
  if (parameters.length === 0 || parameters.length > PAGE_TOKEN_PARAMETERS || !parameters.every(isAllowed)) {
    throw new ApiConnectorError('invalid_arguments');
  }
  return parameters;
}
