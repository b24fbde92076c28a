/*
 * Runs partitions in a live browser and checks what their pages can reach, keep, download and
 * survive. One test layer, one local site and one temporary folder serve the whole file and are
 * taken down together at the end. Tests that go through `open` also share `connectedHosts`, and
 * the cookie test expects exactly one name in it, so it has to run before the popup test, which
 * connects to further hosts.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SITE_LOGIN, startSite, type Site } from '../../standins/site/site.ts';
import type { HeldDownload, PageView, PartitionOptions } from '../ports.ts';
import { openTestView } from '../testing/window.ts';

const layer = openTestView({});
const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-partitions-'));
/**
 * Nothing aborts this signal; it fills the argument that `fetch` takes.
 */
const signal = new AbortController().signal;
const connectedHosts = new Set<string>();
const SOON = { timeout: 20_000 };
let site: Site;

beforeAll(async () => void (site = await startSite()));
afterAll(async () => {
  // The browsers have to end before the folder goes, because kept profiles and downloads lie
  // inside it.
  await Promise.all([layer.close(), site.close()]);
  rmSync(folder, { recursive: true, force: true });
  // Checked last, so that a fault reported during the shutdown also fails the run.
  expect(layer.faults).toEqual([]);
});

/**
 * Names ending in `.test` lead to the local site, and other names get an empty list of routes,
 * which leaves the connection nowhere to go. `options` is spread last, so a test can replace
 * either default.
 */
const open = (options: Partial<PartitionOptions> = {}) =>
  layer.view.ports.partitions.open({
    allowRequest: () => true,
    async connect({ host }) {
      // Noted before the decision, so a host that gets no route is recorded too.
      connectedHosts.add(host);
      return host.endsWith('.test') ? [{ host: '127.0.0.1', port: site.port }] : [];
    },
    ...options,
  });

/** A page of one line that draws nothing. */
const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>`;

test('a partition without network shows what this process answers, zoomed, and nothing else', async () => {
  const refused: string[] = [];
  const partition = layer.view.ports.partitions.open({
    allowRequest({ address, type }) {
      // Refused requests are kept with their type, so the test can prove that the image was asked
      // for and stopped, not merely missing.
      if (!address.startsWith('ostrel-preview://one/')) refused.push(`${type} ${address}`);
      return address.startsWith('ostrel-preview://one/');
    },
    async answer({ url }) {
      // The PDF is loaded below with `#navpanes=0` behind its name, so this check relies on `url`
      // coming without the fragment.
      if (url.endsWith('.pdf')) return new Response(PDF, { headers: { 'content-type': 'application/pdf' } });
      const page = '<title>Report</title><img src="https://elsewhere.test/a.png"><script>secret = 1</script>';
      return new Response(page, { headers: { 'content-type': 'text/html' } });
    },
  });
  const view = partition.createView();
  await view.load('ostrel-preview://one/index.html');
  expect(view).toMatchObject({ address: 'ostrel-preview://one/index.html', title: 'Report', loading: false });
  expect(refused).toEqual(['image https://elsewhere.test/a.png']);
  // An isolated evaluation sees the document but not the page's globals: `secret` stays undefined
  // there, while `kept` lasts from one call to the next. `kept` goes with its document, so it
  // later shows whether the page was replaced.
  await view.evaluate('kept = 2', { isolated: true });
  expect(await view.evaluate('[typeof secret, kept]', { isolated: true })).toEqual(['undefined', 2]);
  // The site does listen on this port, so "error" means that the partition stopped the socket. The
  // promise takes whichever event comes first, and "open" would fail the test.
  const socket = `new Promise((end) => { const s = new WebSocket('ws://127.0.0.1:${site.port}/live');
    s.onopen = s.onerror = ({ type }) => end(type) })`;
  expect(await view.evaluate(socket)).toBe('error');

  await view.resize({ width: 800, height: 600 });
  await view.setZoom(0.5);
  // At half zoom, 800 pixels of view hold 800 / 0.5 = 1600 CSS pixels.
  expect(await view.evaluate('innerWidth')).toBe(1600);
  // A PNG starts with 8 bytes of signature, then 4 of chunk length and 4 of chunk type, so the
  // width is the big-endian number at byte 16.
  const pictureWidth = async (maxWidth: number) =>
    Buffer.from(await view.capture({ format: 'png', maxWidth })).readUInt32BE(16);
  // `maxWidth` only shrinks: 800 stays 800 under a limit of 1024 and becomes 400 under a limit of
  // 400.
  expect([await pictureWidth(1024), await pictureWidth(400)]).toEqual([800, 400]);

  // This view was created without handlers for popups or navigation, so neither attempt may
  // succeed. `kept` still being 2 proves that the document stayed.
  await view.evaluate('open("/other.html"); location = "/other.html"');
  await expect.poll(() => view.loading, SOON).toBe(false);
  expect(await view.evaluate('kept', { isolated: true })).toBe(2);

  const frames: string[] = [];
  // Listening starts before the load, or the viewer's frame could arrive unnoticed.
  view.on('frame-loaded', ({ address }) => frames.push(address));
  await view.load('ostrel-preview://one/a.pdf#navpanes=0');
  const frame = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html';
  await expect.poll(() => frames, SOON).toContain(frame);
  expect(await view.evaluate('!!document.querySelector("pdf-viewer")', { frame })).toBe(true);
  await partition.close();
  expect(view.destroyed).toBe(true);
});

test('a kept partition keeps its cookies over a restart, shares them with nobody, and can be erased', async () => {
  const kept = { folder: path.join(folder, 'profile') };
  // Fetches the invoice outside any page and returns the status: 200 with the cookies of a login,
  // 403 without them.
  const invoiceStatus = async (options: Partial<PartitionOptions>, erase = false) => {
    const partition = open(options);
    const response = await partition.fetch('http://shop.test/invoice.csv', signal);
    if (response.ok) expect(await response.text()).toContain('17,4200');
    // Not awaited, so the next `open` of the same folder comes while this one is still shutting
    // down. It must neither throw nor read the profile too early.
    void partition.close({ erase });
    return response.status;
  };
  const first = open(kept);
  const attempts: boolean[] = [];
  const view = first.createView({
    login({ firstAttempt }) {
      attempts.push(firstAttempt);
      // A wrong password first makes the site ask again, which gives `attempts` its second entry,
      // `false`.
      return firstAttempt ? { ...SITE_LOGIN, password: 'wrong' } : SITE_LOGIN;
    },
  });
  await view.load('http://shop.test/account');
  expect([view.title, attempts]).toEqual(['Your account', [true, false]]);
  // `first` is still open and logged in here, so 403 shows that a partition in memory gets none of
  // its cookies.
  expect(await invoiceStatus({})).toBe(403);
  void first.close();
  // The login has outlived the browser that made it. This call erases the profile as it closes, so
  // the same folder gives 403 next.
  expect(await invoiceStatus(kept, true)).toBe(200);
  expect(await invoiceStatus(kept)).toBe(403);
  // Left to itself, the browser calls its maker's services.
  expect([...connectedHosts]).toEqual(['shop.test']);
});

test('a download stands still while it is held, and the page goes on working', async () => {
  const downloadFolder = mkdtempSync(path.join(folder, 'downloads-'));
  const partition = open({ downloadFolder });
  const downloads: HeldDownload[] = [];
  const view = partition.createView({
    navigate: () => true,
    // `push` returns the new length, so this both stores the download and accepts it.
    download: (download) => downloads.push(download) > 0,
  });
  await view.load('http://shop.test/');
  await view.evaluate('location = "/export?kilobytes=150000"');
  await expect.poll(() => downloads.length, SOON).toBe(1);
  const large = downloads[0]!;
  const onDisk = () =>
    readdirSync(downloadFolder).map((name) => statSync(path.join(downloadFolder, name)).size);
  await expect.poll(() => onDisk()[0], SOON).toBeGreaterThan(0);
  // The left size is read before the wait and the right one after it; equal sizes mean that
  // nothing was written for 700 ms.
  await expect.poll(async () => onDisk()[0] === (await wait(700).then(onDisk))[0], SOON).toBe(true);
  // The whole export has 150,000 * 1024 = 153,600,000 bytes, so a smaller file rules out that it
  // stopped growing because it was complete.
  expect(onDisk()[0]).toBeLessThan(100_000_000);

  // A second download from the same host has to get through while the first one is held.
  await view.evaluate('quote.click()');
  await expect.poll(() => downloads.length, SOON).toBe(2);
  expect(downloads.map(({ filename }) => filename)).toEqual(['orders.csv', 'quote.txt']);
  expect(readFileSync(await downloads[1]!.finished, 'utf8')).toContain('Huila');

  large.resume();
  // The exact size shows that the pause neither lost nor repeated any bytes.
  expect(statSync(await large.finished).size).toBe(150_000 * 1024);
  await Promise.all(downloads.map((download) => download.discard()));
  expect(onDisk()).toEqual([]);
  await partition.close();
});

test('an adopted popup is a view, and a hanging or crashing page takes no other with it', async () => {
  const partition = open();
  const popups: PageView[] = [];
  const view = partition.createView({
    // `adopt` runs only for addresses ending in `/terms`. For `/order` the handler returns false
    // and no view comes of it.
    popup: (address, adopt) => address.endsWith('/terms') && popups.push(adopt({ navigate: () => true })),
  });
  const events: string[] = [];
  for (const name of ['unresponsive', 'renderer-gone'] as const) view.on(name, () => events.push(name));
  await view.load('http://shop.test/');
  const debug = await view.attachDebugger();
  for (const expression of ['void open("/order")', 'void open("http://other.test/terms")']) {
    // Browsers block popups that no user action caused, so the script is run as if by a gesture.
    await debug.send('Runtime.evaluate', { expression, userGesture: true });
  }
  await expect.poll(() => popups.map(({ title }) => title), SOON).toEqual(['Terms']);
  expect((await view.capture({ format: 'jpeg' })).length).toBeGreaterThan(1000);

  // The timer lets `evaluate` return before the endless loop starts; called directly, the loop
  // would keep this line waiting.
  await view.evaluate('void setTimeout(() => { for (;;); })');
  await expect.poll(() => events, SOON).toContain('unresponsive');
  // The page is still looping, so this load has to get past a renderer that no longer answers.
  await view.load('http://shop.test/live');
  expect(view.title).toBe('Live prices');

  // Left pending on purpose: the crash has to reject an evaluation under way instead of leaving
  // its caller waiting.
  const loop = view.evaluate('for (;;);');
  void debug.send('Page.crash').catch(() => {});
  await expect(loop).rejects.toThrow('crashed');
  expect(await popups[0]!.evaluate('document.title')).toBe('Terms');
  // The same view must be usable again after its renderer has crashed.
  await view.load('http://shop.test/order');
  expect([view.title, events.includes('renderer-gone')]).toEqual(['Order', true]);
  // `connect` has no route for this name, so the load must fail with a network error code.
  await expect(view.load('http://nowhere.example/')).rejects.toMatchObject({
    code: expect.stringMatching(/^ERR_/),
  });
  await partition.close();
});
