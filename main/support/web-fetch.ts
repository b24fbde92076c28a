// What agents and their scripts fetch comes from the web or the intranet, never from this computer.
import { lookup, type LookupAddress, type LookupOptions } from 'node:dns';
import { isIPv6 } from 'node:net';
import { isBrowserUrl } from '../contracts/safety/web-addresses.ts';
import { once } from './once.ts';

export const CLOSED_ADDRESS =
  'This address leads to this computer or to the credentials of a cloud machine. Agents may not fetch it.';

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
