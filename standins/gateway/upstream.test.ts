/*
 * Runs the upstream model against a local server that refuses each request with status 400, and
 * expects the server's reason in the error. The bodies hold that reason in an `error` object, in
 * an `error` string and in a `message` at the top.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { upstreamModel } from './upstream.ts';

const REASON = 'The prompt exceeds the context length.';

test.each([{ error: { message: REASON } }, { error: REASON }, { object: 'error', message: REASON }])(
  "a model server's reason is passed on from %j",
  async (body) => {
    const server = createServer((_, response) => response.writeHead(400).end(JSON.stringify(body)));
    onTestFinished(() => void server.close());
    // Port 0 lets the system pick a free port, which can be read only once the server is
    // listening.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
    const model = upstreamModel({ url, name: 'local' });
    const request = { system: '', entries: [{ kind: 'user', text: 'Hello' }], tools: [] };
    await expect(model(request as never, AbortSignal.timeout(5_000))).rejects.toThrow(REASON);
  },
);
