/*
 * Drives the refresh schedule with a fake runtime and a fake clock. The runtime holds the one
 * pending timer; a tick moves the clock to it, fires it and lets the work that follows settle.
 * Refreshes and head checks are written to a log with their time in seconds, and the tests compare
 * that log with the expected times. Before each test the lifecycle is started on a fresh snapshot
 * at second 0.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import type { HeadStatus } from '../runtime/head-check.ts';
import type { LocalDataSnapshot } from '../runtime/snapshot.ts';
import { scope } from '../testing/cache-fixture.ts';
import { DesktopLocalDataRefreshLifecycle, type ScheduledLocalData } from './schedule.ts';

/** Local data whose refreshes end as the test says, on a clock that only the timers move. */
class ScriptedLocalData implements ScheduledLocalData {
  now = 1_000_000;
  access: object | null = {};
  headChecksSupported = true;
  head: HeadStatus = 'current';
  outcome: Partial<LocalDataSnapshot> = { phase: 'fresh' };
  /** What happened, each with its time since the start in seconds. */
  readonly log: string[] = [];
  snapshot: LocalDataSnapshot = {
    phase: 'fresh',
    scope,
    cacheGenerationId: 'g',
    projection: null,
    changedAt: '',
    sequence: 1,
  };
  #listener: (snapshot: LocalDataSnapshot) => void = () => undefined;
  #timer: { readonly at: number; readonly callback: () => void } | null = null;

  readonly scheduler = {
    schedule: (milliseconds: number, callback: () => void) => {
      // Fails the test as soon as the lifecycle sets a second timer while one is pending.
      expect(this.#timer).toBeNull();
      const timer = { at: this.now + milliseconds, callback };
      this.#timer = timer;
      return () => {
        // Cancelling a timer that has already fired must not remove the one set after it.
        if (this.#timer === timer) this.#timer = null;
      };
    },
  };

  subscribe(listener: (snapshot: LocalDataSnapshot) => void): () => void {
    this.#listener = listener;
    // Tells the present state during the subscription itself, which gives the lifecycle its first
    // full check at second 0.
    listener(this.snapshot);
    return () => undefined;
  }

  publish(change: Partial<LocalDataSnapshot>): LocalDataSnapshot {
    // Retry and error are dropped unless the change names them, so a success doesn't carry the
    // failure before it.
    const { refreshRetry: _retry, errorCode: _code, ...rest } = this.snapshot;
    this.snapshot = { ...rest, ...change, sequence: rest.sequence + 1 };
    this.#listener(this.snapshot);
    return this.snapshot;
  }

  async refresh(): Promise<LocalDataSnapshot> {
    this.#note('refresh');
    // Publishes nothing until a turn later, then passes through the refreshing phase, so that two
    // failures in a row are seen as two changes of phase.
    await nextTurn();
    this.publish({ phase: 'refreshing' });
    return this.publish(this.outcome);
  }

  async checkHead(): Promise<HeadStatus> {
    this.#note('check');
    return Promise.resolve(this.head);
  }

  async tick(times = 1): Promise<void> {
    for (let index = 0; index < times; index += 1) {
      const timer = this.#timer;
      // Without a pending timer the clock stands still and nothing runs.
      if (timer === null) return;
      this.#timer = null;
      this.now = timer.at;
      timer.callback();
      // A check that leads to a refresh waits three turns: one before the check, one before the
      // refresh and one inside it. Six leave room for that before the next timer fires.
      for (let turn = 0; turn < 6; turn += 1) await nextTurn();
    }
  }

  #note(what: string): void {
    this.log.push(`${what} ${(this.now - 1_000_000) / 1000}`);
  }
}

let localData: ScriptedLocalData;
let failures: unknown[];
let backstops: number;
/** How far the computer's clock is ahead. */
let clockError: number;
let lifecycle: DesktopLocalDataRefreshLifecycle;
beforeEach(() => {
  localData = new ScriptedLocalData();
  failures = [];
  backstops = 0;
  clockError = 0;
  lifecycle = new DesktopLocalDataRefreshLifecycle({
    localData,
    scheduler: localData.scheduler,
    // The middle of each range: retry delays are multiplied by 0.8 + 0.4 × 0.5 = 1, and the
    // backstop falls at 270 + 30 = 300 seconds.
    random: () => 0.5,
    now: () => localData.now + clockError,
    onRefreshFailure: (reason, error) => failures.push([reason, error]),
    onBackstop: () => (backstops += 1),
  });
  lifecycle.start();
});

test('cheap checks every 15 seconds, and a whole one at the latest after five minutes', async () => {
  // Nineteen checks reach 285. The remaining 15 seconds are not more than a check interval, so the
  // twentieth timer is the refresh at 300, and the twenty-first is a check again.
  await localData.tick(21);
  expect(localData.log.slice(0, 2)).toEqual(['check 15', 'check 30']);
  expect(localData.log.slice(-3)).toEqual(['check 285', 'refresh 300', 'check 315']);
  expect(backstops).toBe(1);
});

test('a change is fetched as soon as a minute has passed since the last refresh', async () => {
  localData.head = 'changed';
  // At 15 the change is noted but the last full check is too recent; the next timer is set for the
  // 45 seconds still missing.
  await localData.tick(2);
  expect(localData.log).toEqual(['check 15', 'refresh 60']);
});

test('what the cloud has lost is looked into at once', async () => {
  localData.head = 'behind';
  await localData.tick();
  expect(localData.log).toEqual(['check 15', 'refresh 15']);
});

test('a clock that is set back holds up no change', async () => {
  // The refresh is recorded two hours ahead. Once the clock is right again, that time lies in the
  // future and counts as long ago, so the change found at 15 is fetched without waiting for 60.
  clockError = 7_200_000;
  await lifecycle.request('resume');
  clockError = 0;
  localData.head = 'changed';
  await localData.tick();
  expect(localData.log).toEqual(['refresh 0', 'check 15', 'refresh 15']);
});

test('after failures it tries again soon, then later, and from the start once it works', async () => {
  localData.outcome = {
    phase: 'stale',
    errorCode: 'refresh_unavailable',
    refreshRetry: { kind: 'transient' },
  };
  await lifecycle.request('resume');
  await localData.tick(6);
  // The gaps are 2, 5, 10, 30 and 60 seconds, and the last one repeats.
  expect(localData.log).toEqual([0, 2, 7, 17, 47, 107, 167].map((seconds) => `refresh ${seconds}`));
  expect(failures[0]).toEqual(['resume', 'refresh_unavailable']);
  localData.outcome = { phase: 'fresh' };
  await localData.tick(2);
  expect(localData.log.slice(-2)).toEqual(['refresh 227', 'check 242']);
});

test('without a first copy it never waits for long', async () => {
  localData.outcome = { phase: 'empty', refreshRetry: { kind: 'transient' } };
  await lifecycle.request('resume');
  await localData.tick(5);
  // The same steps, but each is held to 10 seconds while the phase is empty.
  expect(localData.log).toEqual([0, 2, 7, 17, 27, 37].map((seconds) => `refresh ${seconds}`));
});

test('a server that asked for a pause gets it', async () => {
  const notBefore = localData.now + 600_000;
  // The pause outlasts the ordinary 75 seconds, so the single timer is set for its end, and a
  // request before then is turned away.
  localData.publish({ phase: 'stale', refreshRetry: { kind: 'deferred', notBefore } });
  expect(await lifecycle.request('resume')).toBe('skipped');
  await localData.tick();
  expect(localData.log).toEqual(['refresh 600']);
});

test('requests share a refresh, and nothing runs after the end', async () => {
  // The second request finds the first under way, waits for it and starts none of its own.
  expect(await Promise.all([lifecycle.request('resume'), lifecycle.request('head')])).toEqual([
    'refreshed',
    'coalesced',
  ]);
  lifecycle.stop();
  await localData.tick();
  expect(await lifecycle.request('resume')).toBe('skipped');
  expect(localData.log).toEqual(['refresh 0']);
});
