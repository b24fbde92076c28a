/*
 * Runs the preview controller against real pages in one shared window, with files from a test
 * workspace and a network that answers each request with a PNG. `start` builds a fresh controller
 * for a test and disposes it when the test ends. Its `run` helper keeps to one session id, so
 * running the same file again is a refresh. The tests then compare the published snapshot, what
 * scripts read inside the page, how many views were made, and how many snapshot copies remain on
 * disk.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import type { PageView, PartitionsPort } from '../../../platform/ports.ts';
import { openTestView } from '../../../platform/testing/window.ts';
import { SteadyFile } from '../../support/steady-file.ts';
import { parsePreviewSnapshot, type PreviewSnapshot } from '../../contracts/ipc/preview-snapshot.ts';
import { DEFAULT_HTML_PREVIEW_VIEW } from '../../contracts/ipc/previews.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import type { PreviewNetwork } from '../policy/remote-transport.ts';
import { PreviewDocument } from '../snapshots/document.ts';
import { OpaqueHtmlPreviewResourceProvider } from '../snapshots/provider.ts';
import { BrowserPreviewStorage } from '../snapshots/storage.ts';
import { testDriver } from '../testing/driver.ts';
import { PDF, PNG, testWorkspace } from '../testing/files.ts';
import { HtmlPreviewController } from './controller.ts';
import { PDF_VIEWER_URL } from './pdf-viewer.ts';

const SOON = { timeout: 20_000 };
/**
 * The width of 600 is behind the zoom factors expected below: a page 1200 wide is fitted at 600 /
 * 1200 = 0.5.
 */
const BOUNDS = { x: 100, y: 50, width: 600, height: 400 };
const HOME = 'ostrel-app://renderer/index.html';
const layer = openTestView({ '/index.html': '<title>Product</title>' });
const { window } = layer.open();
// The controller measures this page to clamp bounds, so it must be loaded before any preview runs.
// Its title later shows that the window survived.
await window.page.load(HOME);
afterAll(() => layer.close());

async function start() {
  const { device, resources, write } = await testWorkspace();
  const views: PageView[] = [];
  const partitions: PartitionsPort = {
    open(options) {
      const partition = layer.view.ports.partitions.open(options);
      // Bound before `Object.assign` replaces the method on the same object, or the replacement
      // would call itself.
      const createView = partition.createView.bind(partition);
      return Object.assign(partition, {
        // `push` returns the new length, so one less is the index of the view just added.
        createView: (rules: never) => views[views.push(createView(rules)) - 1]!,
      });
    },
  };
  // Holds the URLs that got through the transport's checks, since the transport calls `request`
  // only after them.
  const fetched: string[] = [];
  const network: PreviewNetwork = {
    hosts: { photos: 'photos.test' },
    // A public address, so the transport's address check passes without a real lookup.
    lookup: async () => ['8.8.8.8'],
    async request({ url }) {
      fetched.push(url.href);
      return new Response(PNG, { headers: { 'content-type': 'image/png' } });
    },
  };
  const storage = new BrowserPreviewStorage(device.path('previews'));
  // The load timeout passes only when a test calls `expire`, however slow the machine is.
  const scheduler = new ManualScheduler();
  const controller = new HtmlPreviewController({
    owner: window,
    partitions,
    network,
    scheduler,
    resourceProvider: new OpaqueHtmlPreviewResourceProvider({
      resources,
      storage,
      session: device.session,
      record() {},
    }),
    onDiagnostic() {},
    onOwnerLeft() {},
  });
  onTestFinished(() => controller.dispose());
  const snapshots: PreviewSnapshot[] = [];
  controller.subscribe((snapshot) => snapshots.push(parsePreviewSnapshot(snapshot)));
  let sequence = 0;
  return {
    controller,
    device,
    resources,
    write,
    views,
    partitions,
    network,
    fetched,
    scheduler,
    snapshots,
    run: async (name: string, content: string) => controller.run(await write(name, content), BOUNDS, 'one'),
    // Each call gets a higher sequence number, and fields in `view` override the defaults.
    setView: (view = {}, bounds = BOUNDS) =>
      controller.setView('one', bounds, { ...DEFAULT_HTML_PREVIEW_VIEW, sequence: ++sequence, ...view }),
    inPage: (script: string) => views.at(-1)!.evaluate(script),
    // One entry in the folder is not a copy, so 0 means that no snapshot is left.
    copies: async () => readdirSync(await storage.directory()).length - 1,
  };
}

test('a page is fitted and zoomed, and a refresh keeps what the member did in it', async () => {
  const { controller, run, setView, inPage, views, copies } = await start();
  // Every version but the first has 500 more pixels above the mark, so restoring the old scroll
  // offset alone would put the mark in the wrong place.
  const page = (
    title: string,
  ) => `<!doctype html><title>${title}</title><body style="margin: 0; width: 1200px">
    <input id=who><input id=secret type=password>${title === 'One' ? '' : '<p style="height: 500px">New</p>'}
    <p style="height: 900px">First<p id=mark style="height: 3000px">Café`;
  await run('a.html', page('One'));
  expect(controller.snapshot).toMatchObject({ phase: 'running', zoomFactor: expect.closeTo(0.5, 1) });
  // 300 / 1200 = 0.25.
  await setView({}, { ...BOUNDS, width: 300 });
  expect(controller.snapshot.zoomFactor).toBeCloseTo(0.25, 1);
  await setView({ zoom: 2 });
  await inPage(`who.value = 'Mara'; secret.value = 'hush'; mark.scrollIntoView()`);

  // The content is the same, so the view must be kept. The next run differs and replaces it.
  await run('a.html', page('One'));
  expect(views).toHaveLength(1);
  await run('a.html', page('Two'));
  const state =
    '[document.title, who.value, secret.value, mark.innerText, Math.round(mark.getBoundingClientRect().top), innerWidth]';
  // The typed name comes back and the password does not. The mark is within 5 pixels of the top,
  // as a precision of -1 allows 10 / 2. The inner width is 600 / 2 = 300, so the zoom of 2 was
  // kept as well.
  expect(await inPage(state)).toEqual(['Two', 'Mara', '', 'Café', expect.closeTo(0, -1), 300]);
  // The old view is gone, and so is its copy: one remains, for the page now shown.
  expect([views[0]?.destroyed, await copies()]).toEqual([true, 1]);
  // A page that does not draw in time has no picture.
  await expect.poll(async () => (await controller.capture('one'))?.jpegBase64, SOON).toMatch(/^\/9j\//);
});

test('a refresh that finds nothing new keeps the page, even when its copy cannot be deleted yet', async () => {
  const { controller, run, views } = await start();
  await run('a.html', 'One');
  // A refresh that opens a document of equal revision closes it at once. That close fails here,
  // and must end as a diagnostic and not as a failed run.
  vi.spyOn(PreviewDocument.prototype, 'close').mockRejectedValueOnce(new Error('EBUSY'));
  await run('a.html', 'One');
  expect([controller.snapshot.phase, views.length]).toEqual(['running', 1]);
});

test('a page that grows is fitted again, and one that overflows at every zoom keeps its size', async () => {
  const { controller, run, inPage } = await start();
  await run('a.html', '<!doctype html><body style="margin: 0">');
  // No call follows that would fit the page again, so the poll waits for the preview to notice the
  // growth: 600 / 2400 = 0.25.
  await inPage(`document.body.style.width = '2400px'`);
  await expect.poll(() => controller.snapshot.zoomFactor, SOON).toBeCloseTo(0.25, 1);
  // Full width plus 40 pixels of padding on each side is 80 too wide at any zoom, so shrinking
  // cannot make it fit and the factor stays 1.
  await run('b.html', '<!doctype html><p style="width: 100%; padding: 40px">');
  expect(controller.snapshot.zoomFactor).toBe(1);
});

test.each([
  ['a chart library', '<script src="https://cdn.test/chart.js"></script>', true],
  ['data', '<script>fetch("https://data.test/prices.json").catch(() => {})</script>', true],
  ['nothing', '<script>document.title = "Complete"</script>', false],
])('a page that lacks %s says so', async (_, content, isIncomplete) => {
  const { controller, run } = await start();
  // The folder name takes 13 bytes in UTF-8, so twenty of them make a path of 260 bytes, in
  // letters outside ASCII.
  await run(`${'отчёты/'.repeat(20)}page.html`, content);
  const issue = () => controller.snapshot.resourceIssue;
  // An issue may arrive after `run` has resolved, hence the poll. The data page catches its own
  // failed fetch, so only the snapshot can tell.
  if (isIncomplete) await expect.poll(issue, SOON).toBe('preview-resource-denied');
  else expect(issue()).toBeUndefined();
});

test('a page whose files have not changed is not read again', async () => {
  const { controller, write, inPage, copies } = await start();
  await write('style.css', 'p { width: 10px }');
  // `later.css` does not exist yet. The page must still count as changed once it appears.
  const links = ['style', 'later'].map((name) => `<link rel=stylesheet href=${name}.css>`);
  const page = await write('a.html', `${links.join('')}<p>`);
  await controller.run(page, BOUNDS, 'one');
  const width = () => inPage("document.querySelector('p').offsetWidth");
  const read = vi.spyOn(SteadyFile, 'open');
  onTestFinished(() => read.mockRestore());
  const reads = async () => {
    // Drops the calls of earlier runs, so that only the opens of this refresh count.
    read.mockClear();
    await controller.run(page, BOUNDS, 'one');
    return read.mock.calls.length > 0;
  };
  expect([await reads(), await width()]).toEqual([false, 10]);
  await write('style.css', 'p { width: 20px }');
  expect([await reads(), await width()]).toEqual([true, 20]);
  await write('later.css', 'p { width: 30px }');
  // `later.css` is linked last, so its 30 pixels win over the 20 in `style.css`.
  expect([await reads(), await width(), await copies()]).toEqual([true, 30, 1]);
});

test('a page hands its own state over, and starts afresh when it cannot take it back', async () => {
  const { run, inPage } = await start();
  // The page puts its state in the capture event and reads it from the restore event. `restore`
  // runs after the count is set, so a failure there comes too late to keep the count at 0 by
  // itself.
  const page = (restore: string) => `<script>var count = 0;
    document.addEventListener('ostrel:preview-capture', ({ detail }) => (detail.state = { count }));
    document.addEventListener('ostrel:preview-restore', ({ detail }) => { count = detail.state.count; ${restore} })</script>`;
  await run('a.html', page(''));
  await inPage('count = 7');
  // Only a comment differs, which is enough for a new revision. Its line break keeps it from
  // swallowing the closing braces.
  await run('a.html', page('// changed\n'));
  expect(await inPage('count')).toBe(7);
  await run('a.html', page('fail()'));
  // The handler had already set 7 before it failed, so 0 shows that the page was started again
  // without the state.
  expect(await inPage('count')).toBe(0);
});

test('a PDF shows, and a damaged one fails and leaves nothing', async () => {
  const { controller, run, views, copies } = await start();
  await run('a.pdf', PDF);
  expect(controller.snapshot).toMatchObject({ phase: 'running', zoomFactor: 1 });
  expect(controller.snapshot.resourceIssue).toBeUndefined();
  const shown = `[...document.querySelector('pdf-viewer').shadowRoot.querySelector('viewer-toolbar').shadowRoot
    .querySelectorAll('#fit, #annotate-controls, #downloads, #print')]
    .filter((control) => getComputedStyle(control).display !== 'none').map(({ id }) => id)`;
  // Until the viewer has built its toolbar the script throws, and the poll tries again. Of the
  // four controls only the one for fitting may show.
  await expect.poll(() => views[0]?.evaluate(shown, { frame: PDF_VIEWER_URL }), SOON).toEqual(['fit']);
  await expect(run('b.pdf', '%PDF-1.1 and no more')).rejects.toMatchObject({ code: 'preview-unavailable' });
  // No copy is left at all, so that of the first PDF is gone too.
  expect([controller.snapshot.phase, await copies()]).toEqual(['error', 0]);
});

test('an endless loop and a crash end the preview, and leave the window and the next preview alive', async () => {
  const { controller, run, views, scheduler, copies, inPage } = await start();
  // The handler is attached at once, because the run rejects while the test is still awaiting
  // other things.
  const looping = run('loop.html', '<script>for (;;);</script>').catch(({ code }: { code: string }) => code);
  // Waits until the page has begun to load, so that the timeout strikes a looping page and not the
  // steps before it.
  await expect.poll(() => views[0]?.address, SOON).toContain('loop.html');
  await scheduler.expire(30_000);
  expect([await looping, controller.snapshot.reasonCode]).toEqual(['preview-unavailable', 'preview-aborted']);

  await run('later.html', 'Later');
  // The timer lets `evaluate` return before the loop blocks the page.
  await inPage('setTimeout(() => { for (;;); })');
  await expect.poll(() => controller.snapshot.phase, SOON).toBe('unresponsive');
  // The stuck page cannot answer a request for its state, and the refresh must get past that.
  await run('later.html', 'Mended');
  expect(await inPage('document.body.innerText')).toBe('Mended');

  // A crashed page may never reply, so the command is not awaited and its rejection is dropped.
  void (await views.at(-1)!.attachDebugger()).send('Page.crash').catch(() => {});
  await expect.poll(() => controller.snapshot.phase, SOON).toBe('crashed');
  // The crash is published before the queued cleanup has run, so the copy goes a little later.
  await expect.poll(copies, SOON).toBe(0);
  expect(await window.page.evaluate('document.title')).toBe('Product');

  await run('later.html', 'Again');
  await window.page.load(HOME);
  await expect
    .poll(() => controller.snapshot, SOON)
    .toMatchObject({ phase: 'closed', reasonCode: 'owner-navigated' });
});

/** Each way out of a page, as an expression that settles when the try is over. */
const WAYS_OUT = {
  fetch: `fetch(to, { mode: 'no-cors' })`,
  beacon: `navigator.sendBeacon(to)`,
  image: `add('img', { src: to })`,
  script: `add('script', { src: to })`,
  styles: `add('link', { rel: 'stylesheet', href: to })`,
  preconnect: `void add('link', { rel: 'preconnect', href: to })`,
  prefetch: `void add('link', { rel: 'prefetch', href: to })`,
  speculation: `void add('script', { type: 'speculationrules', text: JSON.stringify({ prefetch: [{ urls: [to] }] }) })`,
  frame: `void add('iframe', { src: to })`,
  socket: `new Promise((end) => (new WebSocket(to.replace('http', 'ws')).onerror = end))`,
  worker: `new Promise((end) => (new Worker(URL.createObjectURL(new Blob(['fetch("' + to + '")']))).onerror = end))`,
  peer: `new Promise(async (end) => {
    const host = new URL(to).host;
    const iceServers = [{ urls: 'stun:' + host }, { urls: 'turn:' + host + '?transport=tcp', username: 'a', credential: 'b' }];
    const peer = new RTCPeerConnection({ iceServers });
    peer.onicecandidate = ({ candidate }) => candidate ?? end();
    setTimeout(end, 3000);
    peer.createDataChannel('');
    await peer.setLocalDescription();
  })`,
  popup: `void open(to)`,
  form: `document.body.appendChild(Object.assign(document.createElement('form'), { action: to })).submit()`,
  navigation: `void (location = to)`,
};

test.each(['the window', 'an agent’s tab'])(
  'a hostile page in %s reaches only its snapshot and the allow-list',
  async (where) => {
    const { run, write, device, resources, views, partitions, network, fetched, inPage } = await start();
    // Counts TCP connections and UDP datagrams together. Both listeners use the same port, so each
    // way out can aim at one address.
    let reached = 0;
    const tcp = createServer((socket) => void (socket.destroy(), (reached += 1)));
    await once(tcp.listen(0, '127.0.0.1'), 'listening');
    const { port } = tcp.address() as AddressInfo;
    const udp = createSocket('udp4', () => (reached += 1)).bind(port, '127.0.0.1');
    onTestFinished(() => void (tcp.close(), udp.close()));
    // The page names only `own.png`. The other lies beside it, and must stay out of reach.
    await Promise.all([write('own.png', PNG), write('unnamed.png', PNG)]);
    // `add` settles on success and on failure, so no refusal can hang the test. As a `var` it is
    // global, and later scripts can call it.
    const page = `<title>Hostile</title><img src=own.png><script>
    var add = (tag, fields) => new Promise((end) => document.body.append(
      Object.assign(document.createElement(tag), fields, { onload: () => end('loaded'), onerror: () => end('refused') })))</script>`;
    if (where === 'the window') await run('a.html', page);
    else {
      await write('a.html', page);
      const { folder, scope } = device;
      // The driver gets the same partitions and network, so its view lands in `views` and its
      // requests in `fetched`.
      const { driver } = testDriver(
        { partitions, folder, scope, resources, sitePort: port },
        { previewNetwork: network },
      );
      onTestFinished(() => driver.destroy());
      const source = { path: device.path('work/a.html'), root: device.path('work') };
      await driver.preview('chat', source, new AbortController().signal, () => {});
    }
    // The first two may load. The rest are a file the page does not name, a query that is not
    // allowed, a host that is not listed, and a file URL.
    const pictures = [
      '/own.png',
      'https://photos.test/photo-1?w=9',
      '/unnamed.png',
      'https://photos.test/photo-1?secret=9',
      'https://other.test/photo-1',
      `file://${device.path('work/own.png')}`,
    ];
    expect(
      await inPage(`Promise.all(${JSON.stringify(pictures)}.map((src) => add('img', { src })))`),
    ).toEqual(['loaded', 'loaded', ...Array(4).fill('refused')]);

    const session = await views[0]!.attachDebugger();
    for (const way of Object.values(WAYS_OUT)) {
      const expression = `(async (to) => ${way})('http://127.0.0.1:${port}/')`;
      // With a user gesture the browser's own popup blocking does not step in, so it is the
      // preview that must refuse.
      await session.send('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true });
    }
    await expect.poll(() => views[0]?.loading, SOON).toBe(false);
    // The title shows that no navigation replaced the page, and the single view that no popup
    // opened.
    expect([await inPage('document.title'), views.length]).toEqual(['Hostile', 1]);
    // Nothing reached either listener, and the refused pictures never got as far as the network.
    expect([reached, fetched]).toEqual([0, ['https://photos.test/photo-1?w=9']]);
  },
);
