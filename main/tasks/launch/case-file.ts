/*
 * Gathers from the local mirror what a starting task is told about its workflow item: the item's
 * fields, the handoffs of earlier finished tasks, and the choices it has to decide between. The
 * case file and the list of tasks without a note draw on the same selection of finished records,
 * so texts found for the listed ids can come back in as `replies`. Gaps in the mirror are
 * tolerated throughout: they shrink the case file or turn the choices into 'unknown'. Errors that
 * must surface still reach the caller.
 */
import {
  WorkflowEntityDataSchema,
  WorkflowEntityDefinitionSchema,
  type WorkflowEntityValue,
} from '../../contracts/boards/definition.ts';
import { redactCredentialLikeContent } from '../../contracts/safety/credentials.ts';
import { fieldsOf, itemsOf } from '../../contracts/values/records.ts';
import {
  TASK_CASE_FILE_TASK_LIMIT,
  type FinishedTask,
  type TaskCaseFile,
} from '../../contracts/work-items/case-file.ts';
import { taskHandoff } from '../../contracts/work-items/handoff.ts';
import type { DecisionChoices } from '../../contracts/work-items/launch-prompt.ts';
import { MAXIMUM_WORKFLOW_RECORDS } from '../../local-data/cache.ts';
import {
  assertMirrorTenant,
  canonicalId,
  isBoardWorkflow,
  mirroredBoardInstance,
  mirrorObject,
  mirrorString,
  mustSurfaceMirrorError,
  timestampMicros,
  unlessMissing,
  type MirroredBoardInstance,
  type MirroredWorkflowAccess,
} from '../../local-data/mirrored-workflows.ts';
import { taskFromCache } from '../../local-data/records.ts';
import type { TaskRecord } from '../../repositories/records.ts';

/**
 * Null means that the mirror holds no board for this workflow. A row that is there is read against
 * the scope's organization, and a mismatch is an error rather than a gap.
 */
function readBoard(
  { cache, scope }: MirroredWorkflowAccess,
  workflowId: string,
): MirroredBoardInstance | null {
  const record = cache.getRecord(scope, 'workflow_board_instances', workflowId);
  return record ? mirroredBoardInstance(record, workflowId, scope.organizationId) : null;
}

/**
 * The raw column value, left unchecked: callers look it up among the board's nodes and handle the
 * case where nothing matches.
 */
function nodeIdOf({ cache, scope }: MirroredWorkflowAccess, taskId: string): unknown {
  return fieldsOf(cache.getRecord(scope, 'tasks', taskId)?.payload)['workflow_node_id'];
}

/**
 * What the task's item holds and earlier tasks handed over. `replies`, by task, stand in for notes that were not left. A
 * gap in the local copy never fails a launch.
 */
export function taskCaseFile(
  access: MirroredWorkflowAccess,
  task: TaskRecord,
  replies: ReadonlyMap<string, string> = new Map(),
): TaskCaseFile | undefined {
  const { workflowId, rerunFromStateId } = task;
  if (workflowId === null) return undefined;
  return unlessMissing(() => {
    const board = readBoard(access, workflowId);
    const states = itemsOf(board?.definition.value['states']).map(fieldsOf);
    // A state that is gone from the board, or whose name is not a string, still yields a rerun
    // with a null stage, so the fact of going back is not lost with the name.
    const stage = states.find(({ id }) => id === rerunFromStateId)?.['name'];
    // No prompt with a key in it is sent, and what others wrote must not keep the task from starting.
    return redactCredentialLikeContent({
      ...itemFields(board),
      finishedTasks: finishedTasks(access, task, workflowId, board, replies),
      ...(rerunFromStateId && { rerun: { fromStage: typeof stage === 'string' ? stage : null } }),
    });
  });
}

/**
 * The definition and the values are parsed apart, and if either fails the item comes out nameless
 * and without fields instead of failing the launch. Fields keep the definition's order. Those that
 * are blank after trimming are dropped, but a false stays, since it reads 'no'.
 */
function itemFields(board: MirroredBoardInstance | null): Pick<TaskCaseFile, 'itemName' | 'fields'> {
  const { data: entity } = WorkflowEntityDefinitionSchema.safeParse(board?.definition.value['entity']);
  const { data: values } = WorkflowEntityDataSchema.safeParse(board?.value['entity_data']);
  if (!entity || !values) return { itemName: null, fields: [] };
  const fields = entity.fields.map(({ id, name }) => ({ name, value: fieldValue(values[id]).trim() }));
  return { itemName: entity.name, fields: fields.filter(({ value }) => value !== '') };
}

/**
 * A list of 'a' and 'b' reads 'a, b'. Null and undefined become the empty text that the caller
 * filters out, while a zero would stay '0', because `??` does not replace it.
 */
function fieldValue(value: WorkflowEntityValue | undefined): string {
  if (typeof value === 'boolean') return value ? 'yes' : 'no';
  return Array.isArray(value) ? value.join(', ') : String(value ?? '');
}

/** The latest finished tasks of the item that left no note. */
export function tasksWithoutNote(access: MirroredWorkflowAccess, task: TaskRecord): string[] {
  const { workflowId } = task;
  if (workflowId === null) return [];
  const silent = unlessMissing(() =>
    finishedRecords(access, task, workflowId).filter(
      ({ other }) => !other.skippedAt && !taskHandoff(other)?.summary,
    ),
  );
  // The cache was asked for the newest first, so the cut drops the oldest. A gap in the mirror
  // gives an empty list.
  return silent?.slice(0, TASK_CASE_FILE_TASK_LIMIT).map(({ other }) => other.id) ?? [];
}

/**
 * Completed, unarchived tasks of the workflow other than the task itself. The raw row goes along
 * with the parsed record because the node id and update time are read from it. The tenant is
 * asserted before the filter, so a foreign row fails the whole read even if it would have been
 * left out.
 */
function finishedRecords({ cache, scope }: MirroredWorkflowAccess, task: TaskRecord, workflowId: string) {
  const query = { scope, collection: 'tasks', workflowId, maximumRecords: MAXIMUM_WORKFLOW_RECORDS };
  return cache.recordsForWorkflow({ ...query, newestFirst: true }).flatMap((record) => {
    const row = mirrorObject(record.payload, 'task');
    assertMirrorTenant(row, task.organizationId);
    const other = taskFromCache(record);
    const isFinished = other.status === 'completed' && other.archivedAt === null;
    return isFinished && other.id !== task.id ? [{ row, other }] : [];
  });
}

function finishedTasks(
  access: MirroredWorkflowAccess,
  task: TaskRecord,
  workflowId: string,
  board: MirroredBoardInstance | null,
  replies: ReadonlyMap<string, string>,
): FinishedTask[] {
  const { nodes = [], stateIds = [] } = board?.definition ?? {};
  // A stage is the position of the node's state in the board's order, or -1 when that state is not
  // listed.
  const stageOf = (nodeId: unknown) => stateIds.indexOf(nodes.find(({ id }) => id === nodeId)?.stateId ?? '');
  const ownStage = stageOf(nodeIdOf(access, task.id));
  const finished = finishedRecords(access, task, workflowId).flatMap(({ row, other }) => {
    const { summary = null, files = [] } = taskHandoff(other) ?? {};
    const handoff = { summary: summary ?? replies.get(other.id) ?? null, files };
    // A task with files but no text stays, with a null summary; one with neither has nothing to
    // hand over.
    if (handoff.summary === null && files.length === 0) return [];
    // With states Ask, Check and Pay and the task in Check (1), a finished Pay task (2) dates from
    // before the item went back, while an Ask task (0) still holds. Without the test for -1, a
    // task of unknown stage would mark all tasks of known stage.
    const wentBack = ownStage >= 0 && stageOf(row['workflow_node_id']) > ownStage;
    const outdated = other.supersededByTaskId ? 'earlier_run' : wentBack ? 'before_going_back' : undefined;
    const entry: FinishedTask = { title: other.title, handoff, ...(outdated && { outdated }) };
    return [{ entry, at: timestampMicros(row['updated_at'], 'task.updated_at') }];
  });
  // The final order goes by the row's update time and does not lean on the order in which the
  // cache gave the records.
  return finished.toSorted((left, right) => right.at - left.at).map(({ entry }) => entry);
}

/** Undefined for a task that decides nothing. */
export function taskDecisionChoices(
  access: MirroredWorkflowAccess,
  task: TaskRecord,
): DecisionChoices | undefined {
  try {
    return task.workflowId === null ? undefined : readChoices(access, task.id, task.workflowId);
  } catch (error) {
    // Another organization's board is such an error. Other failed reads become 'unknown', which
    // must stay distinct from undefined: the task may well have a decision to make.
    if (mustSurfaceMirrorError(error)) throw error;
    return 'unknown';
  }
}

function readChoices(access: MirroredWorkflowAccess, taskId: string, workflowId: string) {
  const board = readBoard(access, workflowId);
  if (!board) {
    // With no board row, the workflow's own row tells whether one should exist. If it should, the
    // choices are unknown; if not, there is nothing to decide.
    const workflow = access.cache.getRecord(access.scope, 'workflows', workflowId);
    return isBoardWorkflow(mirrorObject(workflow?.payload, 'workflow'), 'workflow') ? 'unknown' : undefined;
  }
  const nodeId = canonicalId(String(nodeIdOf(access, taskId)));
  const nodes = itemsOf(board.definition.value['nodes']).map(fieldsOf);
  const node = nodes.find(({ id }) => canonicalId(String(id)) === nodeId);
  if (!node) return 'unknown';
  const { decision } = node;
  const outputs = itemsOf(node['outputs'])
    .map(fieldsOf)
    .filter(({ outcome }) => (outcome ?? 'completed') === 'completed');
  // Feedback with a single way on is no choice.
  if (decision !== 'switch' && (decision !== 'feedback' || outputs.length < 2)) return undefined;
  const choices = outputs.map((output) => {
    const id = mirrorString(output, 'id', 'output');
    const { name } = output;
    return { id, name: typeof name === 'string' && name.trim() !== '' ? name : id };
  });
  // Only a switch can get here without outputs, since feedback needs at least two. Its empty list
  // is taken for a gap in the data.
  return choices.length > 0 ? choices : 'unknown';
}
