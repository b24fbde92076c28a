/*
 * Checks which card a task gets: its steps, in order, and its title, tone or text. The cases lay a
 * few fields over a shared agent task and over a member, hand both to taskCard and compare the
 * result. The tasks are partial and cast to Task, so a field that taskCard newly relies on has to
 * be added to these fixtures by hand.
 */
import { expect, test } from 'vitest';
import { en } from '../../../i18n/en/index.ts';
import { createTexts } from '../../../i18n/texts.ts';
import { taskCard } from '../card.ts';
import type { Task } from '../task.ts';

const TASK = {
  execution: 'agent',
  instructions: 'Count the bags',
  owner: { id: 'me', name: 'Me' },
  assignmentStatus: 'assigned',
};
/**
 * The allowed actions are the cloud's side of a case. The steps expected below also depend on the
 * chat and the launch, so the two lists need not match.
 */
const WAITING = { status: 'needs_attention', attentionKind: 'input', allowedActions: ['complete', 'reset'] };
const NOT_STARTED = { status: 'not_started', allowedActions: ['start'] };
/**
 * Comes out as sk- followed by 40 characters, since the four are repeated ten times. The two cases
 * that use it expect neither launch_agent nor retry_agent.
 */
const SECRET = { instructions: `Sign in with sk-${'a1B2'.repeat(10)}.` };
/**
 * A chat whose turn is over but which still waits for an approval. This is what separates the
 * first case, with open_chat alone, from the second, where complete is offered too.
 */
const chat = { isWorking: false, needsApproval: true, question: 'Run a command' };

// Each row holds the name, the fields laid over TASK, what is laid over the member, and the
// expected kinds of step. The order of the kinds counts, because toEqual compares arrays position
// by position.
test.each<[string, object, object, string[]]>([
  ['a question is answered in its chat', WAITING, { chat }, ['open_chat']],
  [
    'work is taken for done once the turn has ended',
    WAITING,
    { chat: { isWorking: false, needsApproval: false } },
    ['open_chat', 'complete'],
  ],
  ['without the chat on this computer the task can start again', WAITING, {}, ['retry_agent', 'complete']],
  [
    'a review without a result to accept',
    { ...WAITING, attentionKind: 'review', allowedActions: ['reset'] },
    { chat },
    ['open_chat', 'retry_agent'],
  ],
  ['an answer that the cloud has not heard of', WAITING, { chat: { isWorking: true } }, ['open_chat']],
  ['instructions with a key cannot start', { ...NOT_STARTED, ...SECRET }, {}, []],
  ['nor start again', { status: 'error', allowedActions: ['reset'], ...SECRET }, {}, ['reset_agent']],
  ['a failed run', { status: 'error', allowedActions: ['reset'] }, { chat }, ['retry_agent', 'open_chat']],
  ['a launch under way is not offered twice', NOT_STARTED, { launch: 'launching' }, []],
  [
    'a launch that lacks dependencies',
    NOT_STARTED,
    { launch: 'dependencies' },
    ['open_repair', 'launch_agent'],
  ],
  [
    'a launch that lacks the folder of its project',
    { ...NOT_STARTED, projectId: 'p1' },
    { launch: 'workspace' },
    ['open_files', 'launch_agent'],
  ],
  ['an agent without instructions cannot start', { ...NOT_STARTED, instructions: ' ' }, {}, []],
])('%s', (_, task, reader, steps) => {
  const member = { userId: 'me', agentsReady: true, now: new Date(), texts: createTexts('en', en) };
  // Later spreads win, so a row can replace a default such as the instructions.
  const card = taskCard({ ...TASK, ...task } as unknown as Task, { ...member, ...reader });
  expect(card?.steps.map(({ kind }) => kind)).toEqual(steps);
});

test('a run that the usage limit stopped says so', () => {
  const task = { ...TASK, status: 'error', executionError: 'quota_exceeded', allowedActions: ['reset'] };
  const member = { userId: 'me', agentsReady: true, now: new Date(), texts: createTexts('en', en) };
  expect(taskCard(task as unknown as Task, member)?.text).toMatch(/usage limit/);
});

// The chat neither works nor waits for an approval here, though the task itself still says that it
// needs attention for input.
test('a turn that has ended shows what the agent said last, and promises nothing', () => {
  const member = { userId: 'me', agentsReady: true, now: new Date(), texts: createTexts('en', en) };
  const ended = { isWorking: false, needsApproval: false, question: undefined };
  const card = taskCard({ ...TASK, ...WAITING } as unknown as Task, { ...member, chat: ended });
  expect(card).toMatchObject({ quotes: 'question', text: null });
});

// The first two values of a row fill the two placeholders in the title, in that order.
test.each([
  ['me', 'not_started', 'waiting', ['start']],
  ['me', 'blocked', 'waiting', []],
  ['mara', 'not_started', 'info', ['start']],
])('a declined offer tells %s who declined it (%s)', (userId, status, tone, steps) => {
  const sharing = { sender: { name: 'Me' }, recipient: { name: 'Jonas' } };
  // The status follows NOT_STARTED so that it overrides the one in there, while the allowed action
  // start remains. The blocked row therefore shows that a permitted start is still not offered.
  const task = { ...TASK, execution: 'user', ...NOT_STARTED, status, assignmentStatus: 'declined', sharing };
  const member = { userId, agentsReady: true, now: new Date(), texts: createTexts('en', en) };
  const card = taskCard(task as unknown as Task, member);
  expect(card).toMatchObject({ tone, title: 'Jonas declined this task' });
  expect(card?.steps.map(({ kind }) => kind)).toEqual(steps);
});

test('a decision that is taken says how', () => {
  const member = { userId: 'me', agentsReady: true, now: new Date(), texts: createTexts('en', en) };
  const task = {
    ...TASK,
    execution: 'user',
    status: 'completed',
    review: null,
    allowedActions: [],
  } as unknown as Task;
  // The outcome reaches the card through the second argument; the task itself holds no trace of
  // it, and its review is null.
  expect(taskCard(task, { ...member, outcome: 'Yes' })?.title).toBe('Done: Yes');
});
