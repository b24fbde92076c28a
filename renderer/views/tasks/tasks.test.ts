/*
 * Tests the logic behind the task views without rendering it: saving changes, sending comments,
 * choosing files, reading lists in pages, grouping, and the status card. Most of them run against
 * a small imitation of the cloud that checks revisions and keeps notes in memory. Building a
 * second object over the same notes plays the part of a restart. Much of the work is asynchronous,
 * so the tests poll for a state before they take the next step, and the order of those waits is
 * part of what they check.
 */
import { expect, test, vi } from 'vitest';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import {
  MAX_ITEM_NOTE_LENGTH,
  parseItemNoteSaveRequest,
} from '../../../main/contracts/product-api/member/item-notes.ts';
import { Cell } from '../../data/cell.ts';
import { DraftStore } from '../../data/draft-store.ts';
import { Readings } from '../../data/readings.ts';
import { en } from '../../i18n/en/index.ts';
import { createTexts } from '../../i18n/texts.ts';
import { taskCard } from './card.ts';
import { TaskChanges } from './changes.ts';
import { ChosenFiles } from './chosen-files.ts';
import { CommentOutbox, type StoredOutbox } from './comment-outbox.ts';
import { EVERYTHING, sectionQueries, taskGroups } from './scopes.ts';
import { TaskSections } from './sections.ts';
import type { Task } from './task.ts';

const PERSON = { id: 'me', name: 'Mara', initials: 'M' };
/**
 * Holds just the fields that these tests touch, hence the cast. Revision 1 is where the counting
 * in the tests below begins.
 */
const TASK = {
  id: 't1',
  title: 'Order bags',
  instructions: '',
  owner: PERSON,
  reviewer: null,
  status: 'not_started',
  execution: 'user',
  priority: 'low',
  dueOn: null,
  revision: 1,
  assignmentStatus: 'assigned',
  allowedActions: ['edit', 'start', 'complete'],
} as unknown as Task;

/**
 * Both ids are made anew for each run; within it, all stores share them and so find each other's
 * notes.
 */
const SCOPE = { userId: crypto.randomUUID(), organizationId: crypto.randomUUID() };

/**
 * There are two layers: the outer `ok` says that the call came through, the inner one how it was
 * answered. A refusal is therefore a successful call with an inner `ok` of false.
 */
const answer = (value: unknown) => ({ schemaVersion: 1, ok: true, value: { ok: true, value } });
const refusal = (issue: string, retryable = true) => ({
  schemaVersion: 1,
  ok: true,
  value: { ok: false, issue, message: '', retryable },
});

/** One task in a cloud that keeps revisions, and the notes on this computer, which outlive a restart. */
function cloud(extra: Record<string, unknown> = {}) {
  const notes: Record<string, string> = {};
  // Wrapped in an object so that a test can replace the task behind the client's back.
  const state = { task: TASK };
  // The second parameter is not used here, but names the command id that the tests compare in the
  // recorded calls.
  const execute = vi.fn((payload: { readonly command: Record<string, unknown> }, _commandId?: string) => {
    // Whatever is left after taking out the envelope is the patch to the task.
    const { kind: _, taskId: __, expectedRevision, ...patch } = payload.command;
    // A command based on another revision changes nothing and comes back as a conflict.
    if (expectedRevision !== state.task.revision) return Promise.resolve<unknown>(refusal('conflict'));
    // Each accepted command raises the revision by one, so the revision also tells how many went
    // through.
    state.task = { ...state.task, ...patch, revision: state.task.revision + 1 };
    return Promise.resolve<unknown>(answer(state.task));
  });
  const load = vi.fn(() => Promise.resolve(answer(state.task)));
  const methods = {
    'tasks.execute': execute,
    'tasks.load': load,
    'itemNotes.load': () => Promise.resolve(answer({ ...notes })),
    'itemNotes.save': (request: unknown) => {
      // Goes through the contract's own parser, so that requests are held to the rules for real
      // notes.
      const { workflowId, text } = parseItemNoteSaveRequest(request);
      notes[workflowId] = text;
      return Promise.resolve(answer(null));
    },
    ...extra,
  } as never as ProductMethods;
  const readings = new Readings(methods);
  // All notes joined into one text: tests search it for what was typed, and an empty result means
  // that nothing is kept.
  return { state, execute, methods, readings, stored: () => Object.values(notes).join('') };
}

async function openTask(parts: ReturnType<typeof cloud>) {
  const { readings, methods } = parts;
  // Watching is what makes the task load; the value is awaited before the changes are built on it.
  readings.watch('tasks.load', { taskId: 't1' }, () => undefined);
  await expect.poll(() => readings.get('tasks.load', { taskId: 't1' }).value).toBeDefined();
  // The store is new at each call but the notes are not, so calling this twice with the same parts
  // acts as a restart.
  return new TaskChanges('t1', methods, readings, new DraftStore(methods, SCOPE, 't1'));
}

test('changes made in one go are saved one after the other, each on top of the last', async () => {
  const parts = cloud();
  const changes = await openTask(parts);
  changes.save('title', 'Order lids', TASK);
  changes.save('priority', 'high', TASK);
  // Read without waiting: the new value shows before the cloud has answered.
  expect(changes.get().title).toMatchObject({ value: 'Order lids', phase: 'saving' });
  // An empty object means that no field has a change left to save or to settle.
  await expect.poll(() => changes.get()).toEqual({});
  // Two accepted commands lead from revision 1 to 3. Had both been sent with revision 1, the
  // second would have met a conflict.
  expect(parts.state.task).toMatchObject({ title: 'Order lids', priority: 'high', revision: 3 });
});

test('the value of before can be chosen again while another is on its way', async () => {
  const parts = cloud();
  const changes = await openTask(parts);
  const arrival = Promise.withResolvers<void>();
  // Fetched before the next line replaces it for one call, so that the held call can still do the
  // real work.
  const execute = parts.execute.getMockImplementation()!;
  // The cloud takes the change at once, but its answer is held back until `arrival` resolves.
  parts.execute.mockImplementationOnce(async (...input) => {
    const answered = await execute(...input);
    await arrival.promise;
    return answered;
  });
  changes.save('title', 'Order lids', TASK);
  // Makes sure that the first change has reached the cloud while the client still waits for the
  // answer.
  await expect.poll(() => parts.state.task.title).toBe('Order lids');
  // This equals the title in TASK, so comparing with that alone would make it look like no change
  // at all.
  changes.save('title', TASK.title, TASK);
  arrival.resolve();
  await expect.poll(() => changes.get()).toEqual({});
  expect(parts.state.task.title).toBe(TASK.title);
});

test('a change that may have arrived is sent again as the same command', async () => {
  const parts = cloud();
  const changes = await openTask(parts);
  // Replaces one call as a whole: the cloud's task stays at revision 1, and the repeated command
  // can still be accepted.
  parts.execute.mockResolvedValueOnce(refusal('offline'));
  changes.save('title', 'Order lids', TASK);
  await expect.poll(() => changes.get().title).toMatchObject({ phase: 'failed', fault: 'offline' });
  // The failed value stays visible, so that what the member typed is not lost.
  expect(changes.get().title?.value).toBe('Order lids');
  changes.retry('title');
  await expect.poll(() => changes.get()).toEqual({});
  const [first, second] = parts.execute.mock.calls;
  // Compares all arguments, the command as well as its id.
  expect(second).toEqual(first);
  // Without this the comparison above would also hold if both ids were missing.
  expect(first?.[1]).toBeTruthy();
});

test('somebody else’s change of another field stands beside the member’s own', async () => {
  const parts = cloud();
  const changes = await openTask(parts);
  // Moves the cloud to revision 5 while the client last read revision 1. As the title itself was
  // not touched, the change has to get through without asking the member.
  parts.state.task = { ...TASK, dueOn: '2026-10-14', revision: 5 };
  changes.save('title', 'Order lids', TASK);
  await expect.poll(() => changes.get()).toEqual({});
  expect(parts.state.task).toMatchObject({ title: 'Order lids', dueOn: '2026-10-14' });
});

test.each([
  ['on saving', false],
  ['while the member still types', true],
])('of two values for one field the member chooses, also when the other arrives %s', async (_when, early) => {
  const parts = cloud();
  const changes = await openTask(parts);
  parts.state.task = { ...TASK, title: 'Theirs', revision: 5 };
  // Here the other title reaches the client before the save, and otherwise the save runs into it.
  if (early) await parts.readings.reload('tasks.load', { taskId: 't1' });
  // TASK is the version that the typing started from, which is what reveals that the title has
  // changed since.
  changes.save('title', 'Mine', TASK);
  await expect.poll(() => changes.get().title).toMatchObject({ value: 'Mine', phase: 'conflict' });
  expect(parts.state.task.title).toBe('Theirs');
  // The conflict leaves the reading alone: it shows their title while the change holds the
  // member's.
  expect(parts.readings.get('tasks.load', { taskId: 't1' }).value?.title).toBe('Theirs');
  // Trying again after a conflict is the member's choice to overwrite.
  changes.retry('title');
  await expect.poll(() => parts.state.task.title).toBe('Mine');
});

test('after a restart typed and unsaved texts are back, and overwrite nobody unseen', async () => {
  const parts = cloud();
  // TASK has no description, and the text typed below needs a value to be compared with.
  parts.state.task = { ...TASK, description: '' };
  const before = await openTask(parts);
  parts.execute.mockResolvedValueOnce(refusal('offline'));
  before.save('title', 'Mine', parts.state.task);
  await expect.poll(() => before.get().title?.phase).toBe('failed');
  // Typed but not submitted, unlike the title, which was sent and failed. The two come back in
  // different ways.
  before.keepTyped('description', 'Half a thought', parts.state.task);
  // The note must be written before the restart, or there would be nothing to find.
  await expect.poll(() => parts.stored()).toContain('Half a thought');

  // Somebody else changes the title while nothing is open, so that just one of the two kept texts
  // has lost its ground.
  parts.state.task = { ...parts.state.task, title: 'Theirs', revision: 2 };
  const changes = await openTask(parts);
  await expect.poll(() => changes.get().description?.phase).toBe('restored');
  changes.retry('title');
  changes.retry('description');
  // Both are tried again, but only the description goes through, since nobody changed it
  // meanwhile.
  await expect.poll(() => parts.state.task).toMatchObject({ title: 'Theirs', description: 'Half a thought' });
  expect(changes.get().title).toMatchObject({ value: 'Mine', phase: 'conflict' });
  changes.discard('title');
  // With one text saved and the other discarded, no note may be left to come back at the next
  // start.
  await expect.poll(() => parts.stored()).toBe('');
});

/** Each outbox that is opened finds the notes of the ones before it, as after a restart. */
function commenting() {
  const { execute, methods, stored } = cloud();
  const onSent = vi.fn(() => Promise.resolve());
  // Lets a test switch the connection off and on.
  const reachable = new Cell(true);
  const open = () => {
    const store = new DraftStore<StoredOutbox>(methods, SCOPE, 'comments:t1');
    return { store, outbox: new CommentOutbox('t1', methods, store, reachable, onSent) };
  };
  return { execute, onSent, open, reachable, stored };
}

test('after a restart what was typed is back, and a comment that may have arrived goes out with the same id', async () => {
  const { execute, open, stored } = commenting();
  // The first attempt is refused as offline, and the next one, after the restart, is accepted.
  execute.mockResolvedValueOnce(refusal('offline')).mockResolvedValueOnce(answer({}));
  const before = open().outbox;
  before.write('Sent into the outage');
  before.send();
  // Typed after sending, so the notes hold both a comment on its way and an unsent text.
  before.write('Half a thought');
  await expect.poll(() => stored()).toContain('Half a thought');

  const { outbox } = open();
  // Written before the stored text has been loaded, which must not be overwritten by it or
  // overwrite it.
  outbox.write('Typed while loading');
  await expect.poll(() => outbox.get().text).toBe('Half a thought\n\nTyped while loading');
  // Clearing the text leaves the notes empty only if the sent comment is gone from them too.
  outbox.write('');
  await expect.poll(() => stored()).toBe('');
  // The same id lets a comment that did arrive the first time be recognised instead of being
  // posted twice.
  expect(execute.mock.calls[1]).toEqual(execute.mock.calls[0]);
});

test('comments of an outage go out by themselves after it, but not for ever', async () => {
  const { execute, open, reachable } = commenting();
  execute.mockResolvedValue(refusal('offline'));
  const { outbox } = open();
  // A fault of null means that the comment is still on its way.
  const faults = () => outbox.get().outgoing.map(({ fault }) => fault);
  // Plays one outage and its end, then waits until no comment is under way, so that rounds do not
  // overlap.
  const comeBack = async () => {
    reachable.set(false);
    reachable.set(true);
    await expect.poll(faults).not.toContain(null);
  };
  for (const text of ['First', 'Second']) {
    outbox.write(text);
    outbox.send();
  }
  await expect.poll(faults).toEqual(['offline', 'offline']);
  await comeBack();
  // Calls 0 and 1 are the first attempts, 2 and 3 the repeated ones, in the same order and with
  // the same ids.
  expect(execute.mock.calls.slice(2)).toEqual(execute.mock.calls.slice(0, 2));
  // Something on the way refuses them, and each refusal looks like another outage.
  for (let outage = 0; outage < 20; outage += 1) await comeBack();
  // Two comments over 21 returns would come to 44 calls with the first two attempts, so the
  // repeating has to stop well before that.
  expect(execute.mock.calls.length).toBeLessThan(20);

  execute.mockResolvedValue(answer({}));
  // Sending by hand still works after the automatic attempts have ended.
  for (const { id } of outbox.get().outgoing) outbox.retry(id);
  await expect.poll(() => outbox.get().outgoing).toEqual([]);
});

test('after a restart a comment that had files is not sent without them', async () => {
  const { execute, open, stored } = commenting();
  execute.mockResolvedValueOnce(refusal('offline'));
  const before = open().outbox;
  before.write('See the plan');
  before.send([{ key: 'plan', name: 'plan.pdf', byteSize: 1, handle: null }]);
  await expect.poll(() => before.get().outgoing[0]?.fault).toBe('offline');
  // Waits for the comment to be stored before the next outbox looks for it.
  await expect.poll(() => stored()).toContain('See the plan');

  const { outbox } = open();
  await expect.poll(() => outbox.get().outgoing).toHaveLength(1);
  const { id } = outbox.get().outgoing[0]!;
  outbox.retry(id);
  // Read without polling: trying again ends in 'cancelled' at once, because the files did not
  // outlive the restart.
  expect(outbox.get().outgoing).toMatchObject([{ fault: 'cancelled' }]);
  outbox.takeBack(id);
  // Taking the comment back returns its text to the field, where the member can add the files
  // anew.
  expect(outbox.get()).toEqual({ text: 'See the plan', outgoing: [] });
});

test('a text too long to store says so, and leaves no older one behind', async () => {
  const { open, stored } = commenting();
  const { outbox, store } = open();
  outbox.write('Short');
  await expect.poll(() => stored()).toContain('Short');
  outbox.write('x'.repeat(MAX_ITEM_NOTE_LENGTH));
  await expect.poll(() => store.stored.get()).toBe(false);
  // If 'Short' stayed in the notes, a restart would bring back a text that the member has long
  // replaced.
  expect(stored()).toBe('');
});

test('a comment that did not arrive stays, and can be sent again or changed', async () => {
  const { execute, onSent, open } = commenting();
  const { outbox } = open();
  execute.mockResolvedValueOnce(refusal('unavailable'));
  outbox.write(' First ');
  outbox.send();
  // The field is empty after the first send, so this second one must not add another comment.
  outbox.send();
  // The spaces around the text are gone, and the comment is listed before any answer has come.
  expect(outbox.get()).toMatchObject({ text: '', outgoing: [{ body: 'First', fault: null }] });
  await expect.poll(() => outbox.get().outgoing[0]?.fault).toBe('unavailable');

  const [comment] = outbox.get().outgoing;
  // Lines up two answers: the retry is refused again, and the send after it goes through.
  execute.mockResolvedValueOnce(refusal('unavailable')).mockResolvedValueOnce(answer({}));
  outbox.retry(comment!.id);
  await expect.poll(() => execute).toHaveBeenCalledTimes(2);
  // A retry repeats the command with its id, just as after a restart.
  expect(execute.mock.calls[1]).toEqual(execute.mock.calls[0]);
  await expect.poll(() => outbox.get().outgoing[0]?.fault).toBe('unavailable');
  outbox.write('Second');
  outbox.takeBack(comment!.id);
  // The text taken back goes in front of what was typed meanwhile, with an empty line between
  // them.
  expect(outbox.get()).toEqual({ text: 'First\n\nSecond', outgoing: [] });
  outbox.send();
  await expect.poll(() => outbox.get().outgoing).toEqual([]);
  // Neither of the two refusals counts as sent.
  expect(onSent).toHaveBeenCalledOnce();
});

test('a file that is chosen twice goes with a comment once', async () => {
  // Names the handle after the file, so that the same file chosen twice gets the same handle.
  const attach = async (_organizationId: string, [file]: readonly File[]) => ({
    ok: true,
    value: [{ attachmentHandleId: file?.name }],
  });
  const release = vi.fn(async () => undefined);
  const chosen = new ChosenFiles({ attach, release } as never, 'organization');
  const plan = new File(['one'], 'plan.txt');
  // null means that adding met no fault.
  expect(await chosen.add([plan, plan])).toBeNull();
  expect(chosen.take().map(({ handle }) => handle)).toEqual(['plan.txt']);
  // One handle is kept for the comment and one is given back.
  expect(release).toHaveBeenCalledOnce();
});

test('a list grows page by page and keeps what it shows while it reads again', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e'];
  const list = vi.fn(
    ({ query }: { readonly query: { readonly cursor: string | null; readonly search: string } }) => {
      // The cursor is the index of the next item as text: '2' starts at the third.
      const start = Number(query.cursor ?? 0);
      // Pages have two items whatever limit is asked for.
      const items = ids.slice(start, start + 2).map((id) => ({ ...TASK, id }));
      return Promise.resolve(
        answer({ items, nextCursor: start + 2 < ids.length ? String(start + 2) : null }),
      );
    },
  );
  const { readings } = cloud({ 'tasks.list': list });
  const ask = (search: string) => [{ id: 'all', query: { status: 'open', search, limit: 2 } as never }];
  const sections = new TaskSections(readings, ask(''));
  const seen: number[] = [];
  // Notes the length at every notification, so that a short moment with an empty list would show
  // up as well.
  const stop = sections.subscribe(() => seen.push(sections.get()[0]!.tasks.length));
  const shown = () => sections.get()[0]!.tasks.map(({ id }) => id);
  await expect.poll(() => shown()).toEqual(['a', 'b']);
  sections.readMore('all');
  // The second call comes while the first is still reading and must not fetch another page, or 'e'
  // would be listed too.
  sections.readMore('all');
  await expect.poll(() => shown()).toEqual(['a', 'b', 'c', 'd']);

  // A new task pushes the others on: none of them is lost or shown twice.
  ids.unshift('new');
  readings.refresh();
  // As many tasks as before are shown, in two pages read anew; 'd' has moved on to the third.
  await expect.poll(() => shown()).toEqual(['new', 'a', 'b', 'c']);
  // Forgets the lengths so far, so that the minimum below covers the new search alone.
  seen.length = 0;
  sections.ask(ask('x'));
  // A new query starts again with its first page.
  await expect.poll(() => shown()).toEqual(['new', 'a']);
  // Had the old tasks been cleared before the answer came, a 0 would have been noted.
  expect(Math.min(...seen)).toBe(2);

  // Takes away the last listener, after which a refresh must not cause any reading.
  stop();
  const calls = list.mock.calls.length;
  readings.refresh();
  expect(list.mock.calls).toHaveLength(calls);
});

test('open tasks come in groups, what needs somebody first and what is done last', () => {
  const queries = sectionQueries('open', { ...EVERYTHING, mine: true }, '2026-10-14', true);
  expect(queries.map(({ query }) => query.filters.taskStatus)).not.toContain('completed');
  // Holds because the done tasks are folded: their query has another status and would carry no
  // `mine`.
  expect(queries.every(({ query }) => query.mine)).toBe(true);
  const task = (id: string, more: object) => ({ ...TASK, id, ...more }) as Task;
  const state = (id: string, tasks: readonly Task[]) => ({
    id,
    tasks,
    more: false,
    loading: false,
    fault: null,
  });
  // The states come in another order than the sections, and several sections have none, to show
  // that the table decides.
  const groups = taskGroups(
    'open',
    [
      state('not_started', [
        task('starting', { status: 'in_progress', execution: 'agent', runStatus: 'starting' }),
      ]),
      state('in_progress', [
        task('by hand', { status: 'in_progress' }),
        task('by agent', { status: 'in_progress', execution: 'agent', runStatus: 'running' }),
      ]),
      state('needs_attention', [task('asks', { status: 'needs_attention' })]),
    ],
    { label: (group) => group, onMore: () => undefined, doneFolded: true, onFoldDone: () => undefined },
  );
  // The section in progress is split into two groups, agents first. 'starting' keeps the place of
  // the section that it was read in. Sections without tasks give no group, except the done one,
  // which stays for its fold.
  expect(groups.map(({ id, tasks }) => [id, ...tasks.map((entry) => entry.id)])).toEqual([
    ['needs_someone', 'asks'],
    ['agent_working', 'by agent'],
    ['in_progress', 'by hand'],
    ['not_started', 'starting'],
    ['done'],
  ]);
});

// Each row gives fields to lay over TASK, then the tone and the kinds of steps expected of the
// card.
test.each([
  [
    'a share to accept',
    { assignmentStatus: 'pending', allowedActions: ['accept_share', 'decline_share'] },
    'waiting',
    ['accept_share', 'decline_share'],
  ],
  [
    'a result to accept',
    { status: 'needs_attention', attentionKind: 'review', allowedActions: ['complete'] },
    'waiting',
    ['complete'],
  ],
  [
    'a result that asks for a score',
    { status: 'needs_attention', attentionKind: 'review', allowedActions: ['review'] },
    'waiting',
    ['open_review'],
  ],
  [
    'a review that somebody else makes',
    {
      status: 'needs_attention',
      attentionKind: 'review',
      allowedActions: [],
      reviewer: { ...PERSON, id: 'other' },
    },
    'info',
    [],
  ],
  ['an agent task without agents', { execution: 'agent', allowedActions: ['start'] }, 'info', []],
  [
    'a failed agent task without agents',
    { status: 'error', execution: 'agent', allowedActions: ['reset'] },
    'critical',
    [],
  ],
  ['an own task', {}, 'plain', ['start', 'complete']],
])('%s', (_, more, tone, steps) => {
  const texts = createTexts('en', en);
  // Agents are not ready in any row, so the two rows for agent tasks expect no steps although
  // 'start' or 'reset' is allowed. The last row keeps 'start' because a person does that task.
  const card = taskCard({ ...TASK, ...more } as Task, {
    userId: 'me',
    agentsReady: false,
    now: new Date(),
    texts,
  });
  expect(card?.tone).toBe(tone);
  expect(card?.steps.map(({ kind }) => kind)).toEqual(steps);
});
