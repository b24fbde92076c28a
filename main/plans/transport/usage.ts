import { randomUUID } from 'node:crypto';
import type { PlanCallUsage, PlanTurnStatus } from '../runners/runner.ts';
import type { PlanContext } from './context.ts';
import { PLAN_OF_CLI } from './failures.ts';
import type { PlanChat } from './options.ts';

const SAFE_MODEL = /^[\w.:/[\]-]{1,120}$/;
const SAFE_IDENTIFIER = /^[\w.:-]{1,128}$/;

interface UsedCall extends PlanCallUsage {
  readonly status?: PlanTurnStatus;
  readonly failureCode?: string | null;
  readonly vendorSessionId?: string | null;
}

/** Tells the organization what a turn, a title or a compaction has used. Nothing waits for it. */
export function recordUsage(
  { options, now }: PlanContext,
  { sessionId, cli }: PlanChat,
  startedAtMs: number,
  {
    status = 'completed',
    failureCode = null,
    vendorSessionId = null,
    model,
    turns,
    usage,
    costUsd,
  }: UsedCall,
): void {
  const completedAtMs = Math.max(now(), startedAtMs);
  const { inputTokens, cachedInputReadTokens, cachedInputWriteTokens, outputTokens, reasoningTokens } = usage;
  Promise.try(() =>
    options.recordUsage({
      runtimeEventId: randomUUID(),
      provider: PLAN_OF_CLI[cli],
      billing: options.billing(cli),
      toolVersion: options.toolVersion(cli),
      model: matching(SAFE_MODEL, model) ?? 'unknown',
      status,
      failureCode,
      startedAt: new Date(startedAtMs).toISOString(),
      completedAt: new Date(completedAtMs).toISOString(),
      durationMs: completedAtMs - startedAtMs,
      turns,
      inputTokens,
      cachedInputReadTokens,
      cachedInputWriteTokens,
      outputTokens,
      reasoningTokens,
      estimatedCostUsd: costUsd,
      vendorRequestId: matching(SAFE_IDENTIFIER, vendorSessionId),
      appSessionId: matching(SAFE_IDENTIFIER, sessionId),
    }),
  ).catch(options.onUsageError);
}

function matching(pattern: RegExp, text: string | null): string | null {
  return text !== null && pattern.test(text) ? text : null;
}
