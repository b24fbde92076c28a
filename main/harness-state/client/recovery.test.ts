import { expect, test } from 'vitest';
import type { HarnessRuntimeSnapshot } from '../../contracts/ipc/harness-runtime.ts';
import { DesktopHarnessRecoveryController } from './recovery.ts';

function recoveryOn(status: Partial<HarnessRuntimeSnapshot>, engine: { answersAfter: string | null }) {
  const steps: string[] = [];
  const clock = { now: 0 };
  const answers = () => engine.answersAfter !== null && ['', ...steps].includes(engine.answersAfter);
  const recovery = new DesktopHarnessRecoveryController({
    runtime: { snapshot: { phase: 'ready', ...status } },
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

test.each([
  ['focus', {}, '', ['already-connected']],
  ['manual', {}, '', ['already-connected', 'announced']],
  ['manual', { executionPhase: 'starting' }, '', ['reconcile', 'runtime-reconciled', 'announced']],
  ['resume', { phase: 'degraded' }, 'reconcile', ['reconcile', 'runtime-reconciled', 'announced']],
  ['resume', { phase: 'degraded' }, null, ['reconcile', 'failed probe-engine']],
  ['focus', {}, 'restart', ['restart', 'engine-restarted', 'announced']],
] as const)('a %s recovery of %j takes the mildest step', async (trigger, status, answersAfter, expected) => {
  const { recovery, steps } = recoveryOn(status, { answersAfter });
  await Promise.allSettled([recovery.request(trigger), recovery.request('focus')]);
  expect(steps).toEqual(expected);
});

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

test('a recovery that the member asks for is not lost in one that began by itself', async () => {
  const { recovery, steps } = recoveryOn({ executionPhase: 'unavailable' }, { answersAfter: '' });
  await Promise.all([recovery.request('focus'), recovery.request('manual'), recovery.request('manual')]);
  expect(steps).toEqual(['already-connected', 'reconcile', 'runtime-reconciled', 'announced']);
});

test('after a reported failure the next success is announced, and after dispose nothing runs', async () => {
  const { recovery, steps } = recoveryOn({}, { answersAfter: '' });
  recovery.reportConnectionFailure();
  await recovery.request('focus');
  await recovery.request('focus');
  recovery.dispose();
  await expect(recovery.request('manual')).rejects.toThrow('closed');
  expect(steps).toEqual(['already-connected', 'announced', 'already-connected']);
});
