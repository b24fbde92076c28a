/*
 * Checks the queries for task lists and the task templates offered for choice. A list query first
 * passes the rules on which narrowing belongs to which status, then its fields are read. The Today
 * list has a reader of its own with a required date, followed by a check that nothing else narrows
 * it.
 */
import type { PlainRecord } from '../../values/records.ts';
import {
  MAX_PRODUCT_AGGREGATE_JSON_CHARS,
  MAX_PRODUCT_PAGE_LIMIT,
  ProductContractError,
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  TASK_STATUSES,
  asRecord,
  assertJsonBound,
  list,
  named,
  nullable,
  oneOf,
  openText,
  optional,
  parseArray,
  parseContentHash,
  parseId,
  parsePaginationCursor,
  parsePositiveRevision,
  parseUuid,
  record,
  requiredDate,
  text,
  variants,
  whole,
} from '../primitives/index.ts';

export const TASK_TEMPLATE_FAMILY_FILTER_MAX = 20;
/** The task service issues these cursors in two forms of its own. */
const TASK_PAGINATION_CURSOR_PATTERN = /^(?:tc[12]\.)?[A-Za-z0-9_-]+$/;
/**
 * Today must ask for exactly this many tasks; a smaller limit is refused too.
 */
const TODAY_PAGE = 5;

const TASK_LIST_STATUSES = [
  'archived',
  'alerts',
  'assigned',
  'cancelled',
  'cancelled_or_archived',
  'completed',
  'open',
  'scheduled',
  'shared_received',
  'shared_sent',
  'today',
] as const;

export const parseTaskListFilters = record({
  workflowSearch: openText(512),
  priority: named('task priority filter', nullable(oneOf(TASK_PRIORITIES))),
  taskStatus: named('task status filter', nullable(oneOf(TASK_STATUSES))),
  due: variants('due filter kind', {
    any: {},
    none: {},
    on: { date: named('due filter date', requiredDate) },
  }),
});
export type TaskListFilters = ReturnType<typeof parseTaskListFilters>;

const query = {
  alertKind: optional(
    named(
      'task alert kind',
      oneOf([
        'needs_me',
        'owned_attention',
        'owned_review',
        'designated_review',
        'owned_critical',
        'designated_critical',
      ]),
    ),
  ),
  standaloneOnly: optional(trueWhenPresent),
  mine: optional(trueWhenPresent),
  templateFamilyIds: optional(parseTemplateFamilies),
  limit: whole(1, MAX_PRODUCT_PAGE_LIMIT),
  filters: parseTaskListFilters,
  status: named('task list status', oneOf(TASK_LIST_STATUSES)),
  search: openText(512),
  projectId: optional(nullable(parseUuid)),
  // The pattern admits abc, tc1.abc and tc2.abc; tc3.abc fails, because a dot is allowed only
  // after the two known prefixes. Null asks for the first page.
  cursor: (value: unknown) => parsePaginationCursor(value, TASK_PAGINATION_CURSOR_PATTERN),
};
const parseQuery = record(query);
const parseTodayQuery = record({ ...query, dueThrough: named('Today date', requiredDate) });
/**
 * The date is required by the Today reader but optional in the type, since one type covers both
 * readers.
 */
export type TaskListQuery = ReturnType<typeof parseQuery> & { readonly dueThrough?: string };

export function parseTaskListQuery(value: unknown): TaskListQuery {
  const given = asRecord(value);
  // Runs on the raw record before the fields are read, so a misplaced key is reported ahead of a
  // bad value.
  refuseMisplacedKeys(given);
  if (given.status !== 'today') return parseQuery(given);
  const today = parseTodayQuery(given);
  const { cursor, limit, search, filters } = today;
  // An empty search and null filters stand for no restriction. The alert and narrowing keys need
  // no test here, having been refused for Today above; projectId is not tested, so Today may still
  // be limited to a project.
  const unfiltered =
    filters.workflowSearch === '' &&
    filters.priority === null &&
    filters.taskStatus === null &&
    filters.due.kind === 'any';
  if (cursor !== null || limit !== TODAY_PAGE || search !== '' || !unfiltered) {
    throw new ProductContractError('Today requires an unfiltered five-task first page');
  }
  return today;
}

function refuseMisplacedKeys(given: PlainRecord): void {
  // Only undefined counts as absent. A null alertKind outside the alerts list is refused, as is
  // mine set to false outside the open list.
  if (given.alertKind !== undefined && given.status !== 'alerts') {
    throw new ProductContractError('alertKind is available only in the task alerts scope');
  }
  const narrowed = [given.templateFamilyIds, given.standaloneOnly, given.mine].some(
    (key) => key !== undefined,
  );
  if (narrowed && given.status !== 'open') {
    throw new ProductContractError('Template and workflow narrowing apply only to open tasks');
  }
}

/**
 * False is refused, so leaving the key out is the only way to say no and a query has one form for
 * it.
 */
function trueWhenPresent(value: unknown, label: string): true {
  if (value !== true) throw new ProductContractError(`${label} must be true when present`);
  return value;
}

function parseTemplateFamilies(value: unknown, label: string): readonly string[] {
  const families = parseArray(value, parseUuid, TASK_TEMPLATE_FAMILY_FILTER_MAX, label);
  // An empty list is refused because it could be read as no filter or as no match; to drop the
  // filter, the key is left out.
  if (families.length === 0) throw new ProductContractError(`${label} must name at least one template`);
  return families;
}

const parseTaskTemplateOption = record({
  templateId: parseId,
  branchId: parseId,
  title: named('template title', text(512)),
  description: named('template description', openText(32_768)),
  execution: oneOf(TASK_EXECUTIONS),
  priority: oneOf(TASK_PRIORITIES),
  ownerName: named('template owner', text(256)),
  revision: parsePositiveRevision,
  contentHash: parseContentHash,
});
export type TaskTemplateOption = ReturnType<typeof parseTaskTemplateOption>;

const parseOptions = list(parseTaskTemplateOption, 500);

export function parseTaskTemplateOptions(value: unknown): readonly TaskTemplateOption[] {
  // The size of the whole is bounded before the entries are read. The count alone would not do:
  // 500 descriptions of 32,768 characters come to over 16 million.
  assertJsonBound(value, MAX_PRODUCT_AGGREGATE_JSON_CHARS, 'Task template options');
  return parseOptions(value, 'task template options');
}
