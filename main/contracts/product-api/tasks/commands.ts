/*
 * Checks the commands that change tasks and the values that come back from them. A command is read
 * by its kind from one table of fields, with further rules around that step which a field alone
 * cannot express: no repeated selections before it, no empty edit after it. Results are told apart
 * as task or comment by their status field. The preview of a cascade reopen lists the tasks whose
 * ids the reopen command can then acknowledge.
 */
import { HarnessSessionIdSchema } from '../../harness/identifiers.ts';
import { hasDuplicates } from '../../values/distinct.ts';
import { hasExactKeys, isPlainRecord, type PlainRecord } from '../../values/records.ts';
import { OPAQUE_ID_PATTERN } from '../../values/text-forms.ts';
import { taskExecutionPreferences } from '../../work-items/execution-preferences.ts';
import {
  ProductContractError,
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  TASK_STATUSES,
  asRecord,
  boundedString,
  idList,
  list,
  named,
  nullableDate,
  nullableId,
  nullableText,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseArray,
  parseContentHash,
  parseId,
  parsePositiveRevision,
  parseRevision,
  parseUuid,
  record,
  text,
  variants,
  whole,
} from '../primitives/index.ts';
import { MAX_COMMENT_LENGTH, parseTaskCommentView, type TaskCommentView } from './comments.ts';
import {
  parseCompletedOutcome,
  parseRetryRemaining,
  parseTaskView,
  serializeTaskView,
  type TaskView,
} from './views.ts';

/**
 * Used for both the preview and the acknowledged ids of a reopen, so the largest preview can still
 * be acknowledged in full. The two must stay equal.
 */
const MAX_AFFECTED_TASKS = 500;
const MAX_ATTACHMENTS = 20;

const parseSkillPin = record({
  branchId: parseId,
  revision: parsePositiveRevision,
  contentHash: parseContentHash,
});

const versioned = { taskId: parseId, expectedRevision: parsePositiveRevision };
/** These changes also apply to a task that was never changed before. */
const anyVersion = { taskId: parseId, expectedRevision: parseRevision };
/**
 * Creating a task requires all of these fields; an edit takes the same parsers as optional ones,
 * so the limits cannot drift apart.
 */
const content = {
  title: text(512),
  description: openText(32_768),
  instructions: openText(131_072),
  execution: oneOf(TASK_EXECUTIONS),
  priority: oneOf(TASK_PRIORITIES),
  dueOn: nullableDate,
  scheduledFor: nullableTimestamp,
};
/**
 * The keys of this table also decide whether an edit is empty, so a field added here counts as a
 * change without further work.
 */
const patch = {
  title: optional(content.title),
  description: optional(content.description),
  instructions: optional(content.instructions),
  reviewerId: optional(nullableId),
  execution: optional(content.execution),
  priority: optional(content.priority),
  dueOn: optional(content.dueOn),
  scheduledFor: optional(content.scheduledFor),
  result: optional(nullableText(131_072)),
};

const selections = {
  connectorServerIds: named('connector selections', list(named('connectorServerId', parseId), 64)),
  skillPins: named('skill selections', list(parseSkillPin, 32)),
};

/**
 * Derived from the field tables, so that a new selection or version field is expected here too;
 * preferences are passed separately as the one optional key.
 */
const CONFIGURE_KEYS = ['kind', ...Object.keys({ ...selections, ...versioned })];

/** Comes before the task's identity and revision are looked at. */
function refuseRepeatedSelections(command: PlainRecord): void {
  const connectors = selections.connectorServerIds(command['connectorServerIds']);
  // Only the branch is compared: two pins of one branch are duplicates even when their revisions
  // differ.
  const branches = selections.skillPins(command['skillPins']).map(({ branchId }) => branchId);
  if (hasDuplicates(connectors) || hasDuplicates(branches))
    throw new ProductContractError('Duplicate agent resource selection');
}

/**
 * The table names the attachment parser that is declared further down. This works because function
 * declarations are hoisted; as a const it would throw while the module loads.
 */
const readCommand = variants('task command', {
  archive: versioned,
  restore: versioned,
  accept_share: versioned,
  decline_share: versioned,
  cancel_share: versioned,
  add_comment: {
    taskId: parseId,
    body: text(MAX_COMMENT_LENGTH),
    attachmentHandleIds: parseUniqueOpaqueAttachmentHandleIds,
  },
  configure_agent: {
    ...selections,
    ...versioned,
    preferences: optional(taskExecutionPreferences),
  },
  reduce_retries: { ...versioned, remaining: parseRetryRemaining },
  apply_template: {
    ...versioned,
    branchId: parseId,
    revision: parsePositiveRevision,
    contentHash: parseContentHash,
  },
  cancel: versioned,
  complete: { ...versioned, outputId: optional(parseUuid) },
  create: { projectId: optional(parseUuid), ...content },
  create_from_chat: { sessionId: (value) => HarnessSessionIdSchema.parse(value), modelId: nullableId },
  edit: { ...anyVersion, ...patch },
  reassign: { ...anyVersion, ownerId: parseId },
  review: { ...anyVersion, score: whole(1, 5), comment: openText(32_768) },
  reopen: {
    ...anyVersion,
    mode: named('reopen mode', oneOf(['cascade', 'direct'])),
    acknowledgedAffectedTaskIds: idList(MAX_AFFECTED_TASKS),
  },
  start: versioned,
});
export type TaskCommand = ReturnType<typeof readCommand>;

export function parseTaskCommand(value: unknown): TaskCommand {
  // The early check runs only when the keys fit exactly. A command with a missing or unknown key
  // skips it and is left to the general reader. The selections are read again there, since the
  // early pass returns nothing.
  if (
    isPlainRecord(value) &&
    value['kind'] === 'configure_agent' &&
    hasExactKeys(value, CONFIGURE_KEYS, ['preferences'])
  ) {
    refuseRepeatedSelections(value);
  }
  const command = readCommand(value);
  // Presence counts, not the value: an edit with only dueOn set to null is a change. The test
  // looks at the parsed command, so it would not fire if the reader set absent fields to
  // undefined.
  if (command.kind === 'edit' && !Object.keys(patch).some((key) => Object.hasOwn(command, key))) {
    throw new ProductContractError('Task edit patch must not be empty');
  }
  return command;
}

/** Handles that the main process issued for files the member chose; no path crosses this contract. */
export function parseUniqueOpaqueAttachmentHandleIds(value: unknown): readonly string[] {
  // One command takes at most 20 handles. Order is kept, and a repeated handle refuses the command
  // instead of being dropped.
  const handles = parseArray(value, parseAttachmentHandle, MAX_ATTACHMENTS, 'attachment handles');
  if (hasDuplicates(handles)) throw new ProductContractError('attachment handles must be unique');
  return handles;
}

function parseAttachmentHandle(value: unknown): string {
  const handle = boundedString(value, 'attachmentHandleId', 160);
  // A handle of 15 characters is too short even if the pattern admits it.
  if (handle.length < 16 || !OPAQUE_ID_PATTERN.test(handle)) {
    throw new ProductContractError('attachmentHandleId must be opaque');
  }
  return handle;
}

/** A comment when the command added one, else the task that it changed or created. */
export type TaskMutationValue = TaskView | TaskCommentView;

/**
 * Comments have no status field, so its absence selects the comment parser. A task that lost its
 * status is therefore refused as a bad comment, and a status added to comments would break this
 * choice.
 */
export function parseTaskMutationValue(value: unknown): TaskMutationValue {
  return asRecord(value).status === undefined ? parseTaskCommentView(value) : parseTaskView(value);
}

/**
 * Makes the same choice by status as the parser above; a comment is passed on as it is.
 */
export function serializeTaskMutationValue(value: TaskMutationValue) {
  return 'status' in value ? serializeTaskView(value) : value;
}

const readCascadePreview = record({
  rootTaskId: named('cascade root task id', parseId),
  affectedTasks: named(
    'cascade affected tasks',
    list(
      record({
        taskId: named('cascade affected task id', parseId),
        title: named('cascade affected task title', text(512)),
        status: named('cascade affected task status', oneOf(TASK_STATUSES)),
        outcomeKey: parseCompletedOutcome,
      }),
      MAX_AFFECTED_TASKS,
    ),
  ),
});
export type CascadeReopenPreview = ReturnType<typeof readCascadePreview>;

/** The tasks that reopening the root would reopen, the root among them. */
export function parseCascadeReopenPreview(value: unknown): CascadeReopenPreview {
  const preview = readCascadePreview(value);
  const ids = preview.affectedTasks.map(({ taskId }) => taskId);
  // With root a, the ids a and b pass, b alone fails for want of the root, and a twice fails as a
  // repeat. An empty list is refused as well, because it cannot hold the root.
  if (!ids.includes(preview.rootTaskId) || hasDuplicates(ids)) {
    throw new ProductContractError('Cascade reopen preview is invalid');
  }
  return preview;
}
