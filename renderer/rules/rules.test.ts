/*
 * Pins down the edge cases of the small rules behind the views, mostly as tables of input and
 * expected result. The rules are called directly, without rendering anything. English texts are
 * created once and shared, so the expected strings are the real wording, while callbacks are mocks
 * whose calls are counted. Where a rule depends on the current time, most tests pass a fixed one
 * in.
 */
import { expect, test, vi } from 'vitest';
import { normalizeCompanyDomain } from '../../main/contracts/links/favicon.ts';
import { recurrenceFrequency } from '../../main/contracts/mail/recurrence.ts';
import { catalogue as german } from '../i18n/achievements/de.ts';
import { en } from '../i18n/en/index.ts';
import { createTexts } from '../i18n/texts.ts';
import { achievementText, mayCelebrate } from './achievements.ts';
import { runnerApprovalRowText } from './automations.ts';
import { meetingAsCalendarEvent } from './calendar.ts';
import { answerQuestion, chatOriginChip, lastAssistantText } from './chats.ts';
import { addDays, addMonths, dayText } from './days.ts';
import { durationText } from './durations.ts';
import { isWordOrPowerPointFile, visualColumnWidth } from './files.ts';
import { followUpSteps } from './follow-ups.ts';
import { participantInitials } from './people.ts';
import { resourceKindAvailable } from './resources.ts';
import { pickTaskChatSession, taskStatusGroup } from './tasks.ts';
import { workflowNodeLabel } from './workflow-flow.ts';
import { addWorkspaceFileMention, type MentionDraft } from './workspace-files.ts';

const { t, numbers, date } = createTexts('en', en);

// The long cases sit at the limits of domain names: a label may have 63 characters, and 126 times
// "a." plus "ab" makes 254, one more than a whole name may have. A bare 10 is read as an IPv4
// number, as URL hosts are.
test.each([
  [' Northfold.COM. ', 'northfold.com'],
  ['bücher.example', 'xn--bcher-kva.example'],
  ['10', '0.0.0.10'],
  [`${'a'.repeat(63)}.com`, `${'a'.repeat(63)}.com`],
  [`${'a'.repeat(64)}.com`, null],
  [`${'a.'.repeat(126)}ab`, null],
  ['-a.com', null],
  ['a-.com', null],
  ['a..', null],
  ['a b.com', null],
  ['me@a.com', null],
  ['a.com/x', null],
  ['[::1]', null],
  ['', null],
])('the domain %j is %j', (typed, expected) => {
  expect(normalizeCompanyDomain(typed)).toBe(expected);
});

// A blank name falls back to the part of the address before the @, where dots and hyphens separate
// words: anna, lena, berg gives the first and last letter, AB. A lone dash adds no letter. The ß
// grows to SS in upper case, which is why the result is cut to two characters after that step.
test.each([
  [{ name: 'mara maria lindqvist', address: 'x@y' }, 'ML'],
  [{ name: ' ', address: 'anna-lena.berg@y' }, 'AB'],
  [{ name: 'élodie', address: 'x@y' }, 'É'],
  [{ name: '(Elif) — Demir!', address: 'x@y' }, 'ED'],
  [{ name: 'ßa', address: 'x@y' }, 'SS'],
  [{ address: '@' }, '?'],
])('%j has the initials %s', (participant, expected) => {
  expect(participantInitials(participant)).toBe(expected);
});

// A FREQ part counts before the words around it, so monthly stands although daily follows. In
// plain words daily wins over weekly, even when it is named second.
test.each([
  ['RRULE:FREQ=WEEKLY;BYDAY=MO', 'weekly'],
  ['freq=yearly;count=3', 'none'],
  ['FREQ=MONTHLY (was daily)', 'monthly'],
  ['Every Day at noon', 'daily'],
  ['weekly, then daily', 'daily'],
  ['Occurs every month', 'monthly'],
  [null, 'none'],
])('%j comes back %s', (recurrence, expected) => {
  expect(recurrenceFrequency(recurrence)).toBe(expected);
});

test('a meeting that is still being recorded ends now', () => {
  const attendees = [{ name: null, address: 'jonas@northfold.com' }];
  const meeting = { id: 'm1', title: 'Tasting', startedAt: '2026-10-14T11:00:00.000Z', attendees };
  // The meeting has no end of its own, so the time passed in becomes the end.
  const event = meetingAsCalendarEvent(meeting, new Date('2026-10-14T11:20:00.000Z'));
  expect(event).toMatchObject({ endsAt: '2026-10-14T11:20:00.000Z', attendees: [{ response: 'accepted' }] });
  // The event must not share the id of the meeting it was made from.
  expect(meetingAsCalendarEvent(meeting, new Date()).id).not.toBe(meeting.id);
});

// Zero is not "less than 1 s", since that wording needs a positive length. The pair around 59,500
// shows where rounding reaches the minute, and an hour stays in minutes.
test.each([
  [0, '0 s'],
  [999, 'less than 1 s'],
  [59_499, '59 s'],
  [59_500, '1 min 0 s'],
  [3_600_000, '60 min 0 s'],
])('%i ms last %s', (milliseconds, expected) => {
  expect(durationText(milliseconds, numbers, t)).toBe(expected);
});

test('an answer offers at most four steps, and only those that are sound', () => {
  const step = (message: string) => ({ type: 'continue_conversation', message });
  // Five steps on purpose: the list is cut to four before unsound ones are dropped, so "c" is lost
  // even though the http link and the blank message leave room.
  const steps = [
    step('a'.repeat(2500)),
    { type: 'open_url', url: 'http://a.example' },
    step(' '),
    step(' b'),
    step('c'),
  ];
  // The long message is shortened, not refused, and the space before "b" is kept.
  expect(followUpSteps({ steps }, 'fallback')).toEqual([step('a'.repeat(2000)), step(' b')]);
  // A definition that exists but is malformed offers nothing; the fallback is only for null or
  // undefined.
  expect(followUpSteps({ steps: 'many' }, 'fallback')).toEqual([]);
  expect(followUpSteps(null, 'fallback')).toEqual([step('fallback')]);
  expect(followUpSteps(undefined, '')).toEqual([]);
});

test('a draft mentions at most 64 files of its own workspace', () => {
  type File = { readonly id: string; readonly workspaceHandleId: string };
  // The name contains $&, which a plain replacement string would turn into the matched text.
  const file = (id: number) =>
    ({ id: `f${id}`, workspaceHandleId: 'w', displayName: `$& ${id}.md` }) as never as File;
  // Exactly 64 files, all mentioned, so the draft is full before anything is added.
  const files = Array.from({ length: 64 }, (_, index) => file(index));
  const draft = { text: 'see @rea', fileReferences: files, mentionedFileIds: files.map(({ id }) => id) };
  const showError = vi.fn();
  const composer = { workspaceHandleId: 'w', typingMention: true, t, showError };
  const add = (picked: File, options = composer) =>
    addWorkspaceFileMention(draft as never as MentionDraft<never>, picked as never, options);

  // A refusal returns the same object, hence toBe.
  expect(add(file(64))).toBe(draft);
  expect(showError).toHaveBeenCalledOnce();
  // The workspace is compared before the limit, so a foreign file is turned down without an error
  // text.
  expect(add(file(1), { ...composer, workspaceHandleId: 'other' })).toBe(draft);
  // File 0 is mentioned already, so the full draft still takes it: the ids stay as they are and
  // its reference moves to the end without a duplicate.
  const again = add(file(0));
  expect(again).toMatchObject({ text: 'see $& 0.md', mentionedFileIds: draft.mentionedFileIds });
  expect(again.fileReferences.at(-1)).toEqual(file(0));
  expect(again.fileReferences).toHaveLength(64);
  // When no mention is being typed, the text stays untouched, even though it ends in something
  // like one.
  expect(add(file(0), { ...composer, typingMention: false }).text).toBe('see @rea');
});

// Whether an agent works matters only for in_progress; a task in review still waits for someone.
// An unknown status counts as not started.
test.each([
  ['in_progress', true, 'agent_working'],
  ['in_progress', false, 'in_progress'],
  ['needs_review', true, 'needs_someone'],
  ['cancelled', false, 'done'],
  ['error', false, 'failed'],
  ['something new', false, 'not_started'],
])('a task that is %s (agent works: %s) stands under %s', (status, works, expected) => {
  expect(taskStatusGroup(status, works)).toBe(expected);
});

test('a task opens the chat that waits for the member, else its newest own chat', () => {
  const chat = (id: string, createdAt: string, more = {}) => ({
    id,
    createdAt,
    state: 'idle',
    parentSessionId: null,
    ...more,
  });
  // Chats a and b tie on time, so the lower id wins although b is listed first. The newest, sub,
  // is left out as a subagent, and asks has a parent, which only needs_attention overlooks.
  const chats = [
    chat('b', '2026-01-02'),
    chat('a', '2026-01-02'),
    chat('asks', '2026-01-01', { state: 'awaiting_question', parentSessionId: 'b' }),
    chat('sub', '2026-01-03', { isSubagent: true }),
  ] as never[];
  const pick = (status: string, list: never[] | null) =>
    (pickTaskChatSession({ status }, list) as { readonly id: string } | null)?.id;
  expect(pick('in_progress', chats)).toBe('a');
  expect(pick('needs_attention', chats)).toBe('asks');
  expect(pick('in_progress', null)).toBeUndefined();
});

test.each([
  [{ you: true, state: 'waiting', names: [] }, 'Waits for your approval'],
  [{ you: true, state: 'declined', names: [] }, 'You declined'],
  [{ you: false, state: 'declined', names: ['Jonas'] }, 'Jonas declined'],
  [{ you: false, state: 'waiting', names: [] }, 'Waits for the approval of 0 people'],
] as const)('%j reads %s', (row, expected) => {
  expect(runnerApprovalRowText(row, t)).toBe(expected);
});

test('the last words of the agent leave out what nobody said', () => {
  // Each message also carries a thinking part, which must not show up in the result.
  const said = (createdAt: string, text: string, more = {}) => ({
    role: 'assistant',
    summary: false,
    createdAt,
    parts: [{ kind: 'text', text, synthetic: false, ignored: false, ...more }, { kind: 'thinking' }],
  });
  // Three newer messages are passed over: one by the user, one summary and one with synthetic
  // text. What remains is "new", trimmed.
  expect(
    lastAssistantText([
      said('1', 'old'),
      said('2', ' new '),
      { ...said('3', 'mine'), role: 'user' },
      { ...said('4', 'sum'), summary: true },
      said('5', 'made up', { synthetic: true }),
    ]),
  ).toBe('new');
  // The 409 characters are cut to 400 with the ellipsis, and the space at the cut is dropped.
  expect(lastAssistantText([said('1', `${'a'.repeat(399)} ${'b'.repeat(9)}`)])).toBe(`${'a'.repeat(399)}…`);
  expect(lastAssistantText([])).toBeNull();
});

test('a question is answered once, and a refusal is shown', async () => {
  const question = { questionId: 'q', sessionId: 's' } as never;
  const answers = [['yes']];
  // Held open by hand, so that the second call happens while the first is still under way.
  const answer = Promise.withResolvers<never>();
  const desk = {
    respond: vi.fn(() => answer.promise),
    answering: new Set<string>(),
    onAnswered: vi.fn(),
    showError: vi.fn(),
  };
  const first = answerQuestion(question, answers, 'fallback', desk);
  expect(await answerQuestion(question, answers, 'fallback', desk)).toBe(false);
  answer.resolve({ ok: false, error: { code: 'conflict', message: '' } } as never);
  expect(await first).toBe(false);
  // Exactly once: the call turned away as a duplicate shows no error, only the refused answer
  // does.
  expect(desk.showError).toHaveBeenCalledExactlyOnceWith('fallback');
  desk.respond.mockResolvedValue({ ok: true, value: null } as never);
  expect(await answerQuestion(question, answers, 'fallback', desk)).toBe(true);
  expect(desk.onAnswered).toHaveBeenCalledExactlyOnceWith('q', answers);
  desk.respond.mockRejectedValue(new Error('gone'));
  expect(await answerQuestion(question, answers, 'fallback', desk)).toBe(false);
  // After a refusal, a success and a rejected promise the set is empty again. An id left behind
  // would block every later answer to that question.
  expect(desk.answering.size).toBe(0);
});

test('a flow node is named by its task, its aim or its place', () => {
  const states = [
    { id: 's1', name: 'Offer' },
    { id: 's2', name: 'Order' },
  ] as never;
  // A blank task name counts as none.
  const names = new Map([['n1', '  ']]);
  const label = (node: object, known = states) =>
    workflowNodeLabel(node as never, { states: known }, names, t);
  expect(label({ kind: 'task', id: 'n1', stateId: 's1' })).toBe('Untitled task');
  // The label takes the target state, not the one the node stands in.
  expect(label({ kind: 'change_state', id: 'n2', stateId: 's1', targetStateId: 's2' })).toBe('Move to Order');
  expect(label({ kind: 'end', id: 'n3', stateId: 's1' })).toBe('End in Offer');
  // With a single state, its name would tell nothing apart and is left out.
  expect(label({ kind: 'end', id: 'n3', stateId: 's1' }, [{ id: 's1', name: 'Offer' }] as never)).toBe('End');
});

test('an achievement that the catalogue lacks brings its own words', () => {
  const achievement = {
    key: 'first-task',
    title: 'First',
    trigger: 'Make one',
    description: 'About',
    example: 'So',
  };
  expect(achievementText(german, achievement, 'instruction')).toBe('Make one');
  expect(achievementText(german, achievement, 'congratulations')).toBe('About');
  // An inherited property of the catalogue object must not pass for an entry, so the achievement's
  // own title is used.
  expect(achievementText(german, { ...achievement, key: '__proto__' }, 'title')).toBe('First');
  expect(achievementText(german, { ...achievement, key: 'first_run' }, 'title')).toBe('Erste Antwort');
});

// Members need both a workflow id and a known workflow. Cards make do with an open Library item,
// skills accept nothing else, and a kind without a rule is available.
test.each([
  ['workflow_members', { workflowId: 'w', workflowKnown: false }, false],
  ['workflow_cards', { branchId: 'b' }, true],
  ['task_comments', {}, false],
  ['skills', { workflowId: 'w' }, false],
  ['anything', {}, true],
])('resources %s with %j: %s', (kind, context, expected) => {
  const nothing = { workflowKnown: true, workflowId: null, taskId: null, branchId: null };
  expect(resourceKindAvailable(kind, { ...nothing, ...context })).toBe(expected);
});

// Figures are minutes, and both limits are inclusive: 10 since the start and 60 since the last
// celebration are enough.
test.each([
  ['soon after the start', 9, null, false],
  ['later', 10, null, true],
  ['within the hour', 80, 59, false],
  ['after it', 80, 60, true],
])('a celebration %s', (_, sinceStart, sinceLast, expected) => {
  expect(mayCelebrate(sinceStart * 60_000, sinceLast === null ? null : sinceLast * 60_000)).toBe(expected);
});

test('small ones: documents, columns, origins, days', () => {
  expect(isWordOrPowerPointFile({ displayName: 'a.DOCX' })).toBe(true);
  expect(isWordOrPowerPointFile({ displayName: 'a', mimeType: 'Application/MSWord; x=1' })).toBe(true);
  expect(isWordOrPowerPointFile({ displayName: 'a.xlsx' })).toBe(false);
  // The letter fills column 1, the tab runs to 4, the emoji counts as one code point and makes 5,
  // and the last tab runs to 8.
  expect(visualColumnWidth('a\t😀\t')).toBe(8);
  expect(chatOriginChip('chat', 'email')?.[0].label).toBe('navigation.email');
  expect(chatOriginChip('chat', 'workflows')?.[0].label).toBe('navigation.map');
  expect(chatOriginChip('home', 'email')).toBeNull();
  // The clock changes on this night.
  expect(addDays('2026-10-03', 1)).toBe('2026-10-04');
  // February 2027 has no 31st, so the day falls back to its last.
  expect(addMonths('2026-12-31', 2)).toBe('2027-02-28');
  expect(addMonths('2027-01-15', -1)).toBe('2026-12-15');
  // Calendar days count, not hours: one time is just after midnight, the other just before.
  expect(dayText('2026-10-05', new Date('2026-10-04T01:00:00'), { t, date })).toBe('Tomorrow');
  expect(dayText('2026-10-03', new Date('2026-10-04T23:59:00'), { t, date })).toBe('Yesterday');
});
