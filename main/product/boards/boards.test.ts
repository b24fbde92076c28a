import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { WorkflowBoardRequestInput } from '../../contracts/boards/requests.ts';
import { signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

let backend: Backend;
let folder: string;
let mara: TestDesktop;
beforeAll(async () => {
  // The control channel is what lets a test write rows straight into the backend, as the archiving
  // test does.
  backend = await startBackend({ control: true });
  folder = await mkdtemp(path.join(tmpdir(), 'boards-'));
  mara = await signedInDesktop(backend, folder, 'mara');
});
afterAll(async () => {
  // The desktop closes before the backend it talks to, and the folder goes last, when neither is
  // running any more.
  await mara.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

/**
 * Sends each request under a new command id and throws on a refusal, naming the action. Tests that
 * expect a refusal, or must repeat a command id, call `ask` themselves.
 */
const board = async (desktop: TestDesktop, request: WorkflowBoardRequestInput) => {
  const answer = await desktop.ask('workflowBoards.request', request, randomUUID());
  if (!answer.ok) throw new Error(`${request.action}: ${JSON.stringify(answer)}`);
  return answer.value;
};

/** The supplier board with what a test needs to know of it. */
async function supplierBoard(desktop: TestDesktop) {
  const { catalogue } = await board(desktop, {
    action: 'catalogue',
    lifecycle: 'active',
    includeUnassigned: true,
    includeTemplates: true,
  });
  const { templateBranchId: branchId } = catalogue.find(({ title }: any) => title === 'Supplier onboarding');
  const { pipeline } = await board(desktop, { action: 'pipeline', branchId });
  const { page } = await board(desktop, { action: 'pipeline.page', branchId, limit: 50 });
  // Looks the title up in the page loaded above, not in the current board. The id stays usable
  // after the item has moved, while an unknown title throws at once.
  const item = (title: string) => page.cards.find((card: any) => card.title === title).workflowId;
  // Stage ids keep the order of the definition, so tests can name a stage by its index.
  return { branchId, stages: pipeline.definition.states.map(({ id }: any) => id), item, pipeline };
}

const context = async (desktop: TestDesktop, workflowId: string) =>
  (await board(desktop, { action: 'context', workflowId })).context;

const moveTo = async (desktop: TestDesktop, workflowId: string, stateId: string) => {
  // Reads the item just before the move, because the move has to state the revision, stage and
  // data it started from. An outdated `before` is answered with a conflict.
  const { revision, stateId: from, data } = await context(desktop, workflowId);
  const before = { revision, stateId: from, data };
  return board(desktop, { action: 'move', workflowId, before, stateId });
};

test('the foot of a card names the task that is up next and its owner, also before it has started', async () => {
  const { branchId } = await supplierBoard(mara);
  const request = {
    action: 'pipeline.page',
    branchId,
    query: 'Finca',
    lifecycle: 'active',
    after: null,
    includeTaskRunState: true,
    limit: 1,
  } as const;
  const saved = await board(mara, request);
  expect(saved.page.cards[0].footerTask).toMatchObject({
    status: 'not_started',
    owner: { name: 'Tomás Vidal' },
  });
  const { organizationId } = mara;
  // The same request put to the backend directly must give an equal answer, footer task included.
  expect(await mara.cloud.workflowBoards.request({ organizationId, request })).toEqual(saved);
});

test('a reviewer accepts the result of an agent on its board', async () => {
  const { item, stages } = await supplierBoard(mara);
  const workflowId = item('Altura');
  const { nodeStates, taskIds } = await context(mara, workflowId);
  // Both maps are keyed by node: one gives the state, the other the task. This picks the task of
  // the first ready node; the empty default only satisfies the type, as no task has that id.
  const [, taskId = ''] =
    Object.entries<string>(taskIds).find(([node]) => nodeStates[node] === 'ready') ?? [];
  const done = await board(mara, { action: 'task.complete', workflowId, taskId, expectedRevision: 1 });
  // Completing the task is enough to bring the item to the third stage; the test makes no move of
  // its own.
  expect(done.context.stateId).toBe(stages[2]);
});

test('a workflow in which an agent is at work is not archived', async () => {
  const { item } = await supplierBoard(mara);
  const workflowId = item('Hacienda Lorena');
  const [id = ''] = Object.values<string>((await context(mara, workflowId)).taskIds);
  const control = new BackendControl(backend.control!);
  // Writes the task row into the backend behind the desktop's back, which imitates an agent at
  // work without running one.
  const work = (status: string, run_status: string | null) =>
    control.change({ change: 'save_rows', collection: 'tasks', rows: [{ id, status, run_status }] });
  const { value: workflow } = await mara.ask('workflows.load', { workflowId });
  const change = { workflowId, expectedRevision: workflow.revision };
  await work('in_progress', 'running');
  expect(await mara.ask('workflows.archive', change, randomUUID())).toMatchObject({
    issue: 'failed_precondition',
    message: 'Stop the running tasks before archiving this workflow.',
  });
  // The next test archives this same workflow, so the task must no longer count as running.
  await work('not_started', null);
});

test('the local copy and the backend answer the same questions alike', async () => {
  const { branchId, stages, item, pipeline } = await supplierBoard(mara);
  // One item went back a stage, one is finished and one archived.
  await moveTo(mara, item('Santa Rosalía'), stages[1]);
  await moveTo(mara, item('Altura'), stages[4]);
  const [archived] = (
    await mara.ask('workflows.list', { lifecycle: 'active', page: { cursor: null, limit: 50 } })
  ).value.items.filter(({ title }: any) => title === 'Hacienda Lorena');
  const change = { workflowId: archived.id, expectedRevision: archived.revision };
  expect(await mara.ask('workflows.archive', change, randomUUID())).toMatchObject({ ok: true });
  // Brings the local copy up to date with the moves and the archiving before the two sides are
  // compared.
  await mara.refresh();

  const [member] = backend.members;
  const { taskIds } = await context(mara, item('Santa Rosalía'));
  const page = { action: 'pipeline.page', branchId } as const;
  // The variants cover finished and archived items, an item found by its task, a context without
  // any id, and filters by text, owner, stage and lifecycle, alone and combined.
  const questions: WorkflowBoardRequestInput[] = [
    { action: 'context', workflowId: item('Santa Rosalía') },
    { action: 'context', workflowId: item('Altura') },
    { action: 'context', workflowId: archived.id },
    { action: 'context', taskId: Object.values(taskIds)[0] as string },
    { action: 'context' },
    { action: 'pipeline', branchId },
    { action: 'pipeline', branchId, includeEntityDefinition: true, lifecycle: 'active' },
    { action: 'pipeline', branchId, lifecycle: 'active', includeCompleted: true },
    { action: 'pipeline', branchId, lifecycle: 'completed' },
    { action: 'pipeline', branchId, archived: true },
    { action: 'pipeline', branchId, query: 'guatemala', ownerId: member?.id ?? '' },
    page,
    { ...page, limit: 1 },
    { ...page, limit: 2, query: 'colombia' },
    { ...page, omitFooterTask: true },
    { ...page, lifecycle: 'archived' },
    { ...page, stateId: stages[1] },
    { ...page, ownerId: member?.id ?? '', stateId: stages[0], limit: 1 },
    { ...page, ownerId: backend.members[3]?.id ?? '' },
  ];
  // The spy proves that every answer collected below came from the local copy. Without it, a
  // desktop that passed the questions on to the backend would agree with it trivially.
  const asked = vi.spyOn(mara.cloud.workflowBoards, 'request');
  const saved = await Promise.all(questions.map((question) => board(mara, question)));
  expect(asked).not.toHaveBeenCalled();
  asked.mockRestore();
  for (const [index, question] of questions.entries()) {
    // Board pages are compared with the run state of tasks included, so the backend has to be
    // asked for it. For other actions the key is undefined, and the JSON round trip below removes
    // it: a bare context question arrives as just its action.
    const request = { includeTaskRunState: question.action === 'pipeline.page' || undefined, ...question };
    const answer = await mara.cloud.workflowBoards.request({
      organizationId: mara.organizationId,
      request: JSON.parse(JSON.stringify(request)),
    });
    // The question is passed as the message, so a failure shows which of them was answered
    // differently.
    expect(saved[index], JSON.stringify(question)).toEqual(answer);
  }
  // This pipeline was loaded at the start of the test, before the moves and the archiving, so the
  // count is the earlier one.
  expect(pipeline.activeCount).toBe(4);

  // Two readers who change sides with every page see the same items, each once.
  const readers = [0, 1].map(() => ({ after: null as string | null, titles: [] as string[] }));
  // Cursors start as null, so turn 0 has to be let through explicitly. After that the loop runs
  // until the first reader receives no next cursor.
  for (let turn = 0; turn === 0 || readers[0]?.after; turn += 1) {
    for (const [index, reader] of readers.entries()) {
      const request = { ...page, query: '', lifecycle: 'active' as const, limit: 1, after: reader.after };
      const answer =
        (turn + index) % 2 === 0
          ? await board(mara, request)
          : await mara.cloud.workflowBoards.request({ organizationId: mara.organizationId, request });
      reader.titles.push(...answer.page.cards.map(({ title }: any) => title));
      reader.after = answer.page.nextCursor;
    }
  }
  expect(readers[0]).toEqual(readers[1]);
  expect(new Set(readers[0]?.titles).size).toBe(3);
});

/** Of each three changes of a board one gets through, one is lost on its way out and one with its answer. */
function unreliable(desktop: TestDesktop): { lost: number; end(): void } {
  // The original fetch is kept both for passing requests on and for `end`, which puts it back.
  const { fetch: send } = desktop.network;
  const trouble = { lost: 0, end: () => void (desktop.network.fetch = send) };
  let changes = 0;
  desktop.network.fetch = async (url, init) => {
    // Only requests whose body mentions a command key count as changes. Reads go through untouched
    // and do not shift the rhythm.
    if (typeof init.body !== 'string' || !init.body.includes('command_key')) return send(url, init);
    changes += 1;
    // Change 1 is delivered but its answer is dropped, change 2 is never sent, change 3 passes,
    // and change 4 starts again like change 1.
    if (changes % 3 === 0) return send(url, init);
    trouble.lost += 1;
    // Reads the answer to its end before failing, so the backend has dealt with the change by the
    // time the desktop hears of an error.
    if (changes % 3 === 1) await (await send(url, init)).arrayBuffer();
    // Has the shape in which Node's fetch reports a broken connection: a TypeError with the reason
    // as its cause.
    throw new TypeError('fetch failed', { cause: new Error('The connection was reset.') });
  };
  return trouble;
}

test('two members move the same items, one over a bad network, and no move is lost or made twice', async () => {
  const tomas = await signedInDesktop(backend, folder, 'tomas');
  const { branchId, stages, item } = await supplierBoard(mara);
  const items = [item('Finca La Palma'), item('Santa Rosalía')];
  const movesOf = async (workflowId: string): Promise<number> => {
    const { value } = await mara.ask('workflows.history', { workflowId });
    // Counts only moves made by a member; those that follow from finished work are recorded as
    // 'moved_automatically'.
    return value.events.filter(({ kind }: any) => kind === 'moved').length;
  };
  const before = await Promise.all(items.map(movesOf));
  const trouble = unreliable(tomas);
  // Successful moves per item, shared by both workers. The update further down has no await
  // between reading and writing, so neither worker can overwrite the other's count.
  const made = items.map(() => 0);
  let refused = 0;

  const work = async (desktop: TestDesktop, first: number) => {
    // Each worker takes ten turns and alternates between the two items. They start at 0 and 1, so
    // they begin on different items and then keep crossing.
    for (let turn = first; turn < first + 10; turn += 1) {
      const index = turn % items.length;
      const workflowId = items[index] ?? '';
      const { value } = await desktop.ask('workflowBoards.request', { action: 'context', workflowId });
      if (!value?.context) continue;
      const { revision, stateId, data } = value.context;
      // Steps to the next stage but wraps before the last one, so that no item gets finished
      // midway. With five stages, index 3 leads to (3 + 1) % 4 = 0.
      const target = stages[(stages.indexOf(stateId) + 1) % (stages.length - 1)];
      const request = { action: 'move', workflowId, before: { revision, stateId, data }, stateId: target };
      // Made once per move and not once per try. If the backend made the move but its answer was
      // lost, the repeat has to be recognised by this id, or the history would show two moves.
      const commandId = randomUUID();
      // As the window does it: the same click is sent again until somebody answers.
      let answer = await desktop.ask('workflowBoards.request', request, commandId);
      while (answer.issue === 'offline') {
        answer = await desktop.ask('workflowBoards.request', request, commandId);
      }
      if (answer.ok) made[index] = (made[index] ?? 0) + 1;
      else {
        // A conflict is the one refusal allowed, as the other member may have moved the item
        // first. The move is given up, and the refresh lets the next turn start from the current
        // revision.
        expect(answer.issue).toBe('conflict');
        refused += 1;
        await desktop.refresh();
      }
    }
  };
  await Promise.all([work(mara, 0), work(tomas, 1)]);
  trouble.end();
  // Makes sure the network really was bad; otherwise the test could pass without a single repeated
  // command.
  expect(trouble.lost).toBeGreaterThan(5);
  // There are twenty turns in all, so this rules out a run in which every one of them was refused.
  expect(refused).toBeLessThan(20);
  const after = await Promise.all(items.map(movesOf));
  // The growth of each item's history must equal the moves that were reported as successful. A
  // lost move would make it smaller, a doubled one larger.
  expect(after.map((count, index) => count - (before[index] ?? 0))).toEqual(made);

  const picture = async (desktop: TestDesktop) => {
    await desktop.refresh();
    const { page } = await board(desktop, { action: 'pipeline.page', branchId });
    const contexts = await Promise.all(items.map((id) => context(desktop, id)));
    // Fields that depend on who is looking are left out, such as the current user's id, so that
    // the rest can be compared between two members.
    return {
      cards: page.cards.map(({ canArchive: _canArchive, ...card }: any) => card),
      items: contexts.map(({ currentUserId: _user, manage: _manage, ...rest }: any) => rest),
    };
  };
  expect(await picture(tomas)).toEqual(await picture(mara));
  await tomas.close();
});

test('an item is started, filled in, worked on and finished, and everybody on its board sees it', async () => {
  const jonas = await signedInDesktop(backend, folder, 'jonas');
  const { branchId, pipeline } = await supplierBoard(mara);
  const rows = await mara.cloud.library.loadWorkflowTemplateByBranch(mara.organizationId, branchId);
  // The first two fields of the item are taken by position; their ids are the keys under which the
  // data is stored.
  const [origin, bags] = pipeline.definition.entity.fields.map(({ id }: any) => id);
  const template = {
    templateId: rows?.id ?? '',
    expectedRevision: rows?.revision ?? 0,
    expectedContentHash: rows?.contentHash ?? '',
  };
  // Leaves out the second field on purpose, which is what the refusal below complains about.
  const start = { action: 'launch', ...template, title: 'Kirinyaga', data: { [origin]: 'Kenya' } } as const;
  const refused = await mara.ask('workflowBoards.request', start, randomUUID());
  expect(refused).toMatchObject({ issue: 'invalid_argument', message: 'Bags is required.' });
  // Borrows the project of the first active workflow in the list as the home of the new item.
  const [project] = (
    await mara.ask('workflows.list', { lifecycle: 'active', page: { cursor: null, limit: 1 } })
  ).value.items;
  const { context: item } = await board(mara, {
    ...start,
    projectId: project.projectId,
    data: { [origin]: 'Kenya', [bags]: 10 },
  });
  const { workflowId } = item;

  // Two members change different fields of what they both saw; a third change meets the first one.
  const patch = (desktop: TestDesktop, field: string, values: object) =>
    desktop.ask(
      'workflowBoards.request',
      { action: 'entity.patch', workflowId, before: { stateId: item.stateId }, patch: { [field]: values } },
      randomUUID(),
    );
  // The patch names the stage and the old value of one field, but no revision of the item. The
  // change to the origin therefore succeeds after the one to the bags, while the last patch still
  // claims 10 where 12 is stored and is refused.
  expect(await patch(mara, bags, { before: 10, after: 12 })).toMatchObject({ ok: true });
  expect(await patch(jonas, origin, { before: 'Kenya', after: 'Kenya AA' })).toMatchObject({ ok: true });
  expect(await patch(jonas, bags, { before: 10, after: 11 })).toMatchObject({
    issue: 'conflict',
    message: 'Somebody else changed one of these fields. Look at the item again.',
  });
  await jonas.refresh();
  const seen = await context(jonas, workflowId);
  expect(seen.data).toEqual({ [origin]: 'Kenya AA', [bags]: 12 });

  // Skips ready nodes without a task, since only a task can be completed. The node is remembered
  // because its task is needed again further down.
  const [first] = Object.entries<string>(seen.nodeStates).filter(
    ([node, state]) => state === 'ready' && seen.taskIds[node],
  );
  const taskId = seen.taskIds[first?.[0] ?? ''];
  const done = await board(mara, { action: 'task.complete', workflowId, taskId, expectedRevision: 2 });
  expect(done.context.stateId).toBe(pipeline.definition.states[1].id);
  const { value: history } = await jonas.ask('workflows.history', { workflowId });
  // Newest first. The two field changes are the accepted patches; the refused one left no event.
  // Finishing the task is recorded before the automatic move it caused.
  expect(history.events.map(({ kind }: any) => kind)).toEqual([
    'moved_automatically',
    'tasks_finished',
    'fields_changed',
    'fields_changed',
    'created',
  ]);

  // "Mine" is what the member owns or reviews, which only this device can tell.
  const mine = { action: 'pipeline.page', branchId, mine: true } as const;
  expect((await board(mara, mine)).page.cards.map(({ title }: any) => title)).toContain('Kirinyaga');
  expect((await board(jonas, mine)).page.cards).toEqual([]);
  // The first query shows that case is ignored. The second mixes punctuation, an umlaut and
  // Japanese characters, and has to give an empty page instead of an error.
  for (const [query, found] of [
    ['kirinyaga', 1],
    ['Kirinyaga, Müller: 珈琲', 0],
  ] as const) {
    expect((await board(mara, { ...mine, query })).page.cards).toHaveLength(found);
  }

  // At its end it waits for the work that somebody has begun.
  const { context: back } = await moveTo(mara, workflowId, item.stateId);
  // Read again from the context after the move back, so that the task used is the one the node has
  // now.
  const begun = back.taskIds[first?.[0] ?? ''];
  const task = await mara.ask('tasks.load', { taskId: begun });
  const command = { kind: 'start', taskId: begun, expectedRevision: task.value.revision };
  const started = await mara.ask('tasks.execute', { command }, randomUUID());
  // Jumps to the last stage while the task is in progress. The item stays editable until that task
  // is completed, and then closes without another move.
  const { context: waiting } = await moveTo(mara, workflowId, pipeline.definition.states.at(-1).id);
  expect(waiting.editable).toBe(true);
  // Starting the task may change its revision, so the completion uses the one returned by the
  // start.
  const finish = { taskId: begun, expectedRevision: started.value.revision };
  const { context: over } = await board(mara, { action: 'task.complete', workflowId, ...finish });
  expect(over).toMatchObject({ stateId: waiting.stateId, editable: false });
  await jonas.close();
});

// The first reason is already a sentence and passes unchanged, while the other two are codes that
// have to be translated. The last row fixes only the part of the message that matters.
test.each([
  ['This item is finished.', 'This item is finished.'],
  ['output_required', "Choose one of this step's next steps, then mark it complete."],
  ['task_superseded', expect.stringContaining('This task ran again')],
])('the refusal "%s" reaches the member as a sentence', async (reason, message) => {
  const refusal = new CloudSupabaseError('failed_precondition', reason);
  // Rejects a single request, so the shared desktop works normally again afterwards. The ids can
  // be random because the refusal does not depend on a real item.
  vi.spyOn(mara.cloud.workflowBoards, 'request').mockRejectedValueOnce(refusal);
  const [workflowId, taskId] = [randomUUID(), randomUUID()];
  const complete = { action: 'task.complete', workflowId, taskId, expectedRevision: 1 };
  expect(await mara.ask('workflowBoards.request', complete, randomUUID())).toMatchObject({
    issue: 'failed_precondition',
    message,
  });
});

test('every other question and change of a board has its answer', async () => {
  const { branchId, stages, item } = await supplierBoard(mara);
  const [, jonas] = backend.members;
  const userId = jonas?.id ?? '';
  const { access } = await board(mara, { action: 'access', branchId });
  expect(access.members).toContainEqual({ id: userId, name: 'Jonas Okafor', role: 'editor' });
  const change = { action: 'member.update', branchId, expectedRevision: access.revision, userId } as const;
  await board(mara, { ...change, beforeRole: 'editor', role: 'viewer' });
  // Repeats the old revision and the old role after the role has already become viewer, so it has
  // to meet a conflict.
  const again = await mara.ask(
    'workflowBoards.request',
    { ...change, beforeRole: 'editor', role: null },
    randomUUID(),
  );
  expect(again).toMatchObject({ issue: 'conflict' });

  const workflowId = item('Finca La Palma');
  const { items } = await board(mara, { action: 'summaries', workflowIds: [workflowId] });
  expect(items).toMatchObject([{ title: 'Finca La Palma', branchTitle: 'Supplier onboarding' }]);
  expect((await board(mara, { action: 'list' })).items).toHaveLength(1);
  const onBoard = await board(mara, { action: 'board', branchId });
  expect(onBoard.items.map(({ workflowId: id }: any) => id)).toContain(workflowId);
  const cards = await Promise.all(
    stages.map(async (stateId: string) => (await board(mara, { action: 'cards', branchId, stateId })).cards),
  );
  // The cards of the separate stages must add up to the whole board, with none missing and none
  // shown in two stages.
  expect(cards.flat()).toHaveLength(onBoard.items.length);
  expect(await board(mara, { action: 'template.status', branchId })).toMatchObject({
    definitionLocked: true,
  });

  // A template from before there were boards gets one, and can then be used.
  const { catalogue } = await board(mara, {
    action: 'catalogue',
    lifecycle: 'active',
    includeTemplates: true,
    catalogueSection: 'empty',
  });
  const checklist = catalogue.find(({ title }: any) => title === 'Café opening');
  // A function, because the template is needed twice: before the migration for the version it
  // expects, and afterwards for the version to create from.
  const load = () =>
    mara.cloud.library.loadWorkflowTemplateByBranch(mara.organizationId, checklist.templateBranchId);
  const old = await load();
  const version = {
    branchId: checklist.templateBranchId,
    expectedRevision: old?.revision ?? 0,
    expectedContentHash: old?.contentHash ?? '',
  };
  // The preview leaves the template as it was, so the migration can state the same revision and
  // content hash.
  const { migrationPreview } = await board(mara, { action: 'template.migration.preview', ...version });
  await board(mara, { action: 'template.migrate', ...version });
  const template = await load();
  const { context: started } = await board(mara, {
    action: 'create',
    templateId: template?.id ?? '',
    expectedRevision: template?.revision ?? 0,
    expectedContentHash: template?.contentHash ?? '',
    title: 'Opening',
    data: { [migrationPreview.definition.entity.fields[0].id]: 'Haga' },
    assignments: migrationPreview.tasks.map(({ id }: any) => ({
      node_id: id,
      owner_id: userId,
      reviewer_id: null,
    })),
  });
  // What the new item runs on must be exactly what the preview promised.
  expect(started.definition).toEqual(migrationPreview.definition);
  expect(Object.values(started.stateOwnerIds)).toContainEqual([userId]);
});

test('without a network boards are read from this device, and changes say what they need', async () => {
  const { branchId, stages, item } = await supplierBoard(mara);
  const workflowId = item('Finca La Palma');
  const { revision, stateId, data } = await context(mara, workflowId);
  const { fetch: send } = mara.network;
  // Every request of this desktop now fails, reads included, so a successful answer can only come
  // from the device.
  mara.network.fetch = async () => {
    throw new TypeError('fetch failed');
  };
  try {
    expect((await board(mara, { action: 'pipeline.page', branchId })).page.cards.length).toBeGreaterThan(1);
    const move = { action: 'move', workflowId, before: { revision, stateId, data }, stateId: stages[4] };
    expect(await mara.ask('workflowBoards.request', move, randomUUID())).toMatchObject({ issue: 'offline' });
    // Access is only a question, but unlike a board page it is not answered from this device.
    expect(await mara.ask('workflowBoards.request', { action: 'access', branchId })).toMatchObject({
      issue: 'offline',
    });
  } finally {
    // Restored even when an expectation fails, because the desktop is shared and still has to be
    // closed after the tests.
    mara.network.fetch = send;
  }
});
