/*
 * Checks the preview policy from single addresses up to a running server. The first tests call the
 * address rules directly. The middle ones drive the remote transport over a fake network that
 * records each request and lets the test choose the answers. The last two open real loopback
 * servers, to see the certificate check and the tab's key, budget and sleep at work.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { get } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../../support/testing/folder.ts';
import { createLocalPreviewBundle } from '../snapshots/bundle.ts';
import { buildPreviewUrl, parseAllowedPreviewUrl } from './addresses.ts';
import { remoteResourceRule } from './allow-list.ts';
import { PreviewRunBudget } from './budgets.ts';
import { BrowserPreviewServer, PREVIEW_KEY_HEADER } from './loopback-server.ts';
import { pinnedRequest, type PinnedRequest } from './pinned-request.ts';
import { isPublicPreviewAddress } from './public-address.ts';
import { previewNetwork, PreviewRemoteTransport } from './remote-transport.ts';
import { createLoopbackCertificate } from '../../../standins/update-feed/certificate.ts';

const hosts = {
  fontStyles: 'styles.test',
  fontFiles: 'fonts.test',
  videos: 'videos.test',
  packages: 'packages.test',
};
const FONT = 'https://fonts.test/s/a.woff2';
const VIDEO = 'https://videos.test/video-files/1/a.mp4';
const MODULE = 'https://packages.test/npm/mermaid@11.17.2/dist/mermaid.esm.min.mjs';
/**
 * Never aborted; it stands in wherever a lifetime or signal is required.
 */
const signal = new AbortController().signal;

// The first row shows the host lower-cased and the default port dropped. The second shows an alias
// folder and the unminified entry both resolved to the pinned module. The mapped addresses expect
// no rule.
test.each([
  [
    'https://STYLES.test:443/css2?family=Inter&display=swap',
    'https://styles.test/css2?family=Inter&display=swap',
  ],
  ['https://packages.test/npm/mermaid@11/dist/mermaid.esm.mjs', MODULE],
  ...[
    'https://styles.test/css2?callback=a',
    'https://styles.test:8443/css',
    'https://a@styles.test/css',
    'https://styles.test/css#a',
    'https://styles.test/css?text=%2F',
    'https://styles.test.evil.test/css',
    'http://styles.test/css',
    `${FONT}?secret`,
    'https://undefined/photo-1',
    'https://packages.test/npm/mermaid@11/dist/mermaid.min.js',
    'https://packages.test/npm/other@1/dist/mermaid.esm.min.mjs',
  ].map((address) => [address, undefined]),
])('%s is fetched from %s', (address = '', expected) => {
  expect(remoteResourceRule(hosts, address)?.url).toBe(expected);
  // None of these addresses is an image, so even the accepted ones are refused when asked for as
  // that kind.
  expect(remoteResourceRule(hosts, address, 'image')).toBeNull();
});

test('a path counts as it is written, not as its address spells it', () => {
  const read = (path: string) => parseAllowedPreviewUrl(buildPreviewUrl('run', path), 'run');
  // The first path has 85 × 6 + 1 = 511 characters and fits the limit of 512, though its
  // percent-encoded form is over 2,600 long. The second is one character too many.
  const [long, tooLong] = [`${'отчёт/'.repeat(85)}а`, 'я'.repeat(513)];
  expect([read(long), read(tooLong), read('a/../b')]).toEqual([long, null, null]);
});

test('only addresses of the internet are public', () => {
  const others =
    '127.0.0.1 10.1.2.3 169.254.169.254 ::1 fe80::1 fc00::1 ::ffff:8.8.8.8 64:ff9b::a00:1 2001:db8::1 2001::1 2001:0:1::1 2002:a00:1:: 3fff::1 a.test';
  const all = ['8.8.8.8', '2001:4860::1', ...others.split(' ')];
  expect(all.filter(isPublicPreviewAddress)).toEqual(['8.8.8.8', '2001:4860::1']);
});

/**
 * Builds a transport with its own budget over a fake network, and exposes the requests that would
 * have gone out and the issues reported.
 */
function transport(
  answer: (request: PinnedRequest, count: number) => Response | Promise<Response>,
  addresses = ['8.8.8.8'],
) {
  const issues: string[] = [];
  const requests: PinnedRequest[] = [];
  const network = {
    hosts,
    lookup: async () => addresses,
    // push returns the new length, so `count` is 1 for the first request, and a request is
    // recorded before its answer is made.
    request: async (sent: PinnedRequest) => answer(sent, requests.push(sent)),
  };
  const remote = new PreviewRemoteTransport(network, {
    lifetime: signal,
    budget: new PreviewRunBudget(),
    onIssue: (code) => issues.push(code),
  });
  return {
    issues,
    requests,
    fetch: (url: string, init?: RequestInit) => remote.fetch(new Request(url, init)),
  };
}

/**
 * The body is three bytes long, which the length and range headers in the cases below either match
 * or contradict.
 */
const reply = (type: string, headers = {}, status = 200) =>
  new Response('abc', { status, headers: { 'content-type': type, ...headers } });
const redirect = (location: string) => new Response(null, { status: 302, headers: { location } });

test.each([
  ['another type', FONT, () => reply('text/html'), 'type'],
  ['a compressed body', FONT, () => reply('font/woff2', { 'content-encoding': 'gzip' }), 'type'],
  ['a body that ends short', FONT, () => reply('font/woff2', { 'content-length': '13' }), 'load-failed'],
  ['a redirect to another host', VIDEO, () => redirect(FONT), 'load-failed'],
  ['endless redirects', FONT, () => redirect('/s/b.woff2'), 'load-failed'],
  [
    'a range that nobody asked for',
    VIDEO,
    () => reply('video/mp4', { 'content-range': 'bytes 0-2/9' }, 206),
    'range',
  ],
  ['other bytes than the pinned ones', MODULE, () => reply('text/javascript'), 'integrity'],
])('%s is refused', async (_what, url, answer, issue) => {
  const { fetch, issues, requests } = transport(answer);
  // A refusal arrives as a 403 response rather than a rejection, and leaves exactly one issue.
  expect([(await fetch(url)).status, issues]).toEqual([403, [`preview-resource-${issue}`]]);
  // One host means that a request did go out, so the answer was what got refused, and that the
  // redirect to another host was not followed.
  expect(new Set(requests.map((sent) => sent.url.host)).size).toBe(1);
});

test('a host with one private address gets no connection, and a POST neither', async () => {
  const { fetch, requests, issues } = transport(() => reply('font/woff2'), ['8.8.8.8', '10.0.0.1']);
  await fetch(FONT);
  await fetch(FONT, { method: 'POST' });
  // No request was recorded, so both were stopped before a connection. The codes differ because
  // the POST is denied as such, while the mixed lookup counts as a failed load.
  expect([requests, issues]).toEqual([[], ['preview-resource-load-failed', 'preview-resource-denied']]);
});

test('a font comes once, without cookies in either direction; a video in pieces of one version', async () => {
  // Three redirects and then the font make four requests. The second fetch adds none, so the total
  // of 4 shows that it came from the cache.
  const fonts = transport((_sent, count) =>
    count < 4 ? redirect('/s/b.woff2') : reply('font/woff2', { 'set-cookie': 'a=b' }),
  );
  await fonts.fetch(FONT, { headers: { cookie: 'secret' } });
  const cached = await fonts.fetch(FONT);
  expect([await cached.text(), cached.headers.has('set-cookie'), fonts.requests.length]).toEqual([
    'abc',
    false,
    4,
  ]);
  expect(Object.keys(fonts.requests[0]!.headers)).toEqual(['accept', 'accept-encoding']);

  // The etag changes with each request, v1 and then v2, as if the video had been replaced between
  // two pieces.
  const videos = transport((_sent, count) =>
    reply('video/mp4', { 'content-range': 'bytes 0-2/9', etag: `v${count}` }, 206),
  );
  const piece = async () => (await videos.fetch(VIDEO, { headers: { range: 'bytes=0-' } })).status;
  expect([await piece(), await piece(), videos.issues]).toEqual([206, 403, ['preview-resource-changed']]);
  // The open range is cut to one piece of 4 MiB, ending at 0 + 4194304 - 1 = 4194303. The first
  // answer's etag goes along as the condition.
  expect(videos.requests[1]?.headers).toMatchObject({ range: 'bytes=0-4194303', 'if-range': 'v1' });
});

test('eight fetches run at once, and one that gives up while it waits frees no place', async () => {
  // Holds the resolvers of unanswered requests, so the fetches keep their places until the test
  // releases one.
  const answers: ((response: Response) => void)[] = [];
  const { fetch, requests } = transport(() => new Promise((resolve) => answers.push(resolve)));
  const leaving = new AbortController();
  // Fetches 0 to 7 take the eight places while 8 and 9 wait; 8 is the one that can be aborted.
  const all = Array.from({ length: 10 }, (_, at) =>
    fetch(`https://fonts.test/s/${at}.ttf`, at === 8 ? { signal: leaving.signal } : {}),
  );
  leaving.abort();
  expect((await all[8])?.status).toBe(403);
  await expect.poll(() => requests).toHaveLength(8);
  answers[0]?.(reply('font/ttf'));
  // Answering one request lets exactly one more start. It is 9, since 8 left the queue without
  // being sent.
  await expect.poll(() => requests.slice(8).map(({ url }) => url.pathname)).toEqual(['/s/9.ttf']);
});

test('a request goes to the pinned address, whose certificate must be valid for the name', async () => {
  const { key, cert } = createLoopbackCertificate();
  const server = createServer({ key, cert }, (request, response) =>
    response.setHeader('set-cookie', 'a=b').end(request.headers.host),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const connection = { port: (server.address() as AddressInfo).port, ca: cert };
  const ask = (url: string) =>
    pinnedRequest(
      { url: new URL(url), address: '127.0.0.1', method: 'GET', headers: {}, signal },
      connection,
    );
  const response = await ask('https://localhost/');
  // The server echoes the Host header, so this shows the name being sent although the connection
  // went to the IP address.
  expect([await response.text(), response.headers.has('set-cookie')]).toEqual(['localhost', false]);
  // Same server and same trusted certificate, so the name alone makes this fail.
  await expect(ask(FONT)).rejects.toMatchObject({ code: 'ERR_TLS_CERT_ALTNAME_INVALID' });
});

test('the server of a tab answers that tab alone, within its budget, and anew after a sleep', async () => {
  const root = testFolder({ 'a b.html': 'Hello', 'other.html': '' });
  const document = await createLocalPreviewBundle(
    { path: path.join(root, 'a b.html'), root },
    { snapshotDirectory: testFolder() },
  );
  let server = await BrowserPreviewServer.serve(document, previewNetwork({}), signal);
  // Closes over the variable, not the first server, so it ends whichever server is current when
  // the test finishes or fails.
  onTestFinished(() => server.close());
  const status = (headers = {}, target = '/a%20b.html?x', method = 'GET') =>
    new Promise((resolve) => {
      const options = { method, path: target, headers: { [PREVIEW_KEY_HEADER]: server.key, ...headers } };
      get(server.origin, options, (response) => resolve(response.resume().statusCode));
    });
  // Each entry spoils one header and leaves the rest valid, the key included except in the first.
  const strangers = [
    { [PREVIEW_KEY_HEADER]: 'a' },
    { host: 'localhost' },
    { origin: 'http://127.0.0.1:1' },
    { 'sec-fetch-site': 'cross-site' },
  ];
  expect(
    await Promise.all([...strangers.map((headers) => status(headers)), status({}, '/', 'POST')]),
  ).toEqual(Array(5).fill(403));
  // The first file exists in the folder, but the page does not refer to it. The second path has an
  // empty segment, and the third hides slashes inside a name.
  expect(
    await Promise.all(
      ['/other.html', '//a%20b.html', '/x%2F..%2Fa%20b.html'].map((target) => status({}, target)),
    ),
  ).toEqual([404, 404, 404]);
  // The page is the five bytes of "Hello", so a range from 1 to 2 is partial and one from 999 lies
  // past the end.
  expect([
    await status(),
    await status({ range: 'bytes=1-2' }),
    await status({ range: 'bytes=999-' }),
  ]).toEqual([200, 206, 416]);
  // `other.html` and the page already count as two resources, so `/254` is the 257th and breaks
  // the limit. After that even the page itself gets a 404.
  for (let count = 0; count < 256; count += 1) await status({}, `/${count}`);
  expect(await status()).toBe(404);

  const { key } = server;
  // The successor takes over the same document with a new key and an empty budget, so the old key
  // is refused and the page loads again.
  server = await BrowserPreviewServer.serve(await server.suspend(), previewNetwork({}), signal);
  expect([await status({ [PREVIEW_KEY_HEADER]: key }), await status()]).toEqual([403, 200]);
  await server.close();
  // Unlike suspending, closing removes the snapshot's directory.
  expect(existsSync(document.content.directory)).toBe(false);
});
