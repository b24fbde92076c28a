/*
 * Turns workflow records into the view that the window draws. mapWorkflow separates current tasks
 * from earlier runs, loads the people named in them, and works out which steps are ready and which
 * are closed. Board states, when there are any, decide readiness in place of the dependencies and
 * add to the closed steps. The count of closed steps then goes to workflowActions, which also asks
 * the permission rules what the member may do.
 */
import { taskRetryLimit } from '../../contracts/work-items/execution-preferences.ts';
import {
  requiredDependenciesSatisfied,
  taskMap,
  workflowClosureTaskIds,
} from '../../contracts/work-items/graph.ts';
import { taskHandoff } from '../../contracts/work-items/handoff.ts';
import {
  canPerformWorkflowAction,
  type WorkflowAction as RuleAction,
} from '../../contracts/work-items/permissions.ts';
import type { Actor, WorkflowRecord } from '../../contracts/work-items/records.ts';
import { currentTaskResolver, isCurrentTask } from '../../contracts/work-items/runs.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import type { WorkflowAction } from '../../contracts/product-api/primitives/index.ts';
import type { WorkflowNode } from '../../contracts/product-api/workflows/graph.ts';
import type { WorkflowView } from '../../contracts/product-api/workflows/views.ts';
import type { TaskRecord, WorkflowMembership } from '../../repositories/records.ts';
import type { ActiveMember } from '../context/context.ts';
import type { PeopleDisplay } from '../people/people.ts';
import { unavailablePerson } from '../people/display-person.ts';
import { attentionKindOf, publicTaskStatus, taskSkipView } from '../tasks/status.ts';
import type { WorkflowContent } from './aggregate.ts';

/**
 * Both lists admit undefined so that the result of a map lookup can be tested directly. A task
 * without a board state is in neither, so it is not ready by the board and not closed by it.
 */
const BOARD_PATH_STATES: readonly (string | undefined)[] = ['ready', 'done'];
const BOARD_CLOSED_STATES: readonly (string | undefined)[] = ['inactive', 'skipped'];

/**
 * Pairs the name a permission rule uses with the name the window uses. Rules are asked with the
 * first and the view carries the second, as with 'delete_task' and 'delete_tasks'.
 */
const ACTIONS: readonly (readonly [RuleAction, WorkflowAction])[] = [
  ['archive', 'archive'],
  ['complete', 'complete'],
  ['restore', 'restore'],
  ['update_structure', 'edit_structure'],
  ['update_metadata', 'edit_metadata'],
  ['manage_members', 'manage_members'],
  ['delete_task', 'delete_tasks'],
];

/** Whom the work-item rules judge. */
export function actorOf(
  { userId, membership }: ActiveMember,
  workflowMembership: WorkflowMembership | null,
): Actor {
  return { actorUserId: userId, organizationMembership: membership, workflowMembership };
}

export function workflowActions(
  workflow: WorkflowRecord,
  actor: Actor,
  totalTaskCount: number,
  finalTaskCount: number,
): ReadonlySet<WorkflowAction> {
  // A workflow without tasks is not over, although 0 equals 0. With three tasks, two final ones
  // are too few and three are enough.
  const isOver = totalTaskCount > 0 && finalTaskCount === totalTaskCount;
  // Being over matters to 'complete' alone; the other actions depend only on the permission rules.
  return new Set(
    ACTIONS.filter(
      ([rule]) => canPerformWorkflowAction(workflow, actor, rule) && (rule !== 'complete' || isOver),
    ).map(([, action]) => action),
  );
}

/** A workflow as the window draws it, with names for its people and what the member may do to it. */
export async function mapWorkflow(
  content: WorkflowContent,
  active: ActiveMember,
  directory: Pick<PeopleDisplay, 'loadPeople'>,
): Promise<WorkflowView> {
  const { workflow, tasks, memberships, boardNodeStates } = content;
  const current = tasks.filter(isCurrentTask);
  const earlier = tasks.filter((task) => !isCurrentTask(task));
  // One request covers members, owners and reviewers, because a task's owner or reviewer need not
  // be among the members. Tasks without a reviewer add nothing to the list.
  const people = await directory.loadPeople(active.organizationId, [
    ...memberships.map((member) => member.userId),
    ...tasks.map(({ ownerId }) => ownerId),
    ...tasks.flatMap(({ reviewerId }) => reviewerId ?? []),
  ]);
  const person = (id: string) => people.get(id) ?? unavailablePerson(id);
  // Null when the member has no part in this workflow; the rules then have only the organization
  // membership to go by.
  const own = memberships.find((member) => member.userId === active.userId) ?? null;
  // A set, so that a step closed both by the task rules and by the board counts once. If the rules
  // close one of three steps and the board marks that one and another as skipped, the size is 2,
  // not 3.
  const closed = new Set(workflowClosureTaskIds(current));
  for (const { id } of current) {
    if (BOARD_CLOSED_STATES.includes(boardNodeStates?.get(id))) closed.add(id);
  }
  const byId = taskMap(current);
  // Null states and a missing state differ: null falls back on the dependencies, while a map that
  // lacks the task makes it not ready.
  const isReady = (task: TaskRecord) =>
    boardNodeStates === null
      ? requiredDependenciesSatisfied(task, byId)
      : BOARD_PATH_STATES.includes(boardNodeStates.get(task.id));
  // Given all tasks, earlier runs included, so that a connection which still names an earlier run
  // can be led to the current one.
  const currentRun = currentTaskResolver(tasks);
  // Connections and action counts come from current tasks only. The earlierRuns key is left out
  // when there are none, and an outcome key other than 'error' is shown as 'completed'.
  return {
    id: workflow.id,
    title: workflow.title,
    description: workflow.description,
    completedAt: workflow.completedAt,
    archivedAt: workflow.archivedAt,
    revision: workflow.revision,
    graphRevision: workflow.graphRevision,
    members: memberships.map((member) => ({ ...person(member.userId), role: member.role })),
    nodes: current.map((task) => nodeView(task, person, isReady(task))),
    ...(earlier.length > 0 && { earlierRuns: earlier.map((task) => nodeView(task, person, false)) }),
    connections: current.flatMap((task) =>
      task.inputConnections.map(({ id, fromTaskId, required, outcomeKey }) => ({
        id,
        fromTaskId: currentRun(fromTaskId),
        toTaskId: task.id,
        required,
        outcomeKey: outcomeKey === 'error' ? 'error' : 'completed',
      })),
    ),
    allowedActions: workflowActions(workflow, actorOf(active, own), current.length, closed.size),
  };
}

/**
 * Used for current tasks and earlier runs alike. A task without a saved position is placed at the
 * origin, and the handoff's files are copied into a new array.
 */
function nodeView(task: TaskRecord, person: (id: string) => PersonView, ready: boolean): WorkflowNode {
  const { status } = task;
  // An earlier run counts as over whatever its status, so its last update is shown as its
  // completion time.
  const isOver = status === 'completed' || !isCurrentTask(task);
  const handoff = taskHandoff(task);
  return {
    id: task.id,
    revision: task.revision,
    title: task.title,
    description: task.description,
    instructions: task.instructions,
    status: publicTaskStatus(status),
    retryAt: task.retryAt,
    retryReason: task.retryReason,
    retryEnabled: taskRetryLimit(task.agentConfiguration) !== null,
    runStatus: task.runStatus,
    executionError: task.executionError,
    execution: task.executionType,
    priority: task.priority,
    owner: person(task.ownerId),
    reviewer: task.reviewerId === null ? null : person(task.reviewerId),
    scheduledFor: task.scheduledFor,
    dueOn: task.dueOn,
    position: task.position ?? { x: 0, y: 0 },
    ready,
    completedAt: isOver ? task.updatedAt : null,
    handoff: handoff && { ...handoff, files: [...handoff.files] },
    attentionKind: attentionKindOf(task),
    feedbackRequired: task.feedbackRequired,
    ...taskSkipView(task),
  };
}
