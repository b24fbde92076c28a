/*
 * Turns the filter of a board into the payloads that ask for its columns, its cards and the
 * context of one item. A project is left out of a payload when none is chosen, rather than sent as
 * undefined. The cards of a stage come page by page: a cursor goes into the request, and the
 * answer yields the items and the cursor for the next request.
 */
import type { WorkflowPipelinePageCard } from '../../../main/contracts/boards/cards.ts';
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import type { PageSource } from '../../data/pages.ts';

export type Card = WorkflowPipelinePageCard;
/**
 * Picks the member of the union with this action, so that a payload with a missing or foreign
 * field does not compile.
 */
type Request<Action extends WorkflowBoardRequest['action']> = Extract<
  WorkflowBoardRequest,
  { readonly action: Action }
>;

/**
 * A stage of 120 cards takes at least three requests: 50, 50 and 20.
 */
const PAGE = 50;

export interface BoardFilter {
  /** Without one the items of every project count. */
  readonly projectId?: string | undefined;
  readonly branchId: string;
  readonly search: string;
  /** Only what the member works on. */
  readonly mine: boolean;
}

/** What the columns and cards of a board look like. */
export interface BoardShape {
  readonly entity: WorkflowBoardDefinition['entity'];
  readonly states: WorkflowBoardDefinition['states'];
  readonly nodes?: WorkflowBoardDefinition['nodes'];
  readonly counts: Readonly<Record<string, number>>;
}

/**
 * `mine` is not read here, so this request is the same with or without it; the card requests pass
 * it on.
 */
export const boardRequest = ({ projectId, branchId, search }: BoardFilter): Request<'pipeline'> => ({
  action: 'pipeline',
  ...(projectId !== undefined && { projectId }),
  branchId,
  query: search,
  archived: false,
  lifecycle: 'active',
  includeCompleted: true,
});

/** Tells whether the filter leaves any card in sight. */
export const firstCardRequest = ({
  projectId,
  branchId,
  search,
  mine,
}: BoardFilter): Request<'pipeline.page'> => ({
  action: 'pipeline.page',
  ...(projectId !== undefined && { projectId }),
  branchId,
  query: search,
  lifecycle: 'active',
  ...(mine && { mine }),
  after: null,
  limit: 1,
});

export const itemRequest = (workflowId: string | null): Request<'context'> => ({
  action: 'context',
  workflowId,
  taskId: null,
});

/** The cards of one stage, however many there are. */
export const CARDS: PageSource<'workflowBoards.request', BoardFilter & { readonly stateId: string }, Card> = {
  name: 'workflowBoards.request',
  request: ({ projectId, branchId, search, mine, stateId }, after) => ({
    action: 'pipeline.page',
    ...(projectId !== undefined && { projectId }),
    branchId,
    stateId,
    query: search,
    lifecycle: 'active',
    includeTaskRunState: true,
    ...(mine && { mine }),
    after,
    limit: PAGE,
  }),
  // An answer without a page counts as no items and a null cursor.
  read: ({ page }) => ({ items: page?.cards ?? [], nextCursor: page?.nextCursor ?? null }),
  idOf: ({ workflowId }) => workflowId,
};
