/*
 * Rebuilds boards from the records of the local copy and shapes one of them into the detail view
 * of an item. A workflow record is checked first; the boards are then built from the checked
 * workflows, with instances, memberships, cards and tasks fetched for the whole list and joined by
 * canonical id. A required record that is absent or does not match ends the read with an error, so
 * that no half-filled board comes out. The detail view runs this path for a single workflow, named
 * directly or found through one of its tasks.
 */
import type { WorkflowBoardRequest } from '../../contracts/boards/requests.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { CacheRecordView } from '../../local-data/cache.ts';
import {
  MirrorMiss,
  assertMirrorTenant,
  canonicalId,
  isBoardWorkflow,
  mirrorInteger,
  mirrorNullableString,
  mirrorObject,
  mirrorString,
  mirroredBoardInstance,
  mirroredTaskCoverage,
  outsideWorkflow,
  timestampMicros,
  type BoardDefinitionReader,
  type MirroredBoardInstance,
  type MirroredWorkflowStore,
} from '../../local-data/mirrored-workflows.ts';

/** What one read of a board works with. */
export interface BoardRead {
  readonly store: MirroredWorkflowStore;
  /** What the Library holds for a branch, without the texts of its tasks. */
  readonly templates: (branchId: string) => readonly CacheRecordView[];
  /**
   * The userId goes through canonicalId before it becomes part of a key, a filter or a result.
   */
  readonly actor: { readonly organizationId: string; readonly userId: string };
  readonly readDefinition: BoardDefinitionReader;
  /** Only the items of this project count. */
  readonly projectId?: string | undefined;
}

/**
 * Exists only after the checks of mirroredWorkflow. The id is canonical and can serve as a map key
 * at once, while value keeps the payload for fields read later, such as the created_at of a card.
 */
interface MirroredWorkflow {
  readonly id: string;
  readonly value: PlainRecord;
  readonly board: boolean;
  readonly archived: boolean;
  readonly completed: boolean;
}

/**
 * Follows what the builder below returns, so that a field added there appears here without a
 * second declaration.
 */
export type MirroredBoardTask = ReturnType<typeof mirroredBoardTask>;

/**
 * An empty task list has two meanings: the item has no current tasks, or the caller asked for the
 * board without them.
 */
export interface MirroredBoard {
  readonly workflow: MirroredWorkflow;
  readonly instance: MirroredBoardInstance;
  /** The member's own. */
  readonly role: string;
  /** The current ones, the last changed last. */
  readonly tasks: readonly MirroredBoardTask[];
  /** How far the point of the board is at which a task stands. */
  readonly taskStates: ReadonlyMap<string, string>;
}

export function mirroredWorkflow(
  record: CacheRecordView | null | undefined,
  workflowId: string,
  { organizationId }: BoardRead['actor'],
): MirroredWorkflow {
  if (!record) throw new MirrorMiss('workflow');
  const value = mirrorObject(record.payload, 'workflow');
  assertMirrorTenant(value, organizationId);
  const id = canonicalId(mirrorString(value, 'id', 'workflow'));
  // Both sides are compared in canonical form, so that another spelling of the id passes, but a
  // record of a different workflow does not.
  if (id !== canonicalId(workflowId)) throw new MirrorMiss('workflow identity');
  return {
    id,
    value,
    board: isBoardWorkflow(value, 'workflow'),
    archived: isSet(value, 'archived_at'),
    completed: isSet(value, 'completed_at'),
  };
}

/** Without tasks a board costs less, and its copy need not hold them. */
export function mirroredBoards(
  { store, actor, readDefinition }: BoardRead,
  workflows: readonly MirroredWorkflow[],
  {
    cards,
    withTasks = true,
  }: { readonly cards?: ReadonlyMap<string, CacheRecordView>; readonly withTasks?: boolean } = {},
): ReadonlyMap<string, MirroredBoard> {
  // One workflow without a board fails the whole list. A caller for whom that is a normal case
  // must test the flag first, as boardContext does.
  if (workflows.some(({ board }) => !board)) throw new MirrorMiss('board workflow');
  const ids = workflows.map(({ id }) => id);
  const instances = store.recordsByIds('workflow_board_instances', ids);
  // Memberships are keyed by item and user together: workflow w1 and user u1 give "w1:u1".
  const memberId = (id: string) => `${id}:${canonicalId(actor.userId)}`;
  const members = store.recordsByIds('workflow_members', ids.map(memberId));
  // A page has already read its cards and passes them in, which saves a second lookup. Their map
  // must be keyed by canonical workflow id, because that is how they are fetched below.
  const cardRecords = cards ?? store.recordsByIds('workflow_cards', ids);
  // Null says that tasks were not asked for. This differs from a map that lacks an entry, which is
  // an error below.
  const taskRecords = withTasks ? store.recordsForWorkflows('tasks', ids) : null;
  return new Map(
    workflows.map((workflow) => {
      const { id } = workflow;
      const { organizationId } = actor;
      const instance = mirroredBoardInstance(instances.get(id), id, organizationId, readDefinition);
      const role = roleOf(members.get(memberId(id)), organizationId);
      // Instance and membership have been checked by now, so that leaving out the tasks does not
      // loosen those checks.
      if (!taskRecords) return [id, { workflow, instance, role, tasks: [], taskStates: new Map() }];
      const records = taskRecords.get(id);
      // An item without tasks needs an empty list here. No entry at all ends the read, since the
      // board would otherwise look as if it had no tasks.
      if (!records) throw new MirrorMiss('aggregate bound');
      const tasks = records.map((record) => mirroredBoardTask(record, id, organizationId));
      const card = cardRecords.get(id);
      // The coverage gets all tasks, superseded ones included, so the filter has to come after it.
      // If it yields nothing, the map stays empty and no task counts as ready.
      const states = mirroredTaskCoverage({ workflowId: id, organizationId, card, board: instance, tasks });
      const current = tasks.filter(({ supersededByTaskId }) => supersededByTaskId === null);
      return [id, { workflow, instance, role, tasks: current, taskStates: states ?? new Map() }];
    }),
  );
}

/**
 * Without a membership record the whole read fails, so that rights are never worked out from a
 * blank role.
 */
function roleOf(record: CacheRecordView | undefined, organizationId: string): string {
  if (!record) throw new MirrorMiss('actor membership');
  const member = mirrorObject(record.payload, 'workflow member');
  assertMirrorTenant(member, organizationId);
  return mirrorString(member, 'role', 'workflow member');
}

/**
 * Expects workflowId in canonical form, since only the payload's side is converted. The ownerId
 * comes out canonical, but the reviewerId stays as stored and must pass through canonicalId where
 * it is used.
 */
function mirroredBoardTask({ payload }: CacheRecordView, workflowId: string, organizationId: string) {
  const task = mirrorObject(payload, 'task');
  assertMirrorTenant(task, organizationId);
  const text = (key: string) => mirrorString(task, key, 'task');
  const textOrNull = (key: string) => mirrorNullableString(task, key, 'task');
  if (canonicalId(textOrNull('workflow_id') ?? '') !== workflowId) throw outsideWorkflow();
  const nodeId = textOrNull('workflow_node_id');
  // Later steps use the node as an object key and to find the column, so a task without one cannot
  // be placed.
  if (nodeId === null) throw new MirrorMiss('task node');
  return {
    id: canonicalId(text('id')),
    nodeId,
    supersededByTaskId: textOrNull('superseded_by_task_id'),
    title: text('title'),
    status: text('status'),
    ownerId: canonicalId(text('owner_id')),
    reviewerId: textOrNull('reviewer_id'),
    waiting: isSet(task, 'retry_at'),
    execution: text('execution_type'),
    runStatus: textOrNull('run_status'),
    executionError: textOrNull('execution_error'),
    archived: isSet(task, 'archived_at'),
    createdAt: timestampMicros(task['created_at'], 'task.created_at'),
    updatedAt: timestampMicros(task['updated_at'], 'task.updated_at'),
  };
}

type ContextRequest = Extract<WorkflowBoardRequest, { action: 'context' }>;

/** All that the detail view of an item shows. Null for what stands on no board. */
export function boardContext(read: BoardRead, request: ContextRequest) {
  const { store, actor } = read;
  // A task id takes precedence, and the workflowId of the request is then ignored. A task that
  // belongs to no workflow leads to null, not to an error.
  const workflowId = request.taskId === null ? request.workflowId : workflowOfTask(read, request.taskId);
  if (workflowId === null) return null;
  const id = canonicalId(workflowId);
  const workflow = mirroredWorkflow(store.record('workflows', id), id, actor);
  if (!workflow.board) return null;
  const board = mirroredBoards(read, [workflow]).get(id);
  if (!board) throw new MirrorMiss('board');
  // When two current tasks share a node, the maps by node below keep the later one in the list,
  // which is the one changed last.
  const { instance, role, tasks } = board;
  const { value, definition, nodeStates } = instance;
  // Completion stops editing but not managing: for a manager, a completed item that is not
  // archived gives editable false and manage true. Archiving stops both.
  const { archived, completed } = workflow;
  return {
    workflowId: mirrorString(value, 'workflow_id', 'board instance'),
    branchId: mirrorString(value, 'branch_id', 'board instance'),
    revision: mirrorInteger(value, 'revision', 'board instance'),
    stateId: mirrorString(value, 'state_id', 'board instance'),
    definition: definition.value,
    data: value['entity_data'] ?? null,
    snapshot: value['initial_entity'] ?? null,
    selectedTasks: value['selected_tasks'] ?? null,
    nodeStates,
    taskIds: Object.fromEntries(tasks.map((task) => [task.nodeId, task.id])),
    taskTitles: Object.fromEntries(tasks.map((task) => [task.nodeId, task.title])),
    editable: !archived && !completed && (role === 'manager' || role === 'editor'),
    manage: !archived && role === 'manager',
    currentUserId: canonicalId(actor.userId),
    stateOwnerIds: stateOwners(board),
  };
}

/**
 * Returns the id as stored, so the caller has to make it canonical. The tenant is checked before
 * the id is handed out.
 */
function workflowOfTask({ store, actor }: BoardRead, taskId: string): string | null {
  const record = store.record('tasks', canonicalId(taskId));
  if (!record) throw new MirrorMiss('context task');
  const task = mirrorObject(record.payload, 'task');
  assertMirrorTenant(task, actor.organizationId);
  return mirrorNullableString(task, 'workflow_id', 'task');
}

/** By column: who owns or reviews the item's tasks there. */
function stateOwners({ instance, tasks }: MirroredBoard): Readonly<Record<string, readonly string[]>> {
  const { nodes, stateIds } = instance.definition;
  // A task whose node is not in the definition finds no column here and so counts for none.
  const columns = new Map(nodes.map(({ id, stateId }) => [id, stateId]));
  return Object.fromEntries(
    stateIds.map((stateId) => {
      const people = tasks
        .filter(({ nodeId }) => columns.get(nodeId) === stateId)
        .flatMap(({ ownerId, reviewerId }) =>
          reviewerId === null ? [ownerId] : [ownerId, canonicalId(reviewerId)],
        );
      // A person with several roles in a column is listed once, and sorting makes the result
      // independent of task order. A task owned by b and reviewed by a, plus one owned by a, gives
      // [a, b]; a column without tasks gives an empty list.
      return [stateId, [...new Set(people)].toSorted(compareCodeUnits)];
    }),
  );
}

/**
 * Only a missing key, undefined and null count as not set. Values such as false, 0 or an empty
 * text count as set.
 */
export function isSet(row: PlainRecord, key: string): boolean {
  return (row[key] ?? null) !== null;
}
