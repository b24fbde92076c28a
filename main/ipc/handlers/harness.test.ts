/*
 * Drives the harness channels as the window would, with a relay whose answers each test chooses.
 * `setUp` returns helpers that ask for the status, send a relay call or publish an engine event,
 * next to the mocks that show what the handlers reported. The tests cover when the engine counts
 * as ready, how relay failures are answered, and that events survive a failing observer.
 */
import { expect, test, vi } from 'vitest';
import { ipcFailure, ipcSuccess, type IpcResult } from '../../contracts/ipc/envelope.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import type { HarnessServices } from '../harness-services.ts';
import { openTestChannels, testHarness, TestPage, testProduct } from '../testing/window.ts';

const plain = { schemaVersion: 1 };
const requestId = '8c0e2c6a-5a52-4f0c-9d1b-0d3d0b6f3f10';
const noConnection = ipcFailure('not-ready', 'The harness connection is not ready.');

/**
 * `answer` runs for each relay call, the readiness probe included, so a test can alter the runtime
 * while the probe is under way. `services` is spread last and replaces the defaults.
 */
function setUp(answer: () => IpcResult<unknown> | Promise<never>, services: Partial<HarnessServices> = {}) {
  const enteredAt = '2026-01-01T00:00:00.000Z';
  const runtime = {
    snapshot: { schemaVersion: 1, phase: 'ready', sequence: 1, enteredAt },
    subscribeStatus: () => () => undefined,
  };
  const reportConnectionFailure = vi.fn();
  // Does nothing until the handlers subscribe to the relay; from then on it holds their listener.
  let tell: (event: never) => void = () => undefined;
  const recoverAchievementRuns = vi.fn(async () => undefined);
  const channels = openTestChannels({
    product: testProduct({
      recoverAchievementRuns,
      // Throws on each event, which is what the last test relies on.
      observeAchievementHarnessEvent: () => {
        throw new Error('broken');
      },
    }),
    harness: testHarness({
      runtime: runtime as never,
      relay: {
        // The request's id is written after the answer is spread, so it wins over an id in the
        // answer. A rejected answer makes the whole call reject.
        invoke: async (request) => ({ ...(await answer()), requestId: request.requestId }) as never,
        subscribe: (listener) => {
          tell = listener as never;
          return () => undefined;
        },
      },
      recovery: { reportConnectionFailure, subscribeRecovered: () => () => undefined },
      ...services,
    }),
  });
  const relay = (operation: string, from?: TestPage) =>
    channels.ask(CHANNELS.harnessRelayInvoke, { ...plain, requestId, operation, payload: null }, from);
  const status = () => channels.ask(CHANNELS.harnessGetStatus, plain);
  const publish = (event: object) => tell(event as never);
  return { ...channels, runtime, relay, status, publish, reportConnectionFailure, recoverAchievementRuns };
}

test('the engine counts as ready only when it answers', async () => {
  const good = setUp(() => ipcSuccess({}));
  expect(await good.status()).toEqual(ipcSuccess(good.runtime.snapshot));
  expect(good.reportConnectionFailure).not.toHaveBeenCalled();

  const silent = setUp(() => Promise.reject(new Error('late')));
  expect(await silent.status()).toEqual(noConnection);
  expect(silent.reportConnectionFailure).toHaveBeenCalledOnce();
  expect(silent.records).toMatchObject([{ component: 'harness-relay', code: 'readiness.failed' }]);

  // The probe moves the sequence from 1 to 2 and succeeds, yet the status is refused. The snapshot
  // must be replaced, not mutated: the handler still holds the old object and would otherwise
  // compare 2 with 2.
  const replaced = setUp(() => {
    replaced.runtime.snapshot = { ...replaced.runtime.snapshot, sequence: 2 };
    return ipcSuccess({});
  });
  expect(await replaced.status()).toEqual(noConnection);
  expect(replaced.reportConnectionFailure).not.toHaveBeenCalled();

  // The relay would reject if asked, so a successful status shows that a starting engine is not
  // probed.
  const starting = setUp(() => Promise.reject(new Error('asked')));
  starting.runtime.snapshot.phase = 'starting';
  expect(await starting.status()).toEqual(ipcSuccess(starting.runtime.snapshot));

  const otherAccount = setUp(() => ipcSuccess({}), { isScopeReady: () => false });
  expect(await otherAccount.status()).toEqual(
    ipcFailure('not-ready', "The selected account's harness is not ready."),
  );
});

test('a relay call answers with the id of its request, whoever asks', async () => {
  const { relay, ask, records, recoverAchievementRuns } = setUp(() => ipcSuccess([]));
  expect(await relay('sessions.list')).toEqual({ ...ipcSuccess([]), requestId });
  expect(recoverAchievementRuns).toHaveBeenCalledOnce();
  // The second page is not the one that the channels belong to, but its refusal still carries the
  // request's id.
  expect(await relay('todos.get', new TestPage(2))).toEqual({
    ...ipcFailure('harness-unavailable', 'The private harness host is unavailable.'),
    requestId,
  });
  expect(records).toMatchObject([
    { code: 'invoke.failed', attributes: { operation: 'todos.get', correlationId: requestId } },
  ]);
  // Lacking an operation, this request fails the schema outside the handler's try block, so the
  // call rejects instead of returning a failure.
  await expect(ask(CHANNELS.harnessRelayInvoke, { ...plain, requestId: '1' })).rejects.toThrow();
  expect(recoverAchievementRuns).toHaveBeenCalledOnce();
});

test('an event reaches the window although those who watch it fail', () => {
  const { publish, page } = setUp(() => ipcSuccess(null));
  const event = { schemaVersion: 1, kind: 'session.deleted', sessionId: 's' };
  publish(event);
  expect(page.pushed).toContainEqual([CHANNELS.harnessEvent, event]);
});
