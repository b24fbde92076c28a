/*
 * Checks CloudProductContext with a session controller from a fixture, a test double for the local
 * data and a clock that is moved by hand. The tests run operations through the context and look at
 * the result, at the refreshes and receipts asked of the local data, or at the calls for profiles.
 * Together they fix how errors are worded, when a change counts as saved or shown, how long names
 * are kept, and that answers and records stay with the account and organization they were read
 * for.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { DesktopSessionControllerError } from '../../cloud/session.ts';
import { ACME, BOLT, MEMBER, sessionFixture } from '../../cloud/testing/session-fixture.ts';
import { TestLocalData } from '../testing/local-data.ts';
import { CloudProductContext } from './context.ts';
import { productResultFromError } from './results.ts';

/**
 * The member and organization whose stores the fixture opens; a test that needs an outsider
 * replaces one of the two.
 */
const scope = { accountId: MEMBER, organizationId: ACME };
const receipt = { resource: 'task', id: 'task-1', revision: 2 } as const;

/**
 * Each call builds a context of its own, so cached names and counted calls do not carry over
 * between tests.
 */
async function fixture() {
  const { controller } = sessionFixture({ minutesLeft: 60 });
  // Comes before the context is used, since operations run for the member who is signed in.
  await controller.restore();
  const localData = new TestLocalData();
  localData.open(scope);
  // Names every id it is asked for, so the prefix 'Name ' tells a loaded name from a placeholder.
  const loadProfiles = vi.fn(async (_organizationId: string, userIds: readonly string[]) =>
    userIds.map((userId) => ({ userId, displayName: `Name ${userId}` })),
  );
  let now = Date.parse('2026-05-01T10:00:00Z');
  const context = new CloudProductContext({
    localData,
    session: controller,
    organizations: { loadProfiles },
    // Reads the variable at each call, so pass(1_000) moves the context's clock on by a second at
    // once.
    now: () => new Date(now).getTime(),
  });
  return { context, controller, loadProfiles, localData, pass: (time: number) => (now += time) };
}

// A row holds a title, what is thrown and the fields expected in the answer; fields that a row
// leaves out are not checked. Two rows with failed_precondition differ only in their text: the
// sentence about archiving is passed on, while 'internal key' gives way to a general one. In the
// same way 'secret host' is replaced in full.
test.each<[string, unknown, object]>([
  [
    'an abort inside a cloud failure',
    new CloudSupabaseError('unavailable', 'x', { cause: new DOMException('', 'AbortError') }),
    { issue: 'cancelled', message: 'The request was cancelled.' },
  ],
  [
    'an archive that needs a step first',
    new CloudSupabaseError('failed_precondition', 'Stop the running task before archiving it.'),
    { issue: 'failed_precondition', message: 'Stop the running task before archiving it.' },
  ],
  [
    'any other state refusal',
    new CloudSupabaseError('failed_precondition', 'internal key'),
    { message: expect.stringContaining('item’s current state') },
  ],
  ['an earlier run', new CloudSupabaseError('conflict', 'task_superseded'), { issue: 'failed_precondition' }],
  [
    'a lost backend',
    new CloudSupabaseError('unavailable', 'secret host'),
    { issue: 'offline', retryable: true, message: 'Product data is temporarily unavailable.' },
  ],
  [
    'a sign-in that the backend does not confirm for now',
    new DesktopSessionControllerError('cloud_unavailable'),
    { issue: 'offline', retryable: true },
  ],
  [
    'a service that refuses',
    new ProductBoundaryError('stale', 'Not yet.', true),
    { issue: 'stale', message: 'Not yet.', retryable: true },
  ],
  ['a text', 'boom', { issue: 'unknown', retryable: false }],
  [
    'a refusal by project role',
    new CloudSupabaseError('permission_denied', 'x', {
      providerCode: 'PT403',
      details: JSON.stringify({
        code: 'project_role_refused',
        reason: 'role',
        action: 'archive',
        projectId: ACME,
        projectName: 'Launch',
        role: 'viewer',
        contactKind: 'manager',
        contacts: [],
        moreContacts: false,
      }),
    }),
    { issue: 'forbidden', message: expect.stringContaining("You can't archive the project in Launch") },
  ],
])('%s is told to the member in its own words', (_, error, answer) => {
  expect(productResultFromError(error)).toMatchObject({ ok: false, ...answer });
});

// After a write, a plain failure would tell the member that nothing happened and invite a second
// write. The receipt therefore comes along as the commit.
test('a failure after the write says that the change was saved', async () => {
  const { context } = await fixture();
  const fail = (error: Error) =>
    context.run(async () => {
      await context.refreshAfterMutation(receipt);
      throw error;
    });
  const forbidden = new CloudSupabaseError('permission_denied', 'x');
  expect(await fail(forbidden)).toMatchObject({ issue: 'saved', commit: receipt });
  // A lost sign-in outranks the saved change: the issue stays auth_expired even though the write
  // went through.
  expect(await fail(new CloudSupabaseError('unauthenticated', 'x'))).toMatchObject({ issue: 'auth_expired' });
});

test('a command that came too late brings what somebody else changed', async () => {
  const { context, localData } = await fixture();
  const refresh = vi.spyOn(localData, 'refresh');
  // The same refusal is run bare and then under a command id. Only the second run refreshes the
  // local data.
  const refuse = () => context.run(() => Promise.reject(new CloudSupabaseError('stale_revision', 'x')));
  expect(await refuse()).toMatchObject({ issue: 'conflict' });
  expect(refresh).not.toHaveBeenCalled();
  await context.withCommandId('late', refuse);
  expect(refresh).toHaveBeenCalledOnce();
});

test('an answer that belongs to the organization just left is withheld', async () => {
  const { context, controller } = await fixture();
  const result = await context.run(async () => {
    // The switch happens while the operation is under way, so the check has to come after its end;
    // one at the start alone would let the text through.
    await controller.selectOrganization(BOLT);
    return 'secret plan';
  });
  expect(result).toMatchObject({ ok: false, issue: 'auth_expired' });
});

test('a repeated command sends the keys of its writes again, each operation its own', async () => {
  const { context } = await fixture();
  // Draws two keys with an await between them, because the command id has to survive it.
  const keys = (id: string) =>
    context.withCommandId(id, async () => {
      const first = context.idempotencyKey();
      await Promise.resolve();
      return [first, context.idempotencyKey()];
    });
  // Run side by side, so that a command id kept in one shared place would mix the three up.
  const [one, again, other] = await Promise.all([keys('a'), keys('a'), keys('b')]);
  expect(one).toEqual(again);
  // Two keys of 'a' and two of 'b' make four, so keys differ within a command as well as between
  // commands.
  expect(new Set([...one, ...other]).size).toBe(4);
  // Outside a command there is nothing to repeat, and each call gives a new key.
  expect(context.idempotencyKey()).not.toBe(context.idempotencyKey());
});

test('an operation loads each thing once, until it has written', async () => {
  const { context } = await fixture();
  const load = vi.fn(async () => 1);
  await context.run(async () => {
    // The second read starts while the first is still pending and has to join it.
    await Promise.all([context.read('a', load), context.read('a', load)]);
    expect(load).toHaveBeenCalledTimes(1);
    // A write may have changed what was loaded, so the refresh makes the operation forget it, even
    // when no receipt is given.
    await context.refreshAfterMutation();
    await context.read('a', load);
  });
  expect(load).toHaveBeenCalledTimes(2);
});

test('a command waits for a receipt that was read after it, and shares that with others', async () => {
  const { context, localData } = await fixture();
  // Holds the functions that answer, so the test decides when each read of a receipt ends and
  // whether it covers the command.
  const answers: ((covered: boolean) => void)[] = [];
  localData.receipt = () =>
    new Promise((resolve) => answers.push((covered) => resolve({ applied: 1, covered })));
  const ids = ['B', 'a'];
  const first = context.sync.receipt('product', scope, { taskIds: ids, workflowIds: [] });
  // Both start while the first read is under way. That one may have looked before their change was
  // there, so they need a later read, and a single one serves both.
  const later = [ids, ['a', 'b', 'A']].map((taskIds) =>
    context.sync.receipt('product', scope, { taskIds, workflowIds: [] }),
  );
  answers[0]?.(false);
  expect(await first).toBe(false);
  // The second read begins only after the first has ended, which can take a few turns of the event
  // loop, hence the poll.
  await expect.poll(() => answers).toHaveLength(2);
  answers[1]?.(true);
  expect(await Promise.all(later)).toEqual([true, true]);
  // Three calls led to two reads. Both ['B', 'a'] and ['a', 'b', 'A'] come down to ['a', 'b']:
  // lower case, sorted and without repeats.
  expect(localData.receipts).toEqual(Array(2).fill({ taskIds: ['a', 'b'], workflowIds: [] }));
});

test('a command that no receipt covers counts as shown once a refresh has ended well', async () => {
  const { context, localData } = await fixture();
  const committed = () => context.sync.committed('automation', scope, { taskIds: ['a'], workflowIds: [] });
  // A null receipt settles nothing, so the end of a refresh decides: true at first, and false once
  // the refresh ends as 'stale'.
  localData.receipt = async () => null;
  expect(await committed()).toBe(true);
  localData.refreshesTo = 'stale';
  expect(await committed()).toBe(false);
  expect(await context.sync.committed('automation', { ...scope, organizationId: BOLT })).toBe(false);
});

// The last column is the time in milliseconds after which the answer must be there: none without a
// cache generation, 10,000 with one.
test.each([
  ['the first load', null, 0],
  ['a long refresh', 'generation-1', 10_000],
])('a command is answered although %s goes on', async (_, cacheGenerationId, patience) => {
  const { context, localData } = await fixture();
  vi.useFakeTimers();
  // Registered right away, so the real timers come back even when an expectation below fails.
  onTestFinished(() => void vi.useRealTimers());
  // This refresh does not settle, so without a limit on the wait the last line would hang.
  localData.refresh = () => new Promise(() => undefined);
  localData.snapshot = { ...localData.snapshot, phase: 'refreshing', cacheGenerationId };
  const committed = context.sync.committed('product', scope);
  await vi.advanceTimersByTimeAsync(patience);
  expect(await committed).toBe(false);
});

test('names are read in batches, kept for five minutes and across a restart, and outlive a lost cloud', async () => {
  const { context, loadProfiles, localData, pass } = await fixture();
  const ids = Array.from({ length: 450 }, (_, index) => `user-${index}`);
  await context.people.loadPeople(ACME, ids);
  // The 450 ids go out in batches of at most 200, which makes 200, 200 and 50.
  expect(loadProfiles.mock.calls.map(([, asked]) => asked.length)).toEqual([200, 200, 50]);
  pass(299_000);
  expect(await context.people.loadPerson(ACME, 'user-1')).toMatchObject({
    name: 'Name user-1',
    initials: 'NU',
  });
  // Still the three calls of the first load, because at 299 seconds the name is fresh.
  expect(loadProfiles).toHaveBeenCalledTimes(3);
  pass(1_000);
  loadProfiles.mockRejectedValue(new CloudSupabaseError('unavailable', 'away'));
  // By now 300 seconds have passed and the cloud fails. The name loaded earlier is kept, and only
  // the id that was never loaded gets the placeholder.
  const people = await context.people.loadPeople(ACME, ['user-1', 'new']);
  expect([...people.values()].map(({ name }) => name)).toEqual(['Name user-1', 'Unavailable member']);

  // Empties what is held in memory, as a restart would. The cloud still fails, so the name of
  // user-7 has to come from what was kept elsewhere.
  context.people.clear();
  localData.publish('stale');
  expect(await context.people.loadPerson(ACME, 'user-7')).toMatchObject({ name: 'Name user-7' });
});

test('an aged name answers at once and is renewed beside, and an unknown one is not waited for for long', async () => {
  const { context, loadProfiles, localData, pass } = await fixture();
  await context.people.loadPerson(ACME, 'bo');
  pass(300_000);
  // Settled by hand further down, so the renewal is still pending during both reads in the loop.
  const answer = Promise.withResolvers<{ userId: string; displayName: string }[]>();
  loadProfiles.mockReturnValueOnce(answer.promise);
  for (let read = 0; read < 2; read += 1) {
    expect(await context.people.loadPerson(ACME, 'bo')).toMatchObject({ name: 'Name bo' });
  }
  // One call for the first load and one for the renewal; the second read does not start another.
  expect(loadProfiles).toHaveBeenCalledTimes(2);
  answer.resolve([{ userId: 'bo', displayName: 'Bo Lind' }]);
  // Views that have drawn the old name learn of the new one by this event.
  await expect.poll(() => localData.calls).toEqual(['people changed']);
  expect(await context.people.loadPerson(ACME, 'bo')).toMatchObject({ name: 'Bo Lind' });
  // Far more people than fit in one batch, and still none may come back as a placeholder.
  const everybody = Array.from({ length: 6_000 }, (_, index) => `user-${index}`);
  const people = await context.people.loadPeople(ACME, everybody);
  expect([...people.values()].filter(({ name }) => !name.startsWith('Name'))).toEqual([]);
  // This lookup does not end, so the read has to stop waiting by itself.
  loadProfiles.mockReturnValueOnce(new Promise(() => undefined));
  expect(await context.people.loadPerson(ACME, 'kim')).toMatchObject({ name: 'Unavailable member' });
});

test('a member shown without a name gets it once the cloud answers, and views are told', async () => {
  const { context, loadProfiles, localData } = await fixture();
  // Only the first lookup fails; later ones fall back to the fixture's names.
  loadProfiles.mockRejectedValueOnce(new CloudSupabaseError('unavailable', 'away'));
  expect(await context.people.loadPerson(ACME, 'bo')).toMatchObject({ name: 'Unavailable member' });
  await context.people.recheckPeople('placeholders');
  expect(localData.calls).toEqual(['people changed']);
  expect(await context.people.loadPerson(ACME, 'bo')).toMatchObject({ name: 'Name bo' });
  // The directory gives the same name again, so views are not told a second time.
  await context.people.recheckPeople('directory');
  expect(localData.calls).toHaveLength(1);
});

test('what began for one member does not get the records of the next', async () => {
  const { context, localData } = await fixture();
  // Asks for the very store that is open now, not for an equal one.
  expect(context.deviceState(scope)).toBe(localData.access?.deviceState);
  // BOLT serves here merely as an id that differs from the member's account.
  const before = { ...scope, accountId: BOLT };
  // The call throws at once rather than handing out the store of whoever is signed in now.
  expect(() => context.deviceState(before)).toThrow('The active account changed.');
});
