/*
 * Builds one page of a pipeline from the local copy in two steps. The first is synchronous: it
 * fixes the scope, reads and checks the cards, joins them with their boards and leaves people as
 * bare ids. The second waits for the names and puts them in. The same scope filters the store,
 * tests the cards and goes into the cursor, so that a position fits only the search it came from.
 * A card that fails a check ends the page with an error and is not dropped, since a gap would go
 * unnoticed.
 */
import { compareCards } from '../../contracts/boards/card-order.ts';
import type { WorkflowBoardRequest } from '../../contracts/boards/requests.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import type { CacheRecordView, WorkflowCardCursor } from '../../local-data/cache.ts';
import {
  MirrorMiss,
  canonicalId,
  mirrorInteger,
  mirrorObject,
  mirrorString,
  mirrorStringList,
} from '../../local-data/mirrored-workflows.ts';
import { unavailablePerson } from '../people/display-person.ts';
import { parsePipelinePageCursor, pipelinePageCursor, type PageScope } from './page-cursor.ts';
import {
  isSet,
  mirroredBoards,
  mirroredWorkflow,
  type BoardRead,
  type MirroredBoard,
  type MirroredBoardTask,
} from './mirrored-boards.ts';
import { ownCard, representativeBoard, searchNeedsCloud } from './pipeline.ts';

type PageRequest = Extract<WorkflowBoardRequest, { action: 'pipeline.page' }>;

/**
 * A ready task in one of these statuses waits on a person even without an execution error.
 */
const WAITS_ON_PERSON: readonly string[] = ['needs_input', 'needs_review', 'error'];
/**
 * In these statuses an execution error left on the task no longer calls for anyone.
 */
const OVER: readonly string[] = ['completed', 'cancelled'];

/**
 * A card that has passed the scope checks. Its position serves both to verify the order and to
 * write the next cursor.
 */
interface PageCard {
  readonly payload: PlainRecord;
  readonly stateId: string;
  readonly position: WorkflowCardCursor;
}

/**
 * The ids of people stand beside the card and not in it, because finishPipelinePage replaces them
 * with named persons.
 */
type DraftCard = ReturnType<typeof pipelinePageCard>;

/** A page that still lacks the names of its people. */
interface PageDraft {
  readonly cards: readonly DraftCard[];
  readonly nextCursor: string | null;
}

/**
 * Gives a draft without names, which finishPipelinePage has to complete. Throws a MirrorMiss when
 * the local copy cannot answer.
 */
export function pipelinePage(read: BoardRead, request: PageRequest): PageDraft {
  // Only this computer can pick out the member's own items.
  if (!request.mine && searchNeedsCloud(request.query)) throw new MirrorMiss('search query');
  const { store, actor } = read;
  const { query, limit, lifecycle, omitFooterTask = false, includeTaskRunState = false } = request;
  const scope = pageScope(read, request);
  // The scope has to be known first: a cursor written for another branch, query or filter is
  // refused here, so that paging never starts from a foreign position.
  const start = request.after === null ? null : parsePipelinePageCursor(request.after, scope);
  // This throws if the branch has no card to take a board from, so an empty pipeline ends in a
  // miss and not in an empty page.
  const { definition } = representativeBoard(read, scope.branchId);
  // Without a column in the scope, the undefined in the list matches for each id and all columns
  // stay. With one, only that column stays. The store gets either mineOf or ownerId, never both.
  const { records, hasMore } = store.listWorkflowCards({
    branchId: scope.branchId,
    lifecycle,
    query,
    stateIds: definition.stateIds.filter((id) => [undefined, canonicalId(id)].includes(scope.stateId)),
    after: start,
    limit,
    projectId: read.projectId,
    ...(scope.mineOf === undefined ? { ownerId: scope.ownerId } : { mineOf: scope.mineOf }),
  });
  // An empty page that claims more to come has no last card to write a cursor from, so the reader
  // could not go on.
  if (records.length > limit || (hasMore && records.length === 0)) throw new MirrorMiss('card page bound');
  const cards = records.map((record) => pageCard(read, record, scope, definition.stateIds));
  // Starting from the cursor, each card must come strictly after the one before. An equal position
  // fails too, which catches duplicates and a first card that the previous page already showed.
  let previous = start;
  for (const { position } of cards) {
    if (previous && compareCards(previous, position) >= 0) throw new MirrorMiss('card order');
    previous = position;
  }
  const ids = cards.map(({ position }) => position.workflowId);
  const workflowRecords = store.recordsByIds('workflows', ids);
  // The cards just read are passed along under canonical ids, and tasks are loaded only if the
  // footer needs them.
  const boards = mirroredBoards(
    read,
    ids.map((id) => mirroredWorkflow(workflowRecords.get(id), id, actor)),
    { cards: new Map(records.map((record) => [canonicalId(record.id), record])), withTasks: !omitFooterTask },
  );
  // The cursor names the last card of this page, not the first of the next: with 20 cards and more
  // to come it holds the position of the 20th.
  const last = cards.at(-1);
  return {
    cards: cards.map((card) => {
      const board = boards.get(card.position.workflowId);
      if (!board) throw new MirrorMiss('card board');
      return pipelinePageCard(card, board, !omitFooterTask, includeTaskRunState);
    }),
    nextCursor: hasMore && last ? pipelinePageCursor(scope, last.position) : null,
  };
}

/** Adds the people, in one call for the whole page. */
export async function finishPipelinePage(
  { cards, nextCursor }: PageDraft,
  loadPeople: (ids: readonly string[]) => Promise<ReadonlyMap<string, PersonView>>,
) {
  // A missing footer owner becomes an empty list, which flat() removes: owners a and b without a
  // footer owner give [a, b, []] and then [a, b]. The set keeps a person on several cards from
  // being asked for twice.
  const ids = new Set(
    cards.flatMap(({ ownerIds, footerOwnerId }) => [...ownerIds, footerOwnerId ?? []].flat()),
  );
  // A page without people makes no call.
  const people = ids.size === 0 ? new Map<string, PersonView>() : await loadPeople([...ids]);
  const person = (id: string) => ({ id, name: displayName(people.get(id)) });
  return {
    page: {
      cards: cards.map(({ ownerIds, footerOwnerId, card }) => ({
        ...card,
        ...(card.footerTask !== null &&
          footerOwnerId !== null && { footerTask: { ...card.footerTask, owner: person(footerOwnerId) } }),
        owners: ownerIds.map(person),
      })),
      nextCursor,
    },
  };
}

/**
 * Someone absent from the loaded map and someone who carries the placeholder's name and initials
 * are both shown as 'Member'. The placeholder is made here only for this comparison.
 */
function displayName(person: PersonView | undefined): string {
  const unnamed = unavailablePerson('');
  return !person || (person.name === unnamed.name && person.initials === unnamed.initials)
    ? 'Member'
    : person.name;
}

/**
 * With mine set, the ownerId of the request is dropped. Ids are made canonical because the scope
 * is compared with the cursor's text, where another spelling of the same id would not match.
 */
function pageScope({ actor }: BoardRead, request: PageRequest): PageScope {
  const { branchId, lifecycle, query, stateId, ownerId, mine = false } = request;
  return {
    organizationId: canonicalId(actor.organizationId),
    branchId: canonicalId(branchId),
    lifecycle,
    query,
    stateId: stateId && canonicalId(stateId),
    ...(mine ? { mineOf: canonicalId(actor.userId) } : { ownerId: ownerId && canonicalId(ownerId) }),
  };
}

/** A card that the page asked for, and no other. */
function pageCard(
  read: BoardRead,
  record: CacheRecordView,
  scope: PageScope,
  stateIds: readonly string[],
): PageCard {
  const payload = ownCard(read, record.payload);
  const text = (key: string) => mirrorString(payload, key, 'workflow card');
  const workflowId = canonicalId(text('workflow_id'));
  const stateId = text('state_id');
  // The equality on archived_at works both ways: an archived page needs it set, an active page
  // needs it unset. The column is compared as spelled, so it must match the definition exactly.
  const fits =
    workflowId === canonicalId(record.id) &&
    canonicalId(text('branch_id')) === scope.branchId &&
    isSet(payload, 'archived_at') === (scope.lifecycle === 'archived') &&
    stateIds.includes(stateId);
  if (!fits) throw new MirrorMiss('card scope');
  return { payload, stateId, position: { completed: isSet(payload, 'completed_at'), workflowId } };
}

function pipelinePageCard(
  { payload, stateId, position }: PageCard,
  board: MirroredBoard,
  withFooter: boolean,
  withRunState: boolean,
) {
  const { completed, workflowId } = position;
  const { workflow, instance, role } = board;
  const attention = payload['attention'] ?? null;
  const attentionTaskId =
    attention === null
      ? null
      : canonicalId(mirrorString(mirrorObject(attention, 'card attention'), 'taskId', 'attention'));
  // Undefined covers both a footer that was not asked for and an item with no suitable task; the
  // card shows null for either.
  const footer = withFooter ? footerTask(board, attentionTaskId, completed) : undefined;
  const data = mirrorObject(payload['entity_data'], 'card entity data');
  // The definition decides which data leaves: hidden fields are left out, and a visible field
  // without a value becomes null.
  const { entityFields, value: definition } = instance.definition;
  return {
    ownerIds: mirrorStringList(payload, 'owner_ids', 'workflow card')
      .map(canonicalId)
      .toSorted(compareCodeUnits),
    footerOwnerId: footer && withRunState ? waitsOn(footer) : null,
    card: {
      stateId,
      workflowId,
      title: mirrorString(payload, 'title', 'workflow card'),
      revision: mirrorInteger(payload, 'revision', 'workflow card'),
      completed,
      data: Object.fromEntries(
        entityFields.filter(({ visible }) => visible).map(({ id }) => [id, data[id] ?? null]),
      ),
      attention,
      canArchive: !workflow.archived && role === 'manager',
      footerTask: footer ? footerView(footer, withRunState) : null,
      ...(withFooter && withRunState && { attentionTaskIds: attentionTaskIds(board) }),
      entity: definition['entity'] ?? null,
      createdAt: mirrorString(workflow.value, 'created_at', 'workflow'),
    },
  };
}

/**
 * A task with a retry time is shown as 'waiting' whatever its stored status. This changes only the
 * view, as the choice of the footer task uses the stored status.
 */
function footerView(task: MirroredBoardTask, withRunState: boolean) {
  const { id: taskId, title, status, waiting, execution, runStatus, executionError } = task;
  const shown = { taskId, title, status: waiting ? 'waiting' : status, execution };
  return withRunState ? { ...shown, runStatus, executionError } : shown;
}

/**
 * A review without a named reviewer falls back to the owner. Only the reviewer needs converting,
 * since the owner is already canonical.
 */
function waitsOn({ status, ownerId, reviewerId }: MirroredBoardTask): string {
  return status === 'needs_review' && reviewerId !== null ? canonicalId(reviewerId) : ownerId;
}

/** What the item waits for: what needs attention, else what is being done, else what was done last. */
function footerTask(
  { tasks, taskStates }: MirroredBoard,
  attentionTaskId: string | null,
  finished: boolean,
): MirroredBoardTask | undefined {
  // With no attention task the id is null and matches nothing. An urgent task qualifies in any
  // status and need not be ready.
  const isUrgent = ({ id }: MirroredBoardTask) => id === attentionTaskId;
  const isReady = ({ id }: MirroredBoardTask) => taskStates.get(id) === 'ready';
  const isRunning = (task: MirroredBoardTask) => isReady(task) && task.status === 'in_progress';
  const isUpNext = (task: MirroredBoardTask) =>
    isReady(task) && (task.status === 'not_started' || task.status === 'waiting');
  // For an unfinished item an urgent task wins over a running one, and that over one not started,
  // with the oldest first among equals. For a finished item the latest change decides after
  // urgency: of two completed tasks changed at 100 and 200, the second is taken.
  const [first] = tasks
    .filter((task) => {
      // Archiving outweighs even urgency.
      if (task.archived) return false;
      return isUrgent(task) || isRunning(task) || (finished ? task.status === 'completed' : isUpNext(task));
    })
    .toSorted(
      (left, right) =>
        Number(isUrgent(right)) - Number(isUrgent(left)) ||
        (finished ? right.updatedAt - left.updatedAt : Number(isRunning(right)) - Number(isRunning(left))) ||
        byAge(left, right),
    );
  return first;
}

/** The tasks that wait on a person, the oldest first. */
function attentionTaskIds({ tasks, taskStates }: MirroredBoard): readonly string[] {
  // An execution error alone is enough while the task is not over: a ready task in 'not_started'
  // with an error is listed, a cancelled one with an error is not.
  return tasks
    .filter(
      ({ id, archived, status, executionError }) =>
        !archived &&
        taskStates.get(id) === 'ready' &&
        (WAITS_ON_PERSON.includes(status) || (executionError !== null && !OVER.includes(status))),
    )
    .toSorted(byAge)
    .map(({ id }) => id);
}

/**
 * Tasks created at the same moment are ordered by id, so that the result does not depend on the
 * order of the store.
 */
function byAge(left: MirroredBoardTask, right: MirroredBoardTask): number {
  return left.createdAt - right.createdAt || compareCodeUnits(left.id, right.id);
}
