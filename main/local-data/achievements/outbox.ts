/*
 * Holds earned achievements in an outbox table until the cloud has confirmed them, and keeps the
 * scope's sync state beside it. An unlock becomes a payload with a version and a hash; batches are
 * read in order of waiting, and receipts that carry the same version and hash delete the rows. The
 * functions that write the outbox or the sync state end by recomputing the first dirty time from
 * the rows that are left, so that it can't drift from the queue.
 */
import {
  ACHIEVEMENT_CATALOGUE_VERSION,
  ACHIEVEMENT_RULE_VERSION,
  PROGRESS_TARGETS,
  assertKey,
  type ProgressKey,
} from '../../contracts/achievements/keys.ts';
import { assertCanonicalTimestamp } from '../../contracts/cloud/local-data.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { canonicalJson, parseBoundedJson } from '../../support/canonical-json.ts';
import { sha256 } from '../../support/digest.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import { expectNullableSqliteString, expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { unlockFromRow, type Unlock } from './records.ts';
import { IN_SCOPE, SCOPE_VALUES, STORED_JSON_LIMITS, type ScopeRows } from './scope-rows.ts';

/** The schema bounds each payload, so that a batch of this many always stays below the cloud's 32 KiB. */
const ACHIEVEMENT_BATCH_MAX_ITEMS = 25;
/**
 * The bound is inclusive: writeSyncState accepts 1,000,000 and refuses 1,000,001.
 */
const MAX_FAILURE_COUNT = 1_000_000;

/**
 * Names one exact state of an outbox row. The key alone would not do, because the row can be
 * rewritten between sending and receipt.
 */
export interface DeliveryReceipt {
  readonly achievementKey: string;
  readonly version: number;
  readonly payloadHash: string;
}

/**
 * Extends the receipt, so a delivered item already carries the three fields that acknowledgeSync
 * needs to delete its row.
 */
export interface DeliveryItem extends DeliveryReceipt {
  readonly catalogueVersion: number;
  readonly selectionId: string | null;
  readonly payload: ReturnType<typeof payloadOf>;
}

export interface SyncState {
  readonly firstDirtyAt: string | null;
  readonly lastAttemptAt: string | null;
  readonly nextAttemptAt: string | null;
  readonly lastRestoreAt: string | null;
  readonly failureCount: number;
  readonly blockedReason: 'auth' | 'membership' | null;
}

/**
 * Only the first three fields reach the payload. The source id goes into the selection id, and
 * there only as part of a hash.
 */
type Earned = Pick<Unlock, 'achievementKey' | 'unlockedAt' | 'sourceClass' | 'sourceId'>;

function payloadOf({ achievementKey, unlockedAt, sourceClass }: Earned) {
  // A key without a progress target gets null and not undefined, so the field is present in each
  // payload.
  const progress: number | null = PROGRESS_TARGETS[achievementKey as ProgressKey] ?? null;
  return {
    achievementKey,
    clientEarnedAt: unlockedAt,
    progress,
    ruleVersion: ACHIEVEMENT_RULE_VERSION,
    sourceClass,
  };
}

/**
 * Expects to run inside the caller's rows.write, which makes the unlock and its outbox row one
 * transaction and ensures that the scope row exists for noteFirstDirty to update.
 */
export function enqueueUnlock(rows: ScopeRows, unlock: Earned): void {
  const { achievementKey, unlockedAt, sourceClass, sourceId } = unlock;
  const { json } = canonicalJson(payloadOf(unlock), STORED_JSON_LIMITS);
  // A first insert starts at version 1, and a conflict raises the version, so a receipt for the
  // older payload no longer matches. The conflict clause leaves dirty_at alone, so a rewritten row
  // keeps its place in the queue.
  rows.run(
    `INSERT INTO achievement_sync_outbox
     VALUES (${SCOPE_VALUES}, @achievementKey, 1, @hash, @json, @unlockedAt, ${ACHIEVEMENT_CATALOGUE_VERSION}, @selectionId)
     ON CONFLICT DO UPDATE SET version = version + 1, payload_hash = excluded.payload_hash,
       payload_json = excluded.payload_json, catalogue_version = excluded.catalogue_version,
       selection_id = excluded.selection_id`,
    {
      achievementKey,
      hash: sha256(json),
      json,
      unlockedAt,
      selectionId: sha256(`${sourceClass}\0${sourceId ?? ''}`),
    },
  );
  noteFirstDirty(rows);
}

/**
 * Checks no hashes, so damaged rows count too and the number can exceed what nextBatch is able to
 * deliver.
 */
export function countPending(rows: ScopeRows): number {
  const row = rows.get(`SELECT count(*) AS count FROM achievement_sync_outbox WHERE ${IN_SCOPE}`);
  return expectSqliteNumber(row ?? {}, 'count');
}

/** The unlocks that have waited longest. */
export function nextBatch(rows: ScopeRows): readonly DeliveryItem[] {
  // A function and not a stored result, because the rows must be read again after the repairs. The
  // key breaks ties between equal times and keeps the order stable.
  const waiting = () =>
    rows.all(`SELECT * FROM achievement_sync_outbox WHERE ${IN_SCOPE}
      ORDER BY dirty_at, achievement_key LIMIT ${ACHIEVEMENT_BATCH_MAX_ITEMS}`);
  // The hash is taken over the stored text itself, so that text must never be reformatted without
  // writing a new hash.
  const isSound = (row: SqliteRow) => sha256(expectSqliteString(row, 'payload_json')) === row['payload_hash'];
  for (const row of waiting()) {
    // Each repair is its own transaction. It either rewrites the row or deletes it, so the rows
    // read above are out of date afterwards.
    if (!isSound(row)) rebuild(rows, expectSqliteString(row, 'achievement_key'));
  }
  // The second filter is still needed: when a repair deletes a row, the new read can pull in a
  // later row that has not been checked yet. If that one is damaged, it is left out here and
  // repaired by the next call.
  return waiting().filter(isSound).map(itemFromRow);
}

/** A damaged row would hold up all the others for good. Its unlock has everything that it said. */
function rebuild(rows: ScopeRows, key: string): void {
  const where = `${IN_SCOPE} AND achievement_key = @key`;
  rows.write(() => {
    // Only local unlocks are sent, so an imported one is no ground for rebuilding a row.
    const row = rows.get(`SELECT * FROM achievement_unlocks WHERE ${where} AND imported = 0`, { key });
    // With no local unlock there is nothing to deliver. Deleting the row can change the oldest
    // waiting time, which is why that is recomputed before the return.
    if (!row) {
      rows.run(`DELETE FROM achievement_sync_outbox WHERE ${where}`, { key });
      return noteFirstDirty(rows);
    }
    const { json } = canonicalJson(payloadOf(unlockFromRow(row)), STORED_JSON_LIMITS);
    // The version rises here too: a row at version 3 becomes version 4, and a late receipt for
    // version 3 deletes nothing. The waiting time, catalogue version and selection id stay as they
    // were.
    rows.run(
      `UPDATE achievement_sync_outbox SET version = version + 1, payload_hash = @hash, payload_json = @json
       WHERE ${where}`,
      { key, hash: sha256(json), json },
    );
  });
}

/**
 * The payload's type rests on the hash filter in nextBatch, as the parser itself checks only the
 * JSON and its limits.
 */
function itemFromRow(row: SqliteRow): DeliveryItem {
  const payload: unknown = parseBoundedJson(expectSqliteString(row, 'payload_json'), STORED_JSON_LIMITS);
  return {
    achievementKey: expectSqliteString(row, 'achievement_key'),
    version: expectSqliteNumber(row, 'version'),
    payloadHash: expectSqliteString(row, 'payload_hash'),
    catalogueVersion: expectSqliteNumber(row, 'catalogue_version'),
    selectionId: expectNullableSqliteString(row, 'selection_id'),
    payload: payload as DeliveryItem['payload'],
  };
}

/** A row that was rewritten after it was sent stays pending. */
export function acknowledgeSync(rows: ScopeRows, receipts: readonly DeliveryReceipt[]): void {
  if (receipts.length > ACHIEVEMENT_BATCH_MAX_ITEMS)
    throw new RangeError('Achievement receipt batch is too large.');
  // All receipts are checked before the transaction opens, so one bad or repeated key refuses the
  // whole batch and deletes nothing.
  const seen = new Set<string>();
  for (const { achievementKey, version, payloadHash } of receipts) {
    assertKey(achievementKey);
    if (
      !Number.isSafeInteger(version) ||
      version < 1 ||
      !SHA256_HEX_PATTERN.test(payloadHash) ||
      seen.has(achievementKey)
    ) {
      throw new TypeError('Achievement receipt is invalid.');
    }
    seen.add(achievementKey);
  }
  rows.write(() => {
    for (const { achievementKey, version, payloadHash } of receipts) {
      // All three fields must match. If version 1 was sent and the row has since become version 2,
      // the receipt for version 1 deletes nothing, and that is not an error.
      rows.run(
        `DELETE FROM achievement_sync_outbox
         WHERE ${IN_SCOPE} AND achievement_key = @achievementKey AND version = @version AND payload_hash = @payloadHash`,
        { achievementKey, version, payloadHash },
      );
    }
    noteFirstDirty(rows);
  });
}

/**
 * Destructuring reads the scope row once, so the fields all come from the same row. A scope that
 * has never been written gives nulls and a count of zero.
 */
export function readSyncState({ own }: ScopeRows): SyncState {
  const text = (column: string) => (own ? expectNullableSqliteString(own, column) : null);
  return {
    firstDirtyAt: text('first_dirty_at'),
    lastAttemptAt: text('last_attempt_at'),
    nextAttemptAt: text('next_attempt_at'),
    lastRestoreAt: text('last_restore_at'),
    failureCount: own ? expectSqliteNumber(own, 'failure_count') : 0,
    blockedReason: text('blocked_reason') as SyncState['blockedReason'],
  };
}

/** `firstDirtyAt` follows the outbox, whatever the state says. */
export function writeSyncState(rows: ScopeRows, state: SyncState): void {
  const { lastAttemptAt, nextAttemptAt, lastRestoreAt, failureCount, blockedReason } = state;
  // The first dirty time is checked with the others but never written from the state, since
  // noteFirstDirty derives it.
  for (const field of ['firstDirtyAt', 'lastAttemptAt', 'nextAttemptAt', 'lastRestoreAt'] as const) {
    if (state[field] !== null) assertCanonicalTimestamp(state[field], field);
  }
  if (!Number.isInteger(failureCount) || failureCount < 0 || failureCount > MAX_FAILURE_COUNT) {
    throw new TypeError('Achievement failure count is invalid.');
  }
  if (![null, 'auth', 'membership'].includes(blockedReason)) {
    throw new TypeError('Achievement blocked reason is invalid.');
  }
  rows.write(() => {
    rows.run(
      `UPDATE achievement_scopes SET last_attempt_at = @lastAttemptAt, next_attempt_at = @nextAttemptAt,
         last_restore_at = @lastRestoreAt, failure_count = @failureCount, blocked_reason = @blockedReason
       WHERE ${IN_SCOPE}`,
      { lastAttemptAt, nextAttemptAt, lastRestoreAt, failureCount, blockedReason },
    );
    noteFirstDirty(rows);
  });
}

/**
 * The minimum over no rows is NULL, so emptying the outbox also clears the first dirty time.
 * Without a scope row the update does nothing.
 */
function noteFirstDirty(rows: ScopeRows): void {
  rows.run(`UPDATE achievement_scopes
    SET first_dirty_at = (SELECT min(dirty_at) FROM achievement_sync_outbox WHERE ${IN_SCOPE}) WHERE ${IN_SCOPE}`);
}
