// What agents and their scripts fetch comes from the web or the intranet, never from this computer.
import { lookup, type LookupAddress, type LookupOptions } from 'node:dns';
import { isIPv6 } from 'node:net';
import { isBrowserUrl } from '../contracts/safety/web-addresses.ts';
import { once } from './once.ts';

export const CLOSED_ADDRESS =
  'This address leads to this computer or to the credentials of a cloud machine. Agents may not fetch it.';

const REASONS: ReadonlyMap<string, string> = new Map([
  ['ENOTFOUND', 'the address could not be found (DNS)'],
  ['EAI_AGAIN', 'the address could not be found (DNS)'],
  ['ECONNREFUSED', 'the server refused the connection'],
  ['ECONNRESET', 'the server closed the connection'],
  ['UND_ERR_SOCKET', 'the server closed the connection'],
  ['UND_ERR_ABORTED', 'the network’s proxy refused the connection'],
  ['UND_ERR_CONNECT_TIMEOUT', 'the server did not accept a connection within 10 s'],
  ['UND_ERR_HEADERS_TIMEOUT', 'the server stopped answering'],
  ['UND_ERR_BODY_TIMEOUT', 'the server stopped answering'],
]);

export type WebFetch = (address: string, init: RequestInit) => Promise<Response>;

/** Also a redirect, and without a proxy the address behind a name, must lead to a place that is open to agents. */
export const webFetch: WebFetch = async (address, init) => {
  if (!isBrowserUrl(address)) throw new Error(CLOSED_ADDRESS);
  const { fetch, dispatcher } = await connections();
  return fetch(address, { ...init, dispatcher } as object) as unknown as Promise<Response>;
};

/** Loaded by the first fetch, since most chats make none. */
const connections = once(async () => {
  const { EnvHttpProxyAgent, fetch } = await import('undici');
  const dispatcher = new EnvHttpProxyAgent({ connect: { lookup: openLookup } }).compose(
    (dispatch) => (options, handler) => {
      if (!isBrowserUrl(String(options.origin))) throw new Error(CLOSED_ADDRESS);
      return dispatch(options, handler);
    },
  );
  return { fetch, dispatcher };
});

type LookupAnswer = (
  error: NodeJS.ErrnoException | null,
  address: string | LookupAddress[],
  family?: number,
) => void;

function openLookup(name: string, options: LookupOptions, answer: LookupAnswer): void {
  lookup(name, { ...options, all: true }, (error, found) => {
    const [first] = found ?? [];
    if (error || !first) return answer(error ?? new Error(`${name} has no address.`), []);
    const isClosed = ({ address }: LookupAddress) =>
      !isBrowserUrl(`http://${isIPv6(address) ? `[${address}]` : address}/`);
    if (found.some(isClosed)) return answer(new Error(CLOSED_ADDRESS), []);
    if (options.all) answer(null, found);
    else answer(null, first.address, first.family);
  });
}

/** Why a request got no answer, without a full stop. */
export function fetchFailure(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown error';
  const cause = error.cause as NodeJS.ErrnoException | undefined;
  const code = cause?.code;
  if (typeof code !== 'string')
    return (cause?.message || error.message || 'unknown error').replace(/\.$/, '');
  return (
    REASONS.get(code) ?? (/^CERT_|^ERR_TLS|SSL/.test(code) ? `the secure connection failed (${code})` : code)
  );
}
