import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Call, Handler, Reply } from './calls.ts';
import { Refusal } from './errors.ts';

/** The largest file that is sent at once, and a little more. */
const MAX_BODY_BYTES = 51 * 1024 * 1024;
const LOOPBACK_NAMES = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** Decides what becomes of an answer on its way out; the plain server just sends it. */
export type Delivery = (call: Call, answer: () => Promise<Reply>, response: ServerResponse) => Promise<void>;

interface RunningServer {
  readonly origin: string;
  readonly close: () => Promise<void>;
}

/** Serves on the loopback interface alone. Port 0 takes a free one. */
export async function serve(
  port: number,
  handle: Handler,
  deliver: Delivery = sendAnswer,
): Promise<RunningServer> {
  const server = createServer((request, response) => {
    respond(request, response, handle, deliver).catch((error: unknown) => {
      // A caller who went away in the middle of a request is no fault of this server.
      if (request.errored === null) console.error('The backend could not answer a call.', error);
      response.destroy();
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function respond(
  request: IncomingMessage,
  response: ServerResponse,
  handle: Handler,
  deliver: Delivery,
): Promise<void> {
  response.setHeader('x-request-id', randomUUID());
  // A page of the web whose name was pointed at this computer still sends that name.
  const host = (request.headers.host ?? '').replace(/:\d+$/, '').toLowerCase();
  if (!LOOPBACK_NAMES.has(host)) return send(response, { status: 421, body: 'Use the loopback address.' });
  const body = await readBody(request);
  if (body === null) return send(response, { status: 413, body: 'The request is too large.' });
  const url = new URL(request.url ?? '/', 'http://127.0.0.1');
  const left = new AbortController();
  response.once('close', () => response.writableFinished || left.abort());
  const call: Call = {
    method: request.method ?? 'GET',
    path: url.pathname,
    query: url.searchParams,
    headers: request.headers,
    body,
    signal: left.signal,
  };
  await deliver(call, () => answer(call, handle), response);
}

async function answer(call: Call, handle: Handler): Promise<Reply> {
  try {
    return await handle(call);
  } catch (error) {
    if (error instanceof Refusal) {
      return {
        status: error.status,
        headers: { 'content-type': 'application/json; charset=utf-8', ...error.headers },
        body: JSON.stringify(error.body),
      };
    }
    console.error(`${call.method} ${call.path} failed.`, error);
    return { status: 500, body: JSON.stringify({ code: 'XX000', message: 'The backend failed.' }) };
  }
}

async function sendAnswer(_call: Call, reply: () => Promise<Reply>, response: ServerResponse): Promise<void> {
  send(response, await reply());
}

export function send(response: ServerResponse, reply: Reply): void {
  response.writeHead(reply.status, reply.headers);
  if (reply.stream) void sendStream(response, reply.stream);
  else response.end(reply.body);
}

async function sendStream(response: ServerResponse, stream: NonNullable<Reply['stream']>): Promise<void> {
  try {
    for await (const piece of stream) {
      if (response.destroyed) return;
      response.write(piece);
    }
    response.end();
  } catch {
    // What was written still arrives; the missing end tells the caller that the rest never will.
    response.socket?.destroySoon();
  }
}

async function readBody(request: IncomingMessage): Promise<Buffer | null> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size <= MAX_BODY_BYTES) pieces.push(piece);
  }
  return size <= MAX_BODY_BYTES ? Buffer.concat(pieces) : null;
}
