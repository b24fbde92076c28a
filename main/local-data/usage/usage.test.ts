import { randomUUID } from 'node:crypto';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { ForeignSchemaError } from '../schema/runner.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { now, scope } from '../testing/cache-fixture.ts';
import { libraryUse, planTurn } from '../testing/usage.ts';
import { UsageOutboxes, type UsageServices } from './outboxes.ts';

let folder: string;
let open: UsageOutboxes[];
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'usage-'));
  open = [];
});
afterEach(async () => {
  // Closing comes first, so that no connection is still using the folder when it is removed.
  await Promise.all(open.map((outboxes) => outboxes.close()));
  await rm(folder, { recursive: true, force: true });
});

/**
 * The same file that the outboxes open, for tests that reach into it or damage it beforehand.
 */
const file = () => path.join(folder, 'library-usage-outbox.sqlite3');

/** A backend that takes every event but those named "refused". */
function backend(refused: readonly string[] = []) {
  const batches: (readonly string[])[] = [];
  const failures: unknown[] = [];
  const take = (events: readonly { readonly runtimeEventId: string }[]) => {
    const ids = events.map(({ runtimeEventId }) => runtimeEventId);
    // Recorded before the refusal, so batches also holds those that failed.
    batches.push(ids);
    // One refused id fails the whole batch. A plain Error is no outage, so the attempt stays
    // counted against every event in it.
    if (ids.some((id) => refused.includes(id))) throw new Error('refused');
    return ids;
  };
  const services: UsageServices = {
    libraryUsageDelivery: {
      ingestLibraryUsageEvents: async (events) =>
        take(events).map((runtimeEventId) => ({ runtimeEventId, status: 'inserted' })),
    },
    planUsageDelivery: { recordPlanUsage: async (_, events) => take(events) },
    // The clock stands still, so all events share one queueing time and the queue orders those
    // with equal attempts by id.
    now: () => Date.parse(now),
    openConnection: (target) => SqliteConnection.open(target),
    reportUsageFailure: (error) => failures.push(error),
    onLibraryUsageDelivered: () => undefined,
  };
  const start = async () => {
    const outboxes = await UsageOutboxes.open(services, scope, folder);
    open.push(outboxes);
    return outboxes;
  };
  return { batches, failures, start, services };
}

test('usage waits on the device until the backend has all of it', async () => {
  const ids = Array.from({ length: 250 }, () => randomUUID());
  const { start, services } = backend();
  const offline = await UsageOutboxes.open({ ...services, libraryUsageDelivery: undefined }, scope, folder);
  // Enqueue takes at most 100 events, so the 250 go in as 100, 100 and 50.
  for (let from = 0; from < ids.length; from += 100) {
    offline.enqueueLibraryUsage(ids.slice(from, from + 100).map((id) => libraryUse(scope, id)));
  }
  // With no delivery configured, nothing is even attempted and no count changes.
  expect(await offline.flush()).toEqual({ attempted: 0, delivered: 0, pending: 250 });
  await offline.close();
  const outboxes = await start();
  // The new instance reads the events from the file, and the result adds up its three batches.
  expect(await outboxes.flush()).toEqual({ attempted: 250, delivered: 250, pending: 0 });
});

test('however long an outage lasts, the events still go together afterwards', async () => {
  const { start, services, batches } = backend();
  const down = () => Promise.reject(new CloudSupabaseError('unavailable', 'no network'));
  const offline = await UsageOutboxes.open(
    { ...services, libraryUsageDelivery: { ingestLibraryUsageEvents: down } },
    scope,
    folder,
  );
  offline.enqueueLibraryUsage([1, 2, 3].map(() => libraryUse(scope, randomUUID())));
  for (let attempt = 0; attempt < 5; attempt += 1) await offline.deliver();
  await offline.close();
  await (await start()).deliver();
  // Had the five failures been counted, the events would have passed the limit of three attempts
  // and gone out one by one. A single batch of three shows that each attempt was withdrawn.
  expect(batches.map(({ length }) => length)).toEqual([3]);
});

test('one event that is refused or unreadable holds up no other', async () => {
  const ids = Array.from({ length: 8 }, () => randomUUID());
  // The first two ids play the bad events; the other six have to arrive.
  const [refused = '', unreadable = ''] = ids;
  const { start, batches } = backend([refused]);
  const outboxes = await start();
  outboxes.enqueueLibraryUsage(ids.map((id) => libraryUse(scope, id)));
  const connection = SqliteConnection.open(file());
  // An empty object is valid JSON but no valid event, so reading the row back fails and the queue
  // skips it.
  connection.run(`UPDATE library_usage_outbox SET payload_json = '{}' WHERE runtime_event_id = @unreadable`, {
    unreadable,
  });
  connection.close();
  // Three rounds fail with all seven readable events together. From the fourth on each goes alone,
  // and the refused one falls behind the rest with its fourth failure, so the others are through
  // by the fifth round at the latest.
  for (let attempt = 0; attempt < 12; attempt += 1) await outboxes.deliver();
  // A batch with the refused id was turned down as a whole, so it does not count as delivered.
  const delivered = batches.filter((batch) => !batch.includes(refused)).flat();
  expect(new Set(delivered)).toEqual(new Set(ids.slice(2)));
});

test('an activation counts once, however often and however late it is reported again', async () => {
  const activation = (fields: object = {}) =>
    libraryUse(scope, '55555555-5555-4555-8555-555555555555', {
      componentType: 'skill',
      eventType: 'activated',
      ...fields,
    });
  const { start, batches } = backend();
  const outboxes = await start();
  outboxes.enqueueLibraryUsage([activation()]);
  await outboxes.flush();
  // The first report has been delivered and its row is gone, so only the receipt can recognise
  // this one. Time and project are not part of the identity, so it is dropped in silence.
  outboxes.enqueueLibraryUsage([activation({ occurredAt: '2026-05-02T10:00:00.000Z', projectId: null })]);
  expect(await outboxes.flush()).toMatchObject({ pending: 0 });
  expect(batches).toHaveLength(1);
  // The branch revision is part of the identity, so this is a different activation under a used
  // id.
  expect(() => outboxes.enqueueLibraryUsage([activation({ branchRevision: 2 })])).toThrow('collided');
});

test('a call whose facts are not all sound queues none of them', async () => {
  const { start } = backend();
  const outboxes = await start();
  // The account's id stands in the place of the organization's, which puts the event outside the
  // scope.
  const foreign = libraryUse({ ...scope, organizationId: scope.accountId }, randomUUID());
  const sound = libraryUse(scope, randomUUID());
  expect(() => outboxes.enqueueLibraryUsage([sound, foreign])).toThrow('does not belong');
  expect(() => outboxes.enqueueLibraryUsage([sound, { ...sound, more: 1 }])).toThrow('invalid');
  // In the first call the sound event came first and had already been inserted when the foreign
  // one threw. Nothing pending shows that it was rolled back.
  expect(await outboxes.flush()).toEqual({ attempted: 0, delivered: 0, pending: 0 });
});

// Each case changes one field of a turn that is otherwise valid. The default has 7 output tokens,
// so 8 reasoning tokens are one too many.
test.each<[string, object]>([
  ['more reasoning than output', { reasoningTokens: 8 }],
  ['an end before its start', { completedAt: '2026-05-01T09:00:00.000Z' }],
  ['a strange tool version', { toolVersion: '1.2' }],
  ['an unknown field', { more: 1 }],
])('a turn with %s is refused', async (_, fields) => {
  const outboxes = await backend().start();
  // The error comes straight from the call, before anything is stored or a delivery is started.
  expect(() => outboxes.enqueuePlanUsage({ ...planTurn(randomUUID()), ...fields })).toThrow(
    'Invalid plan usage event.',
  );
});

test('a turn is sent as soon as it is stored, and again when that failed', async () => {
  const turn = planTurn(randomUUID());
  const { start, services, batches, failures } = backend();
  const away = { recordPlanUsage: async () => Promise.reject(new Error('The network is away.')) };
  const offline = await UsageOutboxes.open({ ...services, planUsageDelivery: away }, scope, folder);
  offline.enqueuePlanUsage(turn);
  // Enqueueing does not hand back its delivery, so the test polls until the failure has been
  // reported.
  await expect.poll(() => failures).toHaveLength(1);
  await offline.close();
  const outboxes = await start();
  // The keys are reversed to show that their order does not make it a different event. The turn is
  // still queued from before, and enqueueing it again only sets off a new delivery.
  const reordered = Object.fromEntries(Object.entries(turn).toReversed());
  outboxes.enqueuePlanUsage(reordered);
  await expect.poll(() => batches).toEqual([[turn.runtimeEventId]]);
});

test('a delivery that hangs keeps nobody from leaving', async () => {
  const { services } = backend();
  const hanging = {
    // Settles only when its signal aborts, and then by rejecting.
    ingestLibraryUsageEvents: async (_: unknown, signal?: AbortSignal) =>
      new Promise<never>((_resolve, reject) =>
        signal?.addEventListener('abort', () => reject(signal.reason)),
      ),
  };
  const outboxes = await UsageOutboxes.open({ ...services, libraryUsageDelivery: hanging }, scope, folder);
  outboxes.enqueueLibraryUsage([libraryUse(scope, randomUUID())]);
  // Left running on purpose: it holds the serial queue, so the next delivery cannot even start.
  void outboxes.deliver();
  // Returns after about 10 ms because of its own signal, although the first delivery still hangs.
  await outboxes.deliver(AbortSignal.timeout(10));
  // The abort on closing is what ends the first delivery. Without it, waiting for the queue to be
  // idle would never finish.
  await outboxes.close();
});

test('an outbox that is damaged makes room for a new one; one of a newer build is left alone', async () => {
  await writeFile(file(), 'no database'.repeat(1_000));
  const { start, failures } = backend();
  const outboxes = await start();
  // Opening succeeds in spite of the damage, which is reported once.
  expect(failures).toHaveLength(1);
  outboxes.enqueueLibraryUsage([libraryUse(scope, randomUUID())]);

  const connection = SqliteConnection.open(file());
  // Records a migration that this build does not know, as a newer one would leave behind.
  connection.exec(`INSERT INTO library_usage_outbox_schema_migrations VALUES (9, 'later', 'x', '')`);
  connection.close();
  await expect(start()).rejects.toThrow(ForeignSchemaError);
  // The instance opened before that keeps working and still delivers the event it had stored.
  expect(await outboxes.flush()).toMatchObject({ delivered: 1 });
});
