// The scheduler, the store, the product's reads and the backend together.
import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startBackend } from '../../../standins/backend/main.ts';
import { steppedScheduler } from '../../automations/testing/world.ts';
import type { AutomationCheckResult } from '../../automations/scripts/check.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

const DAY = 86_400_000;
/**
 * Nine o'clock each day, in UTC as `world` sets it. An automation made two days back has therefore
 * passed at least one start, whatever the hour at which the test runs.
 */
const DAILY = { kind: 'cron', expression: '0 9 * * *' };

/** Automations are made two days ago by the backend's clock, so that a run is due. */
async function world(template: string, componentType = 'task_template') {
  // An object rather than a number, because the backend's clock reads `behind` on each call and
  // `earlier` changes it later.
  const clock = { behind: 0 };
  const backend = await startBackend({ now: () => Date.now() - clock.behind });
  const folder = testFolder();
  const signIn = async (person: string) => {
    const desktop = await signedInDesktop(backend, folder, person);
    onTestFinished(() => desktop.close());
    return desktop;
  };
  // Registered before anybody signs in: Vitest runs these hooks in reverse order, so the desktops
  // close while their backend still answers.
  onTestFinished(() => backend.close());
  const mara = await signIn('mara');
  const projects = (await mara.ask('projects.list', {})).value;
  const projectId = projects.find(({ name }: any) => name === 'Supplier onboarding').id;
  const { items } = (await mara.ask('library.list', { page: { cursor: null, limit: 50 }, componentType }))
    .value;
  // A title that the library page lacks fails here, at the destructuring, before an automation is
  // made.
  const { id: templateBranchId, revision } = items.find(({ title }: any) => title === template);
  // Common to all saves. `fields` is spread over it, so a test names just what differs, such as
  // another template branch with its revision.
  const settings = {
    templateBranchId,
    expectedTemplateRevision: revision,
    action: 'save',
    schedule: DAILY,
    active: true,
    timeZone: 'UTC',
    dueAfterDays: null,
    dueDayKind: 'calendar',
  };
  const save = async (fields: object) =>
    (await mara.ask('tasks.saveRecurrence', { command: { ...settings, ...fields } }, randomUUID())).value;
  // Sets the backend's clock back by 172,800,000 milliseconds while `change` runs. The clock
  // returns to the present once the promise settles, even on failure, so what follows is not dated
  // back as well.
  const earlier = async <Value>(change: () => Promise<Value>) => {
    clock.behind = 2 * DAY;
    return change().finally(() => (clock.behind = 0));
  };
  const saved = await earlier(() => save({ projectId, automationId: null, expectedRevision: null }));
  return { backend, mara, signIn, projectId, saved, save, earlier };
}

/**
 * Joins a scheduler that moves by explicit passes to the desktop's own local store and cloud
 * client. The desktop must be signed in, since its scope is taken once, here.
 */
function schedulerOf({ localData, cloud }: TestDesktop, check?: () => AutomationCheckResult) {
  const { scope, cache, automationStore: store } = localData.access!;
  const { pass } = steppedScheduler({
    scope: () => scope,
    local: () => ({
      scope,
      store,
      // A run counts as confirmed when every one of its records is in the local cache. That is why
      // the tests refresh the desktop before the pass that should empty the outbox.
      confirmed: ({ records }) =>
        records.every(({ collection, id }) => cache.getRecord(scope, collection, id)),
    }),
    cloud: cloud.collaboration,
    connectors: async () => new Set(),
    // Tests without a check leave the function out; if a pass did ask for one, this would throw.
    runCheck: async () => check!(),
    changed: () => undefined,
    record: () => undefined,
  });
  // Reads the store on each call, so it shows what the latest pass left there.
  return { pass, outbox: () => store.readInstances(scope).items };
}

/** The catalogue arrives, and then the network goes. */
function loseNetworkAfterCatalogue({ network }: TestDesktop): () => void {
  // The first request still reaches the backend, but replaces `fetch` as it leaves, so every later
  // one is rejected as a broken connection would be. A pass can thus learn what is due but not
  // deliver it. The returned function puts the original `fetch` back.
  const online = network.fetch;
  network.fetch = (url, init) => {
    network.fetch = () => Promise.reject(new TypeError('fetch failed'));
    return online(url, init);
  };
  return () => void (network.fetch = online);
}

/**
 * Filters that exclude nothing are spelled out, so the title search and the open status decide
 * what comes back.
 */
async function openTasks({ ask }: TestDesktop, search: string): Promise<any[]> {
  const filters = { priority: null, taskStatus: null, workflowSearch: '', due: { kind: 'any' } };
  const answer = await ask('tasks.list', {
    query: { status: 'open', search, cursor: null, limit: 50, filters },
  });
  return answer.value.items;
}

test('a task that starts offline shows at once, and once, before and after the cloud has it', async () => {
  const { mara } = await world('Weekly stock check');
  const { pass, outbox } = schedulerOf(mara);
  const reconnect = loseNetworkAfterCatalogue(mara);
  await pass();
  // `others` has to be empty: this is where a second copy of the task would show.
  const [shown, ...others] = await openTasks(mara, 'Weekly stock check');
  // The task carries the id of the run in the outbox, so the copy from the cloud can later take
  // the place of the local one.
  expect([shown.id, others]).toEqual([outbox()[0]?.instanceId, []]);
  expect(await mara.ask('tasks.load', { taskId: shown.id })).toMatchObject({
    value: { title: 'Weekly stock check' },
  });
  expect((await mara.ask('tasks.recurrences', { taskId: null })).value).toHaveLength(3);

  reconnect();
  // This pass delivers the run, the refresh brings its records into the cache, and the next pass
  // finds them confirmed and clears the outbox. The task must appear once in between, with the
  // same id and due date.
  await pass();
  await mara.refresh();
  expect(await openTasks(mara, 'Weekly stock check')).toMatchObject([{ id: shown.id, dueOn: shown.dueOn }]);
  await pass();
  expect(outbox()).toEqual([]);
});

test('in a silent network, the member’s own automations come from this computer', async () => {
  const { mara, saved } = await world('Weekly stock check');
  // Runs while the network still works, so that the automations are on this computer before it
  // falls silent.
  await schedulerOf(mara).pass();
  // A promise that never settles raises no error, unlike a lost connection, so only a time limit
  // can end the wait.
  mara.network.fetch = () => new Promise(() => undefined);
  // Bound before the spy is set: looked up inside the replacement, the method would call itself
  // without end.
  const schedule = systemScheduler.schedule.bind(systemScheduler);
  // Waits of 10,000 milliseconds end at once and all others keep their length, which spares the
  // test the real ten seconds.
  const waits = vi
    .spyOn(systemScheduler, 'schedule')
    .mockImplementation((delay, run) => schedule(delay === 10_000 ? 0 : delay, run));
  onTestFinished(() => waits.mockRestore());
  expect((await mara.ask('tasks.recurrences', { taskId: null })).value).toContainEqual(
    expect.objectContaining({ id: saved.id }),
  );
});

test('a workflow gets the same rows here and in the cloud', async () => {
  const title = 'Seasonal blend';
  const { mara } = await world(title, 'workflow_template');
  const { pass, outbox } = schedulerOf(mara);
  const reconnect = loseNetworkAfterCatalogue(mara);
  await pass();
  // The outbox holds the rows made on this computer; the instance id is also the id of the
  // workflow.
  const { instanceId: id, records } = outbox()[0]!;
  const listed = async () => {
    const { value } = await mara.ask('workflows.list', {
      lifecycle: 'active',
      page: { cursor: null, limit: 50 },
    });
    return value.items.filter((workflow: any) => workflow.id === id);
  };
  // Counted from the local rows and expected again after delivery, so a cloud that made more or
  // fewer tasks would be noticed. Matching against a list of one also rules out a duplicate.
  const totalTaskCount = records.filter(({ collection }) => collection === 'tasks').length;
  expect(await listed()).toMatchObject([{ title, totalTaskCount }]);
  expect(await mara.ask('workflows.load', { workflowId: id })).toMatchObject({ ok: true });

  reconnect();
  await pass();
  await mara.refresh();
  await pass();
  expect(outbox()).toEqual([]);
  expect(await listed()).toMatchObject([{ title, totalTaskCount }]);
});

// Nobody is there to fill in the required field `Origin` when the schedule starts the board, so
// the pass records a failure that names it.
test('a board whose items need a value cannot start by itself, and the member hears which', async () => {
  const { mara } = await world('Supplier onboarding', 'workflow_template');
  await schedulerOf(mara).pass();
  expect((await mara.ask('automations.failures', {})).value).toMatchObject([
    { issue: 'missing_entity_field', fieldName: 'Origin' },
  ]);
});

test('an item whose fields may stay empty starts by itself on its board', async () => {
  const { mara, saved, save } = await world('Supplier onboarding', 'workflow_template');
  // The template is forked first, and the changes go into the copy.
  const fork = { kind: 'fork', branchId: saved.templateBranchId };
  const { id: branchId } = (await mara.ask('library.execute', { command: fork }, randomUUID())).value;
  const draft = (await mara.ask('library.workflowTemplate.load', { branchId })).value;
  // Every field is made optional; a single required one left over would stop the start as in the
  // test before.
  for (const field of draft.settings.workflow_board.entity.fields) field.required = false;
  const template = (await mara.ask('library.workflowTemplate.save', { draft }, randomUUID())).value;
  // Points the existing automation at the copy. Both revisions must be current: that of the
  // automation, and that which saving the template has just returned.
  await save({
    automationId: saved.id,
    expectedRevision: saved.revision,
    templateBranchId: branchId,
    expectedTemplateRevision: template.revision,
  });
  const { pass, outbox } = schedulerOf(mara);
  await pass();
  const [run] = outbox();
  // The board is asked in the cloud's terms, so the desktop catches up first; its item then refers
  // to the run by the instance id.
  await mara.refresh();
  const board = { action: 'list', projectId: saved.projectId };
  expect((await mara.ask('workflowBoards.request', board)).value.items).toContainEqual(
    expect.objectContaining({ workflowId: run?.instanceId, branchId }),
  );
});

test('a run of a definition that changed meanwhile is refused, and the member dismisses it', async () => {
  const { mara, saved, save } = await world('Weekly stock check');
  const { pass } = schedulerOf(mara);
  const reconnect = loseNetworkAfterCatalogue(mara);
  // Leaves a run in the outbox that was made from the definition as it stood before the change.
  await pass();
  reconnect();
  // Adds a start at 21:00, which gives the automation a new revision while the run still refers to
  // the old one.
  await save({
    automationId: saved.id,
    expectedRevision: saved.revision,
    schedule: { ...DAILY, expression: '0 9,21 * * *' },
  });
  await pass();
  const { value: failures } = await mara.ask('automations.failures', {});
  expect(failures).toMatchObject([{ reason: 'invalid', canRetry: false }]);
  // The task had been visible from the local run; once the cloud refuses that run, it must vanish
  // from the list.
  expect(await openTasks(mara, 'Weekly stock check')).toEqual([]);
  const resolve = (action: string) =>
    mara.ask('automations.resolveFailure', {
      command: { instanceId: failures[0].instanceId, expectedRevision: 1, action },
    });
  // The refused retry must leave the failure as it was, because dismissing it right after uses the
  // same expected revision.
  expect(await resolve('retry')).toMatchObject({ issue: 'conflict' });
  expect(await resolve('dismiss')).toMatchObject({ ok: true });
});

test('whoever runs a check that fails can read why', async () => {
  const { mara, saved } = await world('Read a new offer');
  const { id: automationId, revision: expectedRevision } = saved;
  const check = { script: 'return 1', tools: [], mode: 'batch', onFailure: 'skip' } as const;
  const change = { automationId, expectedRevision, check };
  // Goes directly to the cloud client, past the window's requests. The script's text does not
  // matter, as `schedulerOf` supplies the result.
  await mara.cloud.productMcp.saveAutomationCheck(mara.organizationId, change, randomUUID());
  const error = { kind: 'ToolFailure', message: 'Notes is not connected.' } as const;
  await schedulerOf(mara, () => ({ ok: false, error, toolCalls: 1 })).pass();
  expect((await mara.ask('tasks.recurrences', { taskId: null })).value).toContainEqual(
    expect.objectContaining({
      id: automationId,
      check: expect.objectContaining({ consecutiveFailures: 1, lastError: error.message }),
    }),
  );
});

test('a colleague runs only the check that he approved, and each new item starts one task', async () => {
  const { backend, mara, signIn, projectId, saved, earlier } = await world('Read a new offer');
  const { id: automationId } = saved;
  const tomas = await signIn('tomas');
  const runnerId = backend.members.find(({ email }) => email.startsWith('tomas@'))!.id;
  // Asked anew each time, because each saved check raises the revision that the next change must
  // name.
  const current = async () => (await tomas.ask('tasks.recurrences', { taskId: null })).value[0];
  const saveCheck = async (script: string) => {
    const check = {
      script,
      tools: [],
      mode: 'per_item',
      onFailure: 'skip',
      startFrom: '2026-01-01T00:00:00Z',
    };
    const change = { automationId, expectedRevision: (await current()).revision, check };
    await mara.cloud.productMcp.saveAutomationCheck(mara.organizationId, change, randomUUID());
  };
  const review = async () => (await tomas.ask('automations.review', { automationId })).value;
  // An approval names the fingerprint of what was reviewed, so it holds for that form of the check
  // alone. The second parameter lets another member try.
  const approve = ({ fingerprint }: any, desktop = tomas) =>
    desktop.ask(
      'automations.decide',
      { command: { automationId, fingerprint, decision: 'approved', runMissed: true } },
      randomUUID(),
    );
  const runner = {
    projectId,
    automationId,
    expectedRevision: saved.revision,
    runMode: 'one_person',
    runnerId,
  };
  // Must come before the first check is saved, since it names the automation's original revision.
  // It is dated back like the automation itself.
  await earlier(() => mara.ask('projects.automationRunner.set', runner, randomUUID()));
  await saveCheck('return 1');
  const first = await review();
  expect(first).toMatchObject({ state: 'waiting', setUpByName: 'Mara Lindqvist', checkConnectors: [] });
  // Mara set the check up, but it runs on Tomas's computer, so her approval does not count.
  expect(await approve(first, mara)).toMatchObject({ issue: 'forbidden' });
  expect(await approve(first)).toMatchObject({ ok: true });
  await saveCheck('return 2');
  // The script has changed since the review, so the old fingerprint no longer fits.
  expect(await approve(first)).toMatchObject({ issue: 'conflict' });

  // Four items yield two tasks: the second `a` repeats a key, and `old` is dated before the
  // `startFrom` of the check.
  const items = [
    ['a', '2026-02-01'],
    ['b', '2026-02-01'],
    ['a', '2026-02-01'],
    ['old', '2025-02-01'],
  ].map(([key = '', at = '']) => ({ key, at }));
  const { pass } = schedulerOf(
    tomas,
    () => ({ ok: true, items, processed: ['c'], cursor: 7, toolCalls: 0 }) as never,
  );
  await pass();
  // The new script is still unapproved, so the pass must not have run it.
  expect((await current()).check.lastOutcome).toBeNull();
  await approve(await review());
  await pass();
  // A further pass gets the same items again and must not start their tasks a second time.
  await pass();
  await tomas.refresh();
  expect(await openTasks(tomas, 'Read a new offer')).toHaveLength(2);
  // `a` has its task, and `c` was reported as processed without one. The preview receives keys
  // without dates, so `old` must be remembered by its key. That leaves `d` as new.
  expect(
    await tomas.cloud.collaboration.previewAutomationCheck(tomas.organizationId, automationId, [
      'a',
      'old',
      'c',
      'd',
    ]),
  ).toEqual({ cursor: 7, cursorRevision: 1, newKeys: ['d'] });
});
