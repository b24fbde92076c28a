/*
 * Exercises CollaborationRepository together with mapTask and parseTaskDefinitionSaveResult, the
 * functions that turn raw replies into tasks. The first test walks one task through its life
 * against a backend started once for these tests, and each step there builds on the ids and
 * revisions of the step before. The later repository tests use a TableTransport holding prepared
 * replies, and the mapping tests call the functions directly on changed rows. Most of them check
 * that a malformed or contradictory reply is refused with a particular message.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { uuid } from '../support/testing/uuid.ts';
import { CollaborationRepository } from './collaboration.ts';
import { parseTaskDefinitionSaveResult } from './collaboration/task-definitions.ts';
import { mapTask } from './records.ts';
import { ORGANIZATION, OWNER, taskRow } from './testing/rows.ts';
import { signedInTransport, TableTransport } from './testing/transports.ts';

/**
 * Filled by beforeAll, so it may be read inside a test but not while the tests are being declared.
 */
let backend: Backend;
beforeAll(async () => {
  backend = await startBackend();
});
afterAll(() => backend.close());

const patch = {
  title: 'Order new cups',
  description: '',
  instructions: 'Twelve of them.',
  execution: 'user',
  priority: 'high',
  dueOn: null,
  scheduledFor: null,
};

test('a member creates a task, finds it page by page, changes it, discusses it and completes it', async () => {
  const { transport, organizationId } = await signedInTransport(backend);
  const repository = new CollaborationRepository(transport);
  const idempotencyKey = crypto.randomUUID();
  // One object, idempotency key included, is sent twice. The second call must report a replay with
  // the same task id instead of creating a second task.
  const creation = { organizationId, taskId: null, expectedRevision: null, idempotencyKey, patch };
  const { task } = await repository.saveTaskDefinition(creation);
  const again = await repository.saveTaskDefinition(creation);
  expect(again).toMatchObject({ replayed: true, task: { id: task.id } });

  // Makes a new idempotency key on every call, so commands built from it are separate commands
  // even at the same revision.
  const command = (expectedRevision: number) => ({
    taskId: task.id,
    expectedRevision,
    idempotencyKey: crypto.randomUUID(),
  });
  // Built once and sent twice. The first call moves the task past the revision named here, so the
  // second is refused as stale; unlike the creation above, the repeat is not answered as a replay.
  // The patch names dueOn alone, and the instructions must survive it.
  const update = { ...command(task.revision), patch: { dueOn: '2030-01-02' } };
  const updated = await repository.updateTask(organizationId, update);
  expect(updated).toMatchObject({ dueOn: '2030-01-02', instructions: patch.instructions });
  await expect(repository.updateTask(organizationId, update)).rejects.toMatchObject({
    code: 'stale_revision',
  });

  const found: string[] = [];
  let after: string | null = null;
  // Pages of three are followed until the cursor is null, which also covers a list that fits on
  // one page.
  do {
    const query = {
      organizationId,
      ownerId: task.ownerId,
      orderBy: 'due' as const,
      page: { limit: 3, after },
    };
    const page = await repository.listTasks(query);
    found.push(...page.items.map((item) => item.id));
    after = page.nextCursor;
  } while (after !== null);
  expect(found).toContain(task.id);
  // A task returned on two pages would make the set smaller than the list.
  expect(new Set(found).size).toBe(found.length);

  const taskId = task.id;
  const comment = await repository.addComment({
    taskId,
    body: 'Ordered.',
    idempotencyKey: crypto.randomUUID(),
  });
  expect((await repository.listTaskComments(organizationId, taskId, { limit: 1 })).items).toEqual([comment]);
  // A comment id that does not exist gives null, not an error.
  expect(await repository.loadTaskComment(organizationId, taskId, uuid(1))).toBeNull();

  // The revision is read afresh because the steps since the update may have moved it, and a stale
  // one would be refused.
  const current = (await repository.loadTask(organizationId, taskId)) ?? updated;
  const done = await repository.setTaskStatus({ ...command(current.revision), status: 'completed' });
  expect(done.status).toBe('completed');
});

describe('a task row', () => {
  test('is shown as the member knows it', () => {
    // A status of 'sharing' reads as not_started, and a missing assignment status reads as
    // pending.
    expect(mapTask(taskRow({ status: 'sharing', assignment_status: undefined }))).toMatchObject({
      status: 'not_started',
      assignmentStatus: 'pending',
      executionType: 'user',
      description: '',
      createdAt: '2025-03-01T09:30:00.123Z',
      sourceLineage: null,
    });
    // The key itself must be absent; a projectId present with the value undefined would fail this.
    expect(mapTask(taskRow())).not.toHaveProperty('projectId');
  });

  // Each case changes one field of a row that is otherwise accepted, so the message can only come
  // from that field. Several are near misses: a y given as '0' is not converted to a number, and
  // the hash has the right length but upper-case letters.
  test.each([
    [{ outcome_key: 'error' }, 'Task row contains an unsupported outcome key.'],
    [{ canvas_position: null }, 'Task canvas position must be a JSON object.'],
    [{ canvas_position: { x: 0, y: '0' } }, 'Task row contains a malformed canvas position.'],
    [{ source_revision: 2 }, 'Task row contains partial source lineage.'],
    [{ review_score: 6 }, 'Task row contains an invalid review score.'],
    [{ output_hash: 'F'.repeat(64) }, 'Cloud row contains an invalid content hash.'],
    [{ project_id: '' }, 'Row contains a malformed project identity.'],
    [{ updated_at: '2025-02-45T00:00:00Z' }, 'Cloud row contains an invalid timestamp.'],
    [{ input_connections: [{ id: 'a' }] }, 'Task row contains a malformed input connection.'],
    [{ title: 7 }, 'Cloud row contains an invalid title.'],
  ])('with %j is refused', (changes, message) => {
    expect(() => mapTask(taskRow(changes))).toThrow(message);
  });
});

describe('the saved definition of a task', () => {
  // A complete reply that is accepted as it stands. It holds the task twice: as it is now, and as
  // the command committed it.
  const reply = {
    version: 2,
    task: taskRow(),
    committedTask: taskRow(),
    workflow: null,
    membership: null,
    dependencies: [],
    dependenciesSatisfied: true,
    canDirectReopen: false,
    canCascadeReopen: false,
    people: [{ id: OWNER, name: 'Ada' }],
    auditEventId: uuid(2),
    replayed: false,
  };
  // The merge is shallow, so a change replaces a whole top-level field. The last two arguments are
  // the organization and task id that the reply must match.
  const parse = (changes: object) =>
    parseTaskDefinitionSaveResult({ ...reply, ...changes }, ORGANIZATION, uuid(1));

  test('may be newer than what was committed only after a replay', () => {
    // Only task moves to revision 4 while committedTask stays behind. The same pair is accepted
    // with replayed true and refused with replayed false.
    const newer = { task: taskRow({ revision: 4 }) };
    expect(parse({ ...newer, replayed: true }).task.revision).toBe(4);
    expect(() => parse(newer)).toThrow('crossed its command scope');
  });

  test.each([
    ['another task', { task: taskRow({ id: uuid(3) }), committedTask: taskRow({ id: uuid(3) }) }],
    ['a stranger', { people: [{ id: uuid(5), name: 'Eve' }] }],
    [
      'a task that feeds nothing',
      { dependencies: [{ id: uuid(6), title: '', status: 'waiting', outcomeKey: null }] },
    ],
  ])('is refused when it names %s', (_, changes) => {
    expect(() => parse(changes)).toThrow('crossed its command scope');
  });

  test('says where it is malformed, and nothing of what it holds', () => {
    const malformed = { task: taskRow({ result_data: 'hunter2', title: '' }), 'secret key': 1 };
    // The expected text has paths and codes but no values, and the unknown key shows up with an
    // empty path so that its name does not leak. The comparison is exact, so the order of the
    // issues counts too.
    const cause =
      'Task save validation: [{"path":"task.title","code":"too_small"},{"path":"task.result_data","code":"custom"},{"path":"","code":"unrecognized_keys"}]';
    expect(() => parse(malformed)).toThrow(
      expect.objectContaining({
        providerCode: 'task_save_result_invalid',
        cause: expect.objectContaining({ message: cause }),
      }),
    );
  });
});

test.each([
  [{ orderBy: 'due', page: { limit: 1, after: 'eyJ9' } }, 'Pagination cursor is invalid.'],
  [{ page: { limit: 201 } }, 'Page limit must be an integer from 1 to 200.'],
  [{ statuses: [] }, 'Task statuses must be a non-empty set of known statuses.'],
  [{ statuses: ['error', 'error'] }, 'Task statuses must be a non-empty set of known statuses.'],
  [{ archivedOrStatuses: ['error'], archived: false }, 'Archived-or-status tasks cannot also filter'],
  [{ sourceTemplateFamilyIds: ['x'] }, 'Task template families are invalid.'],
])('a task list with %j is refused before it is asked for', async (query, message) => {
  const repository = new CollaborationRepository(new TableTransport());
  // The query is spread last and its page replaces the default page entirely. The transport is
  // given no replies, as the refusal should come before a request.
  const whole = { organizationId: ORGANIZATION, page: { limit: 1 }, ...(query as object) };
  await expect(repository.listTasks(whole)).rejects.toThrow(message);
});

test('a cascade is previewed with tasks that wait, and refused when its root is not among them', async () => {
  const affected = { task_id: uuid(1), title: 'A', status: 'waiting', outcome_key: null };
  // The replies are used up in order, one for each preview below: a good one, one whose root is
  // not in its task list, and null, which must surface as not_found. Reordering the calls breaks
  // the test.
  const transport = new TableTransport(
    { root_task_id: uuid(1), affected_tasks: [affected] },
    { root_task_id: uuid(2), affected_tasks: [affected] },
    null,
  );
  const preview = () => new CollaborationRepository(transport).previewCascadeReopen(ORGANIZATION, uuid(1));
  expect((await preview()).affectedTasks).toMatchObject([{ taskId: uuid(1), status: 'waiting' }]);
  await expect(preview()).rejects.toThrow('Cascade reopen preview is malformed.');
  await expect(preview()).rejects.toMatchObject({ code: 'not_found' });
});

test('a reservation whose parts disagree is refused', async () => {
  // The path repeats the organization, task, uploader and reservation ids that also stand
  // elsewhere in the reply, which is what lets the parts contradict each other.
  const path = [ORGANIZATION, uuid(1), OWNER, uuid(7), 'blob'].join('/');
  const reservation = {
    attachment: {
      byte_size: 3,
      file_name: 'a.txt',
      mime_type: 'text/plain',
      object_path: path,
      sha256: 'a'.repeat(64),
    },
    bucket_id: 'comment-attachments',
    reservation_id: uuid(7),
    upload_user_metadata: {
      file_name: 'a.txt',
      organization_id: ORGANIZATION,
      sha256: 'a'.repeat(64),
      task_id: uuid(1),
      uploader_user_id: OWNER,
    },
  };
  const file = {
    taskId: uuid(1),
    fileName: 'a.txt',
    mimeType: 'text/plain',
    byteSize: 3,
    contentHash: 'a'.repeat(64),
  };
  const reserve = (reply: object) =>
    new CollaborationRepository(new TableTransport(reply)).reserveCommentAttachment(file);
  expect(await reserve(reservation)).toMatchObject({ intentId: uuid(7), attachment: { objectPath: path } });
  // Each variant breaks one agreement: the reservation id no longer fits the path, the bucket is
  // another one, or the file name or size differs from what was asked for.
  for (const wrong of [
    { reservation_id: uuid(8) },
    { bucket_id: 'skill-packages' },
    { attachment: { ...reservation.attachment, file_name: 'b.txt' } },
    { attachment: { ...reservation.attachment, byte_size: 52_428_801 } },
  ]) {
    await expect(reserve({ ...reservation, ...wrong })).rejects.toThrow('reservation is malformed');
  }
});

test('due tasks go on behind a page that ends with one that cannot be read', async () => {
  const rows = Array.from({ length: 20 }, (_, index) => taskRow({ id: uuid(index) }));
  // The last of twenty rows has an id and nothing else. It is left out of the tasks, yet its id
  // becomes the cursor; taking the cursor from the last readable task would meet the bad row
  // again. The second page has nineteen rows and ends the list.
  const transport = new TableTransport([...rows.slice(0, 19), { id: uuid(19) }], rows.slice(0, 19));
  const due = new CollaborationRepository(transport);
  const page = await due.listDueTaskAgents(ORGANIZATION);
  expect([page.tasks.length, page.next]).toEqual([19, uuid(19)]);
  expect(await due.listDueTaskAgents(ORGANIZATION)).toMatchObject({ next: null });
});

test('only a plain yes confirms a run, and a claim must name its task', async () => {
  const run = { taskId: uuid(1), launchId: uuid(2), deviceId: uuid(3) };
  // Replies match the four calls in order. 'yes' is not the boolean true, so the first gives
  // false; true confirms the second; the claim lacks its task and throws; the last 'yes' fails a
  // schema instead of counting as false.
  const transport = new TableTransport('yes', true, { claimed: true }, 'yes');
  const repository = new CollaborationRepository(transport);
  expect(await repository.finishTaskAgentLaunch({ ...run, error: null })).toBe(false);
  expect(await repository.confirmTaskRunStopped(run)).toBe(true);
  // A null error is left out of the arguments altogether, not sent as null.
  expect(transport.calls[0]?.input).not.toHaveProperty('error_code');
  const claim = { ...run, expectedRevision: 1, automatic: true };
  await expect(repository.claimTaskAgent(claim)).rejects.toThrow('Invalid task launch claim');
  await expect(repository.cancelTaskRetry({ ...run, expectedRevision: 1 })).rejects.toMatchObject({
    name: 'ZodError',
  });
});
