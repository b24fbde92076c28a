/*
 * Composes a workflow with its tasks, memberships and board states from the local copy, and does
 * so completely or not at all. Each record is checked against the workflow id and the organization
 * before it is used, and a gap raises a miss that the exported functions turn into undefined or
 * null. The second export reads only the board states, for tasks that the caller already has, and
 * is more lenient about missing task records.
 */
import { compareCodeUnits } from '../../contracts/values/text.ts';
import {
  MirrorMiss,
  assertMirrorTenant,
  canonicalId,
  isBoardWorkflow,
  mirrorNullableString,
  mirrorObject,
  mirrorString,
  mirroredBoardInstance,
  mirroredTaskCoverage,
  outsideWorkflow,
  timestampMicros,
  unlessMissing,
  type MirroredWorkflowStore,
} from '../../local-data/mirrored-workflows.ts';
import { taskFromCache, workflowFromCache, workflowMembershipFromCache } from '../../local-data/records.ts';
import type { ActiveMember } from '../context/context.ts';
import type { ProductWorkflowAggregate } from '../reads/product-reads.ts';

type Member = Pick<ActiveMember, 'organizationId' | 'userId'>;

/** A workflow with all that its view shows. */
export interface WorkflowContent extends ProductWorkflowAggregate {
  /** By current task: how far its point of the board has come. Null without a board. */
  readonly boardNodeStates: ReadonlyMap<string, string> | null;
}

/** From the local copy; undefined when it cannot vouch for all of it. */
export function mirroredWorkflowAggregate(
  store: MirroredWorkflowStore,
  workflowId: string,
  member: Member,
): WorkflowContent | undefined {
  return unlessMissing(() => composeAggregate(store, workflowId, member));
}

function composeAggregate(store: MirroredWorkflowStore, workflowId: string, member: Member): WorkflowContent {
  // Ids are compared in canonical form throughout, so two spellings of one id do not count as
  // different workflows.
  const id = canonicalId(workflowId);
  const { organizationId, userId } = member;
  const record = store.record('workflows', id);
  if (!record) throw new MirrorMiss('workflow');
  const payload = mirrorObject(record.payload, 'workflow');
  assertMirrorTenant(payload, organizationId);
  const workflow = workflowFromCache(record);
  // The record was found under this id, but its content must name the same one.
  if (canonicalId(workflow.id) !== id) throw new MirrorMiss('workflow identity');
  const taskRecords = store.workflowRecords('tasks', id);
  const memberRecords = store.workflowRecords('workflow_members', id);
  // No answer differs from an empty one: a workflow with an empty list of tasks passes, while an
  // undefined list is a miss.
  if (!taskRecords || !memberRecords) throw new MirrorMiss('aggregate bound');

  const tasks = taskRecords.map((entry) => {
    const task = taskFromCache(entry);
    if (canonicalId(task.organizationId) !== canonicalId(organizationId)) throw outsideWorkflow();
    // One task without a workflow, or with another one, rejects the whole aggregate instead of
    // being left out.
    if (task.workflowId === null || canonicalId(task.workflowId) !== id) throw outsideWorkflow();
    const row = mirrorObject(entry.payload, 'task');
    return {
      task,
      nodeId: mirrorNullableString(row, 'workflow_node_id', 'task'),
      createdAt: timestampMicros(row['created_at'], 'task.created_at'),
    };
  });
  const memberships = memberRecords.map((entry) => {
    const row = mirrorObject(entry.payload, 'workflow member');
    assertMirrorTenant(row, organizationId);
    const membership = workflowMembershipFromCache(entry);
    if (canonicalId(membership.workflowId) !== id) throw outsideWorkflow();
    return { membership, createdAt: timestampMicros(row['created_at'], 'workflow member.created_at') };
  });
  // The member who asks must be among the memberships. An empty member list therefore ends here as
  // well.
  if (!memberships.some(({ membership }) => canonicalId(membership.userId) === canonicalId(userId))) {
    throw new MirrorMiss('actor membership');
  }
  // Compares the tasks found with the card and, for a board workflow, the board instance.
  // Superseded tasks are passed on too, with the id of the task that replaced them.
  const boardNodeStates = mirroredTaskCoverage({
    workflowId: id,
    organizationId,
    card: store.record('workflow_cards', id),
    board: isBoardWorkflow(payload, 'workflow')
      ? mirroredBoardInstance(store.record('workflow_board_instances', id), id, organizationId)
      : null,
    tasks: tasks.map(({ task, nodeId }) => ({
      id: task.id,
      nodeId,
      supersededByTaskId: task.supersededByTaskId,
    })),
  });
  // Both lists run from oldest to newest. Where two times are equal the difference is 0, and the
  // comparison of ids by code units decides, so the order does not depend on how the records were
  // stored.
  return {
    workflow,
    tasks: tasks
      .toSorted(
        (left, right) => left.createdAt - right.createdAt || compareCodeUnits(left.task.id, right.task.id),
      )
      .map(({ task }) => task),
    memberships: memberships
      .toSorted(
        (left, right) =>
          left.createdAt - right.createdAt ||
          compareCodeUnits(left.membership.userId, right.membership.userId),
      )
      .map(({ membership }) => membership),
    boardNodeStates,
  };
}

/** Lends a workflow that was read elsewhere what only the copy knows of its board. Null when it knows nothing. */
export function mirroredBoardNodeStates(
  store: MirroredWorkflowStore,
  workflowId: string,
  taskIds: readonly string[],
  { organizationId }: Member,
): ReadonlyMap<string, string> | null {
  const read = () => {
    const id = canonicalId(workflowId);
    const record = store.record('workflow_board_instances', id);
    if (!record) return null;
    const { nodeStates } = mirroredBoardInstance(record, id, organizationId);
    const nodes = new Map<string, string | null>();
    // Without task records the result is an empty map, not null. Null is left for a missing board
    // instance or a miss.
    for (const { id: taskId, payload } of store.workflowRecords('tasks', id) ?? []) {
      const row = mirrorObject(payload, 'task');
      assertMirrorTenant(row, organizationId);
      if (canonicalId(mirrorString(row, 'workflow_id', 'task')) !== id) throw outsideWorkflow();
      const isCurrent = mirrorNullableString(row, 'superseded_by_task_id', 'task') === null;
      const node = mirrorNullableString(row, 'workflow_node_id', 'task');
      // A superseded task keeps no node, so it does not take over the state of the point that its
      // successor now holds.
      nodes.set(canonicalId(taskId), isCurrent ? node : null);
    }
    // Keys keep the caller's spelling of each task id; only the lookup uses the canonical one. A
    // task whose node has no text state gets no entry.
    return new Map(
      taskIds.flatMap((taskId) => {
        const state = nodeStates[nodes.get(canonicalId(taskId)) ?? ''];
        return typeof state === 'string' ? [[taskId, state] as const] : [];
      }),
    );
  };
  return unlessMissing(read) ?? null;
}
