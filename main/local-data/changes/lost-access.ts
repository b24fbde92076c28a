/*
 * Compares what the member could reach before a refresh with what is published after it, and
 * yields the workflows and tasks that are gone or whose membership changed. The earlier state is
 * noted while pages arrive, either id by id for the feed or as one count of the watched
 * collections, and once that count exists it takes the place of the single notes. The final step
 * reads the same cache again, so it has to run after the refresh is visible there. When either
 * side can't be established, the answer is a change set marked incomplete.
 */
import { CACHE_PAYLOAD_LIMITS, type CacheRecord, type FeedEntry } from '../../cloud/cache-protocol.ts';
import { canonicalJson } from '../../support/canonical-json.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { CacheCursor, LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { WorkflowAccessChangeSet } from '../../contracts/product-api/system/cache-changes.ts';
import type { AuthoritativeRecord, CacheRecordPage } from '../cache/records.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';

const WATCHED = ['workflows', 'tasks', 'workflow_members', 'managed_configurations'] as const;
type Watched = (typeof WATCHED)[number];
/** Where the content matters too, and not only whether the record is there. */
const COMPARED = ['workflow_members', 'managed_configurations'] as const satisfies readonly Watched[];
/**
 * Marks a record that exists without loading its payload. It only has to differ from null, which
 * means absent.
 */
const PRESENT = true;

const PAGE_SIZE = 200;
/**
 * A limit for each collection, not for their sum: 10,000 ids are still counted, 10,001 give up.
 */
const MAX_INVENTORY_RECORDS = 10_000;
/**
 * Applies to workflows and tasks separately: 200 of either are listed, 201 make the result
 * undetermined.
 */
const MAX_WITHDRAWALS = 200;
const BOOKKEEPING_FIELDS = new Set(['revision', 'updated_at', 'updatedAt']);

/** The content of a record before the refresh, null when there was none. */
type Inventory = Readonly<Record<Watched, Map<string, JsonValue | null>>>;

interface Membership {
  readonly userId: string;
  readonly workflowId: string;
  readonly role: string;
}

/**
 * The empty lists mean nothing without complete: they don't say that no access was lost.
 */
const UNDETERMINED: WorkflowAccessChangeSet = {
  complete: false,
  policyUnchanged: false,
  workflowIds: [],
  taskIds: [],
};

/**
 * Finds what a refresh took out of the member's reach. Changes that the feed names are noted one by one, so that
 * following it costs nothing for all that stays as it is; only a collection that is read whole is counted whole.
 */
export class WorkflowAccessChanges {
  readonly #cache: SqliteLocalCacheRepository;
  readonly #scope: LocalDataScope;
  readonly #generationId: string | null;
  readonly #touched = emptyInventory();
  /** Undefined until a collection is read whole, null when counting failed. */
  #whole: Inventory | null | undefined;

  constructor(cache: SqliteLocalCacheRepository, scope: LocalDataScope, generationId: string | null) {
    this.#cache = cache;
    this.#scope = scope;
    this.#generationId = generationId;
  }

  /** Before a page of a collection that is read whole is applied; only the first call does anything. */
  capture(): void {
    // A failed count is kept as null, not undefined, so it isn't tried again on a later page, when
    // part of the refresh may already be applied.
    if (this.#whole === undefined) this.#whole = this.#inventory(this.#generationId);
  }

  /** Before a page of the feed is applied. */
  captureEntries(entries: readonly FeedEntry[]): void {
    for (const entry of entries) {
      const { collection } = entry;
      if (!isWatched(collection)) continue;
      // A removal carries only a key, so it has to be resolved to an id before the page is
      // applied.
      const id =
        entry.kind === 'record'
          ? entry.record.id
          : this.#cache.recordIdForRemovalKey(this.#scope, collection, entry.key);
      // The first note wins, even when it is null: a second read could return what an earlier page
      // already changed.
      if (id === null || this.#touched[collection].has(id)) continue;
      this.#touched[collection].set(id, this.#published(collection, id));
    }
  }

  /** A record that publishing the refresh removed although no page named it. */
  captureRemoval(collection: string, record: CacheRecord): void {
    if (isWatched(collection)) this.#touched[collection].set(record.id, record.payload);
  }

  finish(generationId: string): WorkflowAccessChangeSet {
    // Undefined passes here, because it means that only feed notes exist; null means that the
    // count failed.
    if (this.#generationId === null || this.#whole === null) return UNDETERMINED;
    const before = this.#whole ?? this.#touched;
    // Both sides must cover the same ids. Against a full inventory, each configuration that the
    // feed didn't name would look newly added.
    const after = this.#whole === undefined ? this.#touchedNow() : this.#inventory(generationId);
    return after === null ? UNDETERMINED : compareInventories(this.#scope, before, after);
  }

  #touchedNow(): Inventory {
    const now = emptyInventory();
    for (const collection of WATCHED) {
      for (const id of this.#touched[collection].keys()) {
        now[collection].set(id, this.#published(collection, id));
      }
    }
    return now;
  }

  /**
   * Reads by scope alone, without a generation, so the same call serves for the old content and
   * later for the new.
   */
  #published(collection: Watched, id: string): JsonValue | null {
    return this.#cache.getRecord(this.#scope, collection, id)?.payload ?? null;
  }

  #addPayloads(generationId: string, collection: Watched, records: Map<string, JsonValue | null>): void {
    // A null cursor both starts the first page and ends the listing, hence the separate flag.
    for (let after: CacheCursor | null = null, more = true; more;) {
      const page: CacheRecordPage<AuthoritativeRecord> = this.#cache.listAuthoritativeRecords({
        scope: this.#scope,
        generationId,
        collection,
        after,
        limit: PAGE_SIZE,
      });
      for (const { id, payload } of page.records) records.set(id, payload);
      after = page.nextCursor;
      more = after !== null;
    }
  }

  /** Null when there is nothing to count, or too much. */
  #inventory(generationId: string | null): Inventory | null {
    if (generationId === null) return null;
    const inventory = emptyInventory();
    try {
      // Asking for one more than allowed shows that there are too many without counting the rest.
      const limit = MAX_INVENTORY_RECORDS + 1;
      for (const collection of WATCHED) {
        const ids = this.#cache.listRecordIds({ scope: this.#scope, collection, limit });
        if (ids.length === limit) return null;
        for (const id of ids) inventory[collection].set(id, PRESENT);
      }
      // Payloads replace the PRESENT marks set above. A membership left at PRESENT can't be parsed
      // later and makes the result undetermined.
      for (const collection of COMPARED) this.#addPayloads(generationId, collection, inventory[collection]);
      return inventory;
    } catch {
      return null;
    }
  }
}

function compareInventories(
  { accountId }: LocalDataScope,
  before: Inventory,
  after: Inventory,
): WorkflowAccessChangeSet {
  // Null and no entry both count as absent, because notes store null where an inventory leaves the
  // id out.
  const gone = (collection: Watched) =>
    [...before[collection]]
      .filter(([id, payload]) => payload !== null && (after[collection].get(id) ?? null) === null)
      .map(([id]) => id);
  const workflowIds = new Set(gone('workflows'));
  for (const [id, payload] of before.workflow_members) {
    // A membership that wasn't there before takes nothing away.
    if (payload === null) continue;
    const was = membershipOf(payload);
    const next = after.workflow_members.get(id) ?? null;
    const is = next === null ? null : membershipOf(next);
    // Comes before the account check, since a record that can't be parsed might be this account's
    // own.
    if (was === null || (next !== null && is === null)) return UNDETERMINED;
    if (was.userId.toLowerCase() !== accountId.toLowerCase()) continue;
    // Any difference counts, also a gain: a role going from viewer to editor lists the workflow. A
    // membership that moves from w1 to w2 lists only w1.
    if (is?.userId !== was.userId || is.workflowId !== was.workflowId || is.role !== was.role) {
      workflowIds.add(was.workflowId);
    }
  }
  const taskIds = gone('tasks');
  if (workflowIds.size > MAX_WITHDRAWALS || taskIds.length > MAX_WITHDRAWALS) return UNDETERMINED;
  return {
    complete: true,
    policyUnchanged: samePolicies(before.managed_configurations, after.managed_configurations),
    workflowIds: [...workflowIds],
    taskIds,
  };
}

function samePolicies(
  before: ReadonlyMap<string, JsonValue | null>,
  after: ReadonlyMap<string, JsonValue | null>,
): boolean {
  // The union catches added and removed configurations alike. With no ids at all, the policies
  // count as unchanged.
  const ids = new Set([...before.keys(), ...after.keys()]);
  return [...ids].every((id) => semantic(before.get(id) ?? null) === semantic(after.get(id) ?? null));
}

/** A configuration's text without what changes at every save. */
function semantic(payload: JsonValue): string {
  if (!isPlainRecord(payload)) return canonicalJson(payload, CACHE_PAYLOAD_LIMITS).json;
  // Drops top-level names only: revision 4 and revision 5 with otherwise equal fields give the
  // same text, while a nested revision still counts.
  const fields = Object.entries(payload).filter(([name]) => !BOOKKEEPING_FIELDS.has(name));
  return canonicalJson(Object.fromEntries(fields), CACHE_PAYLOAD_LIMITS).json;
}

function membershipOf(payload: JsonValue): Membership | null {
  if (!isPlainRecord(payload)) return null;
  const { user_id: userId, workflow_id: workflowId, role } = payload;
  if (typeof userId !== 'string' || typeof workflowId !== 'string' || typeof role !== 'string') return null;
  return { userId, workflowId, role };
}

function emptyInventory(): Inventory {
  return {
    workflows: new Map(),
    tasks: new Map(),
    workflow_members: new Map(),
    managed_configurations: new Map(),
  };
}

function isWatched(collection: string): collection is Watched {
  return (WATCHED as readonly string[]).includes(collection);
}
