// What a page can and cannot do, shown in the real browser against pages that have no policy of their own.
import { createServer as createWebServer } from 'node:http';
import { createServer, type AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Sender, SessionDecisions } from '../ports.ts';
import { openTestView } from '../testing/window.ts';

/**
 * Reads again and again until the matcher passes or the time is up, for effects that reach this
 * process some time after their cause.
 */
const eventually = (read: () => unknown) => expect.poll(read);
const ADDRESS = 'ostrel-app://renderer/index.html';
const here = openTestView({
  '/index.html': '<title>Page</title><h1>Hello</h1><script>window.early = typeof api;</script>',
  '/other.html': '<title>Other</title>',
});
/**
 * Each member tries another kind of crossing: a plain value, a nested list, functions that return
 * promises, one that returns its own remover, and one that throws an error with an extra property.
 * The constant at the top exists so that a later test can look for it from the page.
 */
const BRIDGE = `
  const secret = 'kept in the bridge';
  bridge.publish('api', {
    word: bridge.arguments[0],
    nested: { list: [1, 2] },
    ask: (name, ...values) => bridge.ask(name, ...values),
    tell: (name, ...values) => bridge.tell(name, ...values),
    onNews: (listener) => bridge.hear('news', listener),
    locate: (file) => bridge.locationOf(file),
    fail: () => { throw Object.assign(new RangeError('No.'), { code: 'E_NO' }); },
  });
`;
/**
 * One window and one page serve most of the tests, which therefore depend on their order: the
 * "echo" handler of the first test is asked again later, and the permission test expects the
 * document that the test before it left open.
 */
const { window, driver } = here.open(BRIDGE);
const { channels } = here.view.ports;
const { page } = window;
/**
 * The async wrapper lets a script use await and return; what comes back here is the settled value,
 * not the promise.
 */
const inPage = (script: string) => page.evaluate(`(async () => { ${script} })()`);

window.onFirstPicture(() => window.show());
beforeAll(() => page.load(ADDRESS));
afterAll(async () => {
  await here.close();
  // Checked after closing, so a fault reported during the shutdown fails the run as well as one
  // from any test.
  expect(here.faults).toEqual([]);
});

test('values, bytes, functions and failures cross in both directions', async () => {
  channels.answer('echo', (_sender, ...values) => values);
  channels.answer('broken', () => {
    throw new Error('It does not work.');
  });
  expect(await inPage('return [early, api.word, api.nested.list.length]')).toEqual([
    'object',
    '--word=one',
    2,
  ]);
  // One emoji takes two UTF-16 units, so 50,000 of them must come back with a length of 100,000.
  // The undefined in the middle would turn into null in plain JSON, and the bytes must arrive as a
  // Uint8Array again.
  expect(
    await inPage(`
      const bytes = new Uint8Array(300_000).fill(7);
      const [back, absent, text] = await api.ask('echo', { bytes }, undefined, '😀'.repeat(50_000));
      return [back.bytes instanceof Uint8Array, back.bytes.length, back.bytes[299_999], absent === undefined, text.length];
    `),
  ).toEqual([true, 300_000, 7, true, 100_000]);
  // The first two failures come back as rejected promises. The last two are thrown at the call
  // itself, which is why they stand in try blocks: an unsendable value such as the document must
  // fail before any message leaves. The loop adds two entries, api.fail three and the document
  // one, six in all.
  expect(
    await inPage(`
      const messages = [];
      for (const name of ['broken', 'nobody']) await api.ask(name).catch((error) => messages.push(error.message));
      try { api.fail(); } catch (error) { messages.push(error.name, error.message, error.code); }
      try { api.ask(document); } catch (error) { messages.push(error.name); }
      return messages;
    `),
  ).toEqual(['It does not work.', 'Nothing answers "nobody".', 'RangeError', 'No.', 'E_NO', 'TypeError']);

  // Both are kept on window because each inPage call is a function of its own, and the later ones
  // need the list and the remover.
  await inPage('window.news = []; window.stop = api.onNews((value) => news.push(value));');
  for (const value of [1, null, { a: undefined }]) page.push('news', value);
  await eventually(() => inPage('return news.length')).toBe(3);
  await inPage('stop()');
  // Sent after the listener was removed, so the length must stay at 3. The other two checks show
  // that null stays null and that a property holding undefined keeps its key.
  page.push('news', 4);
  expect(await inPage('return [news.length, news[1], "a" in news[2]]')).toEqual([3, null, true]);
});

test('the page reaches nothing of the bridge but what it published, and cannot change that', async () => {
  // The page replaces built-in methods to catch whatever objects the bridge might pass through
  // them, then asks once so that the bridge runs while they are replaced. That ask may never
  // settle, as Map.prototype.get now returns nothing, so a timer of 200 ms ends the wait.
  // Reflect.set gives false for a refused change where an assignment could throw.
  const reached = await inPage(`
    const found = ['bridge', 'toHost', 'fromHost', 'heldFile', 'secret'].filter((name) => name in globalThis);
    const grab = [];
    for (const name of ['dispatchEvent', 'addEventListener']) {
      const original = EventTarget.prototype[name];
      EventTarget.prototype[name] = function (...values) { if (this !== globalThis) grab.push(this); return original.apply(this, values); };
    }
    Map.prototype.get = function () { grab.push(this); };
    const constructed = api.ask.constructor('return [typeof bridge, typeof toHost, typeof secret]')();
    const changed = Reflect.set(api, 'ask', 1) || Reflect.set(globalThis, 'api', 1) || Reflect.set(api.nested.list, 0, 9);
    await Promise.race([api.ask('echo', 1), new Promise((resolve) => setTimeout(resolve, 200))]);
    return { found, constructed, changed, nodes: grab.filter((one) => one instanceof Node).length };
  `);
  // The page's own objects may be caught too, so only DOM nodes among them are counted.
  expect(reached).toEqual({
    found: [],
    constructed: ['undefined', 'undefined', 'undefined'],
    changed: false,
    nodes: 0,
  });
  // A new document brings back the built-ins that the script replaced; the following tests share
  // this page and need them intact.
  await page.load(ADDRESS);
});

test('the page opens no connection, window or download and does not leave its origin', async () => {
  let connections = 0;
  // The socket is counted before it is destroyed. A request that did get through would fail in the
  // page too, so the failures seen there prove little; the count tells a blocked request from a
  // broken one.
  const server = createServer((socket) => {
    connections += 1;
    socket.destroy();
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const site = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const refused: string[] = [];
  // Writes down what it refuses, with its kind, and lets the application's own origin pass
  // unrecorded.
  const refuse = (kind: string) => (address: string) => {
    if (address.startsWith('ostrel-app://renderer/')) return true;
    refused.push(`${kind} ${address}`);
    return false;
  };
  const removeGuards = page.guard({
    openWindow: refuse('window'),
    navigate: refuse('page'),
    navigateFrame: () => true,
    embed: () => false,
  });
  try {
    // True stands for blocked. The preconnect and the beacon hand no usable outcome to the script,
    // so the connection count further down judges them. The navigation comes last, after the other
    // outcomes are in.
    const outcome = await inPage(`
      const site = '${site}';
      const fails = (promise) => promise.then(() => false, () => true);
      const event = (target, good) => new Promise((resolve) => {
        target.onerror = () => resolve(true);
        target[good] = () => resolve(false);
      });
      const link = document.createElement('link');
      Object.assign(link, { rel: 'preconnect', href: 'http://' + site });
      document.head.append(link);
      navigator.sendBeacon('http://' + site, 'x');
      const image = new Image();
      const picture = event(image, 'onload');
      image.src = 'http://' + site + '/a.png';
      const results = [
        await fails(fetch('http://' + site)),
        await event(new WebSocket('ws://' + site), 'onopen'),
        await picture,
        window.open('https://example.com/') === null,
      ];
      const anchor = document.createElement('a');
      Object.assign(anchor, { href: URL.createObjectURL(new Blob(['x'])), download: 'x.txt' });
      anchor.click();
      location.href = 'http://' + site + '/away';
      return results;
    `);
    expect(outcome).toEqual([true, true, true, true]);
    // The list grows with each step and is compared whole, so an extra or repeated question to the
    // guards fails the test too.
    const expected = ['window https://example.com/', `page http://${site}/away`];
    await eventually(() => refused).toEqual(expected);
    // One after the other: a navigation takes the place of one that has not been decided yet.
    for (const address of ['mailto:a@example.com', 'https://example.com/']) {
      await page.evaluate(`location.href = '${address}'`, { userGesture: true });
      expected.push(`page ${address}`);
      await eventually(() => refused).toEqual(expected);
    }
    expect(await inPage('return document.title')).toBe('Page');
    expect(page.address).toBe(ADDRESS);
    // No attempt, not even the preconnect, may have reached the server.
    expect(connections).toBe(0);
    expect(here.view.ports.windows.all()).toHaveLength(1);
  } finally {
    // The page is shared, so guards left behind by a failed check would go on refusing in the
    // tests that follow.
    removeGuards();
    server.close();
  }
});

test('a message names the document that sent it, also when another one is there by the time of the answer', async () => {
  // Holds the answer back until another document has taken the place of the one that asked.
  const gate = Promise.withResolvers<void>();
  const senders: Sender[] = [];
  channels.answer('slow', async (sender) => {
    senders.push(sender);
    expect(sender.frame).toBe(page.mainFrame);
    await gate.promise;
    return 'answered';
  });
  // The void keeps the evaluation from waiting for an answer that comes only after the gate opens.
  // The address changes after the question is sent, yet the sender's frame must show the new one,
  // as the document is still the same.
  await page.evaluate(
    "void api.ask('slow').then(() => { window.answered = true; }); history.pushState(0, '', '/x?y');",
  );
  await eventually(() => senders.length).toBe(1);
  expect(senders[0]?.frame?.address).toBe('ostrel-app://renderer/x?y');

  await page.evaluate("location.href = '/other.html'");
  await eventually(() => page.address).toBe('ostrel-app://renderer/other.html');
  // The sender object received earlier now gives null: its frame follows the life of the document
  // and was not fixed when the message came.
  expect(senders[0]?.frame).toBeNull();
  gate.resolve();
  // The round trip through "echo" shows that the new document's bridge works and gives the late
  // answer time to arrive; it must leave no trace there.
  expect(await inPage("return [await api.ask('echo', 1), 'answered' in globalThis]")).toEqual([[1], false]);
});

test('the browser refuses a permission until the session allows it for this page', async () => {
  const asked: string[] = [];
  const decisions: SessionDecisions = {
    check: () => false,
    device: () => false,
    displayMedia: () => null,
    request({ permission, mediaTypes, requestingAddress, page: asking }) {
      asked.push([permission, ...mediaTypes, requestingAddress, asking === page].join(' '));
      // Only a request for audio alone passes; audio and video together would join to
      // "audio,video" and be refused.
      return mediaTypes.join() === 'audio';
    },
  };
  here.session.decide(decisions);
  const outcome = (constraints: string) =>
    inPage(
      `return navigator.mediaDevices.getUserMedia(${constraints}).then(() => '', (error) => error.name)`,
    );
  const state = () => inPage("return (await navigator.permissions.query({ name: 'microphone' })).state");
  expect(await state()).toBe('denied');
  expect(await outcome('{ video: true }')).toBe('NotAllowedError');
  expect(await state()).toBe('denied');
  // This machine may have no microphone; what counts is that the browser refuses no more.
  expect(await outcome('{ audio: true }')).not.toBe('NotAllowedError');
  // The check function still says no, so this state comes from the request that was granted.
  expect(await state()).toBe('granted');
  // The previous test ended on this document. Only the two getUserMedia calls are listed below, so
  // the state queries did not go through request.
  const address = 'ostrel-app://renderer/other.html';
  expect(asked).toEqual([`media video ${address} true`, `media audio ${address} true`]);
  // Without decisions the earlier grant must lapse as well; the change may take a moment to reach
  // the browser.
  here.session.decide(null);
  await eventually(state).toBe('denied');
});

test('the driver finds, clicks and types as a member does', async () => {
  // The button takes the text of the field as its own name, so one look at the button proves both
  // the typing and the click: "Ann" and Shift+X give "AnnX".
  await inPage(
    'document.body.innerHTML = \'<label>Name <input></label><button onclick="this.textContent = document.querySelector(`input`).value">Save</button>\'',
  );
  await driver.click('textbox', 'Name');
  await driver.type('Ann');
  await driver.press('Shift+X');
  await driver.click('button', /^Sa/);
  expect((await driver.find('button', 'AnnX')).name).toBe('AnnX');
  expect(await driver.outline()).toContain('button "AnnX"');
  // A PNG file begins with one byte that is no letter, followed by the letters P, N and G.
  expect((await driver.picture()).subarray(1, 4).toString()).toBe('PNG');
});

test('keys that open other windows of the browser do nothing, those of the page work', async () => {
  await inPage('window.keys = []; addEventListener("keydown", (event) => keys.push(event.key));');
  // The page must still receive each key, while the browser's own action for it stays away. A
  // combination is recorded once, under its main key.
  for (const keys of ['Control+n', 'Control+u', 'F1', 'F12', 'a']) await driver.press(keys);
  expect(await inPage('return keys')).toEqual(['n', 'u', 'F1', 'F12', 'a']);
  // A window opened by one of the keys would be a second target of type page, even if this layer
  // knew nothing of it.
  const { targetInfos } = await driver.send('Target.getTargets');
  expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(1);
});

test('the bridge tells where a picked file lies, and nothing of one that the page made', async () => {
  // Stands for the user's choice: the file field will be given the path of this very test file.
  here.chosenFiles.push(import.meta.filename);
  await inPage("document.body.innerHTML = '<input type=file>'");
  await driver.click('button');
  // The choice may arrive before or after this script starts, so it waits for the change event
  // only while the field is empty. A File built by the script has no place on the disk and gives
  // an empty path.
  expect(
    await inPage(`
      const input = document.querySelector('input');
      if (!input.files[0]) await new Promise((resolve) => { input.onchange = resolve; });
      const [picked] = input.files;
      return [await api.locate(picked), await api.locate(new File(['x'], 'made.txt'))];
    `),
  ).toEqual([import.meta.filename, '']);
});

test('an address that nobody serves fails the load and leaves the window usable', async () => {
  await expect(page.load('ostrel-preview://a/')).rejects.toThrow('could not be loaded');
  let started = 0;
  // Attached after the failed load, so it counts only navigations that nobody here asked for.
  const remove = page.on('navigation-started', () => void (started += 1));
  // By then the browser would have tried it again on its own.
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  expect(started).toBe(0);
  remove();
  await page.load(ADDRESS);
  expect(page.address).toBe(ADDRESS);
});

test('a page without an origin that navigates asks the guards, and its window stays', async () => {
  const asked: string[] = [];
  const navigate = (address: string) => {
    asked.push(address);
    return false;
  };
  // A data: address gives its document an opaque origin, so the guards must work without one to
  // compare.
  await page.load('data:text/html,<title>Plain</title>');
  const remove = page.guard({
    navigate,
    openWindow: () => false,
    navigateFrame: () => true,
    embed: () => false,
  });
  const addresses = ['mailto:a@example.com', 'https://example.com/'];
  for (const address of addresses) {
    await page.evaluate(`location.href = '${address}'`, { userGesture: true });
    // Each address must have reached the guard before the next is tried, or the later navigation
    // could replace the earlier one unasked.
    await eventually(() => asked.at(-1)).toBe(address);
  }
  remove();
  expect(asked).toEqual(addresses);
  expect(await page.evaluate('document.title')).toBe('Plain');
  await page.load(ADDRESS);
});

test('a development server is reached when the main process loads its page, and only that server', async () => {
  // Answers with the path it was asked for, so the page can tell that its fetch really arrived;
  // only the root is HTML.
  const server = createWebServer((request, response) => {
    response.setHeader('content-type', request.url === '/' ? 'text/html' : 'text/plain').end(request.url);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  try {
    await page.load(`http://127.0.0.1:${port}/`);
    expect(page.address).toBe(`http://127.0.0.1:${port}/`);
    expect(await inPage("return (await fetch('/data')).text()")).toBe('/data');
    // The same port under another host name is another origin. With no-cors a missing CORS header
    // cannot be the reason for the failure, so a refusal comes from the page's limits.
    const other = `fetch('http://localhost:${port}/', { mode: 'no-cors' })`;
    expect(await inPage(`return ${other}.then(() => 'reached', () => 'refused')`)).toBe('refused');
  } finally {
    server.close();
  }
});

test('a bridge script that fails is reported, and the page still opens', async () => {
  const broken = here.open("throw new Error('The bridge is broken.');").window;
  const messages: string[] = [];
  // Attached before the load, since the script fails while the document is being made.
  broken.page.on('bridge-failed', ({ message }) => messages.push(message));
  await broken.page.load(ADDRESS);
  expect(messages).toEqual(['Error: The bridge is broken.']);
  expect(await broken.page.evaluate('document.title')).toBe('Page');
  broken.destroy();
});

test('a document that was there before its scripts is loaded again with them', async () => {
  // The browser takes longer over this script than over the document.
  const late = here.open(`${' '.repeat(8_000_000)}
    addEventListener('DOMContentLoaded', () => { document.title = 'Bridged'; });`).window;
  // The document is loaded twice, but whoever listens must hear of one finished load only. The
  // title "Bridged" shows that the load ended with the scripts in force.
  let loads = 0;
  late.page.on('load-finished', () => (loads += 1));
  await late.page.load('data:text/html,<title>Bare</title>');
  expect(await late.page.evaluate('document.title')).toBe('Bridged');
  expect(loads).toBe(1);
  late.destroy();
});
