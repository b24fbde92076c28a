/*
 * These tests run the task procedures over HTTP against one started backend, with two signed-in
 * members, Mara and Tomás, who see and do different things. The backend and its data are shared by
 * all tests, so what one test writes is still there for the next, and tests that look up a
 * prepared workflow by title count on its starting state. The control connection lets a test lose
 * a reply, raise a revision from outside or count the calls that arrived. Refusals are checked by
 * their message or by the error code and status that a client receives.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BackendControl } from '../control/listener.ts';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let control: BackendControl;
let mara: Desktop;
let tomas: Desktop;
// Control has to be asked for at the start; the desktops sign in afterwards because they need the
// running backend.
beforeAll(async () => {
  backend = await startBackend({ control: true });
  if (backend.control) control = new BackendControl(backend.control);
  mara = await Desktop.signedIn(backend, 'mara');
  tomas = await Desktop.signedIn(backend, 'tomas');
});
afterAll(() => backend.close());

const idOf = async (desktop: Desktop) => (await desktop.call('GET', '/auth/v1/user')).body.id as string;
const rpc = (name: string) => `/rest/v1/rpc/${name}`;

/**
 * The revision is read from the row passed in, so a test decides by its choice of row which state
 * the command is based on. Without a key of its own, each call counts as a new command.
 */
const setStatus = (task: { id: string; revision: number }, status: string, key = randomUUID()) => ({
  command_key: key,
  expected_revision: task.revision,
  target_status: status,
  target_task_id: task.id,
});

test('a command whose reply got lost is carried out once, and its repetition answers what was done', async () => {
  const input = {
    target_organization_id: await mara.organizationId(),
    target_task_id: null,
    expected_revision: null,
    patch: { title: 'Written once' },
    command_key: randomUUID(),
  };
  // The connection closes after the command has done its work, so the client sees a failure
  // although the task exists.
  await control.fail({ path: rpc('save_task_definition_v2'), action: { kind: 'close', when: 'after' } });
  await expect(mara.call('POST', rpc('save_task_definition_v2'), input)).rejects.toThrow();
  // The same input with the same key is what makes this a repetition and not a second command.
  const { task, committedTask, replayed } = await mara.rpc('save_task_definition_v2', input);
  expect(replayed).toBe(true);
  // One row with this title shows that the repetition did not create another task.
  expect(await mara.rows('tasks', { select: 'id', title: 'eq.Written once' })).toEqual([{ id: task.id }]);

  // A later change shows in the repeated answer, beside what the command itself had made.
  const done = await mara.rpc('set_task_execution_status_command', setStatus(task, 'completed'));
  const again = await mara.rpc('save_task_definition_v2', input);
  // The repeated answer carries two versions: task is the row as it stands now, completed, and
  // committedTask is still the row that the first call made.
  expect([again.task.revision, again.committedTask.revision]).toEqual([
    done.revision,
    committedTask.revision,
  ]);
  // A key belongs to the input it was first sent with; the same key with another title is refused
  // and not answered from memory.
  const other = await mara.call('POST', rpc('save_task_definition_v2'), {
    ...input,
    patch: { title: 'Another' },
  });
  expect(other.body.message).toBe('command_key_reused');
  // The four calls are the one whose reply was lost, two repetitions and the refused reuse of the
  // key.
  const calls = (await control.calls()).filter(({ key }) => key === input.command_key);
  expect(calls).toHaveLength(4);
});

test('an edit based on an older revision is refused and changes nothing', async () => {
  const { task } = await mara.newTask('Contested');
  // The revision rises behind Mara's back, so the row she holds is out of date when she sends her
  // edit.
  await control.change({ change: 'raise_revision', collection: 'tasks', id: task.id });
  const edit = await mara.call('POST', rpc('save_task_definition_v2'), {
    target_organization_id: task.organization_id,
    target_task_id: task.id,
    expected_revision: task.revision,
    patch: { title: 'Mine' },
    command_key: randomUUID(),
  });
  // 40001 is PostgreSQL's code for a serialization failure, which tells the client to load the row
  // again.
  expect([edit.status, edit.body.code]).toEqual([500, '40001']);
  expect(await mara.rows('tasks', { select: 'title', id: `eq.${task.id}` })).toEqual([
    { title: 'Contested' },
  ]);
});

test('a text with the character NUL is refused, one that only names it is kept', async () => {
  // The first title holds a real NUL character. The second holds a backslash followed by u0000,
  // six ordinary characters, and has to come back unchanged. 22P05 is PostgreSQL's code for a
  // character that cannot be translated.
  await expect(mara.newTask('Zero\0')).rejects.toThrow('22P05');
  expect((await mara.newTask('Zero\\u0000')).task.title).toBe('Zero\\u0000');
});

test('the receipt holds what a command touched, and names what the member cannot see', async () => {
  const { task } = await mara.newTask('For the receipt');
  // Both members ask for the same task, so a difference between the answers comes from what each
  // of them may see.
  const receipt = (desktop: Desktop, workflowIds: string[] = []) =>
    desktop.rpc('read_cache_refresh_receipt_v1', {
      target_organization_id: task.organization_id,
      target_task_ids: [task.id],
      target_workflow_ids: workflowIds,
    });
  const own = await receipt(mara);
  expect([own.complete, own.absent, own.collections.tasks.length]).toEqual([true, [], 1]);
  expect(own.collections.tasks[0].payload).toEqual(task);
  // Tomás gets the task named as absent instead of an error or a silently shorter list, so a
  // client can tell that it has to drop its copy.
  expect((await receipt(tomas)).absent).toEqual([{ collection: 'tasks', id: task.id }]);
});

test('finishing the task of a stage moves the item on to the next one', async () => {
  const [workflow] = await mara.rows('workflows', { select: 'id', title: 'eq.Hacienda Lorena' });
  // The filter on not_started finds the task of the stage that the item is in at present.
  const query = { select: 'id,revision,title', workflow_id: `eq.${workflow.id}`, status: 'eq.not_started' };
  const [task] = await mara.rows('tasks', query);
  await mara.rpc('set_task_execution_status_command', setStatus(task, 'completed'));
  const { collections } = await mara.rpc('read_cache_refresh_receipt_v1', {
    target_organization_id: await mara.organizationId(),
    target_task_ids: [],
    target_workflow_ids: [workflow.id],
  });
  const board = collections.workflow_board_instances[0].payload;
  const card = collections.workflow_cards[0].payload;
  const stage = board.definition.states.find(({ id }: { id: string }) => id === board.state_id);
  // Board and card must name the same stage, and the card counts all four tasks of the workflow.
  expect([stage.name, card.state_id, card.total_task_count]).toEqual(['Approved', board.state_id, 4]);
  // Two nulls would be equal as well, so the next line makes sure that the workflow really was
  // completed.
  expect(card.completed_at).toBe(collections.workflows[0].payload.completed_at);
  expect(card.completed_at).not.toBeNull();
});

test('a task given to a colleague stays with its sender until it is accepted, and then begins', async () => {
  const { task } = await mara.newTask('For Tomás', { execution: 'agent', instructions: 'Count the bags.' });
  const tomasId = await idOf(tomas);
  // The comment is written before the offer, to show further down that it travels with the task.
  await mara.rpc('finalize_task_comment', {
    comment_attachments: [],
    comment_body: 'Could you take this?',
    comment_key: randomUUID(),
    target_task_id: task.id,
  });
  const members = await mara.rpc('eligible_task_share_members', { target_task_id: task.id });
  expect(members).toContainEqual({ user_id: tomasId, can_own_task: true, can_review_task: true });
  const offered = await mara.rpc('reassign_task_command', {
    command_key: randomUUID(),
    expected_revision: task.revision,
    new_owner_id: tomasId,
    target_task_id: task.id,
  });
  // The answer to the offer still names Mara as the owner; the status alone has changed.
  expect([offered.owner_id, offered.status]).toEqual([task.owner_id, 'sharing']);
  // Being offered a task gives no right to start it. 42501 is PostgreSQL's code for insufficient
  // privilege.
  const start = await tomas.call(
    'POST',
    rpc('set_task_execution_status_command'),
    setStatus(offered, 'in_progress'),
  );
  expect([start.status, start.body.code]).toEqual([403, '42501']);
  const received = await tomas.rpc('list_shared_tasks', {
    target_organization_id: task.organization_id,
    share_direction: 'received',
    page_limit: 10,
    after_updated_at: null,
    after_id: null,
  });
  expect(received.map(({ id }: { id: string }) => id)).toEqual([task.id]);
  // The decision is based on the revision that the offer answered, not on the one from before it.
  const accepted = await tomas.rpc('resolve_task_share', {
    target_task_id: task.id,
    expected_revision: offered.revision,
    decision: 'accept',
    command_key: randomUUID(),
  });
  // The task belongs to no workflow, so accepting it makes it ready to start, with Tomás as its
  // owner.
  expect([accepted.owner_id, accepted.status, accepted.assignment_status]).toEqual([
    tomasId,
    'not_started',
    'assigned',
  ]);
  expect(await tomas.rows('task_comments', { select: 'body', task_id: `eq.${task.id}` })).toHaveLength(1);
  // Being ready is not enough for an agent's task: it must also turn up in the list from which the
  // new owner's agents are started.
  const due = await tomas.rpc('list_due_task_agents_page', { target_organization_id: task.organization_id });
  expect(due.map(({ id }: { id: string }) => id)).toContain(task.id);
});

test('an agent cannot write over a comment by giving its own the same name', async () => {
  const [{ task: mine }, { task: other }] = [await mara.newTask('Mine'), await tomas.newTask('Other')];
  // The command key also names the comment that is made, so two members who send the same key
  // would mean the same comment.
  const comment = { command_key: randomUUID(), attachment_reservation_ids: [], comment_body: 'Mine' };
  await mara.rpc('add_task_agent_comment_result', { ...comment, target_task_id: mine.id });
  const forged = { ...comment, target_task_id: other.id, comment_body: 'Other' };
  // The key is new for Tomás, so this is no repetition; the refusal comes from the comment that
  // exists already.
  await expect(tomas.rpc('add_task_agent_comment_result', forged)).rejects.toThrow('comment_exists');
  const query = { select: 'body', task_id: `eq.${mine.id}` };
  // Mara's text is read back to show that the refused command left it alone.
  expect(await mara.rows('task_comments', query)).toEqual([{ body: 'Mine' }]);
});

test('a finished workflow can still be commented on, an archived one cannot', async () => {
  // The argument is the name of a column, and the first workflow in which that column is filled is
  // used. The same steps thus serve the finished and the archived case.
  const comment = async (lifecycle: string) => {
    const [workflow] = await mara.rows('workflows', { select: 'id', [lifecycle]: 'not.is.null', limit: '1' });
    const [task] = await mara.rows('tasks', { select: 'id', workflow_id: `eq.${workflow.id}`, limit: '1' });
    return mara.rpc('finalize_task_comment', {
      comment_attachments: [],
      comment_body: 'Well done.',
      comment_key: randomUUID(),
      target_task_id: task.id,
    });
  };
  expect((await comment('completed_at')).body).toBe('Well done.');
  await expect(comment('archived_at')).rejects.toThrow('task_comment_not_allowed');
});

test('a review names the result it judges, and accepting it carries the workflow on', async () => {
  const [workflow] = await mara.rows('workflows', { select: 'id', title: 'eq.Altura' });
  // The workflow is loaded twice, before and after the review, to see which step has opened.
  const load = () =>
    mara
      .organizationId()
      .then((id) =>
        mara.rpc('load_workflow_aggregate', { p_organization_id: id, p_workflow_id: workflow.id }),
      );
  const { tasks, memberships } = await load();
  expect([tasks.length, memberships.length]).toEqual([4, 6]);
  const task = tasks.find(({ status }: { status: string }) => status === 'needs_review');
  const review = {
    expected_revision: task.revision,
    review_key: randomUUID(),
    reviewed_hash: '0'.repeat(64),
    score: 4,
    target_task_id: task.id,
    written_review: '',
  };
  // A review is refused when its hash differs from that of the task's present result. The refusal
  // does not use up the review key: the next call sends the same key with the right hash and
  // succeeds.
  expect((await mara.call('POST', rpc('submit_task_review'), review)).body.message).toBe(
    'task_output_changed',
  );
  const reviewed = await mara.rpc('submit_task_review', { ...review, reviewed_hash: task.output_hash });
  expect([reviewed.status, reviewed.review_score]).toEqual(['completed', 4]);
  // Completing the reviewed step opens exactly one other, whose inputs are now there.
  const next = (await load()).tasks.filter(({ status }: { status: string }) => status === 'not_started');
  expect(next.map(({ title }: { title: string }) => title)).toEqual(['Cup the samples: Altura']);
});

test('a procedure that does not exist says so and shows on the development page', async () => {
  // PGRST202 is the code with which PostgREST reports a function that it cannot find.
  const answer = await mara.call('POST', rpc('create_workflow_command'), {});
  expect([answer.status, answer.body.code]).toEqual([404, 'PGRST202']);
  // The name that was called appears on the page, so a missing procedure can be noticed without
  // reading logs.
  expect(await (await fetch(backend.webOrigin)).text()).toContain('create_workflow_command');
});

test('a step that is added to a workflow waits for its inputs, which must belong to that workflow', async () => {
  const [workflow] = await mara.rows('workflows', { select: 'id', title: 'eq.Open the café in Majorna' });
  const [open] = await mara.rows('tasks', {
    select: 'id',
    workflow_id: `eq.${workflow.id}`,
    status: 'eq.blocked',
  });
  // The one input is required, so the status of the source decides whether the new step may begin.
  const step = async (source: string) => ({
    command_key: randomUUID(),
    target_organization_id: await mara.organizationId(),
    target_workflow_id: workflow.id,
    task_canvas_position: { x: 0, y: 0 },
    task_description: null,
    task_due_on: null,
    task_execution_type: 'human',
    task_input_connections: [{ id: 'after', from_task_id: source, outcome_key: 'completed', required: true }],
    task_instructions: null,
    task_owner_id: await idOf(tomas),
    task_priority: 'low',
    task_reviewer_id: null,
    task_scheduled_for: null,
    task_title: 'Hang the sign',
  });
  // The source is itself blocked and so not completed, which makes the new step wait too.
  expect(await mara.rpc('create_task_command', await step(open.id))).toMatchObject({ status: 'blocked' });
  // This task exists and Mara may see it, but it is in no workflow, and that is enough to refuse
  // the connection.
  const { task: alone } = await mara.newTask('Alone');
  await expect(mara.rpc('create_task_command', await step(alone.id))).rejects.toThrow(
    'invalid_task_connections',
  );
});
