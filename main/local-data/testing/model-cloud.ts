/*
 * Plays the cloud's side of cache refreshes from memory. Saving and removing raise one revision
 * counter for the whole organization, update the current records and note the change in a log. The
 * feed reads serve that log and the live records; the snapshot and difference reads serve frozen
 * copies of the records, which a token from the revision check names. Fingerprints and the horizon
 * decide when a device must start over instead of catching up. The reads wait one microtask first,
 * so they see what the caller changed synchronously right after calling.
 */
import { randomUUID } from 'node:crypto';
import {
  CACHE_FEED_V6_COLLECTIONS,
  CACHE_FEED_V6_LIBRARY_COLLECTIONS,
  RemoteCacheBaseUnavailableError,
  RemoteCacheFeedCursorExpiredError,
  type CacheReceipt,
  type CacheRecord,
  type DiffPage,
  type DiffPageInput,
  type FeedBootstrapInput,
  type FeedBootstrapPage,
  type FeedEntry,
  type FeedHead,
  type FeedPage,
  type FeedPageInput,
  type KnownFeedPosition,
  type ReceiptTargets,
  type RevisionManifest,
  type SnapshotHead,
  type SnapshotPage,
  type SnapshotPageInput,
} from '../../cloud/cache-protocol.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import {
  compareCacheCursors,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import type { CacheDifferenceReads, CacheFeedReads, CacheSnapshotReads } from '../refresh/source.ts';
import { cacheRemovalKey } from '../schema/removal-key.ts';

/** An organization's data in plain maps, served as the change feed, as snapshots and as receipts. */
export class ModelCloud implements CacheFeedReads, CacheSnapshotReads, CacheDifferenceReads {
  readonly scope: LocalDataScope;
  /**
   * Keyed by collection and id, as in tasks/a, since the same id may occur in two collections.
   */
  readonly records = new Map<string, CacheRecord>();
  /** The last change of every record that ever was. */
  readonly #log = new Map<string, FeedEntry>();
  /**
   * Counts changes of the whole organization, whereas each record also has a revision of its own.
   */
  #revision = 0;
  /**
   * Feed positions below this revision can no longer catch up; a position equal to it still can.
   */
  #horizon = 0;
  readonly #snapshots = new Map<string, Snapshot>();
  /** Two clouds never show the same view, so that a device notices when one took another's place. */
  #fingerprints = { organization: sha256(randomUUID()), library: sha256(randomUUID()) };

  constructor(scope: LocalDataScope = { accountId: randomUUID(), organizationId: randomUUID() }) {
    this.scope = scope;
  }

  /**
   * Counts a record's revision on across removal: two saves give 1 and 2, and a save after a
   * removal gives 3. The organization's revision goes up by one with every save or removal.
   */
  save(collection: CacheCollection, id: string, payload: JsonValue): CacheRecord {
    const address = `${collection}/${id}`;
    const { organizationId } = this.scope;
    this.#revision += 1;
    const revision = (this.records.get(address)?.revision ?? this.#lastRevision(address)) + 1;
    // One millisecond later for each change, so that sorting by time follows the order of changes.
    const updatedAt = new Date(1_800_000_000_000 + this.#revision).toISOString();
    const record = { organizationId, id, revision, updatedAt, payload };
    const key = cacheRemovalKey(organizationId, collection, id);
    // Stores a new object on each save, even for an equal payload. readDiffPage relies on this, as
    // it tells changes by object identity.
    this.records.set(address, record);
    // Replaces the address's earlier entry, so the feed shows a record's latest change only.
    this.#log.set(address, { kind: 'record', collection, key, record, revision: this.#revision });
    return record;
  }

  remove(collection: CacheCollection, id: string): void {
    const address = `${collection}/${id}`;
    const key = cacheRemovalKey(this.scope.organizationId, collection, id);
    this.#revision += 1;
    // Must come before the deletion, while the record's last revision can still be read from it.
    this.#removedAt.set(address, this.#lastRevision(address));
    this.records.delete(address);
    this.#log.set(address, { kind: 'removal', collection, key, revision: this.#revision });
  }

  /** The member may now see other things: everything, or the Library, must be read anew. */
  changeView(part: 'organization' | 'library'): void {
    // Makes a new object instead of changing the old one, so answers already given keep the
    // fingerprints they were sent with.
    this.#fingerprints = { ...this.#fingerprints, [part]: sha256(randomUUID()) };
  }

  /** Lets go of old positions and snapshots. */
  raiseHorizon(): void {
    this.#horizon = this.#revision;
    this.#snapshots.clear();
  }

  /** What a restored backup brings back. */
  copy(): () => void {
    // Copies the maps but shares their entries, which are replaced and not edited. The function
    // returned only reads these copies, so it can restore the same state more than once.
    const [records, log, revision] = [new Map(this.records), new Map(this.#log), this.#revision];
    return () => {
      this.records.clear();
      this.#log.clear();
      for (const [address, record] of records) this.records.set(address, record);
      for (const [address, entry] of log) this.#log.set(address, entry);
      this.#revision = revision;
    };
  }

  async checkRevisions(scope: LocalDataScope): Promise<RevisionManifest> {
    await Promise.resolve();
    const snapshotToken = randomUUID();
    // A copy of the map keeps later saves out of the snapshot, while unchanged records remain the
    // same objects in both.
    const records = new Map(this.records);
    this.#snapshots.set(snapshotToken, { records, revision: this.#revision });
    // Untouched collections stand at 1, changed ones at their last change plus one: a collection
    // last changed at revision 7 shows 8. The first change therefore already shows as 2.
    const revisions = new Map(CACHE_FEED_V6_COLLECTIONS.map((name): [string, number] => [name, 1]));
    for (const { collection, revision } of this.#log.values()) {
      revisions.set(collection, Math.max(revision + 1, revisions.get(collection) ?? 0));
    }
    // Sorted, so that the marker depends on which records exist and not on the order they were
    // saved in. Its name changes when an address comes or goes or the organization's view changes,
    // but not when a payload does.
    const content = [...records.keys()].toSorted(compareCodeUnits).join();
    const marker = `scope_marker_${sha256(content + this.#fingerprints.organization).slice(0, 32)}`;
    const { contractVersion } = this.#envelope(scope);
    const collectionRevisions = Object.fromEntries(revisions.set(marker, 1));
    return { contractVersion, scope, snapshotToken, collectionRevisions };
  }

  async readPage(input: SnapshotPageInput): Promise<SnapshotPage> {
    await Promise.resolve();
    const { scope, snapshotToken, collection, targetRemoteRevision, after, limit } = input;
    const records = this.#snapshots.get(snapshotToken)?.records;
    if (records === undefined) throw new CloudSupabaseError('not_found', 'The snapshot is gone.');
    const page = pageOf(inCursorOrder(records, collection), after, limit);
    const { contractVersion } = this.#envelope(scope);
    const place = { contractVersion, scope, snapshotToken, collection, targetRemoteRevision };
    // A snapshot page lists no removals: what was removed is simply absent from the snapshot.
    return { ...place, ...page, tombstones: [] };
  }

  /**
   * Compares two snapshots and pages changed records and removed ids separately, each with its own
   * cursor and done flag. With a limit of 2 and a, b and c gone, the first answer has a and b, and
   * the next, after b, has c and is done.
   */
  async readDiffPage(input: DiffPageInput): Promise<DiffPage> {
    await Promise.resolve();
    const { scope, snapshotToken, baseSnapshotToken, collection, targetRemoteRevision, limit } = input;
    const target = this.#snapshot(snapshotToken).records;
    const base = this.#snapshot(baseSnapshotToken).records;
    const changed = inCursorOrder(target, collection).filter(
      (record) => base.get(`${collection}/${record.id}`) !== record,
    );
    const gone = inCursorOrder(base, collection)
      .map(({ id }) => id)
      .filter((id) => !target.has(`${collection}/${id}`) && (input.removedAfter ?? '') < id)
      .toSorted(compareCodeUnits);
    // Skipped records count as an empty list, which makes their part done at once.
    const { records, nextCursor, done } = pageOf(input.skipRecords ? [] : changed, input.after, limit);
    const removedIds = input.skipRemovals ? [] : gone.slice(0, limit);
    return {
      contractVersion: 1,
      scope,
      snapshotToken,
      baseSnapshotToken,
      collection,
      targetRemoteRevision,
      records,
      nextCursor,
      removedIds,
      unreadableIds: [],
      nextRemovedAfter: removedIds.at(-1) ?? null,
      recordsDone: done,
      removalsDone: input.skipRemovals === true || gone.length <= limit,
    };
  }

  async checkHead(scope: LocalDataScope, snapshotToken: string): Promise<SnapshotHead> {
    await Promise.resolve();
    const known = this.#snapshots.get(snapshotToken);
    // A change in any collection makes the snapshot changed, because the revisions compared are
    // the organization's.
    const status =
      known === undefined ? 'unknown' : known.revision === this.#revision ? 'current' : 'changed';
    const recheckAfterMs = known === undefined ? null : 60_000;
    return { contractVersion: 1, scope, snapshotToken, status, recheckAfterMs };
  }

  async checkFeedHead(scope: LocalDataScope, known: KnownFeedPosition | null): Promise<FeedHead> {
    await Promise.resolve();
    // Everything is read anew without a known position, with one below the horizon, or after a
    // change of the organization's view.
    const all =
      known === null ||
      known.revision < this.#horizon ||
      known.fingerprints.organization !== this.#fingerprints.organization;
    // Asked only when the wider resync is not due, which covers the Library too.
    const library = !all && known.fingerprints.library !== this.#fingerprints.library;
    const changed = known !== null && this.#revision > known.revision;
    return {
      ...this.#envelope(scope),
      headRevision: this.#revision,
      horizonRevision: this.#horizon,
      recheckAfterMs: null,
      resyncCollections: all ? CACHE_FEED_V6_COLLECTIONS : library ? CACHE_FEED_V6_LIBRARY_COLLECTIONS : [],
      status: all || library ? 'resync' : changed ? 'changed' : 'current',
    };
  }

  /**
   * Pages through the live records by id and not through a snapshot, so a record saved between two
   * pages appears if its id is still ahead.
   */
  async readFeedBootstrap(input: FeedBootstrapInput): Promise<FeedBootstrapPage> {
    await Promise.resolve();
    const { collection, afterId, limit } = input;
    const rest = [...this.records]
      .filter(([address, { id }]) => address === `${collection}/${id}` && (afterId === null || id > afterId))
      .map(([, record]) => record)
      .toSorted((left, right) => compareCodeUnits(left.id, right.id));
    const records = rest.slice(0, limit);
    return {
      ...this.#envelope(input.scope),
      collection,
      records,
      nextAfterId: records.at(-1)?.id ?? null,
      done: rest.length <= limit,
    };
  }

  async readFeedPage(input: FeedPageInput): Promise<FeedPage> {
    await Promise.resolve();
    const { sinceRevision, afterRevision, after, limit } = input;
    // Checked on each page, so raising the horizon in the middle of a walk can end it.
    if (sinceRevision < this.#horizon) throw new RemoteCacheFeedCursorExpiredError();
    // The first page fixes the end and returns it. Later pages that pass it back leave out newer
    // changes, which wait for the next walk.
    const untilRevision = input.untilRevision ?? this.#revision;
    // Without a cursor, the tilde sorts after lowercase collection names, so entries at
    // afterRevision itself count as already read.
    const start = { revision: afterRevision, collection: after?.collection ?? '~', key: after?.key ?? '' };
    const rest = [...this.#log.values()]
      .filter((entry) => entry.revision <= untilRevision && compareEntries(entry, start) > 0)
      .toSorted(compareEntries);
    const entries = rest.slice(0, limit);
    const last = entries.at(-1);
    return {
      ...this.#envelope(input.scope),
      untilRevision,
      entries,
      nextCursor:
        last === undefined ? null : { revision: last.revision, collection: last.collection, key: last.key },
      resync: false,
      done: rest.length <= limit,
    };
  }

  async readReceipt(scope: LocalDataScope, { taskIds, workflowIds }: ReceiptTargets): Promise<CacheReceipt> {
    await Promise.resolve();
    const absent: { collection: 'tasks' | 'workflows'; id: string }[] = [];
    // Returns the records found and notes the others in absent: for a and b with b missing, the
    // list holds a alone and absent names b. The empty array makes flatMap drop the missing one.
    const find = (collection: 'tasks' | 'workflows', ids: readonly string[]) =>
      ids.flatMap((id) => {
        const record = this.records.get(`${collection}/${id}`);
        if (record === undefined) absent.push({ collection, id });
        return record ?? [];
      });
    const { contractVersion } = this.#envelope(scope);
    return {
      contractVersion,
      scope,
      collections: {
        tasks: find('tasks', taskIds),
        workflows: find('workflows', workflowIds),
        workflow_board_instances: [],
        workflow_cards: [],
        workflow_members: [],
      },
      absent,
      complete: true,
    };
  }

  /**
   * Holds the revision each record had when it was removed, so that saving it again continues from
   * there.
   */
  readonly #removedAt = new Map<string, number>();

  /**
   * Both tokens of a difference go through here, and a missing snapshot is reported as an
   * unavailable base, unlike the not_found of readPage.
   */
  #snapshot(token: string): Snapshot {
    const snapshot = this.#snapshots.get(token);
    if (snapshot === undefined) throw new RemoteCacheBaseUnavailableError();
    return snapshot;
  }

  #lastRevision(address: string): number {
    return this.records.get(address)?.revision ?? this.#removedAt.get(address) ?? 0;
  }

  #envelope(scope: LocalDataScope) {
    return { contractVersion: 1, scope, fingerprints: this.#fingerprints } as const;
  }
}

/**
 * The revision is the organization's at the time of the snapshot; checkHead compares it with the
 * current one.
 */
interface Snapshot {
  readonly records: ReadonlyMap<string, CacheRecord>;
  readonly revision: number;
}

function inCursorOrder(
  records: ReadonlyMap<string, CacheRecord>,
  collection: string,
): readonly CacheRecord[] {
  // The slash belongs to the prefix, so a collection does not take in another whose name merely
  // begins the same.
  return [...records]
    .filter(([address]) => address.startsWith(`${collection}/`))
    .map(([, record]) => record)
    .toSorted(compareCacheCursors);
}

/**
 * Cuts the page after a cursor from records already in cursor order. Four records with a limit of
 * 2 make two pages, and the second is already done, with no empty page to follow. An empty page
 * has no next cursor.
 */
function pageOf(records: readonly CacheRecord[], after: CacheCursor | null, limit: number) {
  const rest = records.filter((record) => after === null || compareCacheCursors(record, after) > 0);
  const page = rest.slice(0, limit);
  const last = page.at(-1);
  const nextCursor = last === undefined ? null : { id: last.id, updatedAt: last.updatedAt };
  return { records: page, nextCursor, done: rest.length <= limit };
}

/**
 * Widens the collection to any string, so that a start position may hold a name that is no
 * collection.
 */
type Position = Pick<FeedEntry, 'revision' | 'key'> & { readonly collection: string };

/**
 * Orders by revision, then collection, then key; the first difference that is not zero decides.
 * Paging and sorting must share this order, or entries would be skipped or repeated.
 */
function compareEntries(left: Position, right: Position): number {
  return (
    left.revision - right.revision ||
    compareCodeUnits(left.collection, right.collection) ||
    compareCodeUnits(left.key, right.key)
  );
}
