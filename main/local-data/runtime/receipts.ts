import {
  CACHE_REFRESH_RECEIPT_MAX_TASKS,
  CACHE_REFRESH_RECEIPT_MAX_WORKFLOWS,
  type CacheRecord,
  type ReceiptTargets,
} from '../../cloud/cache-protocol.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ReceiptChange, ReceiptResult } from '../cache/receipts.ts';
import type { CacheGeneration } from '../cache/records.ts';
import { QueryChangeCollector } from '../changes/summary.ts';
import type { ActiveScope, LocalDataAccess } from './active-scope.ts';
import { DesktopLocalDataRuntimeError } from './errors.ts';
import type { RuntimeServices } from './services.ts';

export interface AppliedReceipt {
  /** The number of records written. */
  readonly applied: number;
  /** True when the receipt told everything that the command changed. */
  readonly covered: boolean;
}

/**
 * Writes a committed command's result into the published data, beside whatever refresh may be running.
 * Null when no receipt can serve; the next refresh then brings the change.
 */
export async function applyReceipt(
  services: RuntimeServices,
  activeScope: () => ActiveScope | null,
  targets: ReceiptTargets,
  signal: AbortSignal,
): Promise<AppliedReceipt | null> {
  signal.throwIfAborted();
  const { publisher, receipts, remote } = services;
  const active = activeScope();
  const readReceipt = remote.readReceipt;
  if (readReceipt === undefined || active === null || publisher.current.cacheGenerationId === null)
    return null;
  const taskIds = distinctIds(targets.taskIds);
  const workflowIds = distinctIds(targets.workflowIds);
  if (taskIds.length === 0 && workflowIds.length === 0) return { applied: 0, covered: true };
  const isTooMuch =
    taskIds.length > CACHE_REFRESH_RECEIPT_MAX_TASKS ||
    workflowIds.length > CACHE_REFRESH_RECEIPT_MAX_WORKFLOWS;
  if (isTooMuch) return null;

  const receiptNumber = receipts.next();
  const receipt = await readReceipt(active.scope, { taskIds, workflowIds }, signal);
  signal.throwIfAborted();
  if (activeScope() !== active) throw new DesktopLocalDataRuntimeError('not_active');
  if (publisher.current.cacheGenerationId === null) return null;

  // No wait from here on, so that nothing comes between the write and its publication.
  const { generation, changes } = writeReceipt(active.access, receipt.collections);
  const now = services.now();
  for (const change of changes) active.journal.add(change, receiptNumber, now);
  active.journal.settle(0, now);
  if (generation !== null && changes.length > 0) publishReceipt(services, generation, changes);
  return { applied: changes.length, covered: receipt.complete && receipt.absent.length === 0 };
}

/** Writes what belongs to the collections that the published generation keeps. */
export function writeReceipt(
  { cache, scope }: LocalDataAccess,
  collections: Readonly<Record<string, readonly CacheRecord[]>>,
): ReceiptResult {
  const filled = Object.entries(collections).filter(([, records]) => records.length > 0);
  if (filled.length === 0) return { generation: null, changes: [] };
  return cache.applyReceipt({ scope, receipt: { collections: Object.fromEntries(filled) } });
}

function publishReceipt(
  { publisher, projections }: RuntimeServices,
  generation: CacheGeneration,
  changes: readonly ReceiptChange[],
): void {
  const { scope } = generation;
  const { projection } = publisher.current;
  // A projection that was withdrawn stays so until the refresh under way publishes the next one.
  const isPublished = projection?.cacheGenerationId === generation.id;
  publisher.publishReceipt(
    summarize(scope, generation, changes),
    (isPublished ? projections.derived(scope, generation) : null) ?? projection,
  );
}

function summarize(scope: LocalDataScope, generation: CacheGeneration, changes: readonly ReceiptChange[]) {
  const collector = new QueryChangeCollector(scope, generation.id, {
    previous: () => null,
    idForRemovalKey: () => null,
  });
  const revisions = new Map(
    generation.checkpoints.map(({ collection, remoteRevision }) => [collection, remoteRevision]),
  );
  for (const change of changes) collector.recordReceipt(change, revisions.get(change.collection) ?? 0);
  return collector.finish(generation.id);
}

function distinctIds(ids: readonly string[]): readonly string[] {
  return [...new Set(ids.map((id) => id.toLowerCase()))];
}
