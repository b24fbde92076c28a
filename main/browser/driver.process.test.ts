import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer as createProxy } from 'node:http';
import { connect, createServer, type AddressInfo } from 'node:net';
import { pipeline } from 'node:stream';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { openTestView } from '../../platform/testing/window.ts';
import { PRICE_LIST, SITE_LOGIN, startSite } from '../../standins/site/site.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { TestDevice } from '../harness-state/testing/device.ts';
import { LoopbackServer, type LoopbackExchange } from '../support/loopback-server.ts';
import type { DriverOptions } from './driver.ts';
import type { DownloadRecord } from './managed/downloads.ts';
import { BrowserMemberControl } from './managed/member-control.ts';
import { ManagedBrowserService } from './managed/service.ts';
import { testDriver } from './testing/driver.ts';

const SOON = { timeout: 20_000 };
const signal = new AbortController().signal;
const layer = openTestView({});
const site = await startSite();
afterAll(() => Promise.all([layer.close(), site.close()]));

function start(options: Partial<DriverOptions> = {}, sitePort = site.port) {
  const device = new TestDevice();
  const { folder, scope } = device;
  const { partitions } = layer.view.ports;
  const browser = testDriver({ partitions, folder, scope, resources: device.registry(), sitePort }, options);
  onTestFinished(() => browser.driver.destroy());
  return { ...browser, device };
}

test('an agent downloads a file, fills a form with it and sends it; what is typed stays unseen', async () => {
  const approveDownload = vi.fn<DriverOptions['approveDownload']>(async () => true);
  const { driver, run, open, control, snapshot, text, device } = start({ approveDownload });
  const tabId = await open('http://shop.test/');
  expect(await run({ kind: 'back', tabId })).toMatchObject({ navigation: 'unconfirmed' });
  expect(await run({ kind: 'click', ...(await control(tabId, 'Empty basket')) })).toMatchObject({
    dialogs: [{ type: 'confirm', message: 'Empty the basket?', answer: 'Cancel' }],
  });
  const link = await control(tabId, 'Price list');
  const { download } = await run<{ download: DownloadRecord }>({
    kind: 'click',
    ...link,
    waitForDownload: true,
  });
  const size = Buffer.byteLength(PRICE_LIST);
  expect(download).toMatchObject({ status: 'completed', filename: 'prices.csv', totalBytes: size });
  expect(approveDownload.mock.calls[0]?.[1]).toEqual({
    filename: 'prices.csv',
    totalBytes: size,
    large: false,
  });

  expect(await run({ kind: 'click', ...(await control(tabId, 'Order')) })).toMatchObject({
    navigation: 'observed',
  });
  await expect(run({ kind: 'click', ...link })).rejects.toMatchObject({ code: 'browser_reference_stale' });
  for (const name of ['Somebody else', 'Zoë Müller']) {
    await run({ kind: 'fill', ...(await control(tabId, 'Name')), text: name });
  }
  expect(JSON.stringify(await snapshot(tabId))).not.toContain('Müller');
  const origin = await control(tabId, 'Origin');
  const unknown = run({ kind: 'select', ...origin, label: 'Java' });
  await expect(unknown).rejects.toMatchObject({ code: 'browser_element_unavailable' });
  await run({ kind: 'select', ...origin, label: 'Sidama' });
  const upload = { kind: 'upload', attachmentHandleId: download.attachmentHandleId! } as const;
  await run({ ...upload, ...(await control(tabId, 'Attachment')) });
  await run({ kind: 'click', ...(await control(tabId, 'Name')) });
  await run({ kind: 'press', tabId, key: 'Enter', waitForNavigation: true });
  expect(await text(tabId)).toMatch(
    /name: Zoë Müller[^]*origin: Sidama[^]*prices\.csv origin,price Huila,420/,
  );
  expect(await run({ kind: 'screenshot', tabId })).toEqual({
    image: expect.stringMatching(/^data:image\/png/),
  });

  // Neither the tab nor the file is another chat's.
  const asOther = (operation: Parameters<typeof run>[0]) => driver.execute('other', operation, signal);
  await expect(asOther({ kind: 'reload', tabId })).rejects.toMatchObject({ code: 'browser_tab_unavailable' });
  const other = (await asOther({ kind: 'open', url: 'http://shop.test/order' })) as { tabId: string };
  const found = await asOther({
    kind: 'snapshot',
    tabId: other.tabId,
    query: 'Attachment',
    interactiveOnly: true,
  });
  const { ref } = (found as { nodes: { ref: string }[] }).nodes[0]!;
  await expect(asOther({ ...upload, tabId: other.tabId, ref })).rejects.toThrow('Attach this file');
  await driver.destroy();
  expect(readdirSync(device.path('transfers'))).toEqual([]);
});

test('a page is read whole and in order with the frame of another site, whose form is filled in and sent', async () => {
  const { run, open, control, text, snapshot } = start();
  const tabId = await open('http://shop.test/tasting');
  const page = await text(tabId);
  expect(page).toMatch(
    /Rooms[^]*Before you come[^]*Cups are rinsed.{1900,}“crema”\.\n[^]*Book a place[^]*Day[^]*Guests[^]*Book\n[^]*After the tasting\n[^]*taken home/,
  );

  await run({ kind: 'click', ...(await control(tabId, 'Rooms')) });
  await run({ kind: 'click', ...(await control(tabId, 'Cellar')) });
  expect((await snapshot(tabId, { query: 'Cellar' })).nodes).toContainEqual(
    expect.objectContaining({ role: 'StaticText', name: 'Cellar' }),
  );

  const fill = async (name: string, value: string) =>
    run({ kind: 'fill', ...(await control(tabId, name)), text: value });
  await fill('Name', 'Zoë');
  await fill('Day', '2027-01-15');
  await fill('Guests', '7');
  for (const [name, value] of [
    ['Day', 'next Friday'],
    ['Guests', '70'],
    ['Fee', '1'],
    ['Live prices', '1'],
  ] as const) {
    await expect(fill(name, value)).rejects.toMatchObject({ code: 'browser_element_unavailable' });
  }
  const book = await control(tabId, 'Book');
  expect(await run({ kind: 'click', ...book, waitForNavigation: true })).toMatchObject({
    navigation: 'observed',
  });
  expect(await text(tabId)).toMatch(
    /name: Zoë[^]*day: 2027-01-15[^]*guests: 7[^]*fee: 20[^]*After the tasting/,
  );

  const again = await open('http://shop.test/tasting');
  await run({ kind: 'fill', ...(await control(again, 'Name')), text: 'Ann' });
  await run({ kind: 'press', tabId: again, key: 'Enter', waitForNavigation: true });
  expect(await text(again)).toMatch(/name: Ann/);
});

test('behind a company’s proxy a site is found by the proxy, and this computer still by nobody', async () => {
  const asked: unknown[] = [];
  const proxy = createProxy().on('connect', ({ url, headers }, client) => {
    asked.push(`${url} ${headers['proxy-authorization']}`);
    const server = connect(site.port, '127.0.0.1');
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    pipeline(client, server, client, () => undefined);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void proxy.close());
  vi.stubEnv('HTTP_PROXY', `http://ann:p%40ss@127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const resolveHost = async (host: string) => {
    if (host === 'rebound.example') return ['127.0.0.1'];
    throw new Error('No such name.');
  };
  const { open, text } = start({ knownSite: () => undefined, resolveHost });
  expect(await text(await open('http://coffee.example/'))).toContain('Price list');
  await expect(open('http://rebound.example/')).rejects.toThrow();
  expect(new Set(asked)).toEqual(new Set([`coffee.example:80 Basic ${btoa('ann:p@ss')}`]));
});

test("only the member answers a site's login box, and the login then serves downloads by address", async () => {
  const { driver, run, text } = start();
  const opened = await run<{ tabId: string }>({ kind: 'open', url: 'http://shop.test/account' });
  expect(opened).toMatchObject({ signIn: { site: 'shop.test' } });
  const { tabId } = opened;
  const request = () => driver.state('chat')[0]?.signIn;
  const invoice = {
    kind: 'download',
    tabId,
    url: 'http://shop.test/redirect?times=2&to=/invoice.csv',
  } as const;
  expect(request()).toMatchObject({ host: 'shop.test', secure: false, rejected: false });
  await expect(run(invoice)).rejects.toThrow('Download failed.');
  await driver.signIn('chat', tabId, request()!.id, { ...SITE_LOGIN, password: 'wrong' }, signal);
  expect(request()).toMatchObject({ rejected: true });
  await driver.signIn('chat', tabId, request()!.id, SITE_LOGIN, signal);
  expect([request(), await text(tabId)]).toEqual([undefined, expect.stringContaining('Signed in as guest')]);
  expect(await run(invoice)).toMatchObject({
    download: { displayName: 'invoice.csv', mimeType: 'text/csv' },
  });
});

test('popups become tabs, a cancelled load leaves a usable tab, and idle tabs sleep and wake in place', async () => {
  const approveDownload = vi.fn(async () => true);
  const { driver, run, open, control, text } = start({ approveDownload });
  const titles = () => driver.state('chat').map(({ title, sleeping }) => (sleeping ? `(${title})` : title));
  const first = await open('http://shop.test/');
  // A window that only starts a download closes again.
  const history = {
    kind: 'click',
    ...(await control(first, 'Order history')),
    waitForDownload: true,
  } as const;
  expect(await run(history)).toMatchObject({ download: { status: 'completed', totalBytes: 4096 } });
  await run({ kind: 'click', ...(await control(first, 'new window')) });
  await expect.poll(titles, SOON).toEqual(['Green coffee', 'Terms']);
  const live = await open('http://shop.test/live');
  await expect.poll(() => text(live), SOON).toContain('Huila 421');

  const stop = new AbortController();
  const slow = run({ kind: 'navigate', tabId: live, url: 'http://shop.test/slow' }, stop.signal);
  await expect.poll(() => driver.state('chat')[2]?.loading, SOON).toBe(true);
  stop.abort();
  await expect(slow).rejects.toMatchObject({ name: 'AbortError' });
  expect(await text(live)).toContain('Live prices');
  await expect(open('http://nowhere.example/')).rejects.toMatchObject({ code: 'browser_page_load_failed' });
  await run({ kind: 'navigate', tabId: driver.state('chat')[3]!.id, url: 'http://shop.test/order' });

  driver.setMode('chat', 'idle');
  expect(titles()).toEqual(['(Green coffee)', 'Terms', 'Live prices', 'Order']);
  const quote = await control(first, 'Make a quote');
  expect(titles()).toEqual(['Green coffee', '(Terms)', 'Live prices', 'Order']);
  // Without a run a page's download is refused unasked.
  await run({ kind: 'click', ...quote });
  await run({ kind: 'reload', tabId: first });
  expect([driver.downloads('chat').length, approveDownload.mock.calls.length]).toEqual([1, 1]);
});

test('a tab tells where it goes before its browser has started, and a load that was stopped then can be repeated', async () => {
  const { driver, run, text } = start();
  const url = 'http://shop.test/terms';
  const stop = new AbortController();
  const opening = run({ kind: 'open', url }, stop.signal);
  expect(driver.state('chat')).toMatchObject([{ url, loading: true }]);
  stop.abort();
  await expect(opening).rejects.toMatchObject({ name: 'AbortError' });
  expect(driver.state('chat')).toMatchObject([{ url, loading: false }]);
  const tabId = driver.state('chat')[0]!.id;
  await run({ kind: 'reload', tabId });
  expect(await text(tabId)).toContain('within 30 days');
});

test('a page loads on while the member takes over from the agent, or opens another', async () => {
  const answered = Promise.withResolvers<void>();
  const handle = async ({ request: { url }, response }: LoopbackExchange) => {
    if (url?.startsWith('/slow')) await answered.promise;
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${url}</title>`);
  };
  const slowSite = await LoopbackServer.start({ handle, refuseHost: (exchange) => void handle(exchange) });
  onTestFinished(() => slowSite.close());
  const { driver, device } = start({}, slowSite.port);
  const authority = {
    endpoints: () => [],
    assertSession: async () => {},
    run: async () => ({ rootSessionId: 'chat', promptMessageId: 'prompt' }),
    approve: async () => ({ allowed: true }),
  };
  const service = new ManagedBrowserService(authority as never, () => driver);
  const scope = device.scope as LocalDataScope;
  service.activate(scope, signal, []);
  const member = new BrowserMemberControl(service);
  const open = (url: string) => member.human('chat', { kind: 'open', url });
  const tabs = () => driver.state('chat').map(({ title, loading }) => [title, loading]);

  // The browser is still starting when the next one follows.
  const operation = { kind: 'open', url: 'http://shop.test/slow?agent' } as const;
  service.execute(scope, { sessionId: 'chat', callId: 'call', operation }, signal).catch(() => {});
  await expect.poll(tabs, SOON).toHaveLength(1);
  await member.control('chat', 'take');
  for (const [index, url] of ['http://shop.test/slow', 'http://shop.test/slow?again'].entries()) {
    open(url).catch(() => {});
    await expect.poll(tabs, SOON).toHaveLength(index + 2);
  }
  await open('http://shop.test/next');
  expect(tabs()).toEqual([
    ['', true],
    ['', true],
    ['', true],
    ['/next', false],
  ]);
  answered.resolve();
  await expect.poll(tabs, SOON).toEqual([
    ['/slow?agent', false],
    ['/slow', false],
    ['/slow?again', false],
    ['/next', false],
  ]);
});

test('a tab tells that its page has crashed or is unreachable; a crashed one refuses work until it is reloaded', async () => {
  const { driver, views, run, open, snapshot, text } = start();
  const fault = () => driver.state('chat')[0]?.fault;
  const tabId = await open('http://shop.test/terms');
  (await views[0]!.attachDebugger()).send('Page.crash').catch(() => {});
  await expect.poll(fault, SOON).toBe('crashed');
  await expect(snapshot(tabId)).rejects.toMatchObject({ code: 'browser_tab_unavailable' });
  await run({ kind: 'reload', tabId });
  expect([fault(), await text(tabId)]).toEqual([undefined, expect.stringContaining('within 30 days')]);

  await expect(run({ kind: 'navigate', tabId, url: 'http://nowhere.example/' })).rejects.toThrow();
  // Without the title of the browser's own error page, which is English.
  await expect.poll(() => driver.state('chat')[0], SOON).toMatchObject({ fault: 'unreachable', title: '' });
  await run({ kind: 'back', tabId });
  expect(fault()).toBeUndefined();
});

test('a preview tab replaces that of the same file, stays in its snapshot, and wakes under a new origin', async () => {
  const { driver, run, control, device } = start();
  const preview = async (entryPath: string, title: string) => {
    const path = device.write(
      entryPath,
      `<title>${title}</title><a href="data:text/plain,figures">Figures</a>`,
    );
    return (await driver.preview('chat', { path, root: device.folder, entryPath }, signal, () => {})).tabId;
  };
  await preview('report.html', 'Draft');
  const tabId = await preview('report.html', 'Final');
  expect(driver.state('chat')).toMatchObject([{ id: tabId, title: 'Final' }]);
  const away = run({ kind: 'navigate', tabId, url: 'http://shop.test/' });
  await expect(away).rejects.toMatchObject({ code: 'browser_address_not_permitted' });
  const figures = await run({ kind: 'download', ...(await control(tabId, 'Figures')) });
  expect(figures).toMatchObject({ download: { status: 'completed', totalBytes: 7 } });

  for (const name of ['a', 'b', 'c']) await preview(`${name}.html`, name);
  device.write('report.html', '<title>Changed since</title>');
  driver.setMode('chat', 'idle');
  const tab = () => driver.state('chat')[0];
  const asleep = tab()!;
  expect([asleep.sleeping, driver.isPreviewTab('chat', tabId)]).toEqual([true, true]);
  await driver.wake('chat', tabId);
  await expect.poll(tab, SOON).toMatchObject({ id: tabId, title: 'Final', loading: false });
  expect(tab()?.url).not.toBe(asleep.url);
  await driver.destroy();
  expect(readdirSync(device.path('previews'))).toEqual([]);
});

/** Each way by which a page can reach an address, as an expression that settles when the try is over. */
const WAYS = {
  fetch: `fetch(to, { mode: 'no-cors' })`,
  image: `loaded(Object.assign(new Image(), { src: to }))`,
  frame: `loaded(document.body.appendChild(Object.assign(document.createElement('iframe'), { src: to })))`,
  socket: `new Promise((end) => (new WebSocket(to.replace('http', 'ws')).onclose = end))`,
  worker: `new Promise((end) => (new Worker(URL.createObjectURL(new Blob([
    'try { new WebSocket("' + to.replace('http', 'ws') + '").onclose = () => postMessage(0) } catch { postMessage(0) }'
  ]))).onmessage = end))`,
  redirect: `fetch('/redirect?' + to, { mode: 'no-cors' })`,
  popup: `void open(to)`,
  redirectedPopup: `void open('/redirect?' + to)`,
  navigation: `void (location = to)`,
};

test('a hostile site reaches no protected port, loopback name or local file, by any way', async () => {
  let connections = 0;
  let requests = 0;
  const victim = createServer((socket) => {
    connections += 1;
    socket
      .on('error', () => {})
      .once('data', () => {
        requests += 1;
        socket.end('HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n');
      });
  });
  await new Promise<void>((resolve) => victim.listen(0, '127.0.0.1', resolve));
  const { port } = victim.address() as { port: number };
  const handle = ({ request: { url = '' }, response }: LoopbackExchange) => {
    const [place, to = ''] = url.split('?');
    if (place === '/redirect') return void response.writeHead(302, { location: to }).end();
    const buttons = Object.entries(WAYS).map(
      ([name, attempt]) => `<button id="${name}">Try ${name}.</button><script>
        document.getElementById('${name}').onclick = async () => {
          try { await (${attempt}) } catch {}
          document.title = '${name}';
        }</script>`,
    );
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<script>const to = ${JSON.stringify(to)};
      const loaded = (element) => new Promise((end) => { element.onload = element.onerror = end; setTimeout(end, 200) });
      </script>${buttons.join('')}`);
  };
  const evil = await LoopbackServer.start({ handle, refuseHost: handle });
  onTestFinished(() => evil.close().then(() => void victim.close()));
  const protectedPorts = new Set<number>();
  const routes: Record<string, number> = { 'evil.test': evil.port, 'intranet.test': port };
  const { driver, run, open, control } = start({
    protectedPorts,
    knownSite: ({ host }) => (routes[host] ? { host: '127.0.0.1', port: routes[host] } : undefined),
    resolveHost: async (host) => (host === 'rebound.example' ? ['127.0.0.1'] : []),
  });

  /** The ways that got through. */
  const attack = async (target: string, isExpected = false) => {
    const tabId = await open(`http://evil.test/?${target}`);
    const through: string[] = [];
    for (const way of Object.keys(WAYS)) {
      const before = requests;
      await run({ kind: 'click', ...(await control(tabId, `Try ${way}.`)) });
      if (isExpected) await expect.poll(() => requests, { ...SOON, message: way }).toBeGreaterThan(before);
      else if (way !== 'navigation') await expect.poll(() => driver.state('chat')[0]?.title, SOON).toBe(way);
      await expect.poll(() => driver.state('chat').some(({ loading }) => loading), SOON).toBe(false);
      if (requests > before) through.push(way);
    }
    const addresses = driver.state('chat').map(({ url }) => url);
    if (addresses.some((address) => address.startsWith('file:'))) through.push('file');
    for (const { id } of driver.state('chat')) await run({ kind: 'close', tabId: id });
    return through;
  };

  for (const target of [
    `http://127.0.0.1:${port}/`,
    `http://localhost:${port}/`,
    `http://[::ffff:127.0.0.1]:${port}/`,
    `http://rebound.example:${port}/`,
    'file:///etc/passwd',
  ]) {
    expect([target, await attack(target)]).toEqual([target, []]);
  }
  protectedPorts.add(port);
  expect(await attack(`http://intranet.test:${port}/`)).toEqual([]);
  expect(connections).toBe(0);
  // Every way does work where it is allowed.
  protectedPorts.clear();
  expect(await attack(`http://intranet.test:${port}/`, true)).toEqual(Object.keys(WAYS));
}, 240_000);
