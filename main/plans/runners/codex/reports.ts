/*
 * Turns loosely typed records from the app server into the runner's own terms: failure codes, turn
 * statuses, ids, token usage and limit warnings. The functions hold no state and do not depend on
 * each other. Values they do not recognise end in a fallback, such as `failed` for a turn status
 * or `other` for a limit window.
 */
import { fieldsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { planFailureCode } from '../../text/failure-codes.ts';
import { clampPercent, resetTime, scalar, tokenCount, wholeNumber } from '../fields.ts';
import type { PlanLimitStatus, PlanTurnStatus, PlanUsage } from '../runner.ts';

const CODEX_WARNING_PERCENTS = [75, 90, 95];
const WINDOWS = new Map<unknown, PlanLimitStatus['window']>([
  [300, 'five-hour'],
  [10_080, 'weekly'],
]);
const FAILURES = new Map<unknown, string>([
  ['contextWindowExceeded', 'context_full'],
  ['usageLimitExceeded', 'usage_limit'],
  ['rateLimitExceeded', 'usage_limit'],
  ['modelNotFound', 'model_unavailable'],
  ['unauthorized', 'not_signed_in'],
  ['serverOverloaded', 'provider_unavailable'],
  ['internalServerError', 'provider_unavailable'],
]);

export function codexFailureCode(error: unknown): string {
  const { codexErrorInfo: info, message } = fieldsOf(error);
  // The info is either the kind itself or an object whose first key is the kind, so `{
  // serverOverloaded: {} }` gives `provider_unavailable`. A kind missing from the table leaves the
  // decision to the message text.
  const kind = typeof info === 'string' ? info : Object.keys(fieldsOf(info))[0];
  return FAILURES.get(kind) ?? planFailureCode(scalar(message));
}

export function turnStatus(turn: unknown): PlanTurnStatus {
  const { status } = fieldsOf(turn);
  return status === 'completed' ? status : status === 'interrupted' ? 'cancelled' : 'failed';
}

/** The id of a thread or turn record, or "". */
export function idOf(record: unknown): string {
  return scalar(fieldsOf(record)['id']);
}

export function threadUsage(tokenUsage: unknown, part: 'total' | 'last'): PlanUsage {
  const counts = fieldsOf(fieldsOf(tokenUsage)[part]);
  const cached = tokenCount(counts['cachedInputTokens']);
  const outputTokens = tokenCount(counts['outputTokens']);
  // The reported input count is taken to include cached tokens, so 1000 input with 800 cached
  // becomes 200 and 800. Reasoning is capped at the output count.
  return {
    inputTokens: Math.max(0, tokenCount(counts['inputTokens']) - cached),
    cachedInputReadTokens: cached,
    cachedInputWriteTokens: tokenCount(counts['cacheWriteInputTokens']),
    outputTokens,
    reasoningTokens: Math.min(outputTokens, tokenCount(counts['reasoningOutputTokens'])),
  };
}

export function codexLimitStatus(limits: PlainRecord): PlanLimitStatus | null {
  // Windows without a whole-number percentage drop out, then the fullest leads. With 40 and 92,
  // the 92 gives level 90 and state `near`; with 40 and 60 the result is null.
  const [fullest] = [limits['primary'], limits['secondary']]
    .map(fieldsOf)
    .filter(({ usedPercent }) => wholeNumber(usedPercent) !== null)
    .toSorted((left, right) => Number(right['usedPercent']) - Number(left['usedPercent']));
  const used = clampPercent(Number(fullest?.['usedPercent'] ?? 0));
  // A reached type counts as 100 percent even when both windows report less.
  const reached = used === 100 || (limits['rateLimitReachedType'] ?? null) !== null;
  const level = reached ? 100 : CODEX_WARNING_PERCENTS.findLast((percent) => used >= percent);
  if (level === undefined) return null;
  return {
    state: reached ? 'reached' : 'near',
    window: WINDOWS.get(fullest?.['windowDurationMins']) ?? 'other',
    usedPercent: reached ? 100 : used,
    resetsAtMs: resetTime(fullest?.['resetsAt']),
    level,
  };
}
