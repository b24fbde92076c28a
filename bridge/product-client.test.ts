/*
 * Drives ProductClient through a fake messaging that records every request and answers from a
 * queue, so a test can check both what left and what the page got back. Many of the tests follow
 * the commandId: when a repeated command keeps it, when it gets a new one and when nothing is sent
 * at all. The others cover the order of departure, a change of account, the checks on both sides
 * and the paged directory. Answers are used up in the order in which requests reach ask, and a
 * function in the queue holds its answer back until the test lets it go.
 */
import { expect, test, vi } from 'vitest';
import { ipcSuccess } from '../main/contracts/ipc/envelope.ts';
import { ProductClient } from './product-client.ts';

/**
 * Names only the two fields that the tests read; the recorded requests hold more.
 */
interface Sent {
  readonly operation: string;
  readonly commandId?: string;
}

const receipt = { resource: 'task', id: 'task-1' };
/**
 * It takes both the issue 'saved' and a commit for the client to remember a command as done.
 */
const saved = { ok: false, issue: 'saved', message: 'Saved.', retryable: false, commit: receipt };
/**
 * Settling goes by the issue alone, so retryable being true changes nothing, even for 'forbidden'.
 */
const refusal = (issue: string) => ({ ok: false, issue, message: 'No.', retryable: true });
/**
 * The client tells commands apart by a digest of the whole request, so sending this object twice
 * without a commandId counts as the same command.
 */
const launch = { taskId: 'task-1', expectedRevision: 1 };

function setUp(...answers: unknown[]) {
  const sent: Sent[] = [];
  const client = new ProductClient({
    ask: async (_channel, request) => {
      sent.push(request as Sent);
      const answer = answers.shift();
      // The function is called only once its request has arrived, and its promise keeps that
      // request open.
      return ipcSuccess(typeof answer === 'function' ? await answer() : answer);
    },
    hear: () => () => undefined,
    tell: () => undefined,
  });
  const send = async (commandId?: string) => {
    const answer = await client.request('tasks.resetAgent', launch, commandId);
    // Shortens a product refusal to its issue; anything else comes back whole.
    return answer.ok && !answer.value.ok ? answer.value.issue : answer;
  };
  return { client, sent, send };
}

test('a command keeps its identity until it is settled', async () => {
  const { sent, send } = setUp(
    refusal('offline'),
    refusal('unavailable'),
    refusal('conflict'),
    refusal('forbidden'),
  );
  for (const issue of ['offline', 'unavailable', 'conflict', 'forbidden']) expect(await send()).toBe(issue);
  const ids = sent.map(({ commandId }) => commandId);
  // 'offline' and 'unavailable' leave the command pending, so the third attempt still goes out
  // under the first identity. Its 'conflict' settles the command, and the fourth gets a new one.
  expect(ids[0]).toBe(ids[1]);
  expect(ids[1]).toBe(ids[2]);
  expect(ids[3]).not.toBe(ids[2]);
});

test('a draft that is sent again after a restart keeps its identity, until it was answered', async () => {
  // Two clients play the restart: the second begins with empty memory and has only the draft's own
  // id to go by.
  const before = setUp(refusal('offline'));
  await before.send('draft-01');
  const { sent, send } = setUp(refusal('offline'), refusal('conflict'), refusal('conflict'));
  for (let count = 0; count < 3; count += 1) await send('draft-01');
  const ids = [...before.sent, ...sent].map(({ commandId }) => commandId);
  // In the new client 'offline' keeps draft-01 and the first 'conflict' settles it. The last call
  // passes draft-01 once more, but as that was already answered, a random id replaces it.
  expect(ids).toEqual(['draft-01', 'draft-01', 'draft-01', expect.not.stringMatching('draft-01')]);
});

test('of a double click, the attempt that still waits for the network keeps the identity', async () => {
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const { sent, send } = setUp(
    () => first.promise.then(() => refusal('conflict')),
    () => second.promise.then(() => refusal('offline')),
    refusal('offline'),
  );
  const both = [send(), send()];
  // Both attempts must be on their way before either is answered, or they would not overlap.
  await expect.poll(() => sent).toHaveLength(2);
  first.resolve();
  await both[0];
  second.resolve();
  await both[1];
  await send();
  // The first answer settles the command and deletes the shared identity; the second, 'offline',
  // puts it back, so the third request uses it again.
  expect(new Set(sent.map(({ commandId }) => commandId)).size).toBe(1);
});

test('requests leave in the order of their calls, however long their digests take', async () => {
  const slow = Promise.withResolvers<ArrayBuffer>();
  // The first digest hangs while the second is ready at once, the case in which the later call
  // could overtake.
  const digest = vi.spyOn(crypto.subtle, 'digest').mockReturnValueOnce(slow.promise);
  digest.mockResolvedValueOnce(new Uint8Array([2]).buffer);
  const { sent, send } = setUp(refusal('conflict'), refusal('conflict'));
  const both = [send(), send()];
  // A timer fires after the waiting promise callbacks, so the second request has had its chance to
  // leave by the time the empty list is checked.
  await new Promise((resolve) => setTimeout(resolve));
  digest.mockRestore();
  expect(sent).toEqual([]);
  slow.resolve(new Uint8Array([1]).buffer);
  await Promise.all(both);
  expect(sent).toHaveLength(2);
});

test('an attempt that ends late settles itself alone, not the one that came after it', async () => {
  const gates = Array.from({ length: 3 }, () => Promise.withResolvers<void>());
  const refused = gates.map(
    ({ promise }) =>
      () =>
        promise.then(() => refusal('forbidden')),
  );
  const { sent, send } = setUp(...refused, refusal('forbidden'));
  const both = [send(), send()];
  await expect.poll(() => sent).toHaveLength(2);
  // The first answer deletes the identity that both attempts share, so the next send starts with a
  // new one.
  gates[0]?.resolve();
  await both[0];
  const next = send();
  await expect.poll(() => sent).toHaveLength(3);
  // The second attempt settles only now, under the old identity. It must leave the newer pending
  // one alone, which the fourth request then proves by reusing it.
  gates[1]?.resolve();
  await both[1];
  await send();
  gates[2]?.resolve();
  await next;
  const ids = sent.map(({ commandId }) => commandId);
  expect(ids[3]).toBe(ids[2]);
  expect(ids[2]).not.toBe(ids[0]);
});

test('a saved command is not sent again, but the same one meant anew is', async () => {
  const { sent, send } = setUp(saved, saved);
  expect([await send('intent-1'), await send('intent-1')]).toEqual(['saved', 'saved']);
  // The second call is answered from the remembered result. 'intent-2' is part of the digest, so
  // it makes a different command, which is sent.
  expect(sent).toHaveLength(1);
  expect(await send('intent-2')).toBe('saved');
  expect(sent).toHaveLength(2);
});

test('commands that never settle do not pile up: the oldest is forgotten', async () => {
  // With no answers queued, the reply is undefined and no command settles.
  const { client, sent } = setUp();
  const send = (revision: number) =>
    client.request('tasks.resetAgent', { ...launch, expectedRevision: revision });
  for (let revision = 1; revision <= 1_001; revision += 1) await send(revision);
  await send(1_001);
  await send(1);
  const ids = sent.map(({ commandId }) => commandId);
  // The client remembers 1,000 commands. Revision 1,001 pushes out revision 1, so repeating 1,001
  // finds its identity, while repeating 1 gets a new one.
  expect(ids[1_001]).toBe(ids[1_000]);
  expect(ids[1_002]).not.toBe(ids[0]);
});

test('what belongs to an account that was left never reaches the page', async () => {
  const gate = Promise.withResolvers<void>();
  const { client, send, sent } = setUp(() => gate.promise.then(() => refusal('conflict')), {
    ok: true,
    value: null,
  });
  const waiting = send();
  // The request must have left before the sign-out; otherwise the check that follows the digest
  // would stop it and the late answer would go untested.
  await expect.poll(() => sent).toHaveLength(1);
  await client.request('auth.signOut', {});
  gate.resolve();
  expect(await waiting).toMatchObject({ ok: false, error: { code: 'not-authorized' } });
});

test('a request or an answer outside the contract is refused on this side', async () => {
  const { client, sent } = setUp({ ok: true, value: 'no task' });
  const odd = { taskId: '', expectedRevision: 1 };
  expect(await client.request('tasks.resetAgent', odd)).toMatchObject({ error: { code: 'invalid-request' } });
  // The empty taskId is refused before anything is sent, so the queued answer is left for the next
  // call.
  expect(sent).toHaveLength(0);
  expect(await client.request('tasks.resetAgent', launch)).toMatchObject({
    error: { code: 'invalid-response' },
  });
});

test('a call to the mail service is held to the answer of its method', async () => {
  const { client } = setUp({ ok: true, value: { sent: 'perhaps' } }, { ok: true, value: null });
  // The same envelope is refused or accepted by the result rule of refresh alone: an object with
  // 'perhaps' fails, null passes.
  expect(await client.callMethod('mailCalendar.invoke', 'refresh', { scope: 'mail' })).toMatchObject({
    error: { code: 'invalid-response' },
  });
  expect(await client.callMethod('mailCalendar.invoke', 'refresh', { scope: 'mail' })).toEqual(
    ipcSuccess({ ok: true, value: null }),
  );
});

test('a template is offered the member alone and every workflow of the organization', async () => {
  const currentUser = { id: 'u', name: 'Ann Lee', initials: 'AL' };
  const page = (label: string, nextCursor: string | null) => ({
    ok: true,
    value: { organizationId: 'o', userId: 'u', items: [{ id: label, label }], nextCursor },
  });
  // The service names no members, yet the result must list the current user.
  const context = { organizationMembers: [], targetWorkflows: [], currentUser };
  const { client } = setUp({ ok: true, value: context }, page('a', 'next'), page('b', null));
  expect(await client.loadTemplateMaterializationContext()).toMatchObject({
    value: {
      value: {
        organizationMembers: [currentUser],
        targetWorkflows: [
          { id: 'a', title: 'a' },
          { id: 'b', title: 'b' },
        ],
      },
    },
  });

  // The second page names the cursor that was already followed. The client must stop with a
  // failure here, or it would ask for the same page without end.
  const repeated = setUp({ ok: true, value: context }, page('a', 'next'), page('b', 'next'));
  expect(await repeated.client.loadTemplateMaterializationContext()).toMatchObject({
    error: { code: 'invalid-response' },
  });
});
