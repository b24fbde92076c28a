// In the window that people get, where a screen can be had.
import { afterAll, expect, test } from 'vitest';
import { Desk } from '../testing/desk.ts';
import { startDisplay } from '../testing/display.ts';
import { openTestView } from '../testing/window.ts';

/**
 * Window state reaches the test late, through the browser and the screen, so the value is read
 * again until it matches or the poll times out.
 */
const eventually = (read: () => unknown) => expect.poll(read);
const ADDRESS = 'ostrel-app://renderer/index.html';
const display = await startDisplay();
const here = openTestView({ '/index.html': '<title>Window</title><h1>Hello</h1>' }, display?.name);
/**
 * All tests but the slow-page one share this window and depend on their order: the first loads its
 * page and the last destroys it. The script tells the channel 'hidden' whenever the document goes
 * out of sight.
 */
const { window, driver } = here.open(
  "document.addEventListener('visibilitychange', () => document.hidden && bridge.tell('hidden'));",
);
const seen: string[] = [];
window.onFirstPicture(() => {
  seen.push('picture');
  window.show();
});
window.onChange(['show', 'hide'], (kind) => seen.push(kind));
window.onClosed(() => seen.push('closed'));

afterAll(async () => {
  await here.close();
  display?.stop();
  expect(here.faults).toEqual([]);
});

const visibility = () => window.page.evaluate('document.visibilityState');
/** The screen is late: for a moment a page that comes back is seen, hidden and seen again. */
const staysVisible = async () => {
  // One second outlasts the 500 ms of SETTLE_MS. Polling at once could pass on the first brief
  // appearance.
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  await eventually(visibility).toBe('visible');
};

test.skipIf(display === null)(
  'a window opens, hides when closed and comes back with the same page',
  async () => {
    await window.page.load(ADDRESS);
    await eventually(() => seen).toEqual(['picture', 'show']);
    await eventually(() => window.page.evaluate('innerWidth + "x" + innerHeight')).toBe('900x700');
    // A mark on the live document: a reload would lose it, so finding it after the return proves
    // that the page was kept.
    await window.page.evaluate('window.kept = 1');

    // Cancelling keeps the window from destroying itself, and hiding takes the place of closing.
    // The listener has to go at the end, or the last test could not close the window.
    const removeVeto = window.onCloseRequested((request) => {
      request.cancel();
      window.hide();
    });
    await driver.askToClose();
    await eventually(visibility).toBe('hidden');
    expect(window.visible).toBe(false);
    expect(window.restoredBounds()).toMatchObject({ width: 900 });

    window.show();
    await eventually(visibility).toBe('visible');
    expect(await window.page.evaluate('kept')).toBe(1);
    expect(seen).toEqual(['picture', 'show', 'hide', 'show']);
    removeVeto();
  },
);

test.skipIf(display === null)('until its page comes, a window has its colour', async () => {
  // While this promise is pending the page has no document, so what the screen shows is the
  // window's own colour.
  const answer = Promise.withResolvers<void>();
  // A busy browser may ask twice.
  here.session.serve('ostrel-slow', () => answer.promise.then(() => new Response('Hello')));
  const slow = here.open().window;
  const loading = slow.page.load('ostrel-slow://page/');
  await eventually(() => new Desk(display!.name).colourAt([800, 500])).toBe('#f3efe7');
  answer.resolve();
  await loading;
  slow.destroy();
});

test.skipIf(display === null)('a window that is shown while it still goes comes back', async () => {
  await staysVisible();
  // The answer to 'hidden' calls the window back as soon as its page notices, which can be before
  // the browser's state has settled.
  const remove = here.view.ports.channels.hear('hidden', () => window.show());
  window.hide();
  await eventually(() => window.visible).toBe(true);
  await staysVisible();
  expect(window.minimized).toBe(false);
  remove();
});

test.skipIf(display === null)('a window that a slow screen puts away too late comes back', async () => {
  // The stopped window manager cannot act on requests until it is continued. The 1,200 ms wait
  // spans more than two settling periods, yet stays well below the 10 seconds of RETURN_MS, after
  // which a minimised window counts as the member's doing.
  process.kill(display!.managerId, 'SIGSTOP');
  window.hide();
  window.show();
  await new Promise((resolve) => setTimeout(resolve, 1_200));
  process.kill(display!.managerId, 'SIGCONT');
  await staysVisible();
  expect(window.minimized).toBe(false);
});

test.skipIf(display === null)(
  'a page that hangs or crashes is noticed, and the window loads it again',
  async () => {
    const events: unknown[] = [];
    window.page.on('unresponsive', () => events.push('unresponsive'));
    window.page.on('responsive', () => events.push('responsive'));
    window.page.on('renderer-gone', ({ reason }) => events.push(reason));
    // The loop blocks the page for three seconds, and the call returns only afterwards. Just the
    // first two events are compared, since more may follow.
    await window.page.evaluate('{ const end = Date.now() + 3000; while (Date.now() < end); }');
    // On a busy machine a healthy page may seem to hang as well.
    await eventually(() => events.slice(0, 2)).toEqual(['unresponsive', 'responsive']);

    const before = await window.page.rendererProcessId();
    // The crash can take the answer with it, so the call is not awaited and its failure is
    // ignored.
    driver.send('Page.crash').catch(() => {});
    await eventually(() => events).toContain('crashed');
    await window.page.load(ADDRESS);
    expect(await driver.find('heading', 'Hello')).toBeDefined();
    const after = await window.page.rendererProcessId();
    expect(after).toBeGreaterThan(0);
    expect(after).not.toBe(before);

    // This script never ends by itself, so awaiting it would block the test; ending the process
    // has to work without the page's help.
    window.page.evaluate('while (true);').catch(() => {});
    await window.page.endProcess();
    await window.page.load(ADDRESS);
    expect(await driver.find('heading', 'Hello')).toBeDefined();
  },
);

test.skipIf(display === null)('a maximised window keeps the bounds to which it goes back', async () => {
  const bounds = window.restoredBounds();
  window.maximize();
  await eventually(() => window.page.evaluate('outerWidth')).toBe(1600);
  // Bounds are taken over only in the normal state, so the maximised width of 1600 must not
  // replace the stored 900.
  expect(window.restoredBounds()).toEqual(bounds);
  window.restore();
  await eventually(() => window.page.evaluate('innerWidth')).toBe(900);
});

test.skipIf(display === null)('a close that nobody refuses ends the window once', async () => {
  await driver.askToClose();
  await eventually(() => window.destroyed).toBe(true);
  // Destroying again must do nothing, hence exactly one 'closed' among the events gathered since
  // the first test.
  window.destroy();
  expect(seen.filter((event) => event === 'closed')).toHaveLength(1);
  expect(here.view.ports.windows.all()).toEqual([]);
});
