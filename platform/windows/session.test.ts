/*
 * Checks when ViewSession ends its browser: not while a page is open or opening, but after an idle
 * time once the last target is destroyed. Tests attach and destroy targets by hand through
 * TestBrowser. A page is opened, pending work runs so that the browser exists, and its target is
 * attached before the page is awaited.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BrowserProcess } from '../chromium/browser-process.ts';
import { ProtocolSession } from '../chromium/protocol.ts';
import { IDLE_MS, type SessionPage, ViewSession } from './session.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const silent = () =>
  new ProtocolSession(
    () => Promise.resolve({}),
    (fault) => expect.unreachable(String(fault)),
  );

/** A browser whose targets come and go as the test says, and which takes a while to end. */
class TestBrowser {
  readonly profile = 'profile';
  readonly protocol = silent();
  readonly session = silent;
  readonly openWindow = () => Promise.resolve();
  readonly #ended = Promise.withResolvers<boolean>();
  readonly ended = this.#ended.promise;
  running = true;

  close(): Promise<unknown> {
    // The browser still counts as running for one second of fake time after it is told to close.
    setTimeout(() => {
      this.running = false;
      this.#ended.resolve(false);
    }, 1_000);
    return this.ended;
  }

  attach(targetId: string): void {
    const targetInfo = { targetId, url: `about:${targetId}` };
    this.protocol.receive('Target.attachedToTarget', { sessionId: targetId, targetInfo });
  }

  destroy(targetId: string): void {
    this.protocol.receive('Target.targetDestroyed', { targetId });
  }
}

function startSession() {
  const browsers: TestBrowser[] = [];
  const session = new ViewSession({
    name: 'test',
    startBrowser: () => {
      // Fails the start while an earlier browser has yet to end, so two never overlap.
      expect(browsers.some(({ running }) => running)).toBe(false);
      browsers.push(new TestBrowser());
      return browsers.at(-1) as unknown as BrowserProcess;
    },
    scripts: () => Promise.resolve({} as never),
    browserCrashed: expect.unreachable,
  });
  const page = { gone: () => {} } as SessionPage;
  const open = (id: string) => session.openPage(`about:${id}`, page, () => Promise.resolve());
  return { browsers, open };
}

test('the browser stays while a window is open, also one that opened as the last one closed', async () => {
  const { browsers, open } = startSession();
  const first = open('first');
  await vi.advanceTimersByTimeAsync(0);
  browsers[0]!.attach('first');
  await first;

  const second = open('second');
  await vi.advanceTimersByTimeAsync(0);
  // The first target goes while the second is requested but not attached, so for a moment the
  // browser has no target although a page is on its way.
  browsers[0]!.destroy('first');
  browsers[0]!.attach('second');
  await second;
  // Long enough to expose an idle countdown that began with the first target's end and was not
  // called off.
  await vi.advanceTimersByTimeAsync(2 * IDLE_MS);
  expect(browsers[0]!.running).toBe(true);

  browsers[0]!.destroy('second');
  await vi.advanceTimersByTimeAsync(2 * IDLE_MS);
  expect(browsers[0]!.running).toBe(false);
});

test('a window that opens while the idle browser ends gets a new one', async () => {
  const { browsers, open } = startSession();
  const first = open('first');
  await vi.advanceTimersByTimeAsync(0);
  browsers[0]!.attach('first');
  await first;
  browsers[0]!.destroy('first');
  // Just the idle time, so closing has begun but its one second has not passed when the next page
  // is opened.
  await vi.advanceTimersByTimeAsync(IDLE_MS);

  const second = open('second');
  // Covers the rest of that second, after which the replacement can start.
  await vi.advanceTimersByTimeAsync(2_000);
  expect(browsers).toHaveLength(2);
  browsers[1]!.attach('second');
  expect(await second).toMatchObject({ id: 'second' });
});
