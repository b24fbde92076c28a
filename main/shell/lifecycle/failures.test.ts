/*
 * Follows failures to the records they leave: a shutdown step that hangs and then fails, a
 * listener that throws, and the error output of a dead browser. The first two use a real recorder,
 * whose snapshot `told` turns into pairs of a code and its attributes as text, so that a pattern
 * can search them.
 */
import { setImmediate } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { redactErrorOutput } from '../../contracts/diagnostics/error-text.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { nameSteps, runEveryStep } from '../../support/run-steps.ts';
import { DiagnosticRecorder } from '../diagnostics/recorder.ts';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { ProcessState } from '../startup/process-state.ts';
import { listenerFailureReporter } from './handlers.ts';
import { ShutdownCoordinator } from './shutdown-coordinator.ts';
import { stopRuntime } from './shutdown.ts';

// Undoes the stubbed `reportError`, which would otherwise reach later tests.
afterEach(() => vi.unstubAllGlobals());

function setUp() {
  const recorder = new DiagnosticRecorder({ capacity: 10 });
  const told = () => recorder.snapshot().map(({ code, attributes }) => [code, JSON.stringify(attributes)]);
  return { recorder, told, record: recorder.record.bind(recorder) };
}

test('a shutdown names the task and step that hang while they hang, and the cause of a failure', async () => {
  const { told, record } = setUp();
  const timers = new Map<() => void, number>();
  const shutdown = new ShutdownCoordinator({
    // Nothing fires by itself: a timer sits in the map until the test calls it, and cancelling
    // takes it out.
    schedule: (delay, callback) => (timers.set(callback, delay), () => timers.delete(callback)),
  });
  const hanging = Promise.withResolvers<void>();
  shutdown.register('store', ({ enterStep }) =>
    runEveryStep('Stopping failed.', nameSteps(enterStep, { cache: () => 0, mail: () => hanging.promise })),
  );
  const options = { shutdown, record, startup: new DesktopStartupCoordinator(), state: new ProcessState() };
  const stopped = stopRuntime(options, 'app-quit');
  // Lets the work get as far as `mail`, whose entry replaces the timers set before it.
  await setImmediate();
  // Fires the 6 s notice but not the 20 s limit, so the step still hangs when the record is
  // checked.
  for (const [fire, delay] of timers) if (delay <= 6_000) fire();
  expect(told()).toEqual([['shutdown-task-slow', expect.stringMatching(/"store".*"mail"/)]]);

  hanging.reject(new Error('disk is full, token=hunter2'));
  expect(await stopped).toBe(false);
  expect(told()[1]).toEqual(['shutdown-task-failed', expect.stringContaining('disk is full, [redacted]')]);
});

test("a listener's failure is recorded once, also when a listener of the recorder fails as well", () => {
  const { recorder, told, record } = setUp();
  vi.stubGlobal('reportError', listenerFailureReporter(record));
  const fail = () => {
    throw new Error('no such chat');
  };
  // This one throws while the first failure is being recorded. The reporter is busy then and drops
  // it, which leaves one record.
  recorder.subscribe(fail);
  const listeners = new ListenerSet<void>();
  listeners.add(fail);
  listeners.notify();
  expect(told()).toEqual([['listener-failed', expect.stringContaining('no such chat')]]);
});

test("a dead browser's last words are kept without places", () => {
  // The bracketed prefixes go, the lines are joined with a bar and the path is replaced.
  const output =
    '[12:13:1226/1.5:ERROR:ui/x.cc:7] Missing X server\n[12:13:FATAL:b.cc:1] No room in /home/mara/x\n';
  expect(redactErrorOutput(output)).toBe('Missing X server | No room in [location]');
});
