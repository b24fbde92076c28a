/*
 * Builds a summary of which records a refresh or a receipt changes, collection by collection, with
 * the references that readers need to tell whether a change concerns them. Pages have to pass
 * through while the published data is still the old one, because records are compared with their
 * published predecessors to tell news from repetition. Listed changes share one bounded budget
 * across collections; a collection that finds no room is marked as overflown and stays incomplete.
 * Closing turns the gathered state into plain data.
 */
import type {
  CacheRecord,
  DiffPage,
  FeedBootstrapPage,
  FeedEntry,
  FeedPage,
  SnapshotPage,
} from '../../cloud/cache-protocol.ts';
import { isCacheScopeMarker, scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import type {
  CacheChangeSummary,
  CacheCollectionChange,
  CacheRecordChange,
} from '../../contracts/product-api/system/cache-changes.ts';
import { isSameJson } from '../../support/canonical-json.ts';
import { compareCachedRecordVersions } from '../cache/records.ts';
import type { ReceiptChange } from '../cache/receipts.ts';

/**
 * Shared by all collections: four that hold 256 records each use it up, and a fifth can then list
 * nothing.
 */
const MAX_RECORDS = 1_024;
const MAX_COLLECTION_RECORDS = 256;
const MAX_REFERENCE_LENGTH = 128;
/** Fields that change how a record looks, and no list that it stands in. */
const DISPLAY_FIELDS = new Set([
  'revision',
  'updated_at',
  'updatedAt',
  'title',
  'description',
  'instructions',
  'priority',
  'icon_name',
  'icon_color',
]);

/** How the published data is looked up, while a page is read and not yet applied. */
interface PublishedRecords {
  previous(collection: string, id: string): CacheRecord | null;
  idForRemovalKey(collection: string, key: string): string | null;
}

/**
 * Complete says that the list names every change. It is set anew by later pages, which is why
 * overflow is kept apart from it.
 */
interface CollectionState {
  complete: boolean;
  /** Something wasn't listed; what comes later can't make the list whole again. */
  overflow: boolean;
  revision: number;
  readonly records: Map<string, CacheRecordChange>;
}

/** Gathers what one refresh or one receipt changes, so that readers look again only at what concerns them. */
export class QueryChangeCollector {
  readonly #scope: LocalDataScope;
  readonly #fromGenerationId: string | null;
  readonly #published: PublishedRecords;
  readonly #collections = new Map<string, CollectionState>();
  /** Records that this refresh's feed named: a later removal may know them only by their key. */
  readonly #named = new Map<string, string>();
  /**
   * Collections that feed entries named. One feed mixes collections, so they are judged together
   * at its end.
   */
  readonly #followed = new Set<CollectionState>();
  /** Collections that were read in whole pages, which name no removals. */
  readonly #paged = new Set<CollectionState>();
  #isRebuild = false;
  /**
   * Counts distinct listed ids over all collections, not the number of changes reported.
   */
  #total = 0;

  constructor(scope: LocalDataScope, fromGenerationId: string | null, published: PublishedRecords) {
    this.#scope = scope;
    this.#fromGenerationId = fromGenerationId;
    this.#published = published;
  }

  record({ scope, collection, targetRemoteRevision, records, done }: SnapshotPage): void {
    // A page of another scope is passed over silently, so that its records never mix with this
    // member's.
    if (!scopesEqual(scope, this.#scope)) return;
    if (isCacheScopeMarker(collection)) {
      // Only who builds everything anew reads the marker too.
      this.#isRebuild = true;
      return;
    }
    const state = this.#collectionAt(collection, targetRemoteRevision);
    if (state === null) return;
    this.#paged.add(state);
    this.#addNews(state, collection, records);
    // Set on each page, so the collection counts as incomplete until its last page, and after an
    // overflow even then.
    state.complete = done && !state.overflow;
  }

  recordDiff(page: DiffPage): void {
    const { scope, collection, targetRemoteRevision, records, removedIds, recordsDone, removalsDone } = page;
    if (!scopesEqual(scope, this.#scope)) return;
    const state = this.#collectionAt(collection, targetRemoteRevision);
    if (state === null) return;
    this.#addNews(state, collection, records);
    for (const id of removedIds) {
      // Room never comes back within one collector, so the remaining removals can be skipped.
      if (!this.#hasRoom(state)) break;
      const previous = this.#published.previous(collection, id);
      // A removed id that has no published record is left out, and the list still counts as whole.
      if (previous !== null) this.#add(state, collection, id, null, previous);
    }
    // Records and removals end independently, so both have to be done.
    state.complete = recordsDone && removalsDone && !state.overflow;
  }

  /** A collection that is read whole never names its removals, so its readers must read it whole too. */
  recordFeedBootstrap({ scope, collection }: FeedBootstrapPage): void {
    if (!scopesEqual(scope, this.#scope)) return;
    // The zero only serves a collection not seen yet; later feed entries raise it.
    const state = this.#collection(collection, 0);
    state.complete = false;
    state.overflow = true;
  }

  recordFeed({ scope, entries, done }: FeedPage): void {
    if (!scopesEqual(scope, this.#scope)) return;
    for (const entry of entries) {
      const state = this.#collection(entry.collection, entry.revision);
      // Entries can carry different revisions and the highest stays: 7 followed by 5 leaves 7.
      state.revision = Math.max(state.revision, entry.revision);
      this.#followed.add(state);
      // The loop goes on without room, so that revisions still rise and the other collections
      // named are still followed.
      if (this.#hasRoom(state)) this.#addEntry(state, entry);
    }
    if (!done) return;
    for (const state of this.#followed) state.complete = !state.overflow;
  }

  /** A record that publishing the refresh removed although no page named it. */
  recordRemoval(collection: string, id: string, revision: number, previous: CacheRecord | null): void {
    // The revision only serves a collection that nothing touched before; a known one keeps its
    // own.
    const state = this.#collection(collection, revision);
    if (this.#hasRoom(state)) this.#add(state, collection, id, null, previous);
  }

  recordReceipt({ collection, record, previous }: ReceiptChange, revision: number): void {
    const state = this.#collection(collection, revision);
    if (this.#hasRoom(state)) this.#add(state, collection, record.id, record, previous);
  }

  /** Nothing when nothing was published before: then everything is new. */
  finish(generationId: string): CacheChangeSummary | undefined {
    if (this.#fromGenerationId === null) return undefined;
    // Decided here and not page by page, because the marker may arrive after other collections
    // were already read.
    if (this.#isRebuild) for (const state of this.#paged) state.complete = false;
    const collections = [...this.#collections].map(([name, { complete, revision, records }]) => {
      const change: CacheCollectionChange = { complete, revision, records: [...records.values()] };
      return [name, change] as const;
    });
    return {
      version: 1,
      accountId: this.#scope.accountId,
      organizationId: this.#scope.organizationId,
      fromGenerationId: this.#fromGenerationId,
      generationId,
      collections: Object.fromEntries(collections),
    };
  }

  #addEntry(state: CollectionState, entry: FeedEntry): void {
    const { collection, key } = entry;
    // The separator keeps pairs apart: without it, "ab" with "c" and "a" with "bc" would share one
    // entry.
    const identity = `${collection}\0${key}`;
    if (entry.kind === 'record') {
      this.#named.set(identity, entry.record.id);
      this.#addNews(state, collection, [entry.record]);
      return;
    }
    const named = this.#named.get(identity);
    // Names from this feed come first, because a record that it added isn't published yet and
    // can't be found there.
    const id = named ?? this.#published.idForRemovalKey(collection, key);
    if (id === null) return;
    const previous = this.#published.previous(collection, id);
    // If the feed adds t1 and then removes it, nothing was published, yet the deletion must still
    // replace the addition listed earlier.
    if (previous !== null || named !== undefined) this.#add(state, collection, id, null, previous);
  }

  /** What is published in the same version already is no change. */
  #addNews(state: CollectionState, collection: string, records: readonly CacheRecord[]): void {
    for (const record of records) {
      // Checked before the versions are compared, so in a full collection even an unchanged record
      // ends the listing as incomplete.
      if (!this.#hasRoom(state)) return;
      const previous = this.#published.previous(collection, record.id);
      const isNews = previous === null || compareCachedRecordVersions(record, previous) > 0;
      if (isNews) this.#add(state, collection, record.id, record, previous);
    }
  }

  #add(
    state: CollectionState,
    collection: string,
    id: string,
    record: CacheRecord | null,
    previous: CacheRecord | null,
  ): void {
    const before = fieldsOf(previous?.payload);
    // A deletion brings no new payload, so its references come from the published one; that is how
    // readers of its workflow learn of it.
    const after = record === null ? before : fieldsOf(record.payload);
    // A repeated id replaces its entry and must not use up the budget twice.
    if (!state.records.has(id)) this.#total += 1;
    state.records.set(id, describeChange(collection, id, before, after, record === null, previous !== null));
  }

  #collection(name: string, revision: number): CollectionState {
    const known = this.#collections.get(name);
    if (known !== undefined) return known;
    // Starts as complete, since a receipt or a single removal has no last page that would set it.
    const state = { complete: true, overflow: false, revision, records: new Map() };
    this.#collections.set(name, state);
    return state;
  }

  /** Null when the collection was read for another revision before: what changed between the two is not known. */
  #collectionAt(name: string, revision: number): CollectionState | null {
    const state = this.#collection(name, revision);
    if (state.revision === revision) return state;
    state.complete = false;
    state.overflow = true;
    return null;
  }

  /**
   * More than a question: a refusal also marks the collection as overflown for good. The 256th
   * record still fits, the 257th doesn't.
   */
  #hasRoom(state: CollectionState): boolean {
    if (this.#total < MAX_RECORDS && state.records.size < MAX_COLLECTION_RECORDS) return true;
    state.complete = false;
    state.overflow = true;
    return false;
  }
}

function describeChange(
  collection: string,
  id: string,
  before: PlainRecord,
  after: PlainRecord,
  deleted: boolean,
  existed: boolean,
): CacheRecordChange {
  // If only title and updated_at differ, displayOnly becomes true; a changed status as well makes
  // it false.
  const isShownOnly = (field: string) => DISPLAY_FIELDS.has(field) || isSameJson(before[field], after[field]);
  // When a published record moves from w1 to w2, this is w2 and workflowKnown is false, as w1 is
  // affected too but isn't named.
  const workflowId = reference(after, 'workflow');
  // Asks for the field, not its value: a null workflow_id still says that the record has no
  // workflow, while an absent field says nothing.
  const namesWorkflow = 'workflow_id' in after || 'workflowId' in after;
  const projectId = collection === 'projects' ? id : reference(after, 'project');
  return {
    id,
    taskId: collection === 'tasks' ? id : reference(after, 'task'),
    workflowId,
    workflowKnown: namesWorkflow && (!existed || reference(before, 'workflow') === workflowId),
    branchId: collection === 'library_branches' ? id : reference(after, 'branch'),
    ...(projectId === null ? {} : { projectId }),
    deleted,
    displayOnly: !deleted && existed && Object.keys({ ...before, ...after }).every(isShownOnly),
  };
}

function reference(payload: PlainRecord, name: string): string | null {
  // The camel case name wins, but a null there falls through to the snake case one.
  const value = payload[`${name}Id`] ?? payload[`${name}_id`];
  // Text over 128 characters counts as no reference, as does a value that isn't text.
  return typeof value === 'string' && value.length <= MAX_REFERENCE_LENGTH ? value : null;
}
