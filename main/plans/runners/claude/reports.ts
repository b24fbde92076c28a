/*
 * Translates the agent's reports into the plan's own terms: failure codes, token usage, cost and
 * limit status. The functions keep no state and take loosely typed records, so fields are read
 * through helpers or compared with known values. Null stands for "nothing to report", which lets
 * callers keep an earlier value with `??`.
 */
import { fieldsOf, itemsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { planFailureCode } from '../../text/failure-codes.ts';
import { clampPercent, finiteNumber, resetTime, scalar, tokenCount } from '../fields.ts';
import type { PlanCallUsage, PlanLimitStatus, PlanUsage } from '../runner.ts';

export const MAX_MODEL_LENGTH = 120;

const ASSISTANT_FAILURES = new Map<unknown, string>([
  ['rate_limit', 'usage_limit'],
  ['authentication_failed', 'not_signed_in'],
  ['oauth_org_not_allowed', 'not_signed_in'],
  ['account_on_hold', 'not_signed_in'],
  ['verification_required', 'not_signed_in'],
  ['billing_error', 'not_signed_in'],
  ['overloaded', 'provider_unavailable'],
  ['server_error', 'provider_unavailable'],
  ['model_not_found', 'model_unavailable'],
]);

export function assistantFailureCode(error: unknown): string | null {
  return ASSISTANT_FAILURES.get(error) ?? null;
}

/** Null for a result that reports success. */
export function resultFailureCode(result: PlainRecord): string | null {
  // Both conditions count: a result with subtype `success` and `is_error` true is still a failure,
  // and its text is then used to find the code.
  if (result['subtype'] === 'success' && result['is_error'] !== true) return null;
  if (result['terminal_reason'] === 'prompt_too_long') return 'context_full';
  const texts = [result['subtype'], result['result'], ...itemsOf(result['errors'])];
  return planFailureCode(texts.map((text) => scalar(text)).join(' '));
}

export function claudeUsage(usage: PlainRecord): PlanUsage {
  // No separate reasoning count is read here, so it is reported as 0.
  return {
    inputTokens: tokenCount(usage['input_tokens']),
    cachedInputReadTokens: tokenCount(usage['cache_read_input_tokens']),
    cachedInputWriteTokens: tokenCount(usage['cache_creation_input_tokens']),
    outputTokens: tokenCount(usage['output_tokens']),
    reasoningTokens: 0,
  };
}

export function resultUsage(result: PlainRecord): PlanCallUsage {
  // Only the first key is taken, even when the result lists several models.
  const [model] = Object.keys(fieldsOf(result['modelUsage']));
  return {
    usage: claudeUsage(fieldsOf(result['usage'])),
    costUsd: finiteNumber(result['total_cost_usd']),
    model: model === undefined ? null : cutWhole(model, MAX_MODEL_LENGTH),
    turns: tokenCount(result['num_turns']),
  };
}

export function claudeLimitStatus(info: PlainRecord): PlanLimitStatus | null {
  const type = scalar(info['rateLimitType']);
  const reached = info['status'] === 'rejected';
  // Besides a rejection, only `allowed_warning` is reported. The `overage` type gives null even
  // when it was rejected.
  if ((!reached && info['status'] !== 'allowed_warning') || type === 'overage') return null;
  const usedPercent = reached ? 100 : percentOf(info['utilization']);
  // For a warning, `level` prefers the threshold passed, then the usage, then 0. A utilization of
  // 0.83 with a threshold of 0.8 gives 83 as usage and 80 as level, before clamping.
  return {
    state: reached ? 'reached' : 'near',
    window: type === 'five_hour' ? 'five-hour' : type.startsWith('seven_day') ? 'weekly' : 'other',
    usedPercent,
    resetsAtMs: resetTime(info['resetsAt']),
    level: reached ? 100 : (percentOf(info['surpassedThreshold']) ?? usedPercent ?? 0),
  };
}

function percentOf(share: unknown): number | null {
  const value = finiteNumber(share);
  // The share is a fraction, so 0.876 becomes 88 before clamping.
  return value === null ? null : clampPercent(Math.round(value * 100));
}
