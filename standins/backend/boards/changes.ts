/*
 * Carries out the changes to an item on a board: editing its fields, moving it to another stage
 * and completing one of its tasks. Each request states what its writer saw, and a mismatch with
 * the stored rows is refused before the first write. Field edits, single or whole, end in one
 * shared save that validates, records history and refreshes the card. Moves and completions leave
 * the consequences for other nodes and tasks to the flow and task helpers.
 */
import type { WorkflowEntityData } from '../../../main/contracts/boards/definition.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import { assertMay, assertRevision, findTask } from '../procedures/task-access.ts';
import { changeTask } from '../procedures/task-changes.ts';
import type { TaskRow } from '../store/collections.ts';
import { checkValues, sameValue } from './fields.ts';
import { enter, outputOf, stageIndex } from './flow.ts';
import { recordEvent } from './history.ts';
import { type Item, findItem, findOpenItem } from './items.ts';
import { currentTasks, definitionOf, follow, positionOf, rewriteCard, runningNodes } from './progress.ts';

type Request<Action extends WorkflowBoardRequest['action']> = Extract<
  WorkflowBoardRequest,
  { action: Action }
>;

/**
 * Work that a takeover may reassign; a task that has got further keeps its owner.
 */
const UNSTARTED = new Set(['blocked', 'not_started']);

/** Changes single fields. Others may have changed the rest meanwhile, but nothing that the writer relied on. */
export function patchFields(context: Context, organizationId: string, request: Request<'entity.patch'>) {
  const item = findOpenItem(context, organizationId, request.workflowId);
  // Works on a copy, because saveFields finds the changed fields by comparing with the stored
  // object. Writing into that object would make every field look unchanged.
  const data = { ...(item.board.entity_data as WorkflowEntityData) };
  if (item.board.state_id !== request.before.stateId) throw refuse.stale('The item moved to another stage.');
  // For a change from A to B, a stored A is replaced, a stored B passes as already applied, so a
  // repeated request succeeds, and a stored C refuses the whole patch. Nothing is saved until the
  // loop has ended.
  for (const [id, { before, after }] of Object.entries(request.patch)) {
    const isApplied = sameValue(data[id], after);
    if (!isApplied && !sameValue(data[id], before)) {
      throw refuse.stale('Somebody else changed one of these fields. Look at the item again.');
    }
    data[id] = after;
  }
  return saveFields(context, item, data);
}

/**
 * Here the new data replaces the whole set, so any change in between counts as a conflict, unlike
 * in a patch.
 */
export function updateFields(context: Context, organizationId: string, request: Request<'entity.update'>) {
  const item = findOpenItem(context, organizationId, request.workflowId);
  assertVersion(item, request.before);
  return saveFields(context, item, request.after);
}

function saveFields(context: Context, { board }: Item, data: WorkflowEntityData) {
  const { fields } = definitionOf(board).entity;
  const before = board.entity_data as WorkflowEntityData;
  checkValues(fields, data);
  // Holds field names for the history, not ids. If it stays empty, nothing is saved or recorded,
  // though the values were still checked.
  const changed = fields.filter(({ id }) => !sameValue(before[id], data[id])).map(({ name }) => name);
  if (changed.length > 0) {
    // Must come before rewriteCard, which gets only the store and the id and so can see the new
    // values only once they are saved.
    context.store.save('workflow_board_instances', { workflow_id: board.workflow_id, entity_data: data });
    recordEvent(context, board.workflow_id, { kind: 'fields_changed', fields: changed });
    rewriteCard(context.store, board.workflow_id);
  }
  return { workflowId: board.workflow_id };
}

/**
 * The revision and the stage must both be as the writer saw them.
 */
function assertVersion({ board }: Item, before: Request<'move'>['before']): void {
  if (board.revision === before.revision && board.state_id === before.stateId) return;
  throw refuse.stale('Somebody else changed this item. Look at it again.');
}

export function move(context: Context, organizationId: string, request: Request<'move'>) {
  const { store, caller } = context;
  const { workflowId, stateId, takeover, origin } = request;
  const item = findOpenItem(context, organizationId, workflowId);
  assertVersion(item, request.before);
  // Refused before any write, so a failed takeover does not leave the item moved.
  if (takeover && item.role !== 'manager') throw refuse.notAllowed('Only a manager can take over tasks.');
  const { board } = item;
  const definition = definitionOf(board);
  const target = definition.states[stageIndex(definition, stateId)];
  if (!target) throw refuse.argument('This board has no such stage.');
  if (board.state_id === stateId) throw refuse.argument('The item is in this stage already.');
  const position = positionOf(board);
  // Forgets earlier route-backs on a copy, so that they do not count against the limit that enter
  // applies.
  const fresh = request.resetRouteBacks === true ? { ...position, routeBacks: {} } : position;
  // Works out the new progress without a result if the limit is reached. The refusal comes before
  // the history entry, so a rejected move leaves no trace there.
  const progress = enter(definition, fresh, stateId, runningNodes(currentTasks(store, workflowId)));
  if (!progress) throw refuse.state('This stage would send the item back once too often.');
  const fromStage = definition.states[stageIndex(definition, board.state_id)]?.name ?? null;
  recordEvent(context, workflowId, { kind: 'moved', fromStage, toStage: target.name }, origin);
  // Passes on the chosen stage first, followed by those that the progress entered.
  follow(context, board, progress, [stateId, ...progress.entered]);
  // Tasks are read again, since follow may have changed them. Only the chosen stage counts: with
  // one task in progress and one not started there, just the second goes to the caller.
  if (takeover) {
    const here = new Set(definition.nodes.filter((node) => node.stateId === stateId).map(({ id }) => id));
    for (const { id, status, workflow_node_id: node } of currentTasks(store, workflowId)) {
      if (here.has(node ?? '') && UNSTARTED.has(status)) store.save('tasks', { id, owner_id: caller.id });
    }
  }
  return { workflowId };
}

export function completeTask(context: Context, organizationId: string, request: Request<'task.complete'>) {
  const item = findItem(context, organizationId, request.workflowId);
  const task = findTask(context, request.taskId);
  // A task of another item is reported as not found.
  if (task.workflow_id !== item.workflow.id) throw refuse.notFound('task_not_found');
  const isReview = task.execution_type === 'agent_review';
  // An agent review needs the right to review, other tasks the right to complete.
  assertMay(context, task, isReview ? 'review' : 'complete');
  assertRevision(task, request.expectedRevision);
  if (item.board.node_states[task.workflow_node_id ?? ''] !== 'ready') {
    throw refuse.state('This task is not due yet, or over.');
  }
  const review = isReview ? reviewOf(context, task, request) : {};
  // Both the review and the output are worked out before changeTask runs, so a missing score or
  // decision refuses the request with the task untouched.
  changeTask(
    context,
    task,
    { ...review, status: 'completed', outcome_key: 'completed' },
    chosenOutput(context, item, task, request),
  );
  return { workflowId: item.workflow.id };
}

/**
 * The hash ties the verdict to the result that the reviewer saw. A score of 0 is kept, while an
 * empty comment is stored as null.
 */
function reviewOf({ clock, caller }: Context, task: TaskRow, request: Request<'task.complete'>) {
  const { score, comment, outputHash } = request;
  if (task.status !== 'needs_review') throw refuse.state('There is nothing to review yet.');
  if (outputHash !== task.output_hash) throw refuse.state('The result changed. Look at it again.');
  if (score === undefined && task.feedback_required) throw refuse.argument('This review needs a score.');
  return {
    review_score: score ?? null,
    review_comment: comment || null,
    reviewed_at: timestamp(clock.now()),
    reviewed_by: caller.id,
    reviewed_output_hash: outputHash ?? null,
  };
}

/** A decision is named by its output, or by the task that it leads to. */
function chosenOutput(
  { store }: Context,
  { board }: Item,
  task: TaskRow,
  { outputId, nextTaskId }: Request<'task.complete'>,
): string | undefined {
  // Undefined for anything but a task node with a decision. Such a node must match one of its
  // outgoing edges: if nextTaskId belongs to the node of the second edge, that edge's output is
  // taken. When it leads to no node, outputId decides.
  const definition = definitionOf(board);
  const node = definition.nodes.find(({ id }) => id === task.workflow_node_id);
  if (node?.kind !== 'task' || node.decision === 'none') return undefined;
  const ways = definition.edges.filter(({ from }) => from === node.id);
  const next = nextTaskId && store.find('tasks', nextTaskId)?.workflow_node_id;
  const way = ways.find((edge) => (next ? edge.to === next : outputOf(edge) === outputId));
  if (!way) throw refuse.state('output_required');
  return outputOf(way);
}
