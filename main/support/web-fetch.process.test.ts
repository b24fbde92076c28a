/*
 * Starts a real HTTP server on this machine and asks `webFetch` for it by several addresses and
 * names. Those that lead back to the machine must fail with `CLOSED_ADDRESS`, while its address on
 * the network must answer.
 */
import { lookup } from 'node:dns/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { once } from 'node:events';
import { hostname, networkInterfaces } from 'node:os';
import { expect, onTestFinished, test } from 'vitest';
import { CLOSED_ADDRESS, webFetch } from './web-fetch.ts';

/**
 * Gives the body, or why there is none. `fetch` wraps an error from the lookup or the dispatcher
 * as its cause, while the check before the fetch throws directly.
 */
const reason = (address: string) =>
  webFetch(address, {}).then(
    async (response) => response.text(),
    (error: Error) => (error.cause instanceof Error ? error.cause.message : error.message),
  );

test('nothing on this computer is fetched, by address, by name or behind a redirect', async () => {
  const server = createServer((request, response) => {
    if (request.url === '/') return void response.end('here');
    response.writeHead(302, { location: 'http://169.254.169.254/latest/meta-data' }).end();
  }).listen(0);
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // Most machines know themselves by a name that says nothing of the kind.
  const isOwn = await lookup(hostname()).then(
    ({ address }) => address.startsWith('127.'),
    () => false,
  );
  // 2130706433 is 127 × 2^24 + 1, which URL parsing turns into 127.0.0.1.
  for (const host of ['127.0.0.1', 'localhost', '[::1]', '2130706433', ...(isOwn ? [hostname()] : [])])
    expect([host, await reason(`http://${host}:${port}/`)]).toEqual([host, CLOSED_ADDRESS]);

  // The intranet stays open. A machine without a network has nothing else to try this with.
  const own = Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .find(({ family, internal }) => family === 'IPv4' && !internal);
  if (!own) return;
  expect(await reason(`http://${own.address}:${port}/`)).toBe('here');
  // The line above shows that the first hop is open, so the refusal here comes from the redirect's
  // target.
  expect(await reason(`http://${own.address}:${port}/away`)).toBe(CLOSED_ADDRESS);
});
