/*
 * Stores what a member can see at one moment under a token and answers later questions from that
 * stored list. The revision check takes a snapshot and hands out its token; pages then read one
 * snapshot, the difference compares two, and the head check tells whether one still matches the
 * present. Tokens work only for the member who took them, and only while the snapshot is among the
 * newest kept for that member and organization. After that, pages and differences are refused, and
 * the head check answers 'unknown'.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { sha256 } from '../../../main/support/digest.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, procedure, uuid } from '../procedures/procedure.ts';
import { FEED_COLLECTIONS, type FeedCollection } from '../store/collections.ts';
import { seen } from '../tables/sight.ts';
import {
  CONTRACT_VERSION,
  PAGE_LIMIT,
  type StoredRecord,
  cacheRecord,
  fingerprintsOf,
  scopeOf,
} from './scope.ts';

// The refresh protocols that came before the change feed. A snapshot is kept as the list of the changes that hold its
// records, so that its pages and its differences to others stay the same whatever happens meanwhile.

const RECHECK_AFTER_MS = 60_000;
/** Whoever comes back with an older one reads everything again. */
const KEPT_SNAPSHOTS = 3;

/** Without projects and boards, which came with version 5. */
const V4_COLLECTIONS: readonly FeedCollection[] = FEED_COLLECTIONS.filter(
  (name) => !['project_members', 'projects', 'workflow_board_instances', 'workflow_cards'].includes(name),
);

/**
 * The sequence is the organization's last change when the snapshot was taken, and view is its
 * organization fingerprint at that time. Together they let checkHead judge the snapshot without
 * reading its records.
 */
interface Snapshot {
  readonly token: string;
  readonly organization_id: string;
  readonly sequence: number;
  readonly view: string;
}

const pageLimit = z.int().min(1).max(PAGE_LIMIT);
/**
 * Cursor times leave through utcTime in cacheRecord and come back through timestamp here, before
 * SQL compares them with updated_at. Three decimals of a second are required.
 */
const updatedAt = z.iso.datetime({ precision: 3 }).transform((text) => timestamp(Date.parse(text)));

function lastSequence({ store }: Context, organizationId: string): number {
  const row = store.database.get<{ sequence: number }>(
    'SELECT coalesce(max(sequence), 0) AS sequence FROM changes WHERE organization_id = :organizationId',
    { organizationId },
  );
  return row?.sequence ?? 0;
}

/** Changes whenever the member comes to see other records, or this database took another one's place. */
const viewOf = (context: Context, organizationId: string) =>
  fingerprintsOf(context, organizationId).organization;

/**
 * The sequence is read before the records are copied, with no await in between, so no other code
 * on this thread can slip in a change that the snapshot holds but its sequence does not cover.
 */
function takeSnapshot(context: Context, organizationId: string): Snapshot {
  const { caller, store } = context;
  const { database } = store;
  const snapshot = {
    token: randomUUID(),
    organization_id: organizationId,
    sequence: lastSequence(context, organizationId),
    view: viewOf(context, organizationId),
  };
  // This row comes first because snapshot_records refers to its token. The values have no column
  // names, so their order must follow the table's definition.
  database.run('INSERT INTO snapshots VALUES (:token, :organization_id, :user, :sequence, :view)', {
    ...snapshot,
    user: caller.id,
  });
  // All collections are stored, even for callers of version 4, so one token serves any of them. A
  // record must have at least one change in the log: without one, max gives null and the NOT NULL
  // sequence makes the insert fail.
  for (const collection of FEED_COLLECTIONS) {
    database.run(
      `INSERT INTO snapshot_records SELECT :token, collection, id, (
         SELECT max(sequence) FROM changes WHERE changes.organization_id = records.organization_id
         AND changes.collection = records.collection AND changes.id = records.id
       ) FROM records WHERE collection = :collection AND organization_id = :organization_id
       AND ${seen(collection, 'records')}`,
      { ...context.sight, ...snapshot, collection },
    );
  }
  // The rowid grows with each insert, so the new snapshot is among the three that stay and a
  // fourth pushes out the oldest. The list of held records goes with it through ON DELETE CASCADE.
  database.run(
    `DELETE FROM snapshots WHERE user_id = :user AND organization_id = :organizationId AND token NOT IN (
       SELECT token FROM snapshots WHERE user_id = :user AND organization_id = :organizationId
       ORDER BY rowid DESC LIMIT ${KEPT_SNAPSHOTS})`,
    { user: caller.id, organizationId },
  );
  return snapshot;
}

/**
 * Matching the user as well makes another member's token look the same as one that does not exist.
 */
function findSnapshot({ caller, store }: Context, token: string): Snapshot | undefined {
  return store.database.get<Snapshot & Record<string, string | number>>(
    'SELECT * FROM snapshots WHERE token = :token AND user_id = :user',
    { token, user: caller.id },
  );
}

function requireSnapshot(context: Context, token: string): Snapshot {
  const snapshot = findSnapshot(context, token);
  if (!snapshot) throw refuse.positionGone();
  return snapshot;
}

/** The last change of each collection, and a marker that gets another name with every record that comes or goes. */
function revisionsOf({ store }: Context, snapshot: Snapshot, collections: readonly FeedCollection[]) {
  const { token, organization_id: organizationId, sequence } = snapshot;
  const names = JSON.stringify(collections);
  const changed = store.database.all<{ collection: string; revision: number }>(
    `SELECT collection, max(sequence) AS revision FROM changes
     WHERE organization_id = :organizationId AND sequence <= :sequence GROUP BY collection`,
    { organizationId, sequence },
  );
  // The ids are joined in a fixed order and without their sequences, so the marker stays the same
  // when a held record is merely edited.
  const held = store.database.get<{ ids: string | null }>(
    `SELECT group_concat(collection || ' ' || id, ',' ORDER BY collection, id) AS ids FROM snapshot_records
     WHERE token = :token AND collection IN (SELECT value FROM json_each(:names))`,
    { token, names },
  );
  const last = new Map(changed.map(({ collection, revision }) => [collection, revision]));
  return {
    // A collection without any change has a revision too.
    ...Object.fromEntries(collections.map((name) => [name, (last.get(name) ?? 0) + 1])),
    [`scope_marker_${sha256(held?.ids ?? '').slice(0, 32)}`]: 1,
  };
}

/**
 * Membership is asserted before anything is written. Each call stores a new snapshot, even if
 * nothing changed, and may thereby drop an older one.
 */
const checkRevisions = (collections: readonly FeedCollection[]) =>
  procedure({ target_organization_id: uuid }, (context, { target_organization_id: organizationId }) => {
    const scope = scopeOf(context, organizationId);
    const snapshot = takeSnapshot(context, organizationId);
    return {
      collectionRevisions: revisionsOf(context, snapshot, collections),
      contractVersion: CONTRACT_VERSION,
      scope,
      snapshotToken: snapshot.token,
    };
  });

/**
 * Joining on the sequence yields the record as it was when the snapshot was taken, even if it was
 * edited since. The changes a snapshot points at must stay in the log, or their records drop out
 * of its pages. The text ends inside a WHERE clause, so users go on with AND.
 */
const HELD = `snapshot_records AS held JOIN changes AS change ON change.sequence = held.sequence
  WHERE held.token = :token AND held.collection = :collection`;

const readPage = procedure(
  {
    after_id: z.string().max(128).optional(),
    after_updated_at: updatedAt.optional(),
    base_remote_revision: z.int().min(0),
    page_limit: pageLimit,
    target_collection: z.string().max(128),
    target_organization_id: uuid,
    target_remote_revision: z.int().min(1),
    target_snapshot_token: uuid,
  },
  (context, input) => {
    const scope = scopeOf(context, input.target_organization_id);
    const { token, organization_id: place } = requireSnapshot(context, input.target_snapshot_token);
    if (place !== scope.organizationId) throw refuse.positionGone();
    const collection = input.target_collection;
    // Time and id are compared as a pair, so records with equal times are neither skipped nor
    // repeated: after a page that ends at id b, a record c of the same time still follows. A
    // collection name that the snapshot does not hold gives an empty page that is done.
    const rows = context.store.database.all<StoredRecord>(
      `SELECT change.* FROM ${HELD} AND (change.updated_at, change.id) > (:updatedAt, :id)
       ORDER BY change.updated_at, change.id LIMIT :most`,
      {
        token,
        collection,
        updatedAt: input.after_updated_at ?? '',
        id: input.after_id ?? '',
        most: input.page_limit + 1,
      },
    );
    const records = rows.slice(0, input.page_limit).map(cacheRecord);
    return {
      collection,
      contractVersion: CONTRACT_VERSION,
      done: rows.length <= input.page_limit,
      nextCursor: cursorOf(records),
      records,
      scope,
      snapshotToken: token,
      targetRemoteRevision: input.target_remote_revision,
      tombstones: [],
    };
  },
);

/**
 * If the base holds a at 5 and b at 7, and the target holds a at 9 and c at 10, then a and c are
 * sent as records and b as a removal. A record that only came into sight is sent too, as the base
 * lacks it. Both lists have their own cursor, and a skipped one reports itself done.
 */
const readDifference = procedure(
  {
    after_cursor: z.strictObject({ id: z.string().max(128), updatedAt }).optional(),
    base_snapshot_token: uuid,
    page_limit: pageLimit,
    removed_after: z.string().max(128).optional(),
    skip_records: z.literal(true).optional(),
    skip_removals: z.literal(true).optional(),
    target_collection: z.enum(FEED_COLLECTIONS),
    target_snapshot_token: uuid,
  },
  (context, input) => {
    const target = requireSnapshot(context, input.target_snapshot_token);
    const base = requireSnapshot(context, input.base_snapshot_token);
    const { database } = context.store;
    const { target_collection: collection, page_limit: limit, after_cursor: after } = input;
    const place = { token: target.token, base: base.token, collection, most: limit + 1 };
    const changed = input.skip_records
      ? []
      : database.all<StoredRecord>(
          `SELECT change.* FROM ${HELD} AND (change.updated_at, change.id) > (:updatedAt, :id) AND NOT EXISTS (
             SELECT 1 FROM snapshot_records AS known WHERE known.token = :base
             AND known.collection = held.collection AND known.id = held.id AND known.sequence = held.sequence
           ) ORDER BY change.updated_at, change.id LIMIT :most`,
          { ...place, updatedAt: after?.updatedAt ?? '', id: after?.id ?? '' },
        );
    const removed = input.skip_removals
      ? []
      : database.all<{ id: string }>(
          `SELECT id FROM snapshot_records AS known WHERE token = :base AND collection = :collection
           AND id > :removedAfter AND NOT EXISTS (
             SELECT 1 FROM snapshot_records AS held WHERE held.token = :token
             AND held.collection = known.collection AND held.id = known.id
           ) ORDER BY id LIMIT :most`,
          { ...place, removedAfter: input.removed_after ?? '' },
        );
    const records = changed.slice(0, limit).map(cacheRecord);
    const removedIds = removed.slice(0, limit).map(({ id }) => id);
    // Only changes up to the target's sequence count, so later edits do not raise this number
    // between pages.
    const revisions: Readonly<Record<string, number>> = revisionsOf(context, target, FEED_COLLECTIONS);
    return {
      baseSnapshotToken: base.token,
      collection,
      contractVersion: CONTRACT_VERSION,
      nextCursor: cursorOf(records),
      nextRemovedAfter: removedIds.at(-1) ?? null,
      records,
      recordsDone: changed.length <= limit,
      removalsDone: removed.length <= limit,
      removedIds,
      scope: scopeOf(context, target.organization_id),
      snapshotToken: target.token,
      targetRemoteRevision: revisions[collection],
    };
  },
);

const checkHead = procedure(
  { known_snapshot_token: uuid, target_organization_id: uuid },
  (context, { known_snapshot_token: token, target_organization_id: organizationId }) => {
    const scope = scopeOf(context, organizationId);
    const snapshot = findSnapshot(context, token);
    // The sequence catches edits, the view a change of sight that left no entry in the log. Any
    // change in the organization counts, even to a record the member cannot see. Without a
    // snapshot the first comparison fails and view is not read.
    const isCurrent =
      snapshot?.sequence === lastSequence(context, organizationId) &&
      snapshot.view === viewOf(context, organizationId);
    return {
      contractVersion: CONTRACT_VERSION,
      recheckAfterMs: snapshot ? RECHECK_AFTER_MS : null,
      scope,
      snapshotToken: token,
      status: snapshot ? (isCurrent ? 'current' : 'changed') : 'unknown',
    };
  },
);

/**
 * Expects the records in the order of the query, by time and then id, since the last one becomes
 * the place to go on from. An empty page gives null.
 */
function cursorOf(records: readonly ReturnType<typeof cacheRecord>[]) {
  const last = records.at(-1);
  return last ? { id: last.id, updatedAt: last.updatedAt } : null;
}

export const SNAPSHOT_PROCEDURES = {
  check_cache_refresh_revisions_v4: checkRevisions(V4_COLLECTIONS),
  check_cache_refresh_revisions_v5: checkRevisions(FEED_COLLECTIONS),
  check_cache_refresh_head_v1: checkHead,
  read_cache_refresh_diff_v1: readDifference,
  read_cache_refresh_page: readPage,
};
