import https, { type RequestOptions } from 'node:https';
import { Readable } from 'node:stream';
import { raceSignal } from '../../support/wait.ts';

const IDLE_TIMEOUT_MS = 30_000;

export interface PinnedRequest {
  readonly url: URL;
  /** The IP address that was checked. The host's name is not looked up again. Null has the proxy find the host. */
  readonly address: string | null;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly signal: AbortSignal;
}

/** One request on a connection of its own. The certificate must be valid for the URL's host. */
export function pinnedRequest(
  { url, address, method, headers, signal }: PinnedRequest,
  connection: Pick<RequestOptions, 'port' | 'ca'> = {},
): Promise<Response> {
  const answered = new Promise<Response>((resolve, reject) => {
    const outgoing = https.request({
      ...connection,
      host: address ?? url.hostname,
      servername: url.hostname,
      agent: address === null ? https.globalAgent : false,
      method,
      path: url.pathname + url.search,
      headers: { ...headers, host: url.hostname },
      timeout: IDLE_TIMEOUT_MS,
      signal,
    });
    outgoing.on('error', reject);
    outgoing.on('timeout', () => outgoing.destroy(new Error('preview-resource-idle')));
    outgoing.on('response', (incoming) => {
      try {
        const received = Object.entries(incoming.headersDistinct)
          .filter(([name]) => !name.startsWith('set-cookie'))
          .map(([name, values = []]): [string, string] => [name, values.join(', ')]);
        const body = method === 'HEAD' ? null : (Readable.toWeb(incoming) as ReadableStream<Uint8Array>);
        resolve(new Response(body, { status: incoming.statusCode ?? 502, headers: received }));
        if (!body) incoming.resume();
      } catch (cause) {
        outgoing.destroy();
        reject(new Error('preview-resource-response', { cause }));
      }
    });
    outgoing.end();
  });
  // While a proxy makes the connection, the request itself hears neither an abort nor its timeout.
  return raceSignal(answered, signal);
}
