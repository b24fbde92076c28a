import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { Agent, get } from 'node:https';
import { Readable } from 'node:stream';
import { getCACertificates } from 'node:tls';
import type { DownloadFetch } from '../../support/managed-download/transfer.ts';
import type { Environment } from '../process/environment.ts';

const BODILESS_STATUSES = new Set([204, 205, 304]);

/** GET requests that work on company networks: through the configured proxy, trusting the system's certificates. */
export function systemNetworkFetch(environment: Environment): DownloadFetch {
  let agent: Agent | undefined;
  return async (url, { signal, headers }) => {
    signal.throwIfAborted();
    agent ??= new Agent({
      ca: [...getCACertificates('default'), ...getCACertificates('system')],
      proxyEnv: { ...environment },
    });
    const request = get(url, { agent, headers, signal });
    // Once the answer has begun, a failure reaches the reader of its body.
    request.on('error', () => undefined);
    const [answer] = (await once(request, 'response', { signal })) as [IncomingMessage];
    const status = answer.statusCode ?? 0;
    const fields = Object.entries(answer.headersDistinct).flatMap(([name, values = []]) =>
      values.map((value): [string, string] => [name, value]),
    );
    if (BODILESS_STATUSES.has(status)) answer.destroy();
    const body = answer.destroyed ? null : (Readable.toWeb(answer) as ReadableStream<Uint8Array>);
    return new Response(body, { status, headers: fields });
  };
}
