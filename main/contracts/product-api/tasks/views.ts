/*
 * Reads tasks, their dependencies, reviews and pages from unknown data, and turns parsed tasks
 * back into values with a plain action list. The parsers are assembled from small field readers,
 * and the exported types are derived from them, so a change to a reader also changes the type.
 * Groups of fields about runs and retries are kept as objects to be spread into larger records. A
 * page is read through the task parser and written through the task serializer, which act on its
 * items one by one.
 */
import { isWholeNumberWithin } from '../../values/records.ts';
import { MAX_TASK_RETRY_LIMIT, TASK_RUN_STATUSES } from '../../work-items/task-constants.ts';
import { parsePersonView } from '../people/people.ts';
import {
  TASK_ACTIONS,
  TASK_EXECUTIONS,
  TASK_PLACEMENTS,
  TASK_PRIORITIES,
  TASK_STATUSES,
  ProductContractError,
  absentAs,
  actionSet,
  assertJsonBound,
  exactRecord,
  list,
  named,
  nullable,
  nullableDate,
  nullableId,
  nullableText,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parseId,
  parsePage,
  parseRevision,
  parseTemplateJsonObject,
  parseTimestamp,
  record,
  text,
  whole,
  withActionList,
  type JsonObject,
  type Page,
} from '../primitives/index.ts';

const MAX_CONFIGURATION_LENGTH = 128 * 1024;

export function parseCompletedOutcome(value: unknown): 'completed' | null {
  // Undefined is refused along with other strings, so having no outcome must be stated as null.
  if (value !== null && value !== 'completed') throw new ProductContractError('outcomeKey is invalid');
  return value;
}

export function parseRetryRemaining(value: unknown): number {
  // Zero is a valid count. The tests fix the upper edge: 50 passes and 51 throws.
  if (!isWholeNumberWithin(value, 0, MAX_TASK_RETRY_LIMIT)) {
    throw new ProductContractError('Invalid remaining retries');
  }
  return value;
}

/**
 * The task view wraps this in optional as well, so a missing key, null and a number remain three
 * different answers.
 */
export const parseTaskRetryRemaining = nullable(parseRetryRemaining);

/**
 * Shared by two records that treat a missing key differently: through taskRunEvidence a dependency
 * stays without it, while the task view fills in null.
 */
const runStatus = named('run status', nullable(oneOf(TASK_RUN_STATUSES)));
const executionError = optional(named('execution error', nullableText(96)));

/** The fields by which a task, and whatever stands for one, tells of its latest run. */
export const taskRunEvidence = { runStatus: optional(runStatus), executionError };

/** The fields that tell of an agent's automatic retries. */
export const taskRetries = {
  retryAt: optional(nullableTimestamp),
  retryReason: optional(nullableText(2000)),
  retryEnabled: optional((value) => value === true),
};

export const parseTaskDependency = record({
  id: named('dependency id', parseId),
  title: named('dependency title', text(512)),
  status: named('dependency status', oneOf(TASK_STATUSES)),
  required: parseBoolean,
  outcomeKey: parseCompletedOutcome,
  ...taskRunEvidence,
});
export type TaskDependency = ReturnType<typeof parseTaskDependency>;

export const parseTaskReview = nullable(
  record({
    score: named('review score', whole(1, 5)),
    comment: named('review comment', nullableText(32_768)),
    reviewedBy: parsePersonView,
    reviewedAt: parseTimestamp,
  }),
);
export type TaskReview = ReturnType<typeof parseTaskReview>;

/** The services fill this; the contract bounds it and does not look inside. */
export function parseTaskAgentConfiguration(value: unknown): JsonObject {
  // The size check comes first, so an oversized value is refused before its contents are parsed.
  // An empty array is small enough to pass here and is then refused by the next call for not being
  // an object.
  assertJsonBound(value, MAX_CONFIGURATION_LENGTH, 'Task agent configuration');
  return parseTemplateJsonObject(value, 'Task agent configuration');
}

/**
 * The task view applies its default in two places around this reader. absentAs covers a missing
 * key, and value ?? 'assigned' covers an explicit null, which absentAs hands on to the reader.
 * Without the second, null would be refused, as it is for feedbackRequired.
 */
const assignmentStatus = oneOf(['assigned', 'pending', 'declined', 'cancelled']);

/**
 * A key that is not listed here makes the task fail, so a sender cannot add a field before this
 * record knows it. Fields under optional stay absent when missing, whereas those under absentAs
 * come out with a value, which spares readers a check for undefined. Moving a field from one to
 * the other therefore changes the output type and what Object.keys shows.
 */
export const parseTaskView = record({
  ...taskRetries,
  retryRemaining: optional(parseTaskRetryRemaining),
  id: named('task id', parseId),
  code: named('task code', text(64)),
  title: named('task title', text(512)),
  description: named('task description', openText(32_768)),
  instructions: named('task instructions', openText(131_072)),
  workflowId: nullableId,
  workflowTitle: nullableText(512),
  owner: parsePersonView,
  reviewer: nullable(parsePersonView),
  execution: named('task execution', oneOf(TASK_EXECUTIONS)),
  priority: named('task priority', oneOf(TASK_PRIORITIES)),
  placement: named('task placement', oneOf(TASK_PLACEMENTS)),
  status: named('task status', oneOf(TASK_STATUSES)),
  outcomeKey: parseCompletedOutcome,
  scheduledFor: nullableTimestamp,
  dueOn: nullableDate,
  result: named('task result', nullableText(131_072)),
  review: parseTaskReview,
  revision: parseRevision,
  dependencies: named('task dependencies', list(parseTaskDependency, 500)),
  allowedActions: named('task actions', actionSet(TASK_ACTIONS)),
  /** What a task that needs attention waits for. */
  attentionKind: absentAs(null, named('attention kind', nullable(oneOf(['input', 'review'])))),
  /** The review asks for a score and a comment. */
  feedbackRequired: absentAs(true, named('feedback required', parseBoolean)),
  /** "pending" while a shared task waits for its recipient's decision. */
  assignmentStatus: absentAs(
    'assigned',
    named('assignment status', (value, label) => assignmentStatus(value ?? 'assigned', label)),
  ),
  runStatus: absentAs(null, runStatus),
  sharing: optional(nullable(record({ sender: parsePersonView, recipient: nullable(parsePersonView) }))),
  executionError,
  intendedLaunchAt: optional(named('intended launch time', nullableTimestamp)),
  agentConfiguration: optional(nullable(parseTaskAgentConfiguration)),
  archivedAt: absentAs(null, named('task archivedAt', nullableTimestamp)),
  workflowArchived: optional(parseBoolean),
  workflowBoard: optional(parseBoolean),
  /** The task that replaced this one when it ran again. */
  supersededByTaskId: optional(named('task supersededByTaskId', parseId)),
  skippedAt: optional(named('task skippedAt', parseTimestamp)),
  skipReason: optional(named('task skipReason', text(500))),
  projectId: optional(parseId),
  templateFamilyId: optional(parseId),
});
export type TaskView = ReturnType<typeof parseTaskView>;
export type TaskPage = Page<TaskView>;

/**
 * The parser reads allowedActions through actionSet; this gives the actions back as an array, for
 * example ['edit', 'comment', 'cancel'] in the tests.
 */
export function serializeTaskView(view: TaskView) {
  return withActionList(view);
}

export function parseTaskPage(value: unknown): TaskPage {
  return parsePage(value, parseTaskView, 100, 'task page');
}

export function serializeTaskPage(page: TaskPage): Page<ReturnType<typeof serializeTaskView>> {
  // Called for what it throws, since its result is dropped. The object built below copies two
  // properties by name and would otherwise lose an extra one without a word.
  exactRecord(page, ['items', 'nextCursor']);
  return { items: page.items.map(serializeTaskView), nextCursor: page.nextCursor };
}
