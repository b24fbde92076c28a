/*
 * Runs the real shutdown code against fake services that write down each call, and compares the
 * calls with one fixed list. `shutDown` builds the fakes, registers the tasks and waits for the
 * end, while the tests alter single answers to make a step fail or a drain expire. Since tasks
 * stop in the reverse of their registration, moving one there shows up as a different order here.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { stopApplication, type StopOptions } from '../../composition/shutdown.ts';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { ProcessState } from '../startup/process-state.ts';
import { ShutdownCoordinator } from './shutdown-coordinator.ts';
import { endFailedStart, registerShutdownTasks } from './shutdown.ts';

test('a start that fails ends the process with an error, one that a quit cut off does not', async () => {
  const [state, startup] = [new ProcessState(), new DesktopStartupCoordinator()];
  const [record, requestShutdown] = [vi.fn(), vi.fn()];
  const end = endFailedStart({ state, startup, record, requestShutdown });
  // As if a quit had begun: the failed start is put down to it, so nothing is recorded and no
  // second shutdown is requested.
  state.shutdownStarted = true;
  await end(new Error('aborted'));
  expect([record.mock.calls, requestShutdown.mock.calls]).toEqual([[], []]);
  state.shutdownStarted = false;
  // The uploader must have queued the failure before the shutdown stops it.
  const atUpload = vi.fn(async () =>
    expect([record.mock.calls.length, requestShutdown.mock.calls.length]).toEqual([1, 0]),
  );
  state.startDiagnosticUpload = atUpload;
  await end(new Error('no disk'));
  expect(atUpload).toHaveBeenCalled();
  expect(record).toHaveBeenCalledWith(expect.objectContaining({ code: 'desktop-startup-failed' }));
  expect(requestShutdown).toHaveBeenCalledWith('startup-failed', 1);
});

/** Shuts down a runtime whose services log each call by its path. A call returns true unless `answers` has it. */
async function shutDown(reason: string, answers: Record<string, () => unknown> = {}) {
  const calls: string[] = [];
  // A function as the target lets one fake be both called and read. Reading a field adds to the
  // path: `harness`, then `relay`, then `dispose` logs "harness.relay.dispose" when called.
  // Entries in `fields` come first.
  const service = (name: string, fields: Record<string, unknown> = {}): any =>
    new Proxy(() => undefined, {
      // An `await` asks for `then`; were that a fake too, the value would pass for a promise that
      // never settles.
      get: (_, key: string) =>
        key === 'then' ? undefined : (fields[key] ?? service(name ? `${name}.${key}` : key)),
      apply() {
        calls.push(name);
        // An answer of false gets through `??`; just null or undefined turns into true.
        return Promise.resolve(answers[name]?.() ?? true);
      },
    });
  const loaded = service('');
  const agents = { current: loaded, stopLoading: async () => loaded };
  const application = service('', {
    agents,
    // The real function, so the order within the application is tested as well.
    shutdown: (options: StopOptions) => stopApplication(application, options),
  });
  const state = Object.assign(new ProcessState(), { application, agents });
  // These carry their slot's name, so a call is logged as "engine.stop", while fakes with an empty
  // name add no prefix.
  for (const slot of ['closeIpc', 'engine', 'voice', 'tray', 'windowManager'] as const) {
    state[slot] = service(slot);
  }
  const [shutdown, record] = [new ShutdownCoordinator(), vi.fn()];
  // An option not given here is a fake too, such as `opening` and `instance`, whose calls are in
  // the list.
  registerShutdownTasks(service('', { state, shutdown, record }));
  const { failures } = await shutdown.shutdown(reason);
  return { calls, record, failed: failures.map(({ taskName }) => taskName) };
}

/** The drain's calls are repeated later, so only the first of each counts. */
const firstCalls = (calls: readonly string[]) => [...new Set(calls)];

/**
 * A call that is missing, added or out of place fails the comparison, so a new service needs its
 * entry here. The guide's chats close before the relay begins to shut down; the last test shows
 * why.
 */
const STOP_ORDER = [
  'closeIpc',
  'harness.recovery.dispose',
  'learning.guide.closeAll',
  'memory.scheduler.stop',
  'automations.scheduler.stop',
  'projects.sharing.sharedWorkspaces.stop',
  'tasks.executor.beginShutdown',
  'harness.relay.beginShutdown',
  'skills.stop',
  'files.dispose',
  'productDataRefresh.stop',
  'previews.stop',
  'mailCalendar.stop',
  'connectors.stop',
  'achievementSync.stop',
  'product.achievementService.stop',
  'product.stopDisplayChecks',
  'stopFollowingSession',
  'learning.stop',
  'projects.stop',
  'coordinator.shutdown',
  'tasks.executor.stop',
  'scriptRunner.dispose',
  'planChats.stopTurns',
  'browser.stop',
  'localConnectors.stop',
  'harness.stopCleanups',
  'agentData.stop',
  'updates.stop',
  'product.templateDraftsKept',
  'cloud.shutdown',
  'stopRecordingEntries',
  'engine.stop',
  'opening.dispose',
  'instance.dispose',
  'voice.stop',
  'plans.stop',
  'planChats.toolHost.close',
  'meetings.stop',
  'preferences.email.flush',
  'preferences.locale.flush',
  'tray.dispose',
  'harness.relay.dispose',
  'windowManager.dispose',
];

test('everything stops in its order, also after steps that fail', async () => {
  const fail = () => Promise.reject(new Error('stuck'));
  const { calls, failed, record } = await shutDown('app-quit', {
    'mailCalendar.stop': fail,
    'voice.stop': fail,
  });
  expect(firstCalls(calls)).toEqual(STOP_ORDER);
  // One failed step makes its task count as failed, though the steps after it still run:
  // `connectors.stop` follows `mailCalendar.stop` in the list.
  expect(failed).toEqual(['desktop-application', 'local-voice']);
  expect(record).not.toHaveBeenCalled();
});

test('an update install keeps the updater, and an expired drain logs what was still at work', async () => {
  const { calls, record } = await shutDown('update-install', { 'harness.relay.beginShutdown': () => false });
  expect(firstCalls(calls)).toEqual(STOP_ORDER.filter((call) => call !== 'updates.stop'));
  // Exactly one record: the relay's drain answered false, the application's did not.
  expect(record.mock.calls).toMatchObject([
    [{ code: 'execution-drain-expired', attributes: { applicationDrained: true, relayDrained: false } }],
  ]);
});

test('the relay stays open until the hidden chats are deleted', async () => {
  // Turns true one turn of the event loop after `closeAll` is called. A relay drain that did not
  // wait for it would be answered with false, the answer that is recorded as expired in the test
  // above.
  let isDeleted = false;
  const { record } = await shutDown('app-quit', {
    'learning.guide.closeAll': () => setImmediate().then(() => (isDeleted = true)),
    'harness.relay.beginShutdown': () => isDeleted,
  });
  expect(record).not.toHaveBeenCalled();
});
