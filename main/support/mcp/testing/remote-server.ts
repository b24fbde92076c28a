/*
 * Runs a small JSON-RPC server over HTTP on a free loopback port for one test and returns its type
 * and URL once it listens. The test's callback supplies the results, and the server closes when
 * the test finishes.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

/** A remote server whose answers are the test's, but for the handshake. */
export async function remoteServer(list: (response: ServerResponse, method: string) => object | void) {
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { id, method, params } = (request.method === 'POST' ? await json(request) : {}) as any;
    // A message without an id is a notification and expects no result; a request other than POST
    // gets here with an empty object and is refused.
    if (id === undefined) return void response.writeHead(request.method === 'POST' ? 202 : 405).end();
    const info = {
      protocolVersion: params?.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'x', version: '1' },
    };
    // Called for `initialize` too, where any object lets the handshake through. Returning nothing
    // leaves the response to the callback.
    const listed = list(response, method);
    if (!listed) return;
    const result = method === 'initialize' ? info : listed;
    response
      .writeHead(200, { 'content-type': 'application/json' })
      .end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  };
  const server = createServer((...exchange) => void answer(...exchange)).listen(0, '127.0.0.1');
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return { type: 'remote', url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}
