/*
 * Sends one connector request over Node's HTTP client and turns the answer into a web `Response`.
 * The addresses are fixed beforehand by the endpoint, so no name is looked up here. `exchange`
 * settles once the headers are there, while the abort listener stays until the request closes.
 * `toResponse` then wraps the message, unpacks it where needed and lets the reader's pace govern
 * the socket. A body that is not wanted is drained or cut, which decides whether the socket can be
 * used again.
 */
import http, { type ClientRequest, type IncomingMessage } from 'node:http';
import https from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import process from 'node:process';
import type { SecureContext, TLSSocket } from 'node:tls';
import type { ConnectorRequest } from '../../api/send.ts';
import { LocalConnectorNetworkError } from './destination.ts';
import type { Endpoint } from './routes.ts';

/** Servers drop idle connections sooner or later, and a request that meets the drop is not sent again. */
const IDLE_TIMEOUT_MS = 15_000;

/** One request at a time over one socket, since a Windows login belongs to the socket that it was made on. */
export class Connection {
  /**
   * Called when the first HTTPS agent is made; later requests reuse that context.
   */
  readonly #trust: () => SecureContext;
  readonly #agents = new Map<string, http.Agent>();

  constructor(trust: () => SecureContext) {
    this.#trust = trust;
  }

  /** An abort also fails the body of the returned message, with the signal's reason. */
  exchange(request: ConnectorRequest, endpoint: Endpoint, signal: AbortSignal): Promise<IncomingMessage> {
    signal.throwIfAborted();
    const outgoing = this.#open(request, endpoint);
    return new Promise((resolve, reject) => {
      let incoming: IncomingMessage | undefined;
      const abort = () => {
        // Rejects before destroying, so the caller gets the signal's reason and not the socket
        // error that follows.
        reject(signal.reason);
        (incoming ?? outgoing).destroy(signal.reason as Error);
      };
      signal.addEventListener('abort', abort, { once: true });
      outgoing.once('close', () => {
        signal.removeEventListener('abort', abort);
        // An answer that switches protocols ends the request without a response or an error.
        if (!incoming) reject(new Error('connector_transport_failed'));
      });

      // Tells a connection that never opened from one that broke. Before it opens the request
      // cannot have reached the server; afterwards it may have, and the error is passed on
      // unchanged. A reused socket is open from the start and emits no second `connect`.
      let isConnected = false;
      outgoing.once('socket', (socket) => {
        isConnected = outgoing.reusedSocket;
        if (!isConnected) socket.once('connect', () => (isConnected = true));
      });
      outgoing.on('error', (error) => {
        // Tested first because the socket is connected by then, and the failure would otherwise
        // look like a broken transfer.
        const isUntrusted = Boolean((outgoing.socket as TLSSocket | null)?.authorizationError);
        if (isUntrusted) reject(new LocalConnectorNetworkError('certificate_untrusted', error));
        else reject(isConnected ? error : new LocalConnectorNetworkError('connect_failed', error));
      });
      outgoing.once('response', (message) => {
        incoming = message;
        resolve(message);
      });
      outgoing.end(request.body);
    });
  }

  close(): void {
    for (const agent of this.#agents.values()) agent.destroy();
  }

  #open({ url, method, headers, body }: ConnectorRequest, { addresses, port }: Endpoint): ClientRequest {
    const all = addresses.map((address) => ({ address, family: isIP(address) }));
    // Ignores the name and hands over the endpoint's addresses, so the connection goes where the
    // route says. `nextTick` keeps the answer asynchronous, as a real lookup is.
    const lookup: LookupFunction = (_name, _options, answer) => process.nextTick(answer, null, all);
    const name = url.hostname.replaceAll(/[[\]]/g, '');
    // A name stays the `host`, since TLS checks the certificate against it. Node does no lookup
    // for a literal address, so there the endpoint's first address is put in directly. The `host`
    // header keeps the URL's own host and port even where the endpoint's port differs.
    const options = {
      method,
      host: isIP(name) ? addresses[0] : name,
      port,
      path: url.pathname + url.search,
      headers: {
        ...headers,
        host: url.host,
        ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
      },
      agent: this.#agent(url.protocol),
      lookup,
      autoSelectFamily: true,
    };
    return url.protocol === 'https:' ? https.request(options) : http.request(options);
  }

  #agent(protocol: string): http.Agent {
    let agent = this.#agents.get(protocol);
    if (!agent) {
      const pool = { keepAlive: true, maxSockets: 1, timeout: IDLE_TIMEOUT_MS };
      agent =
        protocol === 'https:'
          ? new https.Agent({ ...pool, secureContext: this.#trust() })
          : new http.Agent(pool);
      this.#agents.set(protocol, agent);
    }
    return agent;
  }
}

const STATUSES_WITHOUT_BODY = new Set([204, 205, 304]);

/** A redirect comes without its body, and nobody follows it. */
export function toResponse(message: IncomingMessage): Response {
  // Without a status, or with one such as 999, the `Response` constructor throws, and the message
  // is destroyed below.
  const { rawHeaders, statusCode: status = 0 } = message;
  try {
    const headers = new Headers();
    // Raw headers alternate between name and value. Appending keeps repeated headers, such as
    // several cookies.
    for (let index = 0; index < rawHeaders.length; index += 2) {
      headers.append(rawHeaders[index] ?? '', rawHeaders[index + 1] ?? '');
    }
    const hasBody = !STATUSES_WITHOUT_BODY.has(status) && (status < 300 || status >= 400);
    if (!hasBody) dropBody(message);
    // The body is built first, so headers that `unpacked` deletes are gone before the `Response`
    // copies them.
    return new Response(hasBody ? unpacked(bodyOf(message), headers) : null, { status, headers });
  } catch (error) {
    message.destroy();
    throw error;
  }
}

const ENCODINGS: ReadonlyMap<string, 'brotli' | 'deflate' | 'gzip'> = new Map([
  ['gzip', 'gzip'],
  ['x-gzip', 'gzip'],
  ['deflate', 'deflate'],
  ['br', 'brotli'],
]);

/** As a browser does. Whoever reads the body bounds what comes out of it. */
function unpacked(body: ReadableStream<Uint8Array>, headers: Headers): ReadableStream<Uint8Array> {
  const format = ENCODINGS.get(headers.get('content-encoding')?.trim().toLowerCase() ?? '');
  if (!format) return body;
  // Both headers describe the packed bytes and would be wrong for what the reader gets.
  headers.delete('content-encoding');
  headers.delete('content-length');
  return body.pipeThrough(new DecompressionStream(format as 'gzip') as never);
}

/** Keeps the connection where all of the body has arrived. */
function dropBody(message: IncomingMessage): void {
  // Waiting for the rest could take forever with a body that has no end, so an incomplete one
  // costs the socket.
  if (message.complete) message.resume();
  else message.destroy();
}

function bodyOf(message: IncomingMessage): ReadableStream<Uint8Array> {
  let isCancelled = false;
  return new ReadableStream({
    start(controller) {
      message.on('data', (chunk: Buffer) => {
        // Chunks may still arrive after a cancel, and adding one to a cancelled stream would
        // throw.
        if (isCancelled) return;
        controller.enqueue(chunk);
        // The queue holds one chunk by default: after the first the desired size is 0, after the
        // second it is -1 and the socket pauses. `pull` resumes it once the reader has caught up.
        if ((controller.desiredSize ?? 0) < 0) message.pause();
      });
      message.once('end', () => {
        if (!isCancelled) controller.close();
      });
      message.on('error', (error) => controller.error(error));
    },
    pull: () => void message.resume(),
    cancel() {
      isCancelled = true;
      dropBody(message);
    },
  });
}
