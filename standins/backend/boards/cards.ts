/*
 * Answers the read requests for one board: its shape with a count for each column, and its cards
 * page by page, either over the board or within one column. A request is first reduced to a place
 * and filters, which the card query turns into rows; each row of a page then becomes a view that
 * joins the card with its workflow, board and current tasks. Both kinds of page fetch one row
 * beyond the limit, so the surplus row alone tells whether another page follows. They differ in
 * how they resume: one by a cursor text tied to its search, the other by a plain workflow id.
 */
import { createHash } from 'node:crypto';
import type { WorkflowEntityData } from '../../../main/contracts/boards/definition.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import type { NodeState, TaskRow } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import { boardOf, findTemplate } from './branches.ts';
import {
  type CardLifecycle,
  type CardPosition,
  type CardRow,
  countCards,
  firstCard,
  listCards,
} from './card-query.ts';
import { roleIn } from './items.ts';
import { currentTasks, definitionOf } from './progress.ts';

type Request<Action extends WorkflowBoardRequest['action']> = Extract<
  WorkflowBoardRequest,
  { action: Action }
>;

/** Counts say "more than 50" with this figure. */
export const COUNT_CAP = 51;

/**
 * An id without a profile still gives a person, named "Member", so a missing row never breaks a
 * list of owners.
 */
export const personOf = (store: RowStore, id: string) => ({
  id,
  name: store.find('profiles', id)?.display_name ?? 'Member',
});

/**
 * An explicit lifecycle wins over the archived flag. With neither, open, completed and archived
 * items are not told apart and the result is "all".
 */
const lifecycleOf = (request: Request<'pipeline' | 'cards'>): CardLifecycle =>
  request.lifecycle ?? (request.archived ? 'archived' : 'all');

/** What a board looks like and how many items stand in each column. Nothing while it has no items. */
export function pipeline(context: Context, organizationId: string, request: Request<'pipeline'>) {
  const { store } = context;
  const { branchId, projectId } = request;
  const place = { organizationId, branchId, projectId };
  // Only the place is used here, not the search text or owner, so a search without hits still
  // shows the columns. The first card also decides which board's definition is read.
  const first = firstCard(context, place);
  const board = first && store.find('workflow_board_instances', first.workflow_id);
  const template = findTemplate(context, organizationId, 'library_branch_id', branchId);
  if (!board || !template) return {};
  const definition = definitionOf(board);
  // The template's own board replaces only what is shown. The counts below still run over the
  // states of the first card's board, and that definition also steps in when the template has
  // none.
  const shown = (request.includeEntityDefinition === true && boardOf(template)) || definition;
  const lifecycle = lifecycleOf(request);
  // The column counts follow the search and the owner, whereas activeCount uses the bare place and
  // stays the same while somebody searches. Asking for active items with includeCompleted widens
  // the column counts to "all".
  const counted = {
    ...place,
    query: request.query,
    ownerId: request.ownerId,
    lifecycle: lifecycle === 'active' && request.includeCompleted === true ? ('all' as const) : lifecycle,
  };
  return {
    pipeline: {
      workflowId: board.workflow_id,
      branchId: template.library_branch_id,
      branchTitle: template.title,
      entityName: shown.entity.name,
      entityIcon: shown.entity.icon,
      activeCount: countCards(context, { ...place, lifecycle: 'active' }, COUNT_CAP),
      definition: shown,
      counts: Object.fromEntries(
        definition.states.map(({ id }) => [id, countCards(context, { ...counted, stateId: id }, COUNT_CAP)]),
      ),
    },
  };
}

/**
 * The lifecycle "active" is read as "all" here, so completed cards stay in the list; anything else
 * reads the archived ones.
 */
export function pipelinePage(context: Context, organizationId: string, request: Request<'pipeline.page'>) {
  const { branchId, projectId, lifecycle, query, stateId, ownerId, limit } = request;
  const scope = cursorScope(organizationId, request);
  const cards = listCards(
    context,
    {
      organizationId,
      branchId,
      projectId,
      query,
      stateId,
      ownerId,
      lifecycle: lifecycle === 'active' ? 'all' : 'archived',
    },
    request.after === null ? null : readCursor(request.after, scope),
    limit + 1,
  );
  // With a limit of 20, up to 21 rows arrive. The 21st is cut off and only proves that more
  // follow, and the cursor is built from the 20th, the last one shown.
  const page = cards.slice(0, limit);
  const last = page.at(-1);
  const details = {
    footers: request.omitFooterTask !== true,
    runState: request.includeTaskRunState === true,
  };
  return {
    page: {
      cards: page.map((card) => ({ ...cardView(context, card, details), stateId: card.state_id })),
      nextCursor: last && cards.length > limit ? cursorText(scope, positionOf(last)) : null,
    },
  };
}

/** The items of one column, for callers that page by item. */
export function columnCards(context: Context, organizationId: string, request: Request<'cards'>) {
  const { branchId, stateId, projectId, query, after, limit } = request;
  const place = { organizationId, branchId, stateId, projectId, query, lifecycle: lifecycleOf(request) };
  // An id that finds no card starts the list from the beginning. Otherwise the position comes from
  // the card as it stands now, including whether it has been completed since the last page.
  const previous = after === null ? undefined : context.store.find('workflow_cards', after);
  const cards = listCards(context, place, previous ? positionOf(previous) : null, limit + 1);
  const details = { footers: true, runState: request.includeTaskRunState === true };
  return {
    cards: cards.slice(0, limit).map((card) => {
      // These three are taken out of the view and put back only on request, since spreading false
      // adds no key.
      const { entity, createdAt, canArchive, ...view } = cardView(context, card, details);
      return {
        ...view,
        ...(request.includeEntityDefinition === true && { entity }),
        ...(request.includeCreatedAt === true && { createdAt }),
        ...(request.includeCardActions === true && { canArchive }),
      };
    }),
    nextCursor: cards.length > limit ? (cards[limit - 1]?.workflow_id ?? null) : null,
  };
}

const positionOf = (card: CardRow): CardPosition => ({
  completed: card.completed_at !== null,
  workflowId: card.workflow_id,
});

interface Details {
  readonly footers: boolean;
  readonly runState: boolean;
}

/**
 * Throws when the workflow or board row is missing, so one such card fails the whole page. Without
 * footers no tasks are loaded, which leaves footerTask null unconditionally.
 */
function cardView(context: Context, card: CardRow, { footers, runState }: Details) {
  const { store } = context;
  const workflow = store.find('workflows', card.workflow_id);
  const board = store.find('workflow_board_instances', card.workflow_id);
  if (!workflow || !board) throw refuse.notFound('workflow_not_found');
  const { entity } = definitionOf(board);
  const data = card.entity_data as WorkflowEntityData;
  const tasks = footers
    ? currentTasks(store, workflow.id).filter(({ archived_at: archived }) => archived === null)
    : [];
  const footer = footerTask(tasks, board.node_states, card);
  // Fields that are not visible are left out, and a visible one without a value is sent as null.
  // The attentionTaskIds key exists only when both footers and run state were asked for.
  return {
    workflowId: card.workflow_id,
    title: card.title,
    entity,
    createdAt: workflow.created_at,
    revision: card.revision,
    data: Object.fromEntries(
      entity.fields.filter(({ visible }) => visible).map(({ id }) => [id, data[id] ?? null]),
    ),
    completed: card.completed_at !== null,
    owners: card.owner_ids.toSorted().map((id) => personOf(store, id)),
    attention: card.attention,
    canArchive: workflow.archived_at === null && roleIn(context, workflow) === 'manager',
    footerTask: footer ? footerView(store, footer, runState) : null,
    ...(footers && runState && { attentionTaskIds: waitingOnPeople(tasks, board.node_states) }),
  };
}

/**
 * Oldest first; the id settles equal times, so the order does not depend on how the rows arrived.
 */
const byAge = (left: TaskRow, right: TaskRow): number =>
  left.created_at.localeCompare(right.created_at) || (left.id < right.id ? -1 : 1);

/**
 * Readiness belongs to the node, not to the task: a task in progress does not count while its node
 * is in another state.
 */
const isReady = (task: TaskRow, states: Readonly<Record<string, NodeState>>): boolean =>
  states[task.workflow_node_id ?? ''] === 'ready';

/** What the item waits for: what needs attention, else what is being done or is up next, else what was done last. */
function footerTask(
  tasks: readonly TaskRow[],
  states: Readonly<Record<string, NodeState>>,
  { attention, completed_at: completedAt }: CardRow,
): TaskRow | undefined {
  // The named task counts only if it is among the current, unarchived ones; otherwise the choice
  // goes on below.
  const urgent = attention && tasks.find(({ id }) => id === attention.taskId);
  if (urgent) return urgent;
  const running = tasks.filter((task) => isReady(task, states) && task.status === 'in_progress');
  const upNext = tasks.filter(
    (task) => isReady(task, states) && ['not_started', 'waiting'].includes(task.status),
  );
  // A running task wins over one that is up next even if it is younger: started from rows created
  // at 10:00 and 09:00, the running one of 10:00 is shown.
  if (completedAt === null) return running.toSorted(byAge)[0] ?? upNext.toSorted(byAge)[0];
  const done = tasks.filter(({ status }) => status === 'completed');
  // For a completed card the latest update wins, and of two updated at the same moment the older
  // task.
  return [...done, ...running].toSorted(
    (left, right) => right.updated_at.localeCompare(left.updated_at) || byAge(left, right),
  )[0];
}

/**
 * A task with a retry time is shown as waiting whatever its stored status. The owner is whoever
 * must act: for a review the reviewer, or the owner if there is no reviewer.
 */
function footerView(store: RowStore, task: TaskRow, runState: boolean) {
  const waitsOn = task.status === 'needs_review' ? (task.reviewer_id ?? task.owner_id) : task.owner_id;
  return {
    taskId: task.id,
    title: task.title,
    status: task.retry_at === null ? task.status : 'waiting',
    execution: task.execution_type,
    ...(runState && {
      runStatus: task.run_status,
      executionError: task.execution_error,
      owner: personOf(store, waitsOn),
    }),
  };
}

/**
 * An execution error counts under any status but completed and cancelled, so a task in progress
 * with an error is listed, while a completed one that still carries an old error is not.
 */
function waitingOnPeople(tasks: readonly TaskRow[], states: Readonly<Record<string, NodeState>>): string[] {
  return tasks
    .filter(
      (task) =>
        isReady(task, states) &&
        (['needs_input', 'needs_review', 'error'].includes(task.status) ||
          (task.execution_error !== null && !['completed', 'cancelled'].includes(task.status))),
    )
    .toSorted(byAge)
    .map(({ id }) => id);
}

/**
 * Shortens search text and filters to 32 hexadecimal characters inside the cursor.
 */
const md5 = (text: string) => createHash('md5').update(text).digest('hex');

/** What a page belongs to, so that its position is of no use to another search. */
function cursorScope(organizationId: string, request: Request<'pipeline.page'>) {
  const { branchId, lifecycle, query, stateId, ownerId } = request;
  // The key f exists only if a filter is set. The slash keeps the two filters apart: state "a"
  // alone hashes "a/", owner "a" alone hashes "/a". Ids are lowercased, so their spelling does not
  // end a list.
  const isFiltered = stateId !== undefined || ownerId !== undefined;
  return {
    b: branchId.toLowerCase(),
    ...(isFiltered && { f: md5(`${stateId?.toLowerCase() ?? ''}/${ownerId?.toLowerCase() ?? ''}`) }),
    l: lifecycle,
    o: organizationId,
    q: md5(query),
    v: 1,
  };
}

type CursorScope = ReturnType<typeof cursorScope>;

/** As the database writes JSON: keys in order, a space after each colon and comma. */
function cursorText(scope: CursorScope, { completed, workflowId }: CardPosition): string {
  // The position joins the scope before sorting, which gives the order b, c, f, i, l, o, q, v.
  // Readers compare this text, so order and spacing must stay the same for both sides.
  const members = Object.entries({ ...scope, c: completed, i: workflowId })
    .toSorted(([left], [right]) => (left < right ? -1 : 1))
    .map(([key, value]) => `"${key}": ${JSON.stringify(value)}`);
  return `{${members.join(', ')}}`;
}

function readCursor(text: string, scope: CursorScope): CardPosition {
  // Text that does not parse leaves this empty, and the type checks below then fail.
  let cursor: Readonly<Record<string, unknown>> = {};
  try {
    cursor = JSON.parse(text) as Readonly<Record<string, unknown>>;
  } catch {
    // Refused below, like one of another search.
  }
  const { c: completed, i: workflowId, ...of } = cursor;
  // Both texts are built with the same position, so they differ only if the scope does. A missing,
  // extra or changed scope key is refused, but the order of keys in the sent text does not matter.
  const fits =
    typeof completed === 'boolean' &&
    typeof workflowId === 'string' &&
    cursorText(of as CursorScope, { completed, workflowId }) === cursorText(scope, { completed, workflowId });
  if (!fits) throw refuse.argument('This page belongs to another list. Load the list again.');
  return { completed, workflowId };
}
