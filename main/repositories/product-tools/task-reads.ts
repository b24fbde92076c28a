/*
 * Reads tasks, comments, member names and tool records for agents, in pages of bounded length. A
 * task search is turned into filters, read with one row to spare, checked against its
 * organization, and then joined with the owners' names. Comments come from the collaboration
 * module and are further limited by their size as JSON, which can end a page early or shorten a
 * single long comment. In both lists the cursor is built from stored values, so that the next page
 * starts right after the last item given out.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport, SelectFilter } from '../../cloud/transport.ts';
import { TaskOperationReceiptSchema, TaskToolContextSchema } from '../../contracts/templates/live-task.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { cutWhole, jsonSize } from '../../contracts/values/text.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { DATABASE_TASK_STATUSES, type DatabaseTaskStatus } from '../../contracts/work-items/records.ts';
import { listTaskComments as listComments } from '../collaboration/comments.ts';
import type { TaskComment } from '../mappers/task.ts';
import { loadProfiles } from '../organizations/members.ts';
import { checkedProjectId } from '../shared/argument-checks.ts';
import { cursorFrom, decodeCursor, encodeCursor, type Page } from '../shared/paging.ts';
import { invalidArgument } from '../shared/replies.ts';
import { rowMapper } from '../shared/row-mapper.ts';
import { shownStatus } from '../shared/row-schemas.ts';
import { asRevision, asText, asTextOrNull, asTimestamp, invalidRow, oneOf } from '../shared/row-values.ts';
import { equals } from '../shared/reads.ts';

const MAX_TASKS = 100;
const COMMENTS_PER_PAGE = 10;
/**
 * 131,072 bytes, held against the sum of the comments' JSON sizes. It can end a page before
 * `COMMENTS_PER_PAGE` is reached.
 */
const MAX_COMMENT_PAGE_BYTES = 128 * 1024;
/**
 * Has to cover every column that `mapListedTask` reads, as well as what `listTasks` takes from the
 * raw rows: `organization_id` for the scope check, `updated_at` and `id` for the cursor.
 */
const LISTED_COLUMNS = [
  'id',
  'organization_id',
  'title',
  'status',
  'workflow_id',
  'revision',
  'updated_at',
  'due_on',
  'owner_id',
];

export interface TaskSearch {
  readonly organizationId: string;
  /**
   * The `nextCursor` of the page before; it continues the same search, so the filters should stay
   * as they were.
   */
  readonly after?: string | null | undefined;
  readonly limit: number;
  readonly archived: boolean;
  readonly projectId?: string | undefined;
  readonly filters?: TaskSearchFilters | undefined;
}

export interface TaskSearchFilters {
  readonly taskTemplateId?: string | undefined;
  readonly workflowId?: string | undefined;
  readonly workflowNodeIds?: readonly string[] | undefined;
  readonly statuses?: readonly DatabaseTaskStatus[] | undefined;
  /** Text in the title. */
  readonly query?: string | undefined;
  /** A day: tasks that are due on it or before. */
  readonly dueUntil?: string | undefined;
}

const status = oneOf(DATABASE_TASK_STATUSES);

export interface ListedTask extends ReturnType<typeof mapListedTask> {
  readonly ownerName: string | null;
}
const mapListedTask = rowMapper({
  id: asText,
  organizationId: asText,
  title: asText,
  // The stored value is checked first and then translated, so an unknown status fails while
  // `sharing` comes out as `not_started`.
  status: (value, column) => shownStatus(status(value, column)),
  workflowId: asTextOrNull,
  revision: asRevision,
  updatedAt: asTimestamp,
  dueOn: asTextOrNull,
  ownerId: asText,
});

/** The newest change first. Earlier runs of a repeated workflow stage are left out. */
export async function listTasks(
  transport: CloudTransport,
  search: TaskSearch,
  signal?: AbortSignal,
): Promise<Page<ListedTask>> {
  signal?.throwIfAborted();
  const { organizationId, limit, archived, filters = {} } = search;
  // The limit may be 1 to 100, both included. `archived` is tested at run time too, because its
  // truthiness alone would pick one of two opposite filters.
  if (!isWholeNumberWithin(limit, 1, MAX_TASKS) || typeof archived !== 'boolean') {
    throw invalidArgument('Invalid task list options');
  }
  const after = decodeCursor(search.after);
  // The cursor comes back from the caller and is compared with `updated_at`, so anything but a
  // date and time with an offset is refused before a request is made.
  if (after && !OffsetDateTimeSchema.safeParse(after.value).success) {
    throw invalidArgument('Invalid task list cursor');
  }
  // This comes before the shortcut for an empty stage list, so an unknown template is reported as
  // not found even when the list could hold nothing anyway.
  const templateBranchId =
    filters.taskTemplateId === undefined
      ? undefined
      : await templateBranch(transport, filters.taskTemplateId, signal);
  if (filters.workflowNodeIds?.length === 0) return { items: [], nextCursor: null };
  const rows = await transport.select({
    table: 'tasks',
    columns: LISTED_COLUMNS,
    filters: taskFilters(search, templateBranchId),
    order: [
      { column: 'updated_at', ascending: false },
      { column: 'id', ascending: false },
    ],
    cursor: after && { ...after, column: 'updated_at', idColumn: 'id', ascending: false },
    // The one row more tells whether another page exists.
    limit: limit + 1,
    signal,
  });
  // A row of another organization fails the whole list instead of being filtered out, since it
  // means the scope of the query did not hold.
  if (rows.length > limit + 1 || rows.some((row) => row['organization_id'] !== organizationId)) {
    invalidRow('Task list crossed its scope');
  }
  const page = rows.slice(0, limit);
  // With a limit of 1 and two rows read, the first row is the page and also the cursor's source.
  // With one row or none, `last` is undefined and the paging ends. It is the raw row, not the
  // mapped task, so the time keeps its full precision.
  const last = rows.length > limit ? page.at(-1) : undefined;
  const tasks = page.map(mapListedTask);
  const owners = tasks.map(({ ownerId }) => ownerId);
  const nameOf = await memberNames(transport, organizationId, owners, signal);
  return {
    items: tasks.map((task) => ({ ...task, ownerName: nameOf(task.ownerId) })),
    nextCursor: last ? encodeCursor(cursorFrom('updated_at')(last)) : null,
  };
}

/** Null for whoever is no longer known. */
export async function memberNames(
  transport: CloudTransport,
  organizationId: string,
  userIds: readonly string[],
  signal?: AbortSignal,
): Promise<(userId: string) => string | null> {
  // Each person is asked for once, however many tasks they own, and an empty list causes no
  // request at all.
  const asked = [...new Set(userIds)];
  const profiles = asked.length > 0 ? await loadProfiles(transport, organizationId, asked, signal) : [];
  const names = new Map(profiles.map(({ userId, displayName }) => [userId, displayName]));
  return (userId) => names.get(userId) ?? null;
}

function taskFilters(
  { organizationId, archived, projectId, filters = {} }: TaskSearch,
  templateBranchId: string | undefined,
): readonly SelectFilter[] {
  const { workflowId, workflowNodeIds, statuses, query, dueUntil } = filters;
  // These three conditions hold for every search; the others are added just for the filters that
  // were given. Archived and current tasks are never mixed: the flag selects either a set or an
  // unset `archived_at`.
  const found: SelectFilter[] = [
    equals('organization_id', organizationId),
    { column: 'archived_at', operator: archived ? 'not.is' : 'is', value: null },
    { column: 'superseded_by_task_id', operator: 'is', value: null },
  ];
  if (workflowId !== undefined) found.push(equals('workflow_id', workflowId));
  if (workflowNodeIds) found.push({ column: 'workflow_node_id', operator: 'in', value: workflowNodeIds });
  if (statuses) {
    // A task on its way to another member is shown as not started, so it is found as that.
    const stored = statuses.includes('not_started') ? [...statuses, 'sharing'] : statuses;
    found.push({ column: 'status', operator: 'in', value: stored });
  }
  if (query) {
    // `$&` stands for the character found, so `a_b` becomes `a\_b` and the pattern `%a\_b%`. The
    // backslash is in the set as well, or one typed by the user would escape whatever follows it.
    // A single pass keeps the added backslashes from being escaped again.
    const literal = query.replace(/[\\%_]/g, String.raw`\$&`);
    found.push({ column: 'title', operator: 'ilike', value: `%${literal}%` });
  }
  // A task without a due day is not found by this, as a comparison with null does not hold in SQL.
  if (dueUntil !== undefined) found.push({ column: 'due_on', operator: 'lte', value: dueUntil });
  if (templateBranchId !== undefined) {
    // Tasks are matched by the template's library branch, not by the template id that the caller
    // gave; `templateBranch` translates between the two.
    found.push(equals('source_library_branch_id', templateBranchId));
  }
  if (projectId !== undefined) {
    found.push(equals('project_id', checkedProjectId(projectId)));
  }
  return found;
}

async function templateBranch(
  transport: CloudTransport,
  taskTemplateId: string,
  signal?: AbortSignal,
): Promise<string> {
  const [row] = await transport.select({
    table: 'task_templates',
    columns: ['library_branch_id'],
    filters: [equals('id', taskTemplateId)],
    limit: 1,
    signal,
  });
  // Failing here keeps an unknown template apart from a known one without tasks, which gives an
  // empty page.
  if (!row) throw new CloudSupabaseError('not_found', 'task_template_not_found');
  return asText(row['library_branch_id'], 'library_branch_id');
}

export interface AttributedComment extends TaskComment {
  readonly authorDisplayName: string | null;
}

/** A page of comments with their authors' names, small enough for an agent to read. */
export async function listTaskComments(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  after: unknown,
  signal?: AbortSignal,
): Promise<Page<AttributedComment>> {
  // `after` stays fixed, so reading again with a smaller limit starts at the same place and yields
  // the cursor for a shorter page.
  const read = (limit: number) => listComments(transport, organizationId, taskId, { limit, after }, signal);
  const page = await read(COMMENTS_PER_PAGE);
  if (page.items.some((comment) => comment.organizationId !== organizationId || comment.taskId !== taskId)) {
    invalidRow('Task comments crossed their task boundary.');
  }
  // A comment without an author adds no id to the lookup, and its display name comes out as null.
  const authors = page.items.flatMap(({ authorUserId }) => authorUserId ?? []);
  const nameOf = await memberNames(transport, organizationId, authors, signal);
  const comments = page.items.map((comment) => ({
    ...comment,
    authorDisplayName: nameOf(comment.authorUserId ?? ''),
  }));
  let size = 0;
  // Adds up the sizes and stops at the first comment that passes the limit. With two bodies of
  // 80,000 characters the sum passes 131,072 at the second, so `tooMany` is 1 and one comment is
  // kept. As an index it is also the number of comments before it.
  const tooMany = comments.findIndex((comment) => (size += jsonSize(comment)) > MAX_COMMENT_PAGE_BYTES);
  if (tooMany === -1) return { items: comments, nextCursor: page.nextCursor };
  const [first] = comments;
  // Even the first comment is too large alone. Returning none would leave the reader stuck at this
  // place, so it is shortened, and the cursor moves on past it.
  if (tooMany === 0 && first) {
    return { items: [cutToFit(first)], nextCursor: (await read(1)).nextCursor };
  }
  // A record's time is cut to milliseconds: a cursor made of it would jump over comments of the same moment.
  return { items: comments.slice(0, tooMany), nextCursor: (await read(tooMany)).nextCursor };
}

const CUT_COMMENT = '\n\n[This comment is longer than can be read here, and ends early.]';

/** One long comment must not hide all older ones. */
function cutToFit(comment: AttributedComment): AttributedComment {
  let { body } = comment;
  // Measured with the closing notice in place, so the notice counts toward the limit too.
  const shown = () => ({ ...comment, body: body + CUT_COMMENT });
  for (let size = jsonSize(shown()); size > MAX_COMMENT_PAGE_BYTES && body !== ''; size = jsonSize(shown())) {
    // Shrinks in proportion to the excess, with 5% to spare: 260,000 characters at a size of
    // 262,144 are cut to 123,500. Characters differ in their size as JSON, so the result is
    // measured again and cut further if needed. An empty body ends the loop at the latest.
    body = cutWhole(body, Math.floor((body.length * 0.95 * MAX_COMMENT_PAGE_BYTES) / size));
  }
  return shown();
}

export async function inspectOperation(
  transport: CloudTransport,
  organizationId: string,
  operationId: string,
  signal?: AbortSignal,
) {
  const input = { target_organization_id: organizationId, operation_id: operationId };
  // A reply that does not fit the schema fails here, before an agent could act on a
  // half-understood receipt.
  return TaskOperationReceiptSchema.parse(await transport.rpc('inspect_task_tool_operation', input, signal));
}

export async function taskToolContext(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  signal?: AbortSignal,
) {
  const input = { target_organization_id: organizationId, target_task_id: taskId };
  // The context is parsed in the same way, so callers get the contract's shape or an error.
  return TaskToolContextSchema.parse(await transport.rpc('read_task_tool_context_v2', input, signal));
}
