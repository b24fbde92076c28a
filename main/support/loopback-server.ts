import { once } from 'node:events';
import {
  createServer,
  type IncomingMessage,
  type Server,
  type ServerOptions,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { singleHeader } from './bearer.ts';

export const LOOPBACK_HOST = '127.0.0.1';

export interface LoopbackExchange {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  /** Aborts when the client leaves before the whole answer, or the server closes. */
  readonly signal: AbortSignal;
}

export interface LoopbackServerOptions {
  readonly handle: (exchange: LoopbackExchange) => Promise<void> | void;
  /** Answers a request whose Host is not this server's address (DNS rebinding). By default a bare 403. */
  readonly refuseHost?: (exchange: LoopbackExchange) => void;
  /** Hears what `handle` threw. The client gets a bare 500 unless this answers, or a cut if the answer had begun. */
  readonly onError?: (error: unknown, exchange: LoopbackExchange) => void;
  /** By default any free one. */
  readonly port?: number;
  /** Node's limits and timeouts. */
  readonly http?: ServerOptions;
}

/** An HTTP server for other processes on this computer. Checking the bearer is the handler's first job. */
export class LoopbackServer {
  readonly port: number;
  readonly origin: string;
  /** For limits that Node only takes as properties, and for upgrades. */
  readonly http: Server;
  #closed: Promise<void> | undefined;

  private constructor(http: Server) {
    this.http = http;
    this.port = (http.address() as AddressInfo).port;
    this.origin = `http://${LOOPBACK_HOST}:${this.port}`;
  }

  static async start(options: LoopbackServerOptions): Promise<LoopbackServer> {
    const http = createServer({ noDelay: true, ...options.http });
    await once(http.listen({ host: LOOPBACK_HOST, port: options.port ?? 0, exclusive: true }), 'listening');
    const server = new LoopbackServer(http);
    const host = `${LOOPBACK_HOST}:${server.port}`;
    http.on('request', (request, response) => void serve(options, host, request, response));
    return server;
  }

  /** Stops listening and cuts every connection, which aborts the signals of running exchanges. */
  close(): Promise<void> {
    this.#closed ??= new Promise((resolve) => {
      this.http.close(() => resolve());
      this.http.closeAllConnections();
    });
    return this.#closed;
  }
}

async function serve(
  { handle, refuseHost, onError }: LoopbackServerOptions,
  host: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const left = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) left.abort();
  });
  const exchange = { request, response, signal: left.signal };
  try {
    if (singleHeader(request, 'host') === host) await handle(exchange);
    else if (refuseHost) refuseHost(exchange);
    else response.writeHead(403, { connection: 'close' }).end();
  } catch (error) {
    onError?.(error, exchange);
    if (!response.headersSent) response.writeHead(500, { connection: 'close' }).end();
    else if (!response.writableEnded) response.destroy();
  }
}

/** The whole body, or null when it is declared or grows beyond the limit. The connection stays fit for a refusal. */
export async function readRequestBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | null> {
  if (Number(request.headers['content-length']) > maxBytes) return null;
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.byteLength;
    if (size > maxBytes) break;
    chunks.push(chunk);
  }
  if (size <= maxBytes) return Buffer.concat(chunks, size);
  request.resume();
  return null;
}

export function sendJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  headers: Readonly<Record<string, string>> = {},
): void {
  const body = Buffer.from(JSON.stringify(value));
  response
    .writeHead(status, {
      'content-type': 'application/json; charset=utf-8',
      'content-length': body.byteLength,
      'cache-control': 'no-store',
      ...headers,
    })
    .end(body);
}
