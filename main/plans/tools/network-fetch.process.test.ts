/*
 * Sends real requests to a local HTTPS feed, at first directly and then through a small proxy that
 * notes each tunnel it is asked for. The steps depend on their order: the untrusted certificate
 * has to fail before it is made a default one. After that come a redirect that must be handed back
 * unfollowed and a stalled body that must be aborted.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import path from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { UpdateFeedServer } from '../../../standins/update-feed/feed.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { systemNetworkFetch } from './network-fetch.ts';

test('a download goes through the proxy to a trusted host only, follows no redirect and can be stopped', async () => {
  const certificate = path.join(testFolder(), 'feed.pem');
  const feed = await UpdateFeedServer.start('1.0.0', certificate);
  const tunnels: unknown[] = [];
  // Just the port of the requested target is used, as the feed runs on this computer. An error on
  // either side closes the other.
  const proxy = createServer().on('connect', (request, client) => {
    tunnels.push(request.url);
    const server = connect(Number(request.url?.split(':')[1]), '127.0.0.1');
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    for (const [from, to] of [
      [client, server],
      [server, client],
    ] as const)
      from.on('error', () => to.destroy()).pipe(to);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const trusted = getCACertificates('default');
  // The default certificates belong to the whole process, so they are put back for later tests.
  onTestFinished(async () => {
    setDefaultCACertificates(trusted);
    proxy.close();
    await feed.close();
  });
  const url = new URL('/tool', feed.url);
  const stop = new AbortController();
  const init = { signal: stop.signal, redirect: 'manual', headers: {} } as const;
  feed.publish('/tool', 'the whole tool');
  await expect(systemNetworkFetch({})(url, init)).rejects.toThrow(/certificate/);

  setDefaultCACertificates([readFileSync(certificate, 'utf8')]);
  // A new fetch is needed, because the earlier one built its agent, certificates included, on its
  // first request.
  const fetch = systemNetworkFetch({
    HTTPS_PROXY: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
  });
  feed.fail('/tool', 'redirect', 'stall');
  expect((await fetch(url, init)).headers.get('location')).toBe('/tool?moved');
  const stalled = (await fetch(url, init)).text();
  // The headers have arrived by now, so the abort has to surface in the reading of the body.
  stop.abort();
  await expect(stalled).rejects.toThrow(/abort/i);
  expect(new Set(tunnels)).toEqual(new Set([url.host]));
});
