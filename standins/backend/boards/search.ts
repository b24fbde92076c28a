/*
 * Searches the stored workflow cards with one query and fills in each hit from the store. The
 * query does the filtering, the sight rules, the order and the paging, so that a page is cut from
 * rows the caller may see. Template, stage, owners and times are then looked up for the rows of
 * that page alone.
 */
import { WorkflowRunSearchRequestSchema } from '../../../main/contracts/boards/requests.ts';
import { assertMember, procedure, uuid } from '../procedures/procedure.ts';
import { read, type RowStore } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';
import { findTemplate } from './branches.ts';
import { personOf } from './cards.ts';
import { currentTasks, definitionOf } from './progress.ts';

/** Workflows by their words, stage and template, the newest first. */
export const SEARCH_PROCEDURES = {
  search_workflow_runs: procedure(
    { target_organization_id: uuid, request: WorkflowRunSearchRequestSchema },
    (context, { target_organization_id: organizationId, request }) => {
      assertMember(context, organizationId);
      const { store, sight } = context;
      const { templateId, stageId, projectId, includeCompleted, includeArchived, cursor, limit } = request;
      // An absent templateId lifts the branch filter by passing null. One that finds no template
      // passes a value other than null, so the filter stays on instead of returning every
      // template's workflows.
      const template = templateId && findTemplate(context, organizationId, 'id', templateId);
      // The creation time joined with the id serves as sort key and cursor, so workflows created
      // at the same moment still have a fixed order. The words are looked for in the title and in
      // the JSON text of the entity data, with both sides folded alike.
      const rows = store.database.all<{ payload: string; created: string }>(
        `SELECT card.payload, workflow.payload ->> '$.created_at' || ' ' || workflow.id AS created
         FROM records card JOIN records workflow ON workflow.collection = 'workflows' AND workflow.id = card.workflow_id
         WHERE card.collection = 'workflow_cards' AND card.organization_id = :organizationId
         AND ${seen('workflow_cards', 'card')}
         AND (:archived OR card.payload ->> '$.archived_at' IS NULL)
         AND (:completed OR card.payload ->> '$.completed_at' IS NULL)
         AND (:branchId IS NULL OR card.payload ->> '$.branch_id' = :branchId)
         AND (:stageId IS NULL OR card.payload ->> '$.state_id' = :stageId)
         AND (:projectId IS NULL OR workflow.project_id = :projectId)
         AND (fold(card.payload ->> '$.title') LIKE fold(:search)
           OR fold(card.payload -> '$.entity_data') LIKE fold(:search))
         AND (:cursor IS NULL OR created < :cursor)
         ORDER BY created DESC LIMIT :most`,
        {
          ...sight,
          organizationId,
          archived: Number(includeArchived),
          completed: Number(includeCompleted),
          branchId: templateId === undefined ? null : ((template && template.library_branch_id) ?? ''),
          stageId: stageId ?? null,
          projectId: projectId ?? null,
          search: `%${request.query}%`,
          cursor: cursor ?? null,
          most: limit + 1,
        },
      );
      // One row more than asked for is fetched to learn whether another page follows. With a limit
      // of 3 and 4 rows, three are shown and the third one's key becomes the cursor; the next page
      // starts strictly below it. With exactly 3 rows there is no cursor.
      const page = rows.slice(0, limit);
      return {
        runs: page.flatMap(({ payload }) => {
          const card = read<'workflow_cards'>(payload);
          const workflow = store.find('workflows', card.workflow_id);
          // A hit without its workflow is dropped, so a page can be shorter than the limit and
          // still have a next one.
          if (!workflow) return [];
          // These come from the workflow, not the card. If both are set, the status is 'archived'.
          const { archived_at: archivedAt, completed_at: completedAt } = workflow;
          const branch =
            card.branch_id === null
              ? undefined
              : findTemplate(context, organizationId, 'library_branch_id', card.branch_id);
          const board = store.find('workflow_board_instances', workflow.id);
          // The name is taken from the board's own definition. A workflow without a board has null
          // for its stage.
          const stage = board && definitionOf(board).states.find(({ id }) => id === board.state_id);
          return [
            {
              workflowRunId: workflow.id,
              title: card.title,
              templateId: branch?.id ?? null,
              templateTitle: branch?.title ?? null,
              stageId: stage?.id ?? null,
              stageName: stage?.name ?? null,
              status: archivedAt !== null ? 'archived' : completedAt !== null ? 'completed' : 'active',
              createdAt: workflow.created_at,
              completedAt,
              archivedAt,
              revision: card.revision,
              owners: ownersOfOpenWork(store, card.workflow_id).map((id) => personOf(store, id)),
              attention: card.attention,
            },
          ];
        }),
        nextCursor: rows.length > limit ? (page.at(-1)?.created ?? null) : null,
      };
    },
  ),
};

function ownersOfOpenWork(store: RowStore, workflowId: string): string[] {
  // Blocked and failed tasks count as open work too, so their owners are listed.
  const open = currentTasks(store, workflowId).filter(
    ({ status }) => status !== 'completed' && status !== 'cancelled',
  );
  // Each owner appears once, in the order of their first open task: Ana, Ben, Ana becomes Ana,
  // Ben.
  return [...new Set(open.map(({ owner_id: owner }) => owner))];
}
