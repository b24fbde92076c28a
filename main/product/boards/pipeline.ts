/*
 * Describes a pipeline from the local copy: its columns, its names and how many items stand where.
 * The columns come from the board of one chosen item, and since paging picks that item by the same
 * function, both work with the same columns. The metadata adds the branch's template and the
 * store's counts to it. The listings made here ignore the search text, so a query affects only the
 * counts by column. Records that are missing or contradict each other end in a MirrorMiss.
 */
import type { WorkflowBoardRequest } from '../../contracts/boards/requests.ts';
import { isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { WorkflowCardCursor, WorkflowCardQuery } from '../../local-data/cache.ts';
import {
  MirrorMiss,
  assertMirrorTenant,
  canonicalId,
  mirrorObject,
  mirrorString,
  mirroredBoardInstance,
  type MirroredBoardDefinition,
} from '../../local-data/mirrored-workflows.ts';
import { isSet, mirroredWorkflow, type BoardRead } from './mirrored-boards.ts';

/** Counts say "more than 50" with this figure. */
const PIPELINE_COUNT_CAP = 51;

/** Behind every unfinished card and before every finished one. */
const AFTER_UNCOMPLETED: WorkflowCardCursor = {
  completed: false,
  workflowId: 'ffffffff-ffff-8fff-bfff-ffffffffffff',
};

/** The cloud reads these as patterns or meets them in another spelling, so that its answer would differ. */
const NEEDS_CLOUD = /[%_\\"{}[\]:,]|[^\x00-\x7f]|^ /;

/**
 * A space matters only at the start: "plan b" can be answered locally, while " plan" and "50%"
 * cannot.
 */
export function searchNeedsCloud(query: string): boolean {
  return NEEDS_CLOUD.test(query);
}

interface RepresentativeBoard {
  readonly workflowId: string;
  readonly definition: MirroredBoardDefinition;
}

/** The first of all items started from a template: its board stands for theirs. */
export function representativeBoard(read: BoardRead, branchId: string): RepresentativeBoard {
  const { store, actor, readDefinition } = read;
  // Gathers up to four candidates: the first unfinished and the first finished card, each among
  // active and archived ones. Each is the lowest id of its group, so the lowest of them is the
  // lowest of all: 7, 3, 9 and 5 give 3.
  const ids: string[] = [];
  for (const lifecycle of ['active', 'archived'] as const) {
    // If a lifecycle has no unfinished cards, both starts find the same finished one. The id is
    // then collected twice, which does not change the lowest.
    for (const after of [null, AFTER_UNCOMPLETED]) {
      for (const card of listCards(read, { branchId, lifecycle, after, limit: 1 }).records) {
        const payload = ownCard(read, card.payload);
        // Only the card's side is converted, so callers must pass branchId in canonical form.
        if (canonicalId(mirrorString(payload, 'branch_id', 'workflow card')) !== branchId) {
          throw new MirrorMiss('card branch');
        }
        ids.push(canonicalId(mirrorString(payload, 'workflow_id', 'workflow card')));
      }
    }
  }
  const [id] = ids.toSorted(compareCodeUnits);
  if (id === undefined) throw new MirrorMiss('pipeline instance');
  if (!mirroredWorkflow(store.record('workflows', id), id, actor).board)
    throw new MirrorMiss('pipeline board');
  const record = store.record('workflow_board_instances', id);
  const { value, definition } = mirroredBoardInstance(record, id, actor.organizationId, readDefinition);
  // The instance is a separate record from the card and has to name the same branch itself.
  if (canonicalId(mirrorString(value, 'branch_id', 'board instance')) !== branchId) {
    throw new MirrorMiss('pipeline instance identity');
  }
  return { workflowId: id, definition };
}

/** What a board looks like and how many items stand in each column. */
export function pipelineMetadata(
  read: BoardRead,
  request: Extract<WorkflowBoardRequest, { action: 'pipeline' }>,
) {
  if (searchNeedsCloud(request.query)) throw new MirrorMiss('search query');
  const branchId = canonicalId(request.branchId);
  // An explicit lifecycle wins over the archived flag; with neither, all items count.
  const lifecycle = request.lifecycle ?? (request.archived ? 'archived' : 'all');
  const { workflowId, definition } = representativeBoard(read, branchId);
  const template = branchTemplate(read, branchId);
  // The template's board is shown only on request and if it has one. The counts stay keyed by the
  // columns of the representative board in either case.
  const shown = (request.includeEntityDefinition === true && templateBoard(template)) || definition.value;
  const entity = mirrorObject(shown['entity'], 'pipeline entity');
  const counts = read.store.countWorkflowCards({
    branchId,
    query: request.query,
    projectId: read.projectId,
    ownerId: request.ownerId,
    lifecycle: lifecycle === 'active' && request.includeCompleted === true ? 'all' : lifecycle,
    stateIds: definition.stateIds,
    cap: PIPELINE_COUNT_CAP,
  });
  return {
    workflowId,
    branchId,
    branchTitle: mirrorString(template, 'title', 'workflow template'),
    entityName: entity['name'] ?? null,
    entityIcon: entity['icon'] ?? null,
    activeCount: activeCardCount(read, branchId),
    definition: shown,
    counts: Object.fromEntries(definition.stateIds.map((id) => [id, cappedCount(counts, id)])),
  };
}

/**
 * Counts unfinished active cards, up to 51. It reads 50 and looks at one more only if needed: a
 * finished card at index 12 gives 12, while 50 unfinished ones give 51 or 50, depending on whether
 * the next is unfinished.
 */
function activeCardCount(read: BoardRead, branchId: string): number {
  const limit = PIPELINE_COUNT_CAP - 1;
  const isFinished = (payload: unknown) => isSet(ownCard(read, payload), 'completed_at');
  const { records, hasMore } = listCards(read, { branchId, lifecycle: 'active', after: null, limit });
  // Unfinished cards come first, so that the first finished one ends the count.
  const finished = records.findIndex(({ payload }) => isFinished(payload));
  if (finished !== -1) return finished;
  const last = records.at(-1);
  if (!hasMore || !last) return records.length;
  // No finished card was found up to here, so the last one is unfinished and completed is false in
  // its position.
  const after = { completed: false, workflowId: canonicalId(last.id) };
  const [next] = listCards(read, { branchId, lifecycle: 'active', after, limit: 1 }).records;
  return records.length + Number(next !== undefined && !isFinished(next.payload));
}

/**
 * Sets the empty query and the project in one place, so that a caller cannot list cards beyond the
 * project of the read.
 */
function listCards(read: BoardRead, query: Omit<WorkflowCardQuery, 'scope' | 'query' | 'projectId'>) {
  return read.store.listWorkflowCards({ ...query, query: '', projectId: read.projectId });
}

/**
 * Checks the tenant before a caller reads any field; the page uses it for its cards too.
 */
export function ownCard({ actor }: BoardRead, payload: unknown): PlainRecord {
  const card = mirrorObject(payload, 'workflow card');
  assertMirrorTenant(card, actor.organizationId);
  return card;
}

function branchTemplate({ templates, actor }: BoardRead, branchId: string): PlainRecord {
  const [record, another] = templates(branchId);
  // Exactly one template must exist for the branch. With two there would be no ground for choosing
  // one.
  if (!record || another) throw new MirrorMiss('workflow template');
  const template = mirrorObject(record.payload, 'workflow template');
  assertMirrorTenant(template, actor.organizationId);
  if (canonicalId(mirrorString(template, 'library_branch_id', 'workflow template')) !== branchId) {
    throw new MirrorMiss('workflow template branch');
  }
  return template;
}

/** The board that items started now would get. */
function templateBoard(template: PlainRecord): PlainRecord | null {
  // A template without a definition or settings is no error: null makes the caller fall back to
  // the representative board.
  if (!isSet(template, 'definition')) return null;
  const definition = mirrorObject(template['definition'], 'template definition');
  if (!isSet(definition, 'settings')) return null;
  const settings = mirrorObject(definition['settings'], 'template settings');
  return Object.hasOwn(settings, 'workflow_board')
    ? mirrorObject(settings['workflow_board'], 'template board')
    : null;
}

/**
 * A column the store does not mention counts as 0, and a negative or fractional figure is refused.
 * 12 stays 12, while 70 becomes 51.
 */
function cappedCount(counts: Readonly<Record<string, number>>, stateId: string): number {
  const count = counts[stateId] ?? 0;
  if (!isWholeNumberWithin(count, 0, Infinity)) throw new MirrorMiss('card count');
  return Math.min(count, PIPELINE_COUNT_CAP);
}
