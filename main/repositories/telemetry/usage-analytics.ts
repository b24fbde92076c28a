/*
 * Loads usage figures of one organization for a bounded time range: a general report, a scoped
 * view with paging, and pages of model API calls. Each loader checks the range first, so a bad one
 * never reaches the backend. The scoped view goes through the most steps: its options get defaults
 * and checks, two schemas map the reply and must agree with each other, and the result is compared
 * with the question. A well-formed reply that answers a different question is refused.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { mapLlmApiCall, type LlmApiCall } from '../mappers/telemetry.ts';
import { callPage, type Page, type PageRequest } from '../shared/paging.ts';
import { checkedReply, invalidArgument } from '../shared/replies.ts';
import { wholeCount } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';
import { decimal, mapUsageReport, type UsageReport } from './usage-report.ts';

/**
 * Comes to 31,622,400,000 milliseconds, and a range of exactly that length is still accepted.
 */
const MAX_RANGE_MS = 366 * 86_400_000;
const MAX_ROWS = 100;
const FARTHEST_OFFSET = 100_000;

/** The times go to the backend as they are given. */
export interface DateRange {
  readonly from: string;
  readonly to: string;
}

export function assertDateRange({ from, to }: DateRange): void {
  // A time that cannot be parsed makes the length `NaN`, which fails both comparisons and so ends
  // in the same error. Equal times give 0 and are refused too.
  const length = Date.parse(to) - Date.parse(from);
  if (length > 0 && length <= MAX_RANGE_MS) return;
  throw invalidArgument('Telemetry range must be ordered and no longer than 366 days.');
}

export async function loadUsageReport(
  transport: CloudTransport,
  organizationId: string,
  range: DateRange,
  rowLimit = 50,
  signal?: AbortSignal,
): Promise<UsageReport> {
  assertDateRange(range);
  if (!isWholeNumberWithin(rowLimit, 1, MAX_ROWS)) {
    throw invalidArgument('Usage report row limit must be between 1 and 100.');
  }
  const query = {
    query_from: range.from,
    query_to: range.to,
    row_limit: rowLimit,
    target_organization_id: organizationId,
  };
  return mapUsageReport(await transport.rpc('load_usage_report', query, signal));
}

const reportKind = z.enum([
  'usage-costs',
  'skills-usage',
  'tasks-usage',
  'workflows-usage',
  'connectors-usage',
]);
const name = z.string().min(1).max(240);

/**
 * One shape serves the summary, each day and each entity, so a field added here becomes required
 * in all three. Costs stay decimal text, and only the average score may be null.
 */
const metrics = z.object({
  activePeople: wholeCount,
  itemsUsed: wholeCount,
  eventCount: wholeCount,
  activations: wholeCount,
  instantiations: wholeCount,
  starts: wholeCount,
  completions: wholeCount,
  calls: wholeCount,
  completedCalls: wholeCount,
  deniedCalls: wholeCount,
  unsuccessfulCalls: wholeCount,
  totalTokens: wholeCount,
  finalCostUsd: decimal,
  activeInstances: wholeCount,
  reviewCount: wholeCount,
  averageReviewScore: decimal.nullable(),
});

/**
 * These objects are not strict: keys that are not listed are dropped, not refused. The schema
 * checks each part alone; `mapUsageViewReport` checks how the parts fit together.
 */
const analyticsSchema = z.object({
  reportKind,
  scope: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('organization'), name }),
    z.object({ kind: z.literal('group'), id: UuidSchema, name }),
    z.object({ kind: z.literal('user'), id: UuidSchema, name }),
  ]),
  summary: metrics,
  daily: z
    .array(z.object({ date: z.string().regex(/^\d{4}-\d{2}-\d{2}$/), metrics }))
    .min(1)
    .max(367),
  entities: z
    .array(z.object({ kind: z.enum(['group', 'user']), id: UuidSchema, name, metrics }))
    .max(MAX_ROWS),
  entityTotal: wholeCount,
  itemTotal: wholeCount,
  offset: z.int().min(0).max(FARTHEST_OFFSET),
  limit: z.int().min(1).max(MAX_ROWS),
  lastConnectorIngestedAt: OffsetDateTimeSchema.nullable(),
});
export type UsageAnalytics = z.infer<typeof analyticsSchema>;

export interface UsageView {
  readonly reportKind: z.infer<typeof reportKind>;
  readonly breakdown: 'groups' | 'users';
  /**
   * The type leaves `id` optional for all kinds, but the loader refuses a group or user scope
   * whose `id` is not a UUID.
   */
  readonly scope: { readonly kind: 'organization' | 'group' | 'user'; readonly id?: string };
  /**
   * For the limit and the offset, null and undefined mean the same: the loader uses 50 and 0.
   */
  readonly limit?: number | null;
  readonly offset?: number | null;
  readonly search?: string | null;
}

export interface UsageViewReport {
  readonly report: UsageReport;
  readonly analytics: UsageAnalytics;
}

export async function loadUsageViewReport(
  transport: CloudTransport,
  organizationId: string,
  range: DateRange,
  view: UsageView,
  signal?: AbortSignal,
): Promise<UsageViewReport> {
  assertDateRange(range);
  const { scope, breakdown } = view;
  const limit = view.limit ?? 50;
  const offset = view.offset ?? 0;
  const search = view.search ?? '';
  // The literal types say nothing about values at run time, so kind, breakdown and report kind are
  // tested again here. An offset may reach 100,000, and a search may have 120 characters.
  const isValid =
    reportKind.safeParse(view.reportKind).success &&
    ['groups', 'users'].includes(breakdown) &&
    (scope.kind === 'organization' || (['group', 'user'].includes(scope.kind) && isUuid(scope.id))) &&
    isWholeNumberWithin(limit, 1, MAX_ROWS) &&
    isWholeNumberWithin(offset, 0, FARTHEST_OFFSET) &&
    search.length <= 120;
  if (!isValid) throw invalidArgument('Usage analytics scope or pagination is invalid.');
  // At most one of the two target ids is filled. An organization scope sends both as null.
  const query = {
    target_organization_id: organizationId,
    query_from: range.from,
    query_to: range.to,
    report_kind: view.reportKind,
    target_user_id: scope.kind === 'user' ? scope.id : null,
    target_group_id: scope.kind === 'group' ? scope.id : null,
    breakdown,
    page_offset: offset,
    entity_search: search,
    row_limit: limit,
  };
  const result = mapUsageViewReport(await transport.rpc('load_usage_view_report', query, signal));
  const { report, analytics } = result;
  const answered = analytics.scope;
  // Times are compared as instants, so `2025-03-01T00:00:00Z` matches `2025-03-01T00:00:00+00:00`
  // although the text differs. An entity kind is singular and the breakdown plural, so `group` is
  // given an `s` before it is compared with `groups`. An empty entity list passes that test.
  const isAsked =
    Date.parse(report.from) === Date.parse(range.from) &&
    Date.parse(report.to) === Date.parse(range.to) &&
    analytics.reportKind === view.reportKind &&
    answered.kind === scope.kind &&
    (answered.kind === 'organization' || answered.id === scope.id) &&
    analytics.offset === offset &&
    analytics.limit === limit &&
    analytics.entities.every(({ kind }) => `${kind}s` === breakdown);
  return isAsked ? result : invalidRow('Usage analytics returned a different scope.');
}

/**
 * Reads the reply twice: once for the part under `analytics`, and once as a whole for the report,
 * whose schema ignores that extra key. A reply that is no record is handed on as undefined, so it
 * fails with the ordinary message.
 */
export function mapUsageViewReport(reply: unknown): UsageViewReport {
  const analytics = checkedReply(
    analyticsSchema,
    isPlainRecord(reply) ? reply['analytics'] : undefined,
    'Usage analytics contains an invalid response.',
  );
  const report = mapUsageReport(reply);
  const { daily, entities, entityTotal, offset, limit } = analytics;
  // The report may lack `daily`, but here that fails, since an undefined length equals no count.
  // Both daily lists must hold the same dates in the same order. A page can hold no more entities
  // than remain: with a total of 120, an offset of 100 and a limit of 50, at most 20 are accepted,
  // and past the total none are.
  const isPopulated =
    report.daily?.length === daily.length &&
    report.daily.every(({ date }, index) => date === daily[index]?.date) &&
    entities.length <= Math.min(limit, Math.max(0, entityTotal - offset)) &&
    !hasDuplicates(entities.map(({ id }) => id));
  return isPopulated ? { report, analytics } : invalidRow('Usage analytics contains an invalid population.');
}

export async function queryLlmApiCalls(
  transport: CloudTransport,
  organizationId: string,
  range: DateRange,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<LlmApiCall>> {
  assertDateRange(range);
  return callPage(
    transport,
    {
      procedure: 'query_llm_api_calls',
      // On a page without a cursor the spread adds nothing, so the cursor keys are absent, not
      // null. Otherwise time and id travel together, which lets rows with the same `created_at` be
      // told apart.
      input: (limit, after) => ({
        ...(after && { cursor_created_at: after.value, cursor_id: after.id }),
        page_size: limit,
        query_from: range.from,
        query_to: range.to,
        target_organization_id: organizationId,
      }),
      orderColumn: 'created_at',
      map: (row) => mapLlmApiCall(row, organizationId),
    },
    page,
    signal,
  );
}
