/*
 * Tests how the recovery controller picks its steps, limits restarts, joins requests and spaces
 * its retries. Most tests share a fake engine that writes each action, outcome and announcement
 * into one list, so the order can be compared as a whole. The last test instead drives a manual
 * scheduler and notes the second at which each start was tried.
 */
import { expect, test } from 'vitest';
import type { HarnessRuntimeSnapshot } from '../../contracts/ipc/harness-runtime.ts';
import { ManualTime } from '../../cloud/testing/manual-time.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { DesktopHarnessRecoveryController } from './recovery.ts';

function recoveryOn(status: Partial<HarnessRuntimeSnapshot>, engine: { answersAfter: string | null }) {
  const steps: string[] = [];
  const clock = { now: 0 };
  // The engine's answer depends on the steps so far: with `'reconcile'` it answers once that step
  // is in the list, with `null` it never does. Health check and connection probe share this
  // answer.
  const answers = () => engine.answersAfter !== null && ['', ...steps].includes(engine.answersAfter);
  const recovery = new DesktopHarnessRecoveryController({
    runtime: { snapshot: { phase: 'ready', ...status }, subscribeStatus: () => () => undefined },
    coordinator: {
      reconcile: async () => steps.push('reconcile'),
      restart: async () => steps.push('restart'),
    },
    isEngineReachable: async () => answers(),
    probe: async () => (answers() ? undefined : Promise.reject(new Error('Silent'))),
    report: ({ stage, operation }) =>
      stage === 'requested' || steps.push(operation ? `${stage} ${operation}` : stage),
    wait: async () => undefined,
    now: () => clock.now,
  });
  recovery.subscribeRecovered(() => steps.push('announced'));
  return { recovery, steps, clock };
}

// The two `resume` cases differ in the answer after `reconcile`. Where none comes, the phase is
// still `degraded`, so no restart is tried and the recovery fails at `probe-engine`.
test.each([
  ['focus', {}, '', ['already-connected']],
  ['manual', {}, '', ['already-connected', 'announced']],
  ['manual', { executionPhase: 'starting' }, '', ['reconcile', 'runtime-reconciled', 'announced']],
  ['resume', { phase: 'degraded' }, 'reconcile', ['reconcile', 'runtime-reconciled', 'announced']],
  ['resume', { phase: 'degraded' }, null, ['reconcile', 'failed probe-engine']],
  ['focus', {}, 'restart', ['restart', 'engine-restarted', 'announced']],
] as const)('a %s recovery of %j takes the mildest step', async (trigger, status, answersAfter, expected) => {
  const { recovery, steps } = recoveryOn(status, { answersAfter });
  // The second request comes while the first is running and joins it, so each step is expected
  // once.
  await Promise.allSettled([recovery.request(trigger), recovery.request('focus')]);
  expect(steps).toEqual(expected);
});

// The clock stands at 0, 119,999, 119,999 and 239,999 ms for the four requests. The second comes 1
// ms too early for a restart. The manual one restarts regardless and begins a new interval, which
// is exactly over at the fourth.
test('a silent engine is restarted once in two minutes, unless the member asks', async () => {
  const { recovery, steps, clock } = recoveryOn({}, { answersAfter: null });
  const restartsAfter = async (milliseconds: number, trigger: 'focus' | 'manual') => {
    clock.now += milliseconds;
    await expect(recovery.request(trigger)).rejects.toThrow('The private harness connection is unavailable');
    return steps.filter((step) => step === 'restart').length;
  };
  expect(await restartsAfter(0, 'focus')).toBe(1);
  expect(await restartsAfter(119_999, 'focus')).toBe(1);
  expect(await restartsAfter(0, 'manual')).toBe(2);
  expect(await restartsAfter(120_000, 'focus')).toBe(3);
});

// The focus recovery ignores the execution phase and finds the connection usable. The first manual
// request waits for it and then reconciles, and the second manual request joins the first.
test('a recovery that the member asks for is not lost in one that began by itself', async () => {
  const { recovery, steps } = recoveryOn({ executionPhase: 'unavailable' }, { answersAfter: '' });
  await Promise.all([recovery.request('focus'), recovery.request('manual'), recovery.request('manual')]);
  expect(steps).toEqual(['already-connected', 'reconcile', 'runtime-reconciled', 'announced']);
});

test('after a reported failure the next success is announced, and after dispose nothing runs', async () => {
  const { recovery, steps } = recoveryOn({}, { answersAfter: '' });
  recovery.reportConnectionFailure();
  // Joins the automatic recovery that the reported failure began, so the two leave a single
  // `already-connected`. The next focus finds no failure on record and announces nothing.
  await recovery.request('focus');
  await recovery.request('focus');
  recovery.dispose();
  await expect(recovery.request('manual')).rejects.toThrow('closed');
  expect(steps).toEqual(['already-connected', 'announced', 'already-connected']);
});

test('with nobody there a failing engine is tried again after growing pauses, and at once for work that waits', async () => {
  const time = new ManualTime();
  const startedAt = time.now();
  const listeners = new ListenerSet<void>();
  const starts: number[] = [];
  const engine = { snapshot: { phase: 'ready' as 'ready' | 'degraded' }, startsAgain: false };
  const become = (phase: 'ready' | 'degraded') => {
    engine.snapshot = { phase };
    listeners.notify();
  };
  const reconcile = async () => {
    starts.push((time.now() - startedAt) / 1000);
    if (engine.startsAgain) become('ready');
  };
  const recovery = new DesktopHarnessRecoveryController({
    runtime: Object.assign(engine, { subscribeStatus: (listener: () => void) => listeners.add(listener) }),
    coordinator: { reconcile, restart: async () => undefined },
    isEngineReachable: async () => false,
    probe: async () => (engine.snapshot.phase === 'ready' ? undefined : Promise.reject(new Error('Silent'))),
    report: () => undefined,
    wait: async () => undefined,
    now: time.now,
    scheduler: time,
  });
  // Does nothing yet, because the phase is still `ready`.
  recovery.bringBackEngine();
  become('degraded');
  await time.advance(40_000);
  // Pauses of 5, 10 and 20 seconds add up to starts at 5, 15 and 35.
  expect(starts.splice(0)).toEqual([5, 15, 35]);
  await time.advance(3_600_000);
  // Further doubling gives starts at 75, 155, 315, 635 and 1275 seconds. The next pause would be
  // 1280 seconds but is held at 900, hence 2175 and 3075.
  expect(starts.splice(-2)).toEqual([2175, 3075]);
  engine.startsAgain = true;
  recovery.bringBackEngine();
  await time.advance(0);
  // The next planned try was due at 3975 seconds, but the call for waiting work starts the engine
  // at 3640.
  expect(starts.splice(0).at(-1)).toBe(3640);

  await time.advance(1_000_000);
  become('degraded');
  await time.advance(5000);
  // The engine was ready for 1000 seconds, longer than the 900 of the longest pause, so the count
  // begins anew: 4640 plus 5 seconds.
  expect(starts).toEqual([4645]);
  recovery.dispose();
});
