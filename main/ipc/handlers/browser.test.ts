/*
 * Drives the browser request channel through a test window and a fake browser that records its
 * calls. The tests cover which presentation counts as current, what happens when the page
 * navigates away, the question asked before logins are cleared, and the refusal of a foreign page.
 */
import { expect, test, vi } from 'vitest';
import { BROWSER_CHANNELS } from '../../contracts/ipc/channels.ts';
import { openTestChannels, TestPage } from '../testing/window.ts';

const bounds = { x: 0, y: 0, width: 10, height: 10 };
/**
 * Passing `null` as the tab also drops the bounds, which makes the request one to hide the
 * browser.
 */
const present = (sessionId: string, tabId: string | null = 't') => ({
  kind: 'present',
  sessionId,
  tabId,
  bounds: tabId === null ? null : bounds,
});

/**
 * `pressed` is the index of the dialog button that the member chooses; 0 is Cancel.
 */
function setUp(pressed = 0) {
  const browser = {
    state: (sessionId: string) => ({ sessionId, mode: 'idle', tabs: [] }),
    clearData: vi.fn(async () => undefined),
    present: vi.fn(async (_request: object, _isCurrent: () => boolean) => undefined),
    reset: vi.fn(async () => undefined),
    subscribe: () => () => undefined,
  };
  const ask = vi.fn(async () => pressed);
  const channels = openTestChannels({ browser: browser as never, dialogs: { ask } });
  const request = (value: object, from?: TestPage) => channels.ask(BROWSER_CHANNELS.request, value, from);
  return { ...channels, browser, request, question: ask };
}

test('the latest presentation wins, and a document that goes takes the browser with it', async () => {
  const { browser, page, request } = setUp();
  // Both requests start before either is awaited, so the second presentation overtakes the first.
  await Promise.all([request(present('a')), request(present('b'))]);
  const [first, second] = browser.present.mock.calls.map(([, isCurrent]) => isCurrent);
  expect([first?.(), second?.()]).toEqual([false, true]);

  // Chat `b` is on screen by now, so the request of `a` to hide is ignored and the count stays at
  // two.
  await request(present('a', null));
  expect(browser.present).toHaveBeenCalledTimes(2);
  page.navigate();
  // Hiding is a presentation too, so it outdates the one of `b`.
  expect(second?.()).toBe(false);
  expect(browser.present.mock.lastCall?.[0]).toMatchObject({ sessionId: 'b', bounds: null });
  page.navigate();
  // Nothing is presented after the first navigation, so the second adds no call.
  expect(browser.present).toHaveBeenCalledTimes(3);
});

test('logins are cleared only when the member says so', async () => {
  for (const [pressed, cleared] of [
    [0, 0],
    [1, 1],
  ] as const) {
    // A new set-up for each case starts the call counts at zero.
    const { browser, request, question } = setUp(pressed);
    expect(await request({ kind: 'clear', sessionId: 'a' })).toMatchObject({ sessionId: 'a' });
    expect(question).toHaveBeenCalledWith(
      expect.objectContaining({ cancelButton: 0, owner: expect.anything() }),
    );
    expect(browser.clearData).toHaveBeenCalledTimes(cleared);
  }
});

test('another page is refused with the channel’s own words', async () => {
  const { request } = setUp();
  // The channel rejects the call itself here instead of answering with a failure envelope.
  await expect(request(present('a'), new TestPage(2))).rejects.toThrow('Browser request rejected.');
});
