/*
 * Lists boards, workflows and templates across an organization, and describes single items
 * together with the board around them. The catalogue merges two sources, entries that have cards
 * and templates that have none, and only then searches, sorts and cuts its page, because a title
 * may come from the template instead of the card. The item lists take card rows and expand each
 * through one shared builder, which drops cards without a board. Counts are capped by the same
 * figure as on the board itself. Everything here only reads.
 */
import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import type { Context } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';
import { type TemplateRow, boardOf, findTemplate } from './branches.ts';
import { type CardRow, countCards, firstCard, listCards } from './card-query.ts';
import { COUNT_CAP, personOf } from './cards.ts';
import { findWorkflow, leads, roleIn } from './items.ts';
import { currentTasks, definitionOf } from './progress.ts';

type Request<Action extends WorkflowBoardRequest['action']> = Extract<
  WorkflowBoardRequest,
  { action: Action }
>;
type Branch = RowOf<'library_branches'>;

/**
 * The page size of both item lists, which callers cannot change.
 */
const MAX_ITEMS = 50;
/**
 * Applied before used templates are sorted out: if 150 of the first 200 by id are in use, 50
 * entries remain.
 */
const MAX_TEMPLATES = 200;
/**
 * A cancelled task counts as final just like a completed one.
 */
const OVER = new Set(['completed', 'cancelled']);

/**
 * Conditions on the card, placed into the query text by key. An archived card belongs to
 * "archived" even if it was completed before. "viewer" has the same condition as "active"; what
 * sets it apart is the assignment test added in usedEntries.
 */
const LIFECYCLES = {
  active: `card.payload ->> '$.archived_at' IS NULL AND card.payload ->> '$.completed_at' IS NULL`,
  viewer: `card.payload ->> '$.archived_at' IS NULL AND card.payload ->> '$.completed_at' IS NULL`,
  completed: `card.payload ->> '$.archived_at' IS NULL AND card.payload ->> '$.completed_at' IS NOT NULL`,
  archived: `card.payload ->> '$.archived_at' IS NOT NULL`,
};

/** Somebody who owns a task in the board or workflow that a card belongs to. */
const ASSIGNED = `EXISTS (SELECT 1 FROM records task WHERE task.collection = 'tasks'
  AND task.workflow_id = card.workflow_id AND task.payload ->> '$.owner_id' = :member
  AND task.payload ->> '$.superseded_by_task_id' IS NULL)`;

/** One entry for each board, each workflow without one, and, if asked for, each template nobody has used yet. */
export function catalogue(context: Context, organizationId: string, request: Request<'catalogue'>) {
  const { query, after, limit, catalogueSection: section } = request;
  // The section "empty" leaves out what is in use and "in_use" leaves out templates. Without a
  // section both come, though templates still need includeTemplates.
  const used = section === 'empty' ? [] : usedEntries(context, organizationId, request);
  const unused =
    request.includeTemplates === true && section !== 'in_use'
      ? unusedTemplates(context, organizationId, request)
      : [];
  const found = [...used, ...unused].filter(({ title }) => includesFolded(title, query));
  const sorted = found.toSorted(
    (left, right) => left.title.localeCompare(right.title, 'en') || (left.id < right.id ? -1 : 1),
  );
  // The entry after the given id comes first: found at index 4, the page starts at 5. An id that
  // is no longer in the list gives -1 + 1 = 0, so the list starts over.
  const start = after === null ? 0 : sorted.findIndex(({ id }) => id === after) + 1;
  const page = sorted.slice(start, start + limit);
  // The count covers all matches, not just this page, and stops at the cap.
  return {
    catalogue: page,
    catalogueCount: Math.min(sorted.length, COUNT_CAP),
    catalogueCursor: sorted.length > start + limit ? (page.at(-1)?.id ?? null) : null,
  };
}

function usedEntries(context: Context, organizationId: string, request: Request<'catalogue'>) {
  const { lifecycle, projectId, includeUnassigned } = request;
  // "viewer" turns the test round: it wants workflows in which the member has no current task.
  const assigned = lifecycle === 'viewer' ? `NOT ${ASSIGNED}` : ASSIGNED;
  // Assignment is tested for "viewer", and for "active" unless unassigned work is wanted too.
  // Completed and archived entries are listed without regard to it.
  const matters = lifecycle === 'viewer' || (lifecycle === 'active' && includeUnassigned !== true);
  // Cards of one branch form one group, represented by the lowest id that passed the conditions; a
  // card without a branch forms its own. Cards a and b on one branch and c on none give a and c. A
  // null project switches the project condition off.
  const rows = context.store.database.all<{ id: string }>(
    `SELECT min(card.id) AS id FROM records card WHERE card.collection = 'workflow_cards'
     AND card.organization_id = :organizationId AND ${seen('workflow_cards', 'card')} AND ${LIFECYCLES[lifecycle]}
     AND (:projectId IS NULL OR (
       SELECT project_id FROM records WHERE collection = 'workflows' AND id = card.workflow_id) = :projectId)
     ${matters ? `AND ${assigned}` : ''}
     GROUP BY coalesce(card.payload ->> '$.branch_id', card.id)`,
    { ...context.sight, organizationId, projectId: projectId?.toLowerCase() ?? null },
  );
  return rows.flatMap(({ id }) => catalogueEntry(context, organizationId, id, request));
}

/**
 * Gives a list of one entry, or an empty one if the workflow cannot be found, so that the caller
 * can flatten the result.
 */
function catalogueEntry(context: Context, organizationId: string, id: string, request: Request<'catalogue'>) {
  const { store } = context;
  const workflow = findWorkflow(context, organizationId, id);
  if (!workflow) return [];
  const tasks = currentTasks(store, id);
  const finalTaskCount = tasks.filter(({ status }) => OVER.has(status)).length;
  const members = store.list('workflow_members', { workflow_id: id });
  const branchId = store.find('workflow_cards', id)?.branch_id ?? null;
  // Without a branch there is no template: the entry then takes the workflow's own title and its
  // pipeline is null.
  const template =
    branchId === null ? undefined : findTemplate(context, organizationId, 'library_branch_id', branchId);
  const isOpen = workflow.archived_at === null && workflow.completed_at === null;
  // Completion needs at least one task, since 0 of 0 would otherwise count as all done. Two
  // completed tasks and a cancelled one make 3 of 3 and pass, provided the workflow is open and
  // the caller's role leads. Only two collaborators are named, but collaboratorCount covers them
  // all.
  return [
    {
      id,
      title: template?.title ?? workflow.title,
      description: workflow.description ?? '',
      revision: workflow.revision,
      completedAt: workflow.completed_at,
      archivedAt: workflow.archived_at,
      totalTaskCount: tasks.length,
      finalTaskCount,
      canComplete:
        isOpen && tasks.length > 0 && finalTaskCount === tasks.length && leads(roleIn(context, workflow)),
      collaborators: members.slice(0, 2).map(({ user_id: user }) => personOf(store, user)),
      collaboratorCount: members.length,
      unifiedWorkspace: workflow.settings?.['unified_workspace'] ?? null,
      pipeline: template ? summaryOf(context, organizationId, template, request.projectId) : null,
      templateBranchId: branchId,
      ...familyOf(context, organizationId, template, request),
    },
  ];
}

/**
 * Entries here carry the template's id, while used entries carry a workflow's id. Both kinds share
 * one sorted list and one cursor.
 */
function unusedTemplates(context: Context, organizationId: string, request: Request<'catalogue'>) {
  const { store, sight } = context;
  const templates = store.database
    .all<{ payload: string }>(
      `SELECT payload FROM records WHERE collection = 'workflow_templates' AND organization_id = :organizationId
       AND ${seen('workflow_templates', 'records')} ORDER BY id LIMIT :most`,
      { ...sight, organizationId, most: MAX_TEMPLATES },
    )
    .map(({ payload }) => read<'workflow_templates'>(payload));
  // With a project given, unused means without a card in that project, so a template used only
  // elsewhere still appears.
  return templates
    .filter(
      ({ library_branch_id: branchId }) =>
        firstCard(context, { organizationId, branchId, projectId: request.projectId }) === undefined,
    )
    .map((template) => ({
      id: template.id,
      title: template.title,
      description: template.description ?? '',
      revision: template.revision,
      completedAt: null,
      archivedAt: null,
      totalTaskCount: 0,
      finalTaskCount: 0,
      canComplete: false,
      collaborators: [],
      collaboratorCount: 0,
      pipeline: null,
      templateBranchId: template.library_branch_id,
      emptyTemplate: true,
      ...familyOf(context, organizationId, template, request),
    }));
}

/**
 * Null while the branch has no card in this place. Entity name and icon come from the first card's
 * board, not from the template.
 */
function summaryOf(
  context: Context,
  organizationId: string,
  template: TemplateRow,
  projectId: string | undefined,
) {
  const branchId = template.library_branch_id;
  const first = firstCard(context, { organizationId, branchId, projectId });
  const board = first && context.store.find('workflow_board_instances', first.workflow_id);
  if (!board) return null;
  const { entity } = definitionOf(board);
  return {
    branchId,
    workflowId: board.workflow_id,
    branchTitle: template.title,
    entityName: entity.name,
    entityIcon: entity.icon,
    activeCount: countCards(context, { organizationId, branchId, projectId, lifecycle: 'active' }, COUNT_CAP),
  };
}

/** The template with its other versions. */
function familyOf(
  context: Context,
  organizationId: string,
  template: TemplateRow | undefined,
  { includeTemplateFamilies, projectId }: Request<'catalogue'>,
) {
  // Three answers are kept apart: no key at all when families were not asked for, null when there
  // is no branch or no variant to show, and otherwise the variants.
  if (includeTemplateFamilies !== true) return {};
  const { store, caller } = context;
  const branch = template && store.find('library_branches', template.library_branch_id);
  if (!branch) return { templateFamily: null };
  const isOwn = ({ owner_user_id: owner, owner_organization_id: organization }: Branch) =>
    organization === null
      ? owner === caller.id
      : store.find('organization_members', `${organization}:${caller.id}`)?.role !== 'member';
  // The search goes by the shared lineage root, so the branch itself can be among its own
  // variants.
  const variants = store
    .list('library_branches', {
      lineage_root_id: branch.lineage_root_id,
      component_type: 'workflow_template',
    })
    .flatMap((variant) => {
      const content = findTemplate(context, organizationId, 'library_branch_id', variant.id);
      const { branch_kind: branchKind } = variant;
      // Left out are variants whose template cannot be found here, those scoped to a workflow, and
      // deleted ones.
      if (!content || branchKind === 'workflow_scoped' || variant.deleted_at !== null) return [];
      // A branch without a personal owner shows the owner of its template instead.
      const owner = variant.owner_user_id ?? content.owner_id;
      return [
        {
          branchId: variant.id,
          title: content.title,
          branchKind,
          ownerName: personOf(store, owner).name,
          revision: content.revision,
          createdAt: variant.created_at,
          canEdit: isOwn(variant),
          canDelete: isOwn(variant),
          canShare: true,
          pipeline: summaryOf(context, organizationId, content, projectId),
        },
      ];
    });
  return { templateFamily: variants.length > 0 ? { defaultBranchId: branch.id, variants } : null };
}

/** Items with everything around them, for whoever knows only their identifiers. */
export function summaries(context: Context, organizationId: string, { workflowIds }: Request<'summaries'>) {
  // The answer keeps the order of the request and silently drops ids without a findable workflow
  // or a card, so it can be shorter than the request. No project is passed on, so the counts cover
  // the whole board.
  return {
    items: workflowIds.flatMap((id) => {
      const visible = findWorkflow(context, organizationId, id);
      const card = visible && context.store.find('workflow_cards', visible.id);
      return card ? boardItem(context, card, undefined) : [];
    }),
  };
}

/** One item for each board. */
export function boards(context: Context, organizationId: string, request: Request<'list'>) {
  const { store, sight } = context;
  // Collects the branches that have at least one visible card in the wanted archive state. The
  // flag is passed as 0 or 1 because SQLite compares the condition's result as a number.
  const branches = store.database.all<{ id: string }>(
    `SELECT DISTINCT card.payload ->> '$.branch_id' AS id FROM records card
     WHERE card.collection = 'workflow_cards' AND card.payload ->> '$.branch_id' IS NOT NULL
     AND card.organization_id = :organizationId AND ${seen('workflow_cards', 'card')}
     AND (card.payload ->> '$.archived_at' IS NOT NULL) = :archived`,
    { ...sight, organizationId, archived: Number(request.archived) },
  );
  const { projectId, query, archived } = request;
  const lifecycle = archived ? ('archived' as const) : ('all' as const);
  // One card stands for each branch, and a branch disappears if none of its cards fits the project
  // and the search. Sorting by workflow id must match the cursor, which is compared by that same
  // id; the page is cut only afterwards.
  const cards = branches
    .flatMap(({ id: branchId }) =>
      listCards(context, { organizationId, branchId, projectId, query, lifecycle }, null, 1),
    )
    .toSorted((left, right) => (left.workflow_id < right.workflow_id ? -1 : 1))
    .filter((card) => request.after === null || card.workflow_id > request.after);
  return itemPage(context, cards, projectId);
}

export function boardItems(context: Context, organizationId: string, request: Request<'board'>) {
  const { branchId, stateId, projectId, query, archived, after } = request;
  // An id that finds no card gives no position, so the list starts from the beginning.
  const previous = after === null ? undefined : context.store.find('workflow_cards', after);
  const position = previous && {
    completed: previous.completed_at !== null,
    workflowId: previous.workflow_id,
  };
  const lifecycle = archived ? ('archived' as const) : ('all' as const);
  // A null stage means every column, which the card query expects as undefined.
  const place = { organizationId, branchId, projectId, query, lifecycle, stateId: stateId ?? undefined };
  return itemPage(context, listCards(context, place, position ?? null, MAX_ITEMS + 1), projectId);
}

/**
 * Expects up to one card more than a page holds. The cursor comes from the cards, not from the
 * finished items, so a page stays resumable even when cards without a board were dropped from it:
 * 51 cards, one of them dropped, give 49 items and a cursor.
 */
function itemPage(context: Context, cards: readonly CardRow[], projectId: string | undefined) {
  const page = cards.slice(0, MAX_ITEMS);
  return {
    items: page.flatMap((card) => boardItem(context, card, projectId)),
    nextCursor: cards.length > MAX_ITEMS ? (page.at(-1)?.workflow_id ?? null) : null,
  };
}

/**
 * Gives a list of one item, or an empty one for a card without a board. Stage, branch and data are
 * read from the board row, title and owners from the card.
 */
function boardItem(context: Context, card: CardRow, projectId: string | undefined) {
  const { store } = context;
  const board = store.find('workflow_board_instances', card.workflow_id);
  if (!board) return [];
  const definition = definitionOf(board);
  const { organization_id: organizationId, state_id: stateId } = board;
  const branchId = board.branch_id;
  // The project narrows both counts. stateCount takes in everything under "all" in this stage,
  // while activeCount covers the active items of all stages.
  const place = { organizationId, branchId, projectId };
  const template = findTemplate(context, organizationId, 'library_branch_id', branchId);
  return [
    {
      workflowId: card.workflow_id,
      branchId,
      title: card.title,
      branchTitle: template?.title ?? '',
      owners: card.owner_ids.map((id) => personOf(store, id)),
      attention: card.attention,
      entityName: definition.entity.name,
      entityIcon: definition.entity.icon,
      stateId,
      stateName: definition.states.find(({ id }) => id === stateId)?.name ?? '',
      stateCount: countCards(context, { ...place, stateId, lifecycle: 'all' }, COUNT_CAP),
      activeCount: countCards(context, { ...place, lifecycle: 'active' }, COUNT_CAP),
      data: board.entity_data,
      definition,
      completed: card.completed_at !== null,
      archived: card.archived_at !== null,
    },
  ];
}

/** Whether the columns of a template are fixed by its items, and what a new version must keep. */
export function templateStatus(
  context: Context,
  organizationId: string,
  { branchId }: Request<'template.status'>,
) {
  // No project is given here, so one card anywhere on the branch is enough to lock the definition.
  const first = firstCard(context, { organizationId, branchId });
  const board = first && context.store.find('workflow_board_instances', first.workflow_id);
  const template = findTemplate(context, organizationId, 'library_branch_id', branchId);
  // Once an item exists, its board's definition is the one to keep; before that the template's own
  // is used. If neither gives a plain record, boardCompatibility is left out.
  const definition = board ? definitionOf(board) : template && boardOf(template);
  return {
    definitionLocked: board !== undefined,
    ...(isPlainRecord(definition) && {
      boardCompatibility: { entity: definition.entity, states: definition.states },
    }),
  };
}
