/*
 * Checks the task contract parsers against values they must accept and values they must refuse.
 * Accepted input is mostly compared with the parsed output, so a parser that dropped or altered a
 * field would fail. The refusal tables mainly spread a change over a valid base object, which ties
 * the error to that change. A string given to toThrow matches any part of the message, so the
 * expected texts may be fragments.
 */
import { describe, expect, test } from 'vitest';
import { ids, task } from '../testing/samples.ts';
import { parseTaskAttachmentDownloadInput } from './comments.ts';
import { parseCascadeReopenPreview, parseTaskCommand, parseTaskMutationValue } from './commands.ts';
import { parseTaskListQuery } from './queries.ts';
import { parseSaveTaskRecurrence } from './recurrences.ts';
import { parseTaskView, serializeTaskView } from './views.ts';

describe('task view', () => {
  test('absent states get their usual meaning and other absent keys stay absent', () => {
    // Three kinds of leniency in one sample: retryEnabled is true for nothing but the boolean
    // true, so 'yes' becomes false; a null assignmentStatus counts as 'assigned'; and 50 retries
    // sit exactly on the upper limit.
    const view = parseTaskView(task({ retryEnabled: 'yes', assignmentStatus: null, retryRemaining: 50 }));
    expect(view).toMatchObject({
      feedbackRequired: true,
      assignmentStatus: 'assigned',
      attentionKind: null,
      archivedAt: null,
      retryEnabled: false,
      retryRemaining: 50,
    });
    // Looks at the keys because toMatchObject would not notice an extra projectId holding
    // undefined.
    expect(Object.keys(view)).not.toContain('projectId');
    // Serializing must give the actions back as a plain array in this order.
    expect(serializeTaskView(view).allowedActions).toEqual(['edit', 'comment', 'cancel']);
  });

  // Rows worth comparing with the test above: 51 retries is one past the limit that 50 just meets,
  // and a null feedbackRequired is refused although a null assignmentStatus is accepted. In the
  // configuration row the text alone already takes up the whole 128 * 1024 = 131,072 limit.
  test.each<[Record<string, unknown>, string]>([
    [{ surprise: 1 }, 'Unexpected field: surprise'],
    [{ revision: undefined }, 'Missing field: revision'],
    [{ feedbackRequired: null }, 'feedback required is invalid'],
    [{ retryRemaining: 51 }, 'Invalid remaining retries'],
    [{ projectId: null }, 'projectId is invalid'],
    [{ supersededByTaskId: null }, 'task supersededByTaskId is invalid'],
    [{ allowedActions: ['edit', 'edit'] }, 'task actions contains duplicates'],
    [{ dependencies: Array.from({ length: 501 }, () => ({})) }, 'task dependencies exceeds its item limit'],
    [
      { agentConfiguration: { text: 'x'.repeat(131_072) } },
      'Task agent configuration exceeds its aggregate limit',
    ],
    [{ agentConfiguration: [] }, 'Task agent configuration must be an object'],
  ])('%o is refused', (change, message) => {
    expect(() => parseTaskView(task(change))).toThrow(message);
    // A value with a status is a task, and never read as the comment that it might also be.
    expect(() => parseTaskMutationValue(task(change))).toThrow(message);
  });
});

/**
 * Filters that narrow nothing; the keys are still spelled out, with null or an empty search for no
 * choice.
 */
const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
const open = { status: 'open', search: '', filters, cursor: null, limit: 100 };
/**
 * The today scope needs both changes to the open query: a limit of 5 and a dueThrough date. The
 * table below shows that 6 is refused, as is a missing or null date.
 */
const today = { ...open, status: 'today', limit: 5, dueThrough: '2026-03-02' };

test('a task list query passes with what belongs to its scope', () => {
  // The second query repeats the same template family id and must come back with both entries, so
  // repeats are neither refused nor merged here.
  for (const query of [
    open,
    { ...open, cursor: 'tc2.abc_-9', mine: true, templateFamilyIds: [ids.task, ids.task] },
    { ...open, status: 'alerts', alertKind: 'needs_me', projectId: null },
    { ...today, projectId: ids.task },
  ]) {
    expect(parseTaskListQuery(query)).toEqual(query);
  }
});

// The rows cover rules between fields as well as single values: dueThrough belongs to today,
// alertKind to alerts, and mine to open tasks. The last row uses 30 February, which has the form
// of an ISO date but is not a day in the calendar.
test.each<[Record<string, unknown>, string]>([
  [{ ...today, limit: 6 }, 'Today requires an unfiltered five-task first page'],
  [{ ...today, dueThrough: undefined }, 'Missing field: dueThrough'],
  [{ ...today, dueThrough: null }, 'Today date is required'],
  [{ ...open, dueThrough: '2026-03-02' }, 'Unexpected field: dueThrough'],
  [{ ...open, alertKind: 'needs_me' }, 'alertKind is available only in the task alerts scope'],
  [{ ...open, status: 'alerts', mine: true }, 'Template and workflow narrowing apply only to open tasks'],
  [{ ...open, mine: false }, 'mine must be true when present'],
  [{ ...open, templateFamilyIds: [] }, 'templateFamilyIds must name at least one template'],
  [{ ...open, cursor: 'tc3.abc' }, 'cursor must be an opaque pagination token'],
  [{ ...open, filters: { ...filters, due: { kind: 'on' } } }, 'Missing field: date'],
  [{ ...open, filters: { ...filters, due: { kind: 'on', date: '2026-02-30' } } }, 'must be an ISO date'],
])('%o is no task list query', (query, message) => {
  expect(() => parseTaskListQuery(query)).toThrow(message);
});

/**
 * A start needs a revision of at least 1: the refusal table below sets it to 0 and expects an
 * error.
 */
const start = { kind: 'start', taskId: ids.task, expectedRevision: 1 };
/**
 * Revision 0 is accepted for an edit, unlike a start. This base is refused as it stands, because
 * it changes nothing; adding reviewerId: null makes it valid, since clearing the reviewer counts
 * as a change.
 */
const edit = { kind: 'edit', taskId: ids.task, expectedRevision: 0 };
/**
 * The body is a single space and still passes.
 */
const comment = { kind: 'add_comment', taskId: ids.task, body: ' ', attachmentHandleIds: [] };
const pin = { branchId: ids.task, revision: 1, contentHash: 'a'.repeat(64) };
const agent = { ...start, kind: 'configure_agent', connectorServerIds: [], skillPins: [pin] };

test('a task command carries exactly what it changes', () => {
  for (const command of [start, { ...edit, reviewerId: null }, comment, { ...start, kind: 'complete' }]) {
    expect(parseTaskCommand(command)).toEqual(command);
  }
  // An unknown model role is read as null instead of failing the command, and the workspace that
  // was not given also becomes null.
  expect(parseTaskCommand({ ...agent, preferences: { model_role: 'unheard-of' } })).toMatchObject({
    preferences: { model_role: null, workspace: null },
  });
});

// The 'constructor' row matters because plain objects inherit a property of that name, so a lookup
// by kind must not be satisfied by inherited keys. The outputId row shows that null is not the
// same as leaving the key out, which the test above accepts. The last row changes just the
// revision of a pin, and the two still count as duplicates.
test.each<[Record<string, unknown>, string]>([
  [{ taskId: ids.task }, 'task command is invalid'],
  [{ ...start, kind: 'constructor' }, 'task command is invalid'],
  [{ ...start, expectedRevision: 0 }, 'revision is invalid'],
  [edit, 'Task edit patch must not be empty'],
  [{ ...start, kind: 'complete', outputId: null }, 'outputId is invalid'],
  [{ ...comment, attachmentHandleIds: ['short'] }, 'attachmentHandleId must be opaque'],
  [
    { ...comment, attachmentHandleIds: ['a'.repeat(16), 'a'.repeat(16)] },
    'attachment handles must be unique',
  ],
  [{ ...agent, skillPins: [pin, { ...pin, revision: 2 }] }, 'Duplicate agent resource selection'],
])('%o is no task command', (command, message) => {
  expect(() => parseTaskCommand(command)).toThrow(message);
});

test('a cascade preview names the root once among the affected tasks', () => {
  const affected = { taskId: ids.task, title: 'Report', status: 'completed', outcomeKey: 'completed' };
  const preview = { rootTaskId: ids.task, affectedTasks: [affected] };
  expect(parseCascadeReopenPreview(preview)).toEqual(preview);
  // Three ways to break the rule: no tasks at all, a list without the root, and a list that has
  // the root twice.
  for (const affectedTasks of [[], [{ ...affected, taskId: ids.user }], [affected, affected]]) {
    expect(() => parseCascadeReopenPreview({ ...preview, affectedTasks })).toThrow('preview is invalid');
  }
});

test('only a new automation chooses its project', () => {
  const save = {
    templateBranchId: ids.task,
    automationId: null,
    action: 'save',
    expectedTemplateRevision: 1,
    expectedRevision: null,
    schedule: { kind: 'weekly', every: 1, days: [1], time: '09:00' },
    active: true,
    timeZone: 'Europe/Lisbon',
    dueAfterDays: null,
    dueDayKind: 'business',
    projectId: ids.task,
  };
  // The same project is accepted while automationId is null and refused in the next line once an
  // automation is named. A deadline of 1.5 days then fails because days must be whole.
  expect(parseSaveTaskRecurrence(save)).toEqual(save);
  expect(() => parseSaveTaskRecurrence({ ...save, automationId: ids.task })).toThrow('Only a new automation');
  expect(() => parseSaveTaskRecurrence({ ...save, dueAfterDays: 1.5 })).toThrow(
    'Invalid recurrence deadline',
  );
});

// The accepted id is a fixed prefix followed by 64 characters; an ordinary task id in its place is
// refused.
test('a comment attachment is asked for by its own kind of id', () => {
  const input = {
    taskId: ids.task,
    commentId: ids.task,
    attachmentId: `comment_attachment_${'0'.repeat(64)}`,
  };
  expect(parseTaskAttachmentDownloadInput(input)).toEqual(input);
  expect(() => parseTaskAttachmentDownloadInput({ ...input, attachmentId: ids.task })).toThrow(
    'Invalid comment attachment identifier',
  );
});
