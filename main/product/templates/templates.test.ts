/*
 * Runs the template operations of two signed-in desktops against one started backend, from opening
 * and saving to making tasks and workflows. Requests go through `ask`, as a window would send
 * them, and the small helpers unwrap answers or name the operation. Several tests put their own
 * function in `desk.network.fetch` to lose, delay or alter an answer, and put the old one back
 * afterwards. The backend, the folder and both desktops are shared by the tests, so changes made
 * by one test remain for those that follow.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { changesSince, withChanges } from '../../contracts/product-api/templates/changes.ts';
import type { WorkflowTemplateEditorView } from '../../contracts/product-api/templates/editors.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

let backend: Backend;
let folder: string;
/**
 * Signed in as mara. `scopeOf` relies on her being the first of the backend's members and jonas
 * the second.
 */
let desk: TestDesktop;
let jonas: TestDesktop;

beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'templates-'));
  // Both desktops may share the folder because each keeps its data under the person's name.
  [desk, jonas] = await Promise.all([
    signedInDesktop(backend, folder, 'mara'),
    signedInDesktop(backend, folder, 'jonas'),
  ]);
});
afterAll(async () => {
  // The desktops close first, while the backend still runs and the folder with their data still
  // exists.
  await Promise.all([desk.close(), jonas.close()]);
  await backend.close();
  await rm(folder, { recursive: true });
});

/**
 * Unwraps a successful answer. A refusal becomes an error with the whole answer as its text, so a
 * failed test shows the issue and message. Tests that expect a refusal use the bare answer
 * instead.
 */
async function valueOf(answer: Promise<any>): Promise<any> {
  const result = await answer;
  if (!result.ok) throw new Error(JSON.stringify(result));
  return result.value;
}

async function branchOf(title: string): Promise<string> {
  // Looks at one page of at most 50 items. A title that is not on it makes the lookup of the id
  // throw.
  const { items } = await valueOf(desk.ask('library.list', { page: { cursor: null, limit: 50 } }));
  return items.find((item: any) => item.title === title).id;
}

/**
 * Creates the workflow template under a fresh command id and gives back the id that the other
 * helpers take as the branch id.
 */
const newWorkflow = async (title: string): Promise<string> => {
  const create = { kind: 'create', componentType: 'workflow_template', title };
  return (await valueOf(desk.ask('library.execute', { command: create }, randomUUID()))).id;
};

const open = (device: TestDesktop, branchId: string): Promise<WorkflowTemplateEditorView> =>
  valueOf(device.ask('library.workflowTemplate.load', { branchId }));
/**
 * Returns the bare answer, so that a test can look at a refusal. The command id is new at each
 * call, even when the same draft is sent again.
 */
const save = (device: TestDesktop, draft: WorkflowTemplateEditorView) =>
  device.ask('library.workflowTemplate.save', { draft }, randomUUID());
/**
 * Account and organization joined by a colon, the form that the local operations get as their
 * expected scope. A device other than `desk` counts as jonas.
 */
const scopeOf = (device: TestDesktop) =>
  `${backend.members[device === desk ? 0 : 1]?.id}:${device.organizationId}`;
/**
 * Keeps a draft on the device, apart from the save to the cloud. The state names the
 * `recoveryRevision` it builds on. Tests leave it out or give 0 for the first draft, and give 1
 * for the second.
 */
const keep = (device: TestDesktop, state: object) =>
  device.ask('library.workflowTemplate.localSave', { state, expectedScope: scopeOf(device) });
const kept = (device: TestDesktop, branchId: string) =>
  valueOf(device.ask('library.workflowTemplate.localLoad', { branchId, expectedScope: scopeOf(device) }));

/**
 * Makes a chain of steps with new ids at each call. The description is 35 characters repeated 20
 * times, so 200 steps carry 140,000 characters of descriptions alone.
 */
function steps(count: number): Pick<WorkflowTemplateEditorView, 'nodes' | 'connections'> {
  const nodes = Array.from({ length: count }, (_, index) => ({
    id: randomUUID(),
    title: `Step ${index}`,
    defaultOwnerId: null,
    description: 'What has to be done, and what for. '.repeat(20),
    instructions: '',
    execution: 'user' as const,
    priority: 'medium' as const,
    agentConfiguration: null,
    guideStorageReference: null,
    taskBranch: null,
    position: { x: index * 40, y: 0 },
  }));
  // Without the first node, each index points one place back in the full list, which is the step
  // before. Three steps thus give two connections, 0 to 1 and 1 to 2.
  const connections = nodes.slice(1).map(({ id: toNodeId }, index) => ({
    id: randomUUID(),
    fromNodeId: nodes[index]?.id ?? '',
    toNodeId,
    required: true,
    outcomeKey: 'completed' as const,
  }));
  return { nodes, connections };
}

test('a template of 200 steps keeps all of them, and saves again what changed', async () => {
  const view = await open(desk, await newWorkflow('Long way'));
  const saved = await valueOf(save(desk, { ...view, ...steps(200) }));
  expect(saved).toMatchObject({ revision: view.revision + 1, editable: true });
  // Each step has got a task branch of its own, at its first revision.
  expect(saved.nodes.every(({ taskBranch }: any) => taskBranch.revision === 1)).toBe(true);
  expect(await open(desk, view.branchId)).toEqual(saved);
  const [first, ...others] = saved.nodes;
  // Renames the first step and drops the second, which leaves 199 of the 200 steps.
  const edited = { ...saved, nodes: [{ ...first, title: 'Begin here' }, ...others.slice(1)] };
  const known = new Set(edited.nodes.map(({ id }: any) => id));
  // A connection may not point to a step that is gone. Dropping the second step takes away the
  // connections into and out of it, so 197 of 199 remain.
  edited.connections = saved.connections.filter(
    ({ fromNodeId, toNodeId }: any) => known.has(fromNodeId) && known.has(toNodeId),
  );
  const again = await valueOf(save(desk, edited));
  // The renamed step moves to revision 2, while the 198 untouched ones stay at 1. A save that
  // wrote unchanged steps again would show up here.
  expect(again.nodes.map(({ taskBranch }: any) => taskBranch.revision)).toEqual([2, ...Array(198).fill(1)]);
  expect(again.connections).toEqual(edited.connections);
});

test('two members who edit one template both keep their work, and the second is told', async () => {
  const projects = await valueOf(desk.ask('projects.list', {}));
  const { id: projectId, revision } = projects.find(({ name }: any) => name === 'Supplier onboarding');
  const userId = backend.members[1]?.id;
  // Jonas becomes a manager of the project before he edits the template. The command names the
  // project revision just read.
  const lead = {
    kind: 'set_member',
    projectId,
    expectedRevision: revision,
    userId,
    role: 'manager',
    handover: null,
  };
  await valueOf(desk.ask('projects.execute', { command: lead }, randomUUID()));
  // The role was changed from the other desktop, so his own is refreshed before he goes on.
  await jonas.refresh();

  const branchId = await branchOf('Yearly supplier review');
  // Both open the template before either saves, so the two drafts start from the same version.
  const [first, second] = [await open(desk, branchId), await open(jonas, branchId)];
  const late = { base: second, draft: { ...second, title: 'Supplier review' }, recoveryRevision: 0 };
  // The draft is kept on his device before the save is refused, which is what lets him get it back
  // below.
  await valueOf(keep(jonas, late));
  await valueOf(save(desk, { ...first, description: 'With a visit.' }));
  expect(await save(jonas, late.draft)).toMatchObject({
    issue: 'conflict',
    message: 'This workflow template changed. Reload it.',
  });
  const latest = await open(jonas, branchId);
  // Opening the newer version has not replaced the kept draft. Its `recoveryRevision` is needed to
  // keep the merged one in its place.
  const { draft, recoveryRevision } = await kept(jonas, branchId);
  expect([latest.description, draft.title]).toEqual(['With a visit.', 'Supplier review']);

  // Starts from the latest version, so the other member's description and the new revision are
  // carried along, and puts only his title on top.
  const merged = { ...latest, title: draft.title };
  await valueOf(keep(jonas, { base: latest, draft: merged, recoveryRevision }));
  // `late` still says `recoveryRevision` 0, but another draft has been kept since. The older state
  // is refused and does not overwrite the merged one.
  expect(await keep(jonas, late)).toMatchObject({ issue: 'conflict' });
  expect(await valueOf(save(jonas, merged))).toMatchObject({
    title: 'Supplier review',
    description: 'With a visit.',
  });

  // Also when the version before was the second member's own.
  await valueOf(save(desk, { ...(await open(desk, branchId)), description: 'With two visits.' }));
  // `merged` still carries the version that he saved from. Both his own save and the one after it
  // have moved the template on.
  expect(await save(jonas, { ...merged, title: 'Review' })).toMatchObject({ issue: 'conflict' });
});

test('without the cloud a template opens as the copy of the organization has it', async () => {
  const branchId = await branchOf('Seasonal blend');
  // Opened while the network still works, to have something to compare the local copy with.
  const base = await open(desk, branchId);
  const online = desk.network.fetch;
  desk.network.fetch = async () => {
    throw new TypeError('fetch failed');
  };
  // No draft was kept for this template, so the base serves as the draft and the recovery count is
  // 0.
  const found = await kept(desk, branchId);
  // Put back before the assertion, so that a mismatch does not leave the shared desktop offline
  // for later tests.
  desk.network.fetch = online;
  expect(found).toEqual({ base, draft: base, recoveryRevision: 0 });
});

/** The cloud takes it, and the answer is lost. */
async function saveUnanswered(draft: WorkflowTemplateEditorView): Promise<void> {
  const online = desk.network.fetch;
  desk.network.fetch = async (...request) => {
    // The request is passed on first and its answer awaited, so the backend has handled the save
    // when the error is thrown. Calls to other addresses get their answers as usual.
    const answer = await online(...request);
    if (!String(request[0]).endsWith('/save_workflow_template_draft')) return answer;
    throw new TypeError('fetch failed');
  };
  // The member's side cannot tell a lost answer from a lost request, and reports the save as
  // offline.
  expect(await save(desk, draft)).toMatchObject({ issue: 'offline' });
  desk.network.fetch = online;
}

test('a save whose answer got lost is not made twice, and edits made meanwhile go on', async () => {
  const branchId = await newWorkflow('Lost letter');
  const base = await open(desk, branchId);
  const draft = { ...base, ...steps(2) };
  // The first draft kept for this template, which brings its recovery count to 1.
  await valueOf(keep(desk, { base, draft }));
  await saveUnanswered(draft);
  // The draft stays at the old revision, although the cloud is already one ahead, and is marked as
  // a save to be repeated.
  expect(await kept(desk, branchId)).toMatchObject({
    requiresSaveRetry: true,
    draft: { revision: base.revision },
  });

  const edited = { ...draft, description: 'Written meanwhile' };
  // Keeps a further edit while the outcome of the first save is still open.
  await valueOf(keep(desk, { base, draft: edited, recoveryRevision: 1 }));
  // Sends the first draft again, without the later edit. The command id is a new one, so the save
  // cannot be recognized by that id.
  const saved = await valueOf(save(desk, draft));
  // One revision above the base, where a second save would have made it two.
  expect(saved.revision).toBe(base.revision + 1);
  const { draft: going, requiresSaveRetry } = await kept(desk, branchId);
  // The kept draft moves onto the saved version and retains the later description. The retry mark
  // is gone.
  expect(going).toEqual({ ...saved, description: 'Written meanwhile' });
  expect(requiresSaveRetry).toBeUndefined();
});

test('a lost answer and later edits make no stranger of the member, whose next window sends both', async () => {
  const branchId = await newWorkflow('Lost post');
  const base = await open(desk, branchId);
  const draft = { ...base, ...steps(2) };
  await valueOf(keep(desk, { base, draft }));
  await saveUnanswered(draft);
  await valueOf(keep(desk, { base, draft: { ...draft, title: 'Later' }, recoveryRevision: 1 }));
  const found = await kept(desk, branchId);
  // The kept draft holds the later title but still builds on the old base, while the cloud already
  // has the first save.
  const saved = await valueOf(save(desk, found.draft));
  // Two revisions above the base, one for the save without an answer and one for the later title.
  expect(saved).toMatchObject({ title: 'Later', revision: base.revision + 2 });
  // Base and draft are equal again, so nothing is left to send. The count of 2 comes from the two
  // drafts kept, and saving did not raise it.
  expect(await kept(desk, branchId)).toEqual({ base: saved, draft: saved, recoveryRevision: 2 });
});

// Both cases hold back the first save on its way to the backend. In one the sender goes on waiting
// for it, in the other it has already failed for the sender when it arrives.
test.each([
  ['is answered late', false],
  ['arrives after it was given up', true],
])('what a member takes back stays so when the save before %s', async (_case, isGivenUp) => {
  const empty = await open(desk, await newWorkflow('Slow post'));
  const base = await valueOf(save(desk, { ...empty, ...steps(2) }));
  // The first of two steps goes, and with it the single connection between them.
  const removed = { ...base, nodes: base.nodes.slice(1), connections: [] };
  const online = desk.network.fetch;
  const sent = Promise.withResolvers<void>();
  const arrival = Promise.withResolvers<void>();
  let late: Promise<Response> | undefined;
  desk.network.fetch = async (...request) => {
    // Once a save is being held, `late` is set and later requests pass straight through, the
    // second save among them.
    if (late || !String(request[0]).endsWith('/save_workflow_template_draft')) return online(...request);
    // The request reaches the backend only after `arrival` resolves, not just its answer.
    late = arrival.promise.then(() => online(...request));
    sent.resolve();
    if (isGivenUp) throw new TypeError('fetch failed');
    return late;
  };
  await valueOf(keep(desk, { base, draft: removed }));
  const first = save(desk, removed);
  // Waits until the first save has left, so that the step is taken back while that save is under
  // way.
  await sent.promise;
  // Puts the complete version back as the draft, which undoes the removal.
  await valueOf(keep(desk, { base, draft: base, recoveryRevision: 1 }));
  // The page is loaded again, and sends what it finds.
  const { draft } = await kept(desk, base.branchId);
  const second = save(desk, draft);
  // When given up, the second save ends before the held request is let through. Otherwise the held
  // request is released after 300 milliseconds, with the second save already asked for.
  if (isGivenUp) await second;
  else setTimeout(arrival.resolve, 300);
  const saved = await valueOf(second);
  // Releases the request in the given-up case. In the other case the promise is resolved already
  // and this does nothing.
  arrival.resolve();
  // The late request must have been handled before the checks, or they could pass before it had a
  // chance to do harm.
  await Promise.all([first, late]);
  desk.network.fetch = online;
  // Both steps are there, so the removal sent earlier has not won over the later draft.
  expect(saved.nodes.map(({ title }: any) => title)).toEqual(['Step 0', 'Step 1']);
  expect(await open(desk, base.branchId)).toEqual(saved);
  expect(await kept(desk, base.branchId)).toEqual({ base: saved, draft: saved, recoveryRevision: 2 });
});

test('of a long template only the changes travel, and the rest is still there', async () => {
  // The text has 14 characters, so each step carries 126,000 of them and the nine steps together
  // over a million.
  const instructions = 'Roast slowly. '.repeat(9_000);
  const empty = await open(desk, await newWorkflow('Long letter'));
  const { nodes } = steps(9);
  const first = { ...empty, nodes: nodes.map((step) => ({ ...step, instructions })) };
  const base = await valueOf(save(desk, first));
  const edited = {
    ...base,
    description: 'Shorter',
    nodes: base.nodes.map((step: any, index: number) =>
      index === 4 ? { ...step, title: 'Begin here' } : step,
    ),
  };
  const changes = changesSince(base, edited);
  // Steps that did not change are listed without their fields. A title therefore marks a step that
  // is sent in full, here the fifth.
  expect(changes.nodes.filter((step) => 'title' in step)).toHaveLength(1);
  await valueOf(keep(desk, { changes }));
  // Only the changes were handed over, yet the full base and the full draft come back.
  expect(await kept(desk, base.branchId)).toEqual({ base, draft: edited, recoveryRevision: 1 });

  const answer = await valueOf(save(desk, changes as never));
  // The answer to a save of changes is itself made of changes, so it has to be laid over the
  // edited draft to get the whole template.
  expect(answer.nodes.filter((step: object) => 'title' in step)).toMatchObject([{ title: 'Begin here' }]);
  const saved = withChanges(edited, answer);
  expect(await open(desk, base.branchId)).toEqual(saved);
  expect(await kept(desk, base.branchId)).toEqual({ base: saved, draft: saved, recoveryRevision: 1 });

  // A version that this runtime never had in its hands must be sent whole.
  const unknown = { ...changes, contentHash: 'f'.repeat(64) };
  // The hash differs from that of the known base. Both operations answer `stale`, which is another
  // issue than the `conflict` between two edits.
  expect(await keep(desk, { changes: unknown, recoveryRevision: 1 })).toMatchObject({ issue: 'stale' });
  expect(await save(desk, unknown as never)).toMatchObject({ issue: 'stale' });
});

test('a template counts as saved although the answer to the save cannot be shown', async () => {
  const view = await open(desk, await newWorkflow('Odd answer'));
  const online = desk.network.fetch;
  desk.network.fetch = async (...request) => {
    const answer = await online(...request);
    if (!String(request[0]).endsWith('/save_workflow_template_draft')) return answer;
    // The backend has stored the save by now. Only the definition in its answer is replaced, while
    // the other fields stay.
    return Response.json({ ...((await answer.json()) as object), definition: { schema_version: 2 } });
  };
  const answer = await save(desk, { ...view, title: 'Even answer' });
  desk.network.fetch = online;
  // The issue is `saved` and comes with the commit, so the caller can tell this from a save that
  // failed.
  expect(answer).toMatchObject({ issue: 'saved', commit: { id: view.branchId } });
});

test('a task template is edited by its owner, at the version that they saw', async () => {
  const branchId = await branchOf('Answer a complaint');
  const view = await valueOf(desk.ask('library.taskTemplate.load', { branchId }));
  // The spaces around the title are there to show that it is trimmed when saved.
  const draft = { ...view, title: '  Answer kindly ', execution: 'user' };
  const saveTask = (changed: object) =>
    desk.ask('library.taskTemplate.save', { draft: changed }, randomUUID());
  expect(await valueOf(saveTask(draft))).toMatchObject({
    title: 'Answer kindly',
    execution: 'user',
    revision: view.revision + 1,
  });
  // The window sends it again when it got no answer.
  expect(await valueOf(saveTask(draft))).toMatchObject({ revision: view.revision + 1 });
  // The same old revision with other content is a conflict, unlike the repeated draft above.
  expect(await saveTask({ ...draft, priority: 'low' })).toMatchObject({ issue: 'conflict', retryable: true });
  const standard = await branchOf('Weekly stock check');
  const foreign = await valueOf(desk.ask('library.taskTemplate.load', { branchId: standard }));
  expect(foreign.editable).toBe(false);
  expect(await saveTask(foreign)).toMatchObject({
    issue: 'forbidden',
    message: 'Fork this library branch before editing it.',
  });
});

test('each task asked for is made, with the words that the member gave', async () => {
  const branchId = await branchOf('Compare freight offers');
  const view = await valueOf(desk.ask('library.taskTemplate.load', { branchId }));
  const { currentUser } = await valueOf(desk.ask('library.templates.context', {}));
  const input = {
    templateId: view.templateId,
    branchId,
    expectedRevision: view.revision,
    expectedContentHash: view.contentHash,
    variableValues: { lot: 'lot 26-130' },
    targetWorkflowId: null,
    ownerId: currentUser.id,
    reviewerId: null,
    title: 'Freight for the new lot',
    scheduledFor: null,
    dueOn: null,
  };
  // Takes a command id of its own by default, so a plain call asks for another task and a repeated
  // id asks for the same one.
  const make = (changes: object = {}, commandId = randomUUID()) =>
    desk.ask('library.taskTemplate.materialize', { input: { ...input, ...changes } }, commandId);
  const commandId = randomUUID();
  const first = await valueOf(make({}, commandId));
  expect(first).toMatchObject({ kind: 'task', sourceBranchId: branchId, sourceRevision: view.revision });
  // The same command id gives the same record, and the call after it, with a new id, gives
  // another.
  expect((await valueOf(make({}, commandId))).recordId).toBe(first.recordId);
  expect((await valueOf(make())).recordId).not.toBe(first.recordId);
  // The value given for `lot` has been written into the instructions of the task.
  expect(await valueOf(desk.ask('tasks.load', { taskId: first.recordId }))).toMatchObject({
    instructions: expect.stringContaining('lot 26-130'),
  });
  expect(await make({ targetWorkflowId: randomUUID() })).toMatchObject({ issue: 'incompatible' });
  expect(await make({ expectedRevision: 9 })).toMatchObject({ message: 'This template changed. Reload it.' });
});

test('a task takes over a template until somebody begins it', async () => {
  const branchId = await branchOf('Compare freight offers');
  const options = await valueOf(desk.ask('tasks.templates', {}));
  const { revision, contentHash } = options.find((option: any) => option.branchId === branchId);
  const command = (fields: object) => desk.ask('tasks.execute', { command: fields }, randomUUID());
  const { id: taskId, revision: expectedRevision } = await valueOf(
    command({ ...PLAIN_TASK, title: 'Freight for June' }),
  );
  const load = { kind: 'apply_template', taskId, branchId, contentHash };
  // A revision one too high is refused. The task itself stays as it was, since its
  // `expectedRevision` still serves for the next attempt.
  expect(await command({ ...load, expectedRevision, revision: revision + 1 })).toMatchObject({
    message: 'This task template changed. Reload it.',
  });
  const loaded = await valueOf(command({ ...load, expectedRevision, revision }));
  // The task keeps its own title and takes the instructions from the template. They were empty
  // when it was created.
  expect(loaded).toMatchObject({ title: 'Freight for June', templateFamilyId: expect.any(String) });
  expect(loaded.instructions).not.toBe('');
  // Cancelling takes the action away, and the command is then refused even with the right
  // revisions.
  const begun = await valueOf(command({ kind: 'cancel', taskId, expectedRevision: loaded.revision }));
  expect(begun.allowedActions).not.toContain('apply_template');
  expect(await command({ ...load, expectedRevision: begun.revision, revision })).toMatchObject({
    message: 'Loading a template is unavailable.',
  });
});

test('a colleague finds and can start their step of a workflow in somebody’s Private project', async () => {
  const branchId = await branchOf('Seasonal blend');
  const view = await open(desk, branchId);
  const ownerId = backend.members.find(({ email }) => email.startsWith('jonas@'))?.id;
  const input = {
    templateId: view.templateId,
    branchId,
    expectedRevision: view.revision,
    expectedContentHash: view.contentHash,
    variableValues: { blend: 'Winter 26' },
    title: 'For Jonas',
    description: '',
    settings: {},
    assignments: view.nodes.map(({ id: nodeId, execution }) => ({
      nodeId,
      ownerId,
      reviewerId: execution === 'agent_review' ? ownerId : null,
    })),
  };
  await valueOf(desk.ask('library.workflowTemplate.materialize', { input }, randomUUID()));
  // The workflow was made on the other desktop, so this one is refreshed before its list is read.
  await jonas.refresh();
  const filters = { workflowSearch: 'For Jonas', priority: null, taskStatus: null, due: { kind: 'any' } };
  const query = { status: 'assigned', search: '', cursor: null, limit: 50, filters };
  const own = (await valueOf(jonas.ask('projects.list', {}))).find(({ kind }: any) => kind === 'private');
  // The list must hold exactly one task, shown under the private project of Jonas himself.
  expect((await valueOf(jonas.ask('tasks.list', { query }))).items).toMatchObject([
    { projectId: own.id, allowedActions: expect.arrayContaining(['start']) },
  ]);
});

test('a workflow starts when every step has its people', async () => {
  const branchId = await branchOf('Seasonal blend');
  const view = await open(desk, branchId);
  const me = backend.members[0]?.id;
  // A reviewer is named for `agent_review` steps and left null for the others.
  const assignments = view.nodes.map(({ id: nodeId, execution }) => ({
    nodeId,
    ownerId: me,
    reviewerId: execution === 'agent_review' ? me : null,
  }));
  const input = {
    templateId: view.templateId,
    branchId,
    expectedRevision: view.revision,
    expectedContentHash: view.contentHash,
    variableValues: { blend: 'Winter 26' },
    title: 'Winter blend',
    description: '',
    settings: {},
    assignments,
  };
  const make = (changes: object = {}) =>
    desk.ask('library.workflowTemplate.materialize', { input: { ...input, ...changes } }, randomUUID());
  // The first set misses a step, and the second names a reviewer on steps that take none. Both get
  // the same message.
  for (const wrong of [assignments.slice(1), assignments.map((entry) => ({ ...entry, reviewerId: me }))]) {
    expect(await make({ assignments: wrong })).toMatchObject({
      message: 'The template assignment set is invalid.',
    });
  }
  const { recordId: workflowId } = await valueOf(make());
  const { nodes } = await valueOf(desk.ask('workflows.load', { workflowId }));
  // Sorted, so that the order of the steps does not matter. Of the five steps one can begin and
  // four wait.
  expect(nodes.map(({ status }: any) => status).toSorted()).toEqual([
    ...Array(4).fill('blocked'),
    'not_started',
  ]);
});
