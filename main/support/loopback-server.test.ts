/*
 * Sends real HTTP requests to one shared `LoopbackServer` and checks the status of each answer.
 * The handler itself gives 200, 401 and 413, while 403 and 500 come from the server around it. The
 * last test follows the abort signal that the handler receives.
 */
import { once } from 'node:events';
import { request, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import { afterAll, expect, test } from 'vitest';
import { createSecret, hasBearer } from './bearer.ts';
import { LoopbackServer, readRequestBody, sendJson } from './loopback-server.ts';

const token = createSecret('test_');
const authorization = `Bearer ${token}`;
const signals: AbortSignal[] = [];
const server = await LoopbackServer.start({
  async handle({ request: call, response, signal }) {
    if (!hasBearer(call, token)) return sendJson(response, 401, {});
    if (call.url === '/throw') throw new Error('fault');
    // Leaves the response open, so that the exchange lasts until the client goes.
    if (call.url === '/wait') return void signals.push(signal);
    sendJson(response, (await readRequestBody(call, 10)) ? 200 : 413, {});
  },
});
afterAll(() => server.close());

const send = (path: string, headers: Record<string, string | string[]>) =>
  request(server.origin + path, { method: 'POST', headers: headers as OutgoingHttpHeaders });

test.each<[string, number, Record<string, string | string[]>, string, string?]>([
  ['a body at the limit', 200, { authorization }, 'x'.repeat(10)],
  ['a streamed body above it', 413, { authorization }, 'x'.repeat(200_000)],
  ['a declared body above it', 413, { authorization, 'content-length': '11' }, 'x'.repeat(11)],
  ['another host name', 403, { authorization, host: `localhost:${server.port}` }, ''],
  ['another bearer', 401, { authorization: `Bearer ${createSecret('test_')}` }, ''],
  ['two bearers', 401, { authorization: [authorization, authorization] }, ''],
  ['a handler that throws', 500, { authorization }, '', '/throw'],
])('%s is answered %i', async (_name, status, headers, body, path = '/') => {
  const call = send(path, headers);
  // Written before `end`, a body goes out in chunks unless the headers declare its length, which
  // separates the two cases above the limit.
  call.write(body);
  const [response] = (await once(call.end(), 'response')) as [IncomingMessage];
  expect(response.resume().statusCode).toBe(status);
});

test('a client that leaves aborts its exchange', async () => {
  const call = send('/wait', { authorization }).end();
  // Waits until the handler runs and its signal is still unaborted; a client that left sooner
  // might never reach it.
  await expect.poll(() => signals.map(({ aborted }) => aborted)).toEqual([false]);
  // Destroying a request without a response emits an error, which would be uncaught without this
  // listener.
  call.on('error', () => undefined).destroy();
  await expect.poll(() => signals[0]?.aborted).toBe(true);
});
