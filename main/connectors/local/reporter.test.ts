/*
 * Runs the reporter against a cloud double that can be switched between offline and online and
 * that refuses a batch holding the event "bad". Accepted batches are collected as
 * "organization/event" strings, so the tests can check order, grouping and loss at once. Events
 * are recorded while offline first, and the next call after going online sends what has piled up.
 */
import { expect, test, vi } from 'vitest';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { LocalToolCallEvent } from '../../repositories/local-connectors.ts';
import { LocalConnectorReporter } from './reporter.ts';

const scope = { userId: 'u1', organizationId: 'o1' };

function setUp() {
  const state = { isOnline: false, batches: [] as string[][] };
  const cloud = {
    reportStatus: vi.fn(async () => {
      if (!state.isOnline) throw new CloudSupabaseError('unavailable', 'Offline.');
    }),
    async recordToolCalls(organizationId: string, events: readonly LocalToolCallEvent[]) {
      const ids = events.map(({ runtimeEventId }) => runtimeEventId);
      if (!state.isOnline) throw new CloudSupabaseError('unavailable', 'Offline.');
      if (ids.includes('bad')) throw new CloudSupabaseError('invalid_argument', 'Refused.');
      return state.batches.push(ids.map((id) => `${organizationId}/${id}`));
    },
  };
  const reporter = new LocalConnectorReporter({
    cloud,
    deviceId: () => 'd',
    currentUserId: () => 'u1',
    onError: vi.fn(),
  });
  const record = (runtimeEventId: string, of = scope) =>
    reporter.toolCall(of, { runtimeEventId } as LocalToolCallEvent);
  return { state, cloud, reporter, record };
}

test('a status is sent when it changes, or when it did not arrive', async () => {
  const { state, cloud, reporter } = setUp();
  await reporter.status(scope, 's', 1, 'reachable');
  state.isOnline = true;
  // With the offline attempt above there are three calls: revision 1 is sent again because it did
  // not arrive, its repetition is skipped, and revision 2 is new.
  for (const revision of [1, 1, 2]) await reporter.status(scope, 's', revision, 'reachable');
  expect(cloud.reportStatus).toHaveBeenCalledTimes(3);
});

test('the newest 500 events outlast an outage and go out in order, in batches', async () => {
  const { state, record } = setUp();
  // The queue then holds 20 to 519. Recording 520 pushes out 20, so 21 to 520 go out, in five
  // batches of 100.
  for (let index = 0; index < 520; index += 1) await record(String(index));
  state.isOnline = true;
  await record('520');
  expect(state.batches.map(({ length }) => length)).toEqual([100, 100, 100, 100, 100]);
  expect(state.batches.flat()).toEqual(Array.from({ length: 500 }, (_, index) => `o1/${index + 21}`));
});

test('a refused event costs no other, and nobody sends the events of another member', async () => {
  const { state, record } = setUp();
  await record('theirs', { ...scope, userId: 'u2' });
  await record('there', { ...scope, organizationId: 'o2' });
  for (const id of ['a', 'bad', 'b']) await record(id);
  state.isOnline = true;
  await record('c');
  // "there" is the oldest event of u1, so o2 goes first. The batch a, bad, b, c is refused and
  // halved until "bad" stands alone and is dropped. "theirs" stays behind, because u1 is signed
  // in.
  expect(state.batches.flat()).toEqual(['o2/there', 'o1/a', 'o1/b', 'o1/c']);
});
