/*
 * Drives the product tools' repository, and for listed automations the collaboration repository,
 * against a transport that is loaded with prepared replies. Each request takes the next reply in
 * order, so the order of the arguments is the script of a test, and an error among them makes that
 * request fail. The transport also records its calls, which lets tests check what was sent as well
 * as what came back. Small builders make one well-formed row or reply, and a test overrides just
 * the part it is about.
 */
import { expect, test } from 'vitest';
import { CloudSupabaseError } from '../cloud/errors.ts';
import { jsonSize } from '../contracts/values/text.ts';
import { uuid } from '../support/testing/uuid.ts';
import { CollaborationRepository } from './collaboration.ts';
import { CloudProductMcpRepository } from './product-tools.ts';
import { automationView, ORGANIZATION, OWNER, taskRow } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

const answering = (...replies: unknown[]) => {
  const transport = new TableTransport(...replies);
  return { transport, tools: new CloudProductMcpRepository(transport) };
};
/**
 * The revision has to agree with the one inside the task row: 3 is accepted, while a test below
 * passes 4 and is refused.
 */
const written = (changes: object = {}) => ({
  auditEventId: uuid(3),
  replayed: false,
  revision: 3,
  value: taskRow(),
  ...changes,
});
const creation = { definition: { title: 'Taste' }, idempotencyKey: uuid(9) };
const unavailable = new CloudSupabaseError('unavailable', 'No answer.');

// The second reply says it was replayed, yet the caller gets `replayed: false`: from the caller's
// side this is the first answer to its one request. Equal calls matter because the repeated
// idempotency key is what ties the second sending to the first.
test('a write whose outcome is unknown is sent once more, exactly as before', async () => {
  const { tools, transport } = answering(unavailable, written({ replayed: true }));
  expect(await tools.createTask(ORGANIZATION, creation)).toMatchObject({
    replayed: false,
    value: { id: uuid(1) },
  });
  expect(transport.calls[1]).toEqual(transport.calls[0]);
});

// In the first case the second attempt is refused, but that says nothing about the first attempt,
// which may have been applied. In the second, the expired receipt leaves no record of how the
// command ended. Reporting either as a refusal could lead a caller to create the task twice.
test.each([
  ['twice unknown', [unavailable, new CloudSupabaseError('permission_denied', 'No.')]],
  ['without a receipt', [new CloudSupabaseError('conflict', 'task_command_receipt_expired')]],
])('a write that stays %s is unconfirmed, not refused', async (_, replies) => {
  const write = answering(...replies).tools.createTask(ORGANIZATION, creation);
  await expect(write).rejects.toMatchObject({
    code: 'unavailable',
    message: 'The task write is unconfirmed.',
  });
});

test('a refusal is handed on as it came', async () => {
  const stale = new CloudSupabaseError('stale_revision', 'Changed.');
  // `toBe` asks for the very same error object, so wrapping or rebuilding a refusal would fail
  // here. With a single reply prepared, it also covers a refusal that needs no second attempt.
  await expect(answering(stale).tools.createTask(ORGANIZATION, creation)).rejects.toBe(stale);
});

test('only a saved answer of old may lack what tasks learned since', async () => {
  // Takes `archived_at` out of the row altogether, which differs from the column being present
  // with null.
  const { archived_at: _, ...older } = taskRow();
  const create = (changes: object) => answering(written(changes)).tools.createTask(ORGANIZATION, creation);
  expect((await create({ value: older, replayed: true })).value.archivedAt).toBeNull();
  // The same row without the `replayed` mark is a fresh answer, and there the missing column
  // counts as malformed.
  await expect(create({ value: older })).rejects.toThrow('Product MCP command task is malformed.');
  await expect(create({ revision: 4 })).rejects.toThrow('revision is inconsistent');
  await expect(create({ value: taskRow({ workflow_id: uuid(8) }) })).rejects.toThrow('standalone scope');
});

test('a task of another organization is never written to', async () => {
  // The empty list answers a lookup of the task. Since one call is recorded in the end, the status
  // change itself was not sent.
  const { tools, transport } = answering([]);
  const change = {
    taskId: uuid(1),
    status: 'completed',
    expectedRevision: 1,
    idempotencyKey: uuid(9),
  } as const;
  await expect(tools.setTaskStatus(ORGANIZATION, change)).rejects.toMatchObject({ code: 'not_found' });
  expect(transport.calls).toHaveLength(1);
});

test('tasks are found by the words of their title, not by patterns', async () => {
  // With a limit of 1, the second row just proves that another page exists: it is not listed, but
  // it makes `nextCursor` non-null.
  const rows = [taskRow({ status: 'sharing' }), taskRow({ id: uuid(2) })];
  const { tools, transport } = answering(rows, [{ user_id: OWNER, display_name: 'Mara' }]);
  const search = { organizationId: ORGANIZATION, limit: 1, archived: false };
  const page = await tools.listTasks({
    ...search,
    filters: { query: String.raw`50%_\ `, statuses: ['not_started'] },
  });
  expect(page.items).toMatchObject([{ status: 'not_started', ownerName: 'Mara' }]);
  expect(page.nextCursor).not.toBeNull();
  // The wildcards and the backslash each gain a backslash, the trailing space stays, and the outer
  // percent signs are the pattern's own. Asking for `not_started` also asks for `sharing`, which
  // is why the first row could be found and shown as not started.
  expect(transport.calls[0]?.input.filters).toEqual(
    expect.arrayContaining([
      { column: 'title', operator: 'ilike', value: String.raw`%50\%\_\\ %` },
      { column: 'status', operator: 'in', value: ['not_started', 'sharing'] },
    ]),
  );
  // No stage can match an empty list, so this is answered without using a prepared reply.
  expect(await tools.listTasks({ ...search, filters: { workflowNodeIds: [] } })).toEqual({
    items: [],
    nextCursor: null,
  });
  await expect(answering([taskRow({ organization_id: uuid(5) })]).tools.listTasks(search)).rejects.toThrow(
    'crossed',
  );
});

const comment = (changes: object = {}) => ({
  session_name: null,
  attachments: [],
  author_user_id: OWNER,
  automated_kind: null,
  body: 'x'.repeat(80_000),
  created_at: '2025-03-01T09:30:00.123456+00:00',
  id: uuid(1),
  is_automated: false,
  organization_id: ORGANIZATION,
  task_id: uuid(7),
  ...changes,
});

test('comments too long for one answer are cut between two, and none is jumped over', async () => {
  const names = [{ user_id: OWNER, display_name: 'Ada' }];
  // Two bodies of 80,000 characters exceed 131,072 together, though one alone fits. The third
  // reply serves the second reading, which asks for just the comments that are kept.
  const { tools } = answering([comment(), comment({ id: uuid(2) })], names, [comment()]);
  const page = await tools.listTaskComments(ORGANIZATION, uuid(7), null);
  expect(page.items).toMatchObject([{ id: uuid(1), authorDisplayName: 'Ada' }]);
  const cursor = JSON.parse(Buffer.from(page.nextCursor ?? '', 'base64url').toString());
  // The cursor keeps all six decimals of the stored time. Cut to milliseconds, it could pass over
  // a comment made within the same millisecond.
  expect(cursor).toEqual({ id: uuid(1), value: comment().created_at });
  // JSON writes each quote as two characters, so this body takes at least 210,000 and is too long
  // even alone.
  const long = comment({ id: uuid(2), body: 'é"'.repeat(70_000) });
  const { tools: others } = answering([long, comment()], names, [long]);
  const { items, nextCursor } = await others.listTaskComments(ORGANIZATION, uuid(7), null);
  expect(items).toHaveLength(1);
  expect(items[0]?.body).toMatch(/^(?:é"){30000}.*ends early\.\]$/s);
  // The limit holds for the comment itself; the small margin leaves room for the brackets of the
  // array around it.
  expect(jsonSize(items)).toBeLessThan(128 * 1024 + 10);
  expect(nextCursor).not.toBeNull();
});

test('an automation is saved and answered with its revision', async () => {
  const input = {
    templateBranchId: uuid(5),
    automationId: uuid(4),
    expectedTemplateRevision: 1,
    expectedRevision: 1,
    schedule: { kind: 'after_meeting' },
    active: true,
    timeZone: 'Europe/Madrid',
    dueAfterDays: null,
    dueDayKind: 'calendar',
    projectId: uuid(6),
  } as const;
  // The view carries revision 1, so the second reply with revision 2 contradicts itself and is
  // refused.
  const reply = { value: automationView(uuid(4)), revision: 1, auditEventId: uuid(3), replayed: false };
  const { tools, transport } = answering(reply, { ...reply, revision: 2 });
  expect(await tools.saveAutomation(ORGANIZATION, input, uuid(9))).toMatchObject({
    revision: 1,
    auditEventId: uuid(3),
  });
  // The input names a project, but it also names an existing automation, so the call without a
  // project is used.
  expect(transport.calls[0]?.name).toBe('save_agent_automation');
  await expect(tools.saveAutomation(ORGANIZATION, input, uuid(9))).rejects.toThrow(
    'Invalid automation result',
  );
});

test('automations are read to the last page, whose identities must rise', async () => {
  const page = (from: number, count: number) =>
    Array.from({ length: count }, (_, index) => automationView(uuid(from + index)));
  // A full page of 200 leads to another request, and a page of one ends the reading. The last two
  // replies overlap at identity 200, which would list an automation twice if it were let through.
  const transport = new TableTransport(page(1, 200), page(201, 1), page(1, 200), page(200, 1));
  const collaboration = new CollaborationRepository(transport);
  expect(await collaboration.listTaskRecurrences(ORGANIZATION)).toHaveLength(201);
  expect(transport.calls[1]?.input.after_automation_id).toBe(uuid(200));
  await expect(collaboration.listTaskRecurrences(ORGANIZATION)).rejects.toThrow('Invalid automation page');
});

test("a listed automation keeps of its runner's approval what counts for running", async () => {
  const approval = {
    state: 'approved',
    fingerprint: 'a'.repeat(64),
    runsFrom: null,
    decidedAt: null,
    automatic: false,
    setUpBy: { userId: OWNER, name: 'Ada' },
  };
  const transport = new TableTransport([{ ...automationView(uuid(4)), approval }]);
  const [automation] = await new CollaborationRepository(transport).listTaskRecurrences(ORGANIZATION);
  // The time of the decision and the user id of whoever set it up are dropped, and the nested name
  // becomes `setUpByName`.
  expect(automation?.approval).toEqual({
    state: 'approved',
    fingerprint: approval.fingerprint,
    runsFrom: null,
    automatic: false,
    setUpByName: 'Ada',
  });
});
