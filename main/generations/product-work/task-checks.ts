// What can be refused from a current copy of the task, without a write to the backend.
import type { LiveTaskAgentChanges, LiveTaskChanges } from '../../contracts/templates/live-task.ts';
import { applyTextEdits, isTextEdits, textEditFailure } from '../../contracts/templates/text-edits.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { ProductMcpApplicationError, refusal } from '../../product-tools/errors.ts';
import type { TaskRecord } from '../../repositories/records.ts';

/**
 * The fields whose patch may hold a list of edits instead of a before and after pair.
 */
const TEXT_FIELDS = ['description', 'instructions'] as const;

/**
 * True while a text field still needs the saved text, which tells the caller to get hold of the
 * task before it validates the patch.
 */
export function hasTextEdits(patch: LiveTaskAgentChanges): boolean {
  return TEXT_FIELDS.some((field) => isTextEdits(patch[field]));
}

/** The saved text becomes `before`, so a change that someone saves after this read still conflicts. */
export function resolveTextEdits(patch: LiveTaskAgentChanges, saved: TaskRecord): LiveTaskAgentChanges {
  // A copy, so the patch stays as it was sent. TaskCommands compares the two by identity to see
  // whether anything was resolved.
  const resolved = { ...patch };
  for (const field of TEXT_FIELDS) {
    const change = patch[field];
    if (!isTextEdits(change)) continue;
    const edited = applyTextEdits(saved[field], change.edits);
    if (!edited.ok) {
      // The first edit that fails refuses the whole patch. Index 1 in instructions is reported at
      // patch.instructions.edits.1.find.
      const { code, message, hint } = textEditFailure(edited.index, edited.reason);
      throw new ProductMcpApplicationError('invalid_argument', {
        details: { reason: code, hint },
        issues: [{ field: `patch.${field}.edits.${edited.index}.find`, message }],
      });
    }
    resolved[field] = { before: saved[field], after: edited.value };
  }
  return resolved;
}

/**
 * Throws at the first check that fails: owner, editable state, conflicts, then the resulting
 * values. Returning means only that this copy of the task gives no ground to refuse. nowMs is in
 * epoch milliseconds, since it is compared with Date.parse.
 */
export function checkUpdate(task: TaskRecord, changes: LiveTaskChanges, userId: string, nowMs: number): void {
  if (task.ownerId !== userId) throw new ProductMcpApplicationError('permission_denied');
  const locked = whyNotEditable(task);
  if (locked) {
    const hint = 'Only unarchived standalone tasks in Not started without pending transfers can be edited.';
    throw refusal('failed_precondition', locked, hint);
  }
  const conflicts = conflictingFields(task, changes);
  if (conflicts.length > 0) {
    throw fieldConflict(
      conflicts.map(({ field }) => field),
      conflicts,
      'No changes were submitted.',
    );
  }
  const invalid = (hint: string) => new ProductMcpApplicationError('invalid_argument', { details: { hint } });
  // The rules apply to the task as it would be after the update. Moving a user task with blank
  // instructions to agent execution fails unless the same patch supplies instructions.
  const isForUser = (changes.execution_type?.after ?? task.executionType) === 'user';
  if (!isForUser && (changes.instructions?.after ?? task.instructions).trim() === '') {
    throw invalid('Agent tasks require instructions.');
  }
  const schedule = changes.scheduled_for ? changes.scheduled_for.after : task.scheduledFor;
  if (schedule === null) return;
  // A saved schedule may have passed already, and other fields of an agent task can still be
  // edited; only a new instant must lie ahead. Instants are compared, so 10:00Z and 12:00+02:00 on
  // one day are the same schedule.
  const isNew = task.scheduledFor === null || Date.parse(schedule) !== Date.parse(task.scheduledFor);
  if (isForUser || (isNew && Date.parse(schedule) <= nowMs)) {
    throw invalid(
      'Use a future schedule for agent work; clear scheduled_for when switching to user execution.',
    );
  }
}

const isFinished = ({ status }: TaskRecord) => status === 'completed' || status === 'cancelled';

/**
 * The order decides which reason is told: an archived task of a workflow gives task_archived.
 * Undefined means that the task can be edited.
 */
function whyNotEditable(task: TaskRecord): string | undefined {
  if (task.archivedAt) return 'task_archived';
  if (task.workflowId !== null) return 'standalone_task_required';
  if (task.assignmentStatus === 'pending') return 'assignment_pending';
  if (isFinished(task)) return 'task_is_terminal';
  return task.status === 'not_started' ? undefined : 'task_already_started';
}

interface FieldConflict {
  readonly field: string;
  readonly before: JsonValue;
  readonly current: JsonValue;
  readonly after: JsonValue;
}

/** A current value that equals `after` is no conflict: the edit is already there. */
function conflictingFields(task: TaskRecord, changes: LiveTaskChanges): FieldConflict[] {
  const values = [
    ['title', task.title],
    ['description', task.description],
    ['instructions', task.instructions],
    ['execution_type', task.executionType],
    ['priority', task.priority],
    ['scheduled_for', task.scheduledFor],
    ['due_on', task.dueOn],
  ] as const;
  return values.flatMap(([field, current]) => {
    const change = changes[field];
    if (!change) return [];
    const same = (value: string | null) => comparable(field, value) === comparable(field, current);
    // With before A and after B, a current A or B passes and a current C is a conflict.
    return same(change.before) || same(change.after) ? [] : [{ field, current, ...change }];
  });
}

/** As the backend compares: instants, and texts without outer spaces (but with other white space). */
function comparable(field: string, value: string | null): string | number | null {
  if (value === null) return null;
  if (field === 'scheduled_for') return Date.parse(value);
  // trim() would also remove tabs and line breaks, so only spaces are cut, here from the end and
  // below from the start. For a text of spaces alone, end stops at 0.
  let end = value.length;
  while (value[end - 1] === ' ') end -= 1;
  return value.slice(0, end).replace(/^ +/, '');
}

/**
 * Builds the error both for conflicts found here and for those that the backend reports. Names and
 * values are separate arguments because the backend's values may be unreadable while its field
 * names are known. outcome ends the hint with what became of the changes.
 */
export function fieldConflict(
  fields: readonly string[],
  conflicts: readonly FieldConflict[],
  outcome: string,
): ProductMcpApplicationError {
  // A text of 1024 characters is kept whole and a longer one becomes a preview, since up to three
  // versions of each field go into the error.
  const brief = (value: JsonValue) =>
    typeof value === 'string' && value.length > 1024
      ? { truncated: true, preview: cutWhole(value, 256) }
      : value;
  return new ProductMcpApplicationError('conflict', {
    details: {
      reason: 'field_conflict',
      fields: fields.join(','),
      hint: `Read tasks.get again and reassess these conflicting fields. ${outcome}`,
    },
    issues: conflicts.map(({ field, before, current, after }) => ({
      field: `/patch/${field}`,
      message: 'Current differs from before and after.',
      before: brief(before),
      current: brief(current),
      after: brief(after),
    })),
  });
}

/**
 * State comes before revision, so a finished task with an outdated revision is reported as
 * terminal and not as stale, which would invite a useless retry.
 */
export function checkCancellation(task: TaskRecord, expectedRevision: number): void {
  const refuse = (reason: string, hint: string) => refusal('failed_precondition', reason, hint);
  if (task.archivedAt) throw refuse('task_archived', 'Archived tasks cannot be cancelled.');
  if (task.assignmentStatus === 'pending') {
    throw refuse('cancel_task_share_before_execution', 'Tasks with a pending transfer cannot be cancelled.');
  }
  if (isFinished(task)) {
    throw refuse('task_is_terminal', `The task is already ${task.status}, so it cannot be cancelled.`);
  }
  // A user task can be cancelled in any unfinished status, an agent task only before it starts.
  if (task.executionType !== 'user' && task.status !== 'not_started') {
    throw refuse(
      'agent_task_not_cancellable_before_start',
      'Agent tasks can only be cancelled while Not started. Use desktop task actions for active agent execution.',
    );
  }
  if (task.revision !== expectedRevision)
    throw new ProductMcpApplicationError('stale_revision', { currentTask: task });
}
