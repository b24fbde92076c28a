/*
 * Keeps the tasks, the board and the card of a workflow in step while work is finished. For a task
 * on a board, continueWorkflow has finish work out the new position, and follow stores it, adjusts
 * the tasks, closes the workflow at its end and rewrites the card. Without a board, openDependents
 * decides by the inputs of the tasks instead. Everything is read from and written to the row
 * store, so later steps rely on what earlier ones have saved.
 */
import { randomUUID } from 'node:crypto';
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import { readyToStart } from '../runs/starts.ts';
import type { RowOf, TaskRow, TaskStatus } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import { type Position, type Progress, finish, isAtEnd } from './flow.ts';
import { recordEvent } from './history.ts';

export type BoardRow = RowOf<'workflow_board_instances'>;

/**
 * 'error' is in this set and in OVER: a failed task no longer counts as running on the board, yet
 * its card still asks for somebody.
 */
const WAITS_ON_PERSON = new Set<TaskStatus>(['needs_input', 'needs_review', 'error']);
const UNSTARTED = new Set<TaskStatus>(['blocked', 'not_started']);
const OVER = new Set<TaskStatus>(['completed', 'cancelled', 'error']);

/** In the result data of a task that was skipped before its item reached it. */
export const SKIPPED_AHEAD = 'skipped_ahead';

/**
 * The cast checks nothing at run time, so whoever stores a board must store a valid definition.
 */
export const definitionOf = (board: BoardRow) => board.definition as unknown as WorkflowBoardDefinition;

export const positionOf = (board: BoardRow): Position => ({
  stateId: board.state_id,
  states: board.node_states,
  selections: board.selected_tasks,
  routeBacks: board.route_backs,
});

/**
 * A task that runs again gets a new row and the old one remains. Leaving out the superseded rows
 * keeps earlier runs from being counted, opened or shown as waiting.
 */
export const currentTasks = (store: RowStore, workflowId: string): TaskRow[] =>
  store
    .list('tasks', { workflow_id: workflowId })
    .filter(({ superseded_by_task_id: successor }) => successor === null);

/** The points of the board at which somebody is at work. */
export const runningNodes = (tasks: readonly TaskRow[]): ReadonlySet<string> =>
  new Set(
    tasks.flatMap(({ status, workflow_node_id: node }) =>
      node === null || UNSTARTED.has(status) || OVER.has(status) ? [] : [node],
    ),
  );

/** Carries on after a finished task: opens what waited for it and moves the item over its board. */
export function continueWorkflow(context: Context, task: TaskRow, selection?: string): void {
  const { store } = context;
  if (task.workflow_id === null) return;
  const board = store.find('workflow_board_instances', task.workflow_id);
  // A task that has no place on a board can't move an item, so its inputs alone decide what opens
  // next.
  if (!board || task.workflow_node_id === null) return openDependents(store, task.workflow_id);
  const definition = definitionOf(board);
  const node = definition.nodes.find(({ id }) => id === task.workflow_node_id);
  // Refused before anything is written here, so a missing choice leaves board and history
  // untouched.
  if (node?.kind === 'task' && node.decision !== 'none' && selection === undefined) {
    throw refuse.state('output_required');
  }
  // This reads the stored statuses. The finished task must be saved as over beforehand, or its own
  // node would still count as running.
  const running = runningNodes(currentTasks(store, task.workflow_id));
  const progress = finish(definition, positionOf(board), task.workflow_node_id, selection, running);
  // A null answer means that no new position exists. The return comes before the event and before
  // follow, so the item's stored position does not change.
  if (progress === null) {
    // The card stays where it is, and whoever decided sees why.
    store.save('tasks', {
      id: task.id,
      status: 'error',
      outcome_key: null,
      execution_error: 'route_back_limit_reached',
    });
    return;
  }
  // Recorded before follow, so that the history has the finished task ahead of the moves it
  // caused.
  recordEvent(context, task.workflow_id, { kind: 'tasks_finished', tasks: [task.title] });
  follow(context, board, progress, progress.entered);
}

/** The state of a task that was on offer while its workflow may have moved on. */
export function stateAfterOffer(store: RowStore, task: TaskRow): Partial<TaskRow> {
  // With a board, the state of the task's node decides; without one, all required inputs must be
  // completed. A task with no inputs, or with optional ones alone, is therefore open.
  const { workflow_id: workflowId, workflow_node_id: node, input_connections: inputs } = task;
  if (workflowId === null) return { status: 'not_started' };
  const board = store.find('workflow_board_instances', workflowId);
  const isDone = (id: string) => store.find('tasks', id)?.status === 'completed';
  const isOpen =
    board && node !== null
      ? board.node_states[node] === 'ready'
      : inputs.every(({ required, from_task_id: source }) => !required || isDone(source));
  return isOpen ? readyToStart(store, task) : { status: 'blocked' };
}

/** Opens every step whose inputs are there. */
export function openDependents(store: RowStore, workflowId: string): void {
  const tasks = currentTasks(store, workflowId);
  // Collected once before the loop, which is enough because the loop completes nothing. Opening
  // one task can't satisfy the inputs of another.
  const done = new Set(tasks.filter(({ status }) => status === 'completed').map(({ id }) => id));
  for (const task of tasks) {
    const { id, status, input_connections: inputs } = task;
    const satisfied = inputs.every(({ required, from_task_id: source }) => !required || done.has(source));
    // Tasks in any other status are left alone, so calling this twice does not reset work that has
    // begun.
    if (status === 'blocked' && satisfied) store.save('tasks', { id, ...readyToStart(store, task) });
  }
}

/** Stores where the item stands now and brings its tasks in line. `entered` are the columns whose work begins anew. */
export function follow(
  context: Context,
  board: BoardRow,
  progress: Progress,
  entered: readonly string[],
): void {
  const { store, clock } = context;
  const { workflow_id: workflowId } = board;
  const definition = definitionOf(board);
  const stageName = (stateId: string) => definition.states.find(({ id }) => id === stateId)?.name ?? null;
  // `entered` may start with columns whose move the caller records itself; the ones in
  // progress.entered must be its tail. Coming from A with entered B, C and progress.entered C, the
  // path is A, B, C and the loop starts at 3 - 1 = 2, recording just B to C. When both lists are
  // equal, each move is recorded.
  const path = [board.state_id, ...entered];
  for (let step = path.length - progress.entered.length; step < path.length; step += 1) {
    recordEvent(context, workflowId, {
      kind: 'moved_automatically',
      actor: null,
      fromStage: stageName(path[step - 1] ?? ''),
      toStage: stageName(path[step] ?? ''),
    });
  }
  // Saved before the tasks are changed, because finishAtEnd, rewriteCard and the repeated
  // continueWorkflow calls below read the board from the store again.
  store.save('workflow_board_instances', {
    workflow_id: workflowId,
    state_id: progress.stateId,
    node_states: progress.states,
    selected_tasks: progress.selections,
    route_backs: progress.routeBacks,
  });
  const columns = new Map(definition.nodes.map(({ id, stateId }) => [id, stateId]));
  const passed: TaskRow[] = [];
  for (const task of currentTasks(store, workflowId)) {
    const node = task.workflow_node_id ?? '';
    const state = progress.states[node];
    const { id, status } = task;
    // This test must come before the one for OVER. A task skipped ahead is completed as well, and
    // would otherwise be run again when its column is entered.
    if (status === 'completed' && task.result_data?.[SKIPPED_AHEAD] === true) {
      // Clearing the mark keeps the task from being collected a second time when continueWorkflow
      // leads back into this method.
      if (state === 'ready') passed.push(store.save('tasks', { id, result_data: null }));
    } else if (OVER.has(status) && entered.includes(columns.get(node) ?? '')) {
      // Work that was over in a column entered anew gets a fresh row, open at once if its node is
      // ready and blocked until then if not.
      runAgain(store, task, board.state_id, state === 'ready' ? 'not_started' : 'blocked');
    } else if (state === 'ready' && status === 'blocked') {
      store.save('tasks', { id, ...readyToStart(store, task) });
    } else if (state === 'pending' && status === 'not_started') {
      // Takes back an offer that nobody has taken up. A task already begun has another status and
      // keeps it.
      store.save('tasks', { id, status: 'blocked' });
    } else if (state === 'skipped' && UNSTARTED.has(status)) {
      // A task the item has passed by counts as completed, with the reason stored beside it. Begun
      // work is not touched, even on a skipped node.
      store.save('tasks', {
        id,
        status: 'completed',
        outcome_key: 'completed',
        skipped_at: timestamp(clock.now()),
        skip_reason: `Moved to ${stageName(progress.stateId)}`,
      });
    }
  }
  // The order matters: the card copies completed_at from the workflow, so the workflow has to be
  // finished first.
  finishAtEnd(context, workflowId);
  rewriteCard(store, workflowId);
  // Comes last, since each call reads the stored position and may move the item again. Several
  // tasks skipped in a row are thus passed one after another.
  for (const task of passed) continueWorkflow(context, task);
}

/** Finishes an item that has reached its end. Work that somebody has begun on it is let through first. */
export function finishAtEnd({ store, clock, caller }: Context, workflowId: string): void {
  const board = store.find('workflow_board_instances', workflowId);
  if (!board || !isAtEnd(definitionOf(board), board.node_states)) return;
  // A failed task on a ready node still holds the item open; completed and cancelled ones do not.
  // Tasks on nodes that are not ready are ignored.
  const isOpen = currentTasks(store, workflowId).some(
    ({ status, workflow_node_id: node }) =>
      board.node_states[node ?? ''] === 'ready' && status !== 'completed' && status !== 'cancelled',
  );
  // A workflow that is not found gives undefined here, which also differs from null and ends the
  // call. One already finished keeps its first time and person.
  if (isOpen || store.find('workflows', workflowId)?.completed_at !== null) return;
  store.save('workflows', {
    id: workflowId,
    completed_at: timestamp(clock.now()),
    completed_by: caller.id,
  });
}

/**
 * A column missing from this list is not copied to the new run. Results and outcomes are left out
 * on purpose of a fresh start, so a new column of TaskRow has to be added here if a rerun should
 * keep it.
 */
const KEPT_BY_A_NEW_RUN = [
  'organization_id',
  'project_id',
  'workflow_id',
  'workflow_node_id',
  'title',
  'description',
  'instructions',
  'execution_type',
  'priority',
  'owner_id',
  'reviewer_id',
  'created_by',
  'due_on',
  'canvas_position',
  'agent_configuration',
  'guide_storage_reference',
  'feedback_required',
  'input_connections',
  'source_content_hash',
  'source_library_branch_id',
  'source_lineage_root_id',
  'source_revision',
] as const satisfies readonly (keyof TaskRow)[];

/** The earlier run stays as it was and names the one that took its place. */
function runAgain(store: RowStore, task: TaskRow, fromStateId: string, status: TaskStatus): void {
  const kept = Object.fromEntries(KEPT_BY_A_NEW_RUN.map((column) => [column, task[column]]));
  // The new row is saved first because the old one needs its id. After the second save,
  // currentTasks lists the new run in place of the old.
  const { id } = store.save('tasks', {
    ...kept,
    id: randomUUID(),
    ...(status === 'not_started' ? readyToStart(store, task) : { status }),
    rerun_from_state_id: fromStateId,
  });
  store.save('tasks', { id: task.id, superseded_by_task_id: id });
}

/**
 * Brings a workflow's card in line with its tasks and its board. Each change of either ends here. Card and board keep one
 * revision, since writers read it from either.
 */
export function rewriteCard(store: RowStore, workflowId: string): void {
  const workflow = store.find('workflows', workflowId);
  if (!workflow) return;
  const board = store.find('workflow_board_instances', workflowId);
  const tasks = currentTasks(store, workflowId);
  // The first waiting task in store order gives the card its notice; archived tasks are passed
  // over.
  const waiting = tasks.find(
    ({ status, archived_at: archived }) => archived === null && WAITS_ON_PERSON.has(status),
  );
  const content = {
    organization_id: workflow.organization_id,
    branch_id: board?.branch_id ?? null,
    state_id: board?.state_id ?? null,
    title: workflow.title,
    entity_data: board?.entity_data ?? {},
    attention: waiting ? { taskId: waiting.id, title: waiting.title, status: waiting.status } : null,
    total_task_count: tasks.length,
    archived_at: workflow.archived_at,
    completed_at: workflow.completed_at,
  };
  const card: Readonly<Record<string, unknown>> | undefined = store.find('workflow_cards', workflowId);
  // Compared as JSON because some values are objects and would differ by identity. Without a card
  // each column counts as changed, since undefined never equals the text of a value or of null.
  const changed = Object.entries(content).some(
    ([column, value]) => JSON.stringify(card?.[column]) !== JSON.stringify(value),
  );
  // Equal content is still written when the revisions differ. With the board at 6 and the card at
  // 5, the card must catch up.
  if (!changed && (!board || board.revision === card?.['revision'])) return;
  const { revision } = store.save('workflow_cards', {
    workflow_id: workflowId,
    ...content,
    revision: board?.revision ?? 0,
  });
  // Saving the card may answer a higher revision than the board had, say 5 against 4, and the
  // board is then raised to 5. The comparison keeps the board from ever being set back.
  if (board && revision > board.revision) {
    store.save('workflow_board_instances', { workflow_id: workflowId, revision });
  }
}
