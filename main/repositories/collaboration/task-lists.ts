/*
 * Lists tasks page by page, from the table or, for shared tasks, through a procedure. listTasks
 * checks its query, turns it into filters plus one optional either-or group, and picks an order
 * that also knows how to make the next cursor. A cursor pairs a sort value with a task's id, so it
 * fits only the order it came from. Bad input throws before the request is sent.
 */
import type { CloudTransport, SelectFilter, SelectOrder } from '../../cloud/transport.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { TaskPriority, DatabaseTaskStatus } from '../../contracts/work-items/records.ts';
import { mapTask, type TaskRecord } from '../mappers/task.ts';
import { TASK_COLUMNS } from '../shared/columns.ts';
import {
  assertPageLimit,
  callPage,
  cursorFrom,
  decodeCursor,
  mapPage,
  type CursorPayload,
  type Page,
  type PageRequest,
} from '../shared/paging.ts';
import { equals } from '../shared/reads.ts';
import { invalidArgument } from '../shared/replies.ts';
import { isTaskStatus } from '../shared/row-schemas.ts';
import { asText } from '../shared/row-values.ts';

/**
 * The most families that one query may name; 20 pass and 21 are refused.
 */
const MAX_TEMPLATE_FAMILIES = 20;
/** Stands in a cursor for the due date of a task that has none. */
export const NO_DUE_DATE = 'none';

export interface TaskListQuery {
  readonly organizationId: string;
  readonly page: PageRequest;
  /** The newest change first, or by deadline. */
  readonly orderBy?: 'due' | undefined;
  readonly archived?: boolean | undefined;
  /** Null for tasks outside any workflow. */
  readonly workflowId?: string | null | undefined;
  readonly ownerId?: string | null | undefined;
  readonly reviewerId?: string | null | undefined;
  /** Owner or reviewer. */
  readonly involvedId?: string | undefined;
  readonly priority?: TaskPriority | undefined;
  readonly projectId?: string | undefined;
  /** The lineage roots of the templates that the tasks came from. */
  readonly sourceTemplateFamilyIds?: readonly string[] | undefined;
  readonly statuses?: readonly DatabaseTaskStatus[] | undefined;
  /** Tasks that are archived or in one of these statuses. */
  readonly archivedOrStatuses?: readonly DatabaseTaskStatus[] | undefined;
}

export async function listTasks(
  transport: CloudTransport,
  query: TaskListQuery,
  signal?: AbortSignal,
): Promise<Page<TaskRecord>> {
  const limit = assertPageLimit(query.page.limit);
  const after = decodeCursor(query.page.after);
  // The sort column and the cursor maker come from one object, so the next cursor holds the value
  // that the rows were sorted by.
  const { column, ascending, nulls, cursorOf } = query.orderBy === 'due' ? byDeadline : byChange;
  // A cursor from the other order holds a change time where a due date belongs. It is refused
  // here, since comparing it with due_on would start the page at a wrong place.
  if (query.orderBy === 'due' && after && !isDueCursor(after)) {
    throw invalidArgument('Task due cursor is invalid.');
  }
  // The id breaks ties: tasks with the same due date or change time would otherwise have no fixed
  // order, and a page border among them could skip or repeat some. The cursor repeats the order's
  // column, direction and nulls because it must cut the rows exactly where the sort put them.
  const rows = await transport.select({
    table: 'tasks',
    columns: TASK_COLUMNS,
    limit,
    filters: taskFilters(query),
    anyOf: archivedOr(query) ?? involving(query),
    order: [
      { column, ascending, nulls },
      { column: 'id', ascending },
    ],
    cursor: after && {
      column,
      ascending,
      nulls,
      idColumn: 'id',
      id: after.id,
      value: after.value === NO_DUE_DATE ? null : after.value,
    },
    signal,
  });
  return mapPage('tasks', rows, limit, cursorOf, mapTask);
}

interface TaskOrder extends SelectOrder {
  readonly cursorOf: (row: PlainRecord) => CursorPayload;
}

const byChange: TaskOrder = { column: 'updated_at', ascending: false, cursorOf: cursorFrom('updated_at') };
const byDeadline: TaskOrder = {
  column: 'due_on',
  ascending: true,
  nulls: 'last',
  // A cursor's value must be text, so a null due date is written as 'none'; listTasks turns it
  // back into null when the cursor returns.
  cursorOf: ({ id, due_on: dueOn }) => ({
    id: asText(id, 'id'),
    value: dueOn === null ? NO_DUE_DATE : asText(dueOn, 'due_on'),
  }),
};

function isDueCursor({ value }: CursorPayload): boolean {
  return value === NO_DUE_DATE || /^\d{4}-\d{2}-\d{2}$/.test(value);
}

/**
 * Collects the conditions that narrow the list, starting with the organization, which is present
 * in each query.
 */
function taskFilters(query: TaskListQuery): readonly SelectFilter[] {
  const { archived, workflowId, projectId, sourceTemplateFamilyIds: families, statuses } = query;
  const filters = [equals('organization_id', query.organizationId)];
  // Null and undefined both add nothing, so a null ownerId does not ask for tasks without an
  // owner.
  const match = (column: string, value: string | null | undefined) => {
    if (value !== null && value !== undefined) filters.push(equals(column, value));
  };
  // True asks for a set archived_at, false for an empty one, and undefined leaves both kinds in.
  if (archived !== undefined) {
    filters.push({ column: 'archived_at', operator: archived ? 'not.is' : 'is', value: null });
  }
  // Here null has a meaning of its own, tasks without a workflow. The match below skips null, so
  // one workflow filter at most is added.
  if (workflowId === null) filters.push({ column: 'workflow_id', operator: 'is', value: null });
  match('workflow_id', workflowId);
  match('owner_id', query.ownerId);
  match('reviewer_id', query.reviewerId);
  match('priority', query.priority);
  if (projectId !== undefined && !isUuid(projectId)) throw invalidArgument('Task project is invalid.');
  match('project_id', projectId);
  if (families) {
    // An empty list is an error and does not mean all families; leave the field out for that.
    if (families.length < 1 || families.length > MAX_TEMPLATE_FAMILIES || !families.every(isUuid)) {
      throw invalidArgument('Task template families are invalid.');
    }
    filters.push({ column: 'source_lineage_root_id', operator: 'in', value: families });
  }
  if (statuses) filters.push(statusFilter(statuses));
  return filters;
}

function archivedOr({
  archivedOrStatuses,
  archived,
  statuses,
}: TaskListQuery): readonly SelectFilter[] | undefined {
  if (!archivedOrStatuses) return undefined;
  // Either filter would also apply to the whole list and cancel part of this choice: archived
  // false, for one, would remove the archived tasks asked for.
  if (archived !== undefined || statuses) {
    throw invalidArgument('Archived-or-status tasks cannot also filter by archive state or status.');
  }
  return [{ column: 'archived_at', operator: 'not.is', value: null }, statusFilter(archivedOrStatuses)];
}

function involving({ involvedId }: TaskListQuery): readonly SelectFilter[] | undefined {
  // For member 'm' this matches tasks whose owner or reviewer is 'm', which the plain filters
  // cannot express.
  return involvedId === undefined
    ? undefined
    : [equals('owner_id', involvedId), equals('reviewer_id', involvedId)];
}

function statusFilter(statuses: readonly DatabaseTaskStatus[]): SelectFilter {
  // The set drops unknown and repeated statuses, so a size below the list's length reveals either:
  // the same known status given twice makes a set of 1 against a length of 2, and throws.
  const known = new Set(statuses.filter(isTaskStatus));
  if (known.size === 0 || known.size !== statuses.length) {
    throw invalidArgument('Task statuses must be a non-empty set of known statuses.');
  }
  return { column: 'status', operator: 'in', value: statuses };
}

export interface SharedTaskQuery {
  readonly organizationId: string;
  readonly direction: 'received' | 'sent';
  readonly page: PageRequest;
  readonly projectId?: string | undefined;
}

export function listSharedTasks(
  transport: CloudTransport,
  { organizationId, direction, page, projectId }: SharedTaskQuery,
  signal?: AbortSignal,
): Promise<Page<TaskRecord>> {
  // The second procedure is used only when there is a project, and only then is target_project_id
  // sent; the first one is called without that argument.
  return callPage(
    transport,
    {
      procedure: projectId === undefined ? 'list_shared_tasks' : 'list_shared_tasks_v2',
      // Without a cursor both after values are null, which asks for the first page.
      input: (limit, after) => ({
        target_organization_id: organizationId,
        share_direction: direction,
        page_limit: limit,
        after_updated_at: after?.value ?? null,
        after_id: after?.id ?? null,
        ...(projectId !== undefined && { target_project_id: projectId }),
      }),
      orderColumn: 'updated_at',
      map: mapTask,
    },
    page,
    signal,
  );
}
