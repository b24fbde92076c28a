/*
 * Stages the difference between the published snapshot of a collection and a newer one into a
 * delta generation, page by page. applyDiffPage checks the page on its own before the transaction,
 * then against the collection's checkpoint, stages records, withdraws removed ids and writes the
 * checkpoint for the next page. That checkpoint links the pages: it holds the page count, the
 * target revision and the record cursor. Pages must arrive in order and share one target.
 */
import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import {
  assertOpaqueId,
  isCacheScopeMarker,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import {
  assertCollection,
  assertCursor,
  assertPositiveRevision,
  assertRemoteRevision,
} from '../scope/checks.ts';
import { CacheConflictError, CacheInvariantError } from '../scope/errors.ts';
import { isComplete, readCheckpoint, writeCheckpoint } from './checkpoints.ts';
import { requireBuilding } from './generations.ts';
import { requireAdvance } from './pages.ts';
import { prepareRecords, stageRecord } from './staging.ts';
import type { CacheStore } from './store.ts';
import { isWithdrawn, withdrawRecord } from './withdrawals.ts';

/** What changed in a collection between two snapshots. Records and removals page on independently. */
export interface DiffPage {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly collection: string;
  readonly pageNumber: number;
  /**
   * The same on every page of one run; it becomes the collection's revision only with the last
   * page.
   */
  readonly targetRemoteRevision: number;
  readonly records: readonly CacheRecord[];
  readonly removedIds: readonly string[];
  readonly nextCursor: CacheCursor | null;
  readonly recordsDone: boolean;
  readonly removalsDone: boolean;
}

export function applyDiffPage(store: CacheStore, page: DiffPage): void {
  const { scope, generationId, collection, pageNumber, targetRemoteRevision, nextCursor } = page;
  assertOpaqueId(generationId, 'generationId');
  assertCollection(collection);
  if (isCacheScopeMarker(collection)) throw new TypeError('Scope markers carry no diff pages.');
  assertPositiveRevision(pageNumber, 'pageNumber');
  assertRemoteRevision(targetRemoteRevision, 'targetRemoteRevision');
  if (nextCursor !== null) assertCursor(nextCursor, 'nextCursor');
  const { maximumPageRecords } = store.limits;
  if (page.records.length > maximumPageRecords || page.removedIds.length > maximumPageRecords) {
    throw new RangeError('Cache diff page exceeds the configured record bound.');
  }
  const records = prepareRecords(store, scope, collection, page.records);
  checkRemovedIds(page);

  store.connection.transaction(() => {
    const building = requireBuilding(store, scope, generationId);
    if (!building.isDelta) throw new CacheConflictError('Cache diff pages require a delta generation.');
    const checkpoint = readCheckpoint(store, generationId, collection);
    if (checkpoint === null) {
      throw new CacheConflictError('Cache diff pages require the base collection checkpoint.');
    }
    const isFirst = checkpoint.appliedPages === 0;
    // The first page needs the complete checkpoint copied from the active generation; later ones
    // need the target that the page before left pending. With two pages applied only number 3 is
    // accepted. After the last page the pending target is null, so no further page fits.
    const continues = isFirst ? isComplete(checkpoint) : checkpoint.pendingTarget === targetRemoteRevision;
    if (!continues || checkpoint.appliedPages + 1 !== pageNumber) {
      throw new CacheConflictError('Cache diff page does not continue the staged collection checkpoint.');
    }
    // remoteRevision still is the base revision here, also on later pages. An equal target passes.
    if (targetRemoteRevision < checkpoint.remoteRevision) {
      throw new CacheInvariantError('collection_revision_regressed');
    }
    // The copied cursor belongs to the snapshot pages of an earlier refresh.
    const previous = isFirst ? null : checkpoint.cursor;
    // A page that carries only removals, or the last records, need not move the cursor.
    if (!page.recordsDone && records.length > 0) requireAdvance(previous, nextCursor);
    for (const record of records) {
      if (isWithdrawn(store, building, collection, record.id)) {
        throw new CacheInvariantError('record_withdrawal_collision');
      }
      stageRecord(store, building, record);
    }
    for (const id of page.removedIds) {
      // checkRemovedIds has compared the ids within this page; an id that withdrawRecord refuses
      // is reported as a duplicate too.
      if (!withdrawRecord(store, building, collection, id)) throw new CacheInvariantError('duplicate_id');
    }
    const done = page.recordsDone && page.removalsDone;
    // Until both lists are done the base revision stays and the target is pending. From 40 to 55
    // in two pages, the first writes remoteRevision 40 and pendingTarget 55, the second 55 and
    // null. A page without a cursor keeps the previous one, so removals can go on after the
    // records have ended.
    writeCheckpoint(store, building, {
      collection,
      remoteRevision: done ? targetRemoteRevision : checkpoint.remoteRevision,
      pendingTarget: done ? null : targetRemoteRevision,
      cursor: done ? null : (nextCursor ?? previous),
      bootstrapComplete: done,
      appliedPages: pageNumber,
    });
  });
}

function checkRemovedIds({ records, removedIds }: DiffPage): void {
  const recordIds = new Set(records.map(({ id }) => id));
  const seen = new Set<string>();
  for (const id of removedIds) {
    assertOpaqueId(id, 'removedId');
    if (seen.has(id)) throw new CacheInvariantError('duplicate_id');
    if (recordIds.has(id)) throw new CacheInvariantError('record_withdrawal_collision');
    seen.add(id);
  }
}
