/*
 * Tests the tray's update check against a scripted updater, and the install against the real
 * startup and shutdown coordinators. The install tests let each fake write its name into one
 * shared list, so that they can compare the order of steps across the helper, the windows, the
 * diagnostics and the process. No test ends the process or replaces a file.
 */
import { expect, test, vi } from 'vitest';
import type { AppWindow, Question } from '../../../platform/ports.ts';
import { DesktopUpdaterController } from '../../updates/controller.ts';
import type { DesktopUpdater, UpdaterSnapshot, UpdaterErrorCode } from '../../updates/snapshot.ts';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { ProcessState } from '../startup/process-state.ts';
import { ShutdownCoordinator } from './shutdown-coordinator.ts';
import { stopRuntime } from './shutdown.ts';
import { checkForUpdatesFromTray } from './update-check.ts';
import { UpdateInstallation, type InstallHandoff } from './update-install.ts';

const configuration = { enabled: false, feedUrl: null } as const;
/**
 * A complete snapshot from the real controller with updates turned off; the scripts below override
 * only the fields that matter to them.
 */
const base = new DesktopUpdaterController({ configuration, currentVersion: '1.0.0' }).snapshot;

/** An updater that goes through these states, one for each operation. */
function scripted(states: readonly Partial<UpdaterSnapshot>[], errors: readonly UpdaterErrorCode[] = []) {
  // The first entry is the state before any operation, so a script needs one state more than the
  // operations it goes through: idle, found and ready serve a check and a download.
  const left = states.map((state): UpdaterSnapshot => ({ ...base, ...state }));
  const called: string[] = [];
  const operation = (name: string) => async () => {
    called.push(name);
    // Moves on before answering, so the result and the snapshot getter show the same new state.
    // The errors are the same for each operation of a script.
    left.shift();
    return { snapshot: left[0]!, errors: errors.map((code) => ({ code })) };
  };
  const updater: DesktopUpdater = {
    get snapshot() {
      return left[0]!;
    },
    subscribe: () => () => undefined,
    checkForUpdate: operation('check'),
    downloadUpdate: operation('download'),
    installAndRestart: operation('install'),
  };
  return { updater, called };
}

const idle = { phase: 'idle', canCheck: true } as const;
const found = { phase: 'update_available', canDownload: true } as const;
const ready = { phase: 'ready', canInstall: true, availableVersion: '2.4.1' } as const;

// The columns are the name, the script, the button the member presses, the operations expected in
// order, and the title of the expected notice, where null means that the question is asked
// instead. A script is used up by its case, so rows cannot share one.
test.each<[string, ReturnType<typeof scripted> | null, number, readonly string[], string | null]>([
  ['no updater yet', null, 0, [], 'Ostrel Runtime is starting'],
  ['nothing newer', scripted([idle, { phase: 'idle' }]), 0, ['check'], 'Ostrel Runtime updates'],
  ['an update that waits', scripted([idle, found, ready]), 0, ['check', 'download'], null],
  ['an update that is wanted', scripted([ready, ready]), 1, ['install'], null],
  [
    'a downloaded one, without a network',
    scripted([{ ...ready, canCheck: true }, ready], ['check_failed']),
    0,
    ['check'],
    null,
  ],
  [
    'a policy that cannot be read',
    scripted([idle, found], ['policy_unavailable']),
    0,
    ['check'],
    'Ostrel Runtime update unavailable',
  ],
])('the tray looks for updates: %s', async (_name, script, answer, called, notice) => {
  const asked: Question[] = [];
  const shown: string[] = [];
  await checkForUpdatesFromTray({
    updater: script?.updater ?? null,
    dialogs: {
      ask: async (question) => {
        asked.push(question);
        return answer;
      },
    },
    notices: { show: ({ title }) => void shown.push(title) },
  });
  expect(script?.called ?? []).toEqual(called);
  expect(shown).toEqual(notice === null ? [] : [notice]);
  // Runs only for questions that were asked; the count below makes sure that there was one when no
  // notice is expected.
  for (const { message } of asked) expect(message).toBe('Version 2.4.1 is ready to install.');
  expect(asked).toHaveLength(notice === null ? 1 : 0);
});

/**
 * The given task is registered before the one that writes 'stopped'. Tasks run in reverse, so
 * 'stopped' is written first, even when the given task then throws.
 */
function setUp(task: () => unknown = () => undefined) {
  const state = new ProcessState();
  const startup = new DesktopStartupCoordinator();
  const shutdown = new ShutdownCoordinator();
  const order: string[] = [];
  const step = (name: string) => async () => void order.push(name);
  shutdown.register('work', task);
  shutdown.register('order', step('stopped'));
  const record = ({ code }: { readonly code: string }) => void order.push(code);
  const handoff: InstallHandoff = {
    prepare: step('helper ready'),
    installing: step('helper installs'),
    cancel: step('helper cancelled'),
  };
  const life = {
    // The real exit never returns. This one only notes the code and returns, hence the cast.
    relaunch: () => void order.push('relaunch'),
    exit: vi.fn((code: number) => void order.push(`exit ${code}`)) as unknown as (code: number) => never,
  };
  const window = { setInputEnabled: () => void order.push('window locked') } as unknown as AppWindow;
  // On win32 an install without an archive path is accepted, whereas darwin would throw, so the
  // tests can pass the version alone.
  const installation = new UpdateInstallation({
    platform: 'win32',
    life,
    windows: { all: () => [window] },
    state,
    record,
    handoff,
    preparation: null,
    retainFailures: (version) => void order.push(`retain ${version}`),
    // The real stopRuntime, so that a failing task reaches the install as false and its record
    // lands in the same list.
    stopRuntime: (reason) => stopRuntime({ startup, shutdown, state, record }, reason),
  });
  return { installation, state, order };
}

test('an install begins only when the whole runtime has stopped', async () => {
  const { installation, order, state } = setUp();
  await installation.prepare('2.0.0');
  expect(order).toEqual([
    'install-started',
    'retain 2.0.0',
    'window locked',
    'helper ready',
    'install-handoff-ready',
    'stopped',
    'helper installs',
  ]);
  expect(state.shutdownCompleted).toBe(true);
});

test('an install that cannot stop everything starts the runtime afresh', async () => {
  const { installation, order } = setUp(() => {
    throw new Error('still busy');
  });
  await expect(installation.prepare('2.0.0')).rejects.toThrow('Update shutdown failed');
  await installation.recover();
  // The helper never gets to install: prepare throws at the failed shutdown, and recover then
  // cancels the helper, relaunches and exits with 1.
  expect(order.slice(-4)).toEqual(['shutdown-task-failed', 'helper cancelled', 'relaunch', 'exit 1']);
});

test('an install that comes after a quit leaves the quit alone', async () => {
  const { installation, order, state } = setUp();
  // Stands for a quit that came first. prepare throws before it marks the install as begun, so
  // recover cancels the helper and neither relaunches nor exits.
  state.shutdownStarted = true;
  await expect(installation.prepare('2.0.0')).rejects.toThrow('Runtime shutdown already started');
  await installation.recover();
  expect(order).toEqual(['helper cancelled']);
});
