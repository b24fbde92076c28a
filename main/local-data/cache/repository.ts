/*
 * Gives the rest of the program one object through which to refresh, read and change the cached
 * cloud records. The constructor bundles the connection, the limits and the long texts into one
 * store, and the methods pass that store to the functions of the neighbouring modules, which do
 * the work. What the methods add is mainly the scope in its normalized form. A refresh begins a
 * generation, applies its pages in order and activates it; until then readers keep seeing the
 * previous one. Receipts and optimistic overlays work on the published data in between.
 */
import { CACHE_PAYLOAD_LIMITS } from '../../cloud/cache-protocol.ts';
import { assertUuid, normalizeScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import {
  countWorkflowCards,
  listWorkflowCards,
  type WorkflowCardCountQuery,
  type WorkflowCardPage,
  type WorkflowCardQuery,
} from './cards.ts';
import {
  abandonGeneration,
  cleanupRetiredGenerations,
  purgeGenerations,
  type CleanupRetiredGenerations,
} from './deletion.ts';
import { applyDiffPage, type DiffPage } from './differences.ts';
import {
  applyFeedBootstrapPage,
  loadedCollection,
  type LoadedCollection,
  applyFeedPage,
  recordIdForRemovalKey,
  type FeedBootstrapPage,
  type FeedPage,
} from './feed.ts';
import {
  activateGeneration,
  activeGeneration,
  beginGeneration,
  buildingGenerationId,
  type ActivateGeneration,
  type BeginGeneration,
} from './generations.ts';
import { libraryContentRecords, type LibraryContentQuery } from './library-content.ts';
import {
  listLibraryBranchRecords,
  listLibraryShareRecords,
  type LibraryBranchQuery,
  type LibraryShareQuery,
} from './library-lists.ts';
import { assertCacheLimits, DEFAULT_SQLITE_CACHE_LIMITS, type SqliteCacheLimits } from './limits.ts';
import { LongTexts } from './long-texts.ts';
import {
  acceptAuthoritativeRecord,
  clearUnconfirmedOverlays,
  discardOptimisticOverlay,
  putOptimisticOverlay,
  type AcceptAuthoritativeRecord,
  type PutOptimisticOverlay,
} from './overlays.ts';
import { applyPage, replaceScopeMarkerCheckpoints, type ScopeMarkers, type SnapshotPage } from './pages.ts';
import {
  listProjectMemberRecords,
  countProjects,
  listProjectRecords,
  projectPeople,
  type ProjectListQuery,
  type ProjectPeople,
  type ProjectPeopleQuery,
  projectCounts,
  type ProjectCounts,
  type ProjectMemberQuery,
  type ProjectQuery,
} from './projects.ts';
import {
  getRecord,
  listAuthoritativeRecords,
  listRecordIds,
  listRecords,
  recordsByIds,
  type AuthoritativePageRequest,
  type RecordBatchRequest,
  type RecordPageRequest,
} from './reads.ts';
import {
  applyReceipt,
  pruneReceiptOrphans,
  receiptFence,
  receiptOrphans,
  type CacheReceipt,
  type PruneReceiptOrphans,
  type ReceiptOrphans,
  type ReceiptResult,
} from './receipts.ts';
import type {
  AuthoritativeRecord,
  CacheGeneration,
  CacheRecordPage,
  CacheRecordView,
  RecordAddress,
} from './records.ts';
import type { CacheStore } from './store.ts';
import {
  listTaskRecords,
  listTodayTaskRecords,
  prepareTaskQueries,
  type TaskQuery,
  type TaskRecordPage,
  type TodayTaskQuery,
} from './tasks.ts';
import {
  listWorkflowRecords,
  recordsForWorkflow,
  recordsForWorkflows,
  workflowTaskCounts,
  type WorkflowBatchQuery,
  type WorkflowQuery,
  workflowPeople,
  type WorkflowPeople,
  type WorkflowPeopleQuery,
  type WorkflowRecordsQuery,
  type WorkflowTaskCounts,
} from './workflows.ts';

/**
 * 1 GiB, as an upper limit: SQLite maps no more than the file holds, and its build may set a lower
 * cap.
 */
const MAPPED_BYTES = 1_073_741_824;

/** Accepted for every scope that an operation names, and stored in one form. */
type Scoped = { readonly scope: LocalDataScope };

/**
 * The device's copy of an organization's cloud records. A refresh fills a generation of its own and publishes it
 * whole; everyone else reads what is published, with the local changes on it.
 */
export class SqliteLocalCacheRepository {
  /**
   * Shared by all operations of this instance, including the one LongTexts object.
   */
  readonly #store: CacheStore;

  constructor(connection: SqliteConnection, limits: SqliteCacheLimits = DEFAULT_SQLITE_CACHE_LIMITS) {
    assertCacheLimits(limits);
    // The configured byte limit comes after the spread, so that it replaces the protocol's own.
    const json = { ...CACHE_PAYLOAD_LIMITS, maximumBytes: limits.maximumJsonBytes };
    this.#store = { connection, limits, json, longTexts: new LongTexts() };
    // Filters read many payloads to show few: through the page cache each costs a call to the system.
    connection.exec(`PRAGMA mmap_size = ${MAPPED_BYTES}`);
    // Done once for this connection, before a task list can be asked for.
    prepareTaskQueries(connection);
  }

  activeGeneration(scope: LocalDataScope): CacheGeneration | null {
    return activeGeneration(this.#store, normalizeScope(scope));
  }

  /** The generation of a refresh that is under way, or that a crash left behind. */
  buildingGenerationId(scope: LocalDataScope): string | null {
    return buildingGenerationId(this.#store, normalizeScope(scope));
  }

  /**
   * Fails if another refresh is already building for the organization; that one must be activated
   * or abandoned first.
   */
  beginGeneration(input: BeginGeneration): CacheGeneration {
    return beginGeneration(this.#store, normalized(input));
  }

  /**
   * A page counts whole or not at all. Its number must continue the collection's checkpoint, so a
   * page that was refused can be sent again under the same number, but an accepted one can't.
   */
  applyPage(page: SnapshotPage): void {
    applyPage(this.#store, normalized(page));
  }

  /**
   * For a refresh that learns which ids are gone instead of receiving tombstones. An id removed on
   * one page can't come as a record on a later one.
   */
  applyDiffPage(page: DiffPage): void {
    applyDiffPage(this.#store, normalized(page));
  }

  applyFeedBootstrapPage(page: FeedBootstrapPage): void {
    applyFeedBootstrapPage(this.#store, normalized(page));
  }

  /** Of a generation that is still being built. */
  loadedCollection(generationId: string, collection: string): LoadedCollection {
    // Takes no scope, so the generation id alone says whose data is meant.
    return loadedCollection(this.#store, generationId, collection);
  }

  applyFeedPage(page: FeedPage): void {
    applyFeedPage(this.#store, normalized(page));
  }

  replaceScopeMarkerCheckpoints(input: ScopeMarkers): void {
    replaceScopeMarkerCheckpoints(this.#store, normalized(input));
  }

  /**
   * Publishes only if the named collections are exactly the staged ones and each is complete.
   * Staged records are compared with the published ones again, since a receipt may have changed
   * those meanwhile; a conflict leaves the old generation active.
   */
  activateGeneration(input: ActivateGeneration): CacheGeneration {
    return activateGeneration(this.#store, normalized(input));
  }

  /**
   * Frees the identifier for a new refresh. The published generation isn't affected, even if its
   * own id is given.
   */
  async abandonGeneration(scope: LocalDataScope, generationId: string): Promise<void> {
    await abandonGeneration(this.#store, normalizeScope(scope), generationId);
  }

  /**
   * Resolves to the number of generations removed. One whose rows the active generation still uses
   * is kept, and rows go in slices over several turns, so other work can run in between.
   */
  async cleanupRetiredGenerations(input: CleanupRetiredGenerations): Promise<number> {
    return cleanupRetiredGenerations(this.#store, normalized(input));
  }

  /**
   * The three purges differ in the filter they pass: a whole scope, only an account, or nothing.
   */
  async purgeScope(scope: LocalDataScope): Promise<void> {
    await purgeGenerations(this.#store, normalizeScope(scope));
  }

  async purgeAccount(accountId: string): Promise<void> {
    // There is no scope to normalize here, so the id is checked and brought to lower case by hand.
    assertUuid(accountId, 'accountId');
    await purgeGenerations(this.#store, { accountId: accountId.toLowerCase() });
  }

  async purgeAll(): Promise<void> {
    // An empty filter limits the purge to no account and no organization.
    await purgeGenerations(this.#store, {});
  }

  /**
   * Reads the published generation, so staged pages don't show. `payload` stays the cloud's
   * version; a local change is beside it in `optimistic`.
   */
  getRecord(scope: LocalDataScope, collection: string, recordId: string): CacheRecordView | null {
    return getRecord(this.#store, normalizeScope(scope), collection, recordId);
  }

  recordIdForRemovalKey(scope: LocalDataScope, collection: string, key: string): string | null {
    return recordIdForRemovalKey(this.#store, normalizeScope(scope), collection, key);
  }

  recordsByIds(request: RecordBatchRequest): ReadonlyMap<string, CacheRecordView> {
    return recordsByIds(this.#store, normalized(request));
  }

  /**
   * Pass null as `after` for the first page and then each `nextCursor`, until that is null.
   * Records of the same time are ordered by id, so none is lost between pages.
   */
  listRecords(request: RecordPageRequest): CacheRecordPage {
    return listRecords(this.#store, normalized(request));
  }

  listRecordIds(
    request: Scoped & { readonly collection: string; readonly limit: number },
  ): readonly string[] {
    return listRecordIds(this.#store, normalized(request));
  }

  /**
   * Reads the generation that the caller names and throws if it is unavailable. The items carry no
   * local changes.
   */
  listAuthoritativeRecords(request: AuthoritativePageRequest): CacheRecordPage<AuthoritativeRecord> {
    return listAuthoritativeRecords(this.#store, normalized(request));
  }

  /**
   * Not an async method: an error while the scope is normalized is thrown at the call and doesn't
   * reject the promise.
   */
  listTaskRecords(query: TaskQuery): Promise<TaskRecordPage> {
    return listTaskRecords(this.#store, normalized(query));
  }

  listTodayTaskRecords(query: TodayTaskQuery): readonly CacheRecordView[] {
    return listTodayTaskRecords(this.#store, normalized(query));
  }

  listWorkflowRecords(query: WorkflowQuery): CacheRecordPage {
    return listWorkflowRecords(this.#store, normalized(query));
  }

  workflowTaskCounts(
    query: Scoped & { readonly workflowIds: readonly string[] },
  ): ReadonlyMap<string, WorkflowTaskCounts> {
    // The function takes scope and ids as separate arguments, so the scope is normalized directly
    // here.
    return workflowTaskCounts(this.#store, normalizeScope(query.scope), query.workflowIds);
  }

  recordsForWorkflow(query: WorkflowRecordsQuery): readonly CacheRecordView[] {
    return recordsForWorkflow(this.#store, normalized(query));
  }

  recordsForWorkflows(query: WorkflowBatchQuery): ReadonlyMap<string, readonly CacheRecordView[]> {
    return recordsForWorkflows(this.#store, normalized(query));
  }

  listWorkflowCards(query: WorkflowCardQuery): WorkflowCardPage {
    return listWorkflowCards(this.#store, normalized(query));
  }

  countWorkflowCards(query: WorkflowCardCountQuery): Readonly<Record<string, number>> {
    return countWorkflowCards(this.#store, normalized(query));
  }

  countProjects(query: ProjectQuery): number {
    return countProjects(this.#store, normalized(query));
  }

  projectPeople(query: ProjectPeopleQuery): ReadonlyMap<string, ProjectPeople> {
    return projectPeople(this.#store, normalized(query));
  }

  workflowPeople(query: WorkflowPeopleQuery): WorkflowPeople {
    return workflowPeople(this.#store, normalized(query));
  }

  listProjectRecords(query: ProjectListQuery): readonly CacheRecordView[] {
    return listProjectRecords(this.#store, normalized(query));
  }

  listProjectMemberRecords(query: ProjectMemberQuery): readonly CacheRecordView[] {
    return listProjectMemberRecords(this.#store, normalized(query));
  }

  /**
   * The query must satisfy both types, as it is handed over in one piece.
   */
  projectCounts(query: ProjectQuery & ProjectMemberQuery): ReadonlyMap<string, ProjectCounts> {
    return projectCounts(this.#store, normalized(query));
  }

  listLibraryBranchRecords(query: LibraryBranchQuery): CacheRecordPage {
    return listLibraryBranchRecords(this.#store, normalized(query));
  }

  listLibraryShareRecords(query: LibraryShareQuery): readonly CacheRecordView[] {
    return listLibraryShareRecords(this.#store, normalized(query));
  }

  libraryContentRecords(query: LibraryContentQuery): readonly CacheRecordView[] {
    return libraryContentRecords(this.#store, normalized(query));
  }

  /**
   * Leaves the cloud's record untouched. The change counts as based on `expectedRevision`, and a
   * receipt with a higher revision turns it into a conflict.
   */
  putOptimisticOverlay(input: PutOptimisticOverlay): void {
    putOptimisticOverlay(this.#store, normalized(input));
  }

  discardOptimisticOverlay(scope: LocalDataScope, collection: string, recordId: string): void {
    discardOptimisticOverlay(this.#store, normalizeScope(scope), collection, recordId);
  }

  /**
   * Settles the local change with the same idempotency key. The confirmed record is stored unless
   * a newer one is already there: a result at 7 clears the overlay but leaves a stored 9.
   */
  acceptAuthoritativeRecord(input: AcceptAuthoritativeRecord): void {
    acceptAuthoritativeRecord(this.#store, normalized(input));
  }

  clearUnconfirmedOverlays(scope: LocalDataScope): number {
    return clearUnconfirmedOverlays(this.#store, normalizeScope(scope));
  }

  /**
   * If the receipt names a scope itself, it must equal this one, or nothing is written.
   */
  applyReceipt({ scope, receipt }: Scoped & { readonly receipt: CacheReceipt }): ReceiptResult {
    return applyReceipt(this.#store, normalizeScope(scope), receipt);
  }

  /**
   * Must be called before the refresh reads from the cloud. The same value then goes to
   * activation, or to pruneReceiptOrphans if nothing had changed.
   */
  receiptFence(scope: LocalDataScope): number {
    return receiptFence(this.#store, normalizeScope(scope));
  }

  /**
   * Only a preview: it deletes nothing, so ask before activating the generation.
   */
  receiptOrphans(input: ReceiptOrphans): readonly RecordAddress[] {
    return receiptOrphans(this.#store, normalized(input));
  }

  /**
   * For a refresh that ended without publishing. Throws a conflict if another generation became
   * active meanwhile, because the fence belongs to the old one.
   */
  pruneReceiptOrphans(input: PruneReceiptOrphans): readonly RecordAddress[] {
    return pruneReceiptOrphans(this.#store, normalized(input));
  }
}

/**
 * Copies the input, so the caller's object keeps its own scope. The copy is shallow: records and
 * other nested values are shared, not cloned.
 */
function normalized<Input extends Scoped>(input: Input): Input {
  return { ...input, scope: normalizeScope(input.scope) };
}
