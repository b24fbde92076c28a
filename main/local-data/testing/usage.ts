/*
 * Makes usage events for tests, each from the caller's event id and a set of fixed values that the
 * caller's own fields may replace. The library event goes through its schema while it is built, so
 * a bad override throws at once. The plan event is only checked by its type here and meets its
 * schema when it is enqueued.
 */
import { LibraryUsageEventSchema, type LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import type { PlanUsageEvent } from '../../contracts/agents/plan-usage.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { now } from './cache-fixture.ts';

const BRANCH = '44444444-4444-4444-8444-444444444444';

/** A use of a task template, unless the fields say otherwise. */
export function libraryUse(
  { accountId, organizationId }: LocalDataScope,
  runtimeEventId: string,
  fields: object = {},
): LibraryUsageEvent {
  // The caller's fields are spread last, so they win over the defaults before the schema sees the
  // whole.
  return LibraryUsageEventSchema.parse({
    schemaVersion: 1,
    eventKind: 'library.usage',
    runtimeEventId,
    organizationId,
    userId: accountId,
    componentType: 'task_template',
    eventType: 'instantiated',
    libraryBranchId: BRANCH,
    lineageRootId: BRANCH,
    branchRevision: 1,
    contentHash: 'c'.repeat(64),
    taskId: BRANCH,
    workflowId: null,
    containerNodeId: null,
    executionMode: null,
    managedConfigurationRevision: 1,
    effectivePolicyGroupIds: [],
    occurredAt: now,
    ...fields,
  });
}

/**
 * The defaults keep to the plan schema's rules: 3 reasoning tokens stay within the 7 output
 * tokens, and start and end are the same moment.
 */
export function planTurn(runtimeEventId: string, fields: Partial<PlanUsageEvent> = {}): PlanUsageEvent {
  return {
    runtimeEventId,
    provider: 'claude',
    billing: 'subscription',
    toolVersion: '1.2.3',
    model: 'model-1',
    status: 'completed',
    failureCode: null,
    startedAt: now,
    completedAt: now,
    durationMs: 10,
    turns: 1,
    inputTokens: 5,
    cachedInputReadTokens: 0,
    cachedInputWriteTokens: 0,
    outputTokens: 7,
    reasoningTokens: 3,
    estimatedCostUsd: null,
    vendorRequestId: null,
    appSessionId: null,
    ...fields,
  };
}
