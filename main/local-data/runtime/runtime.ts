/*
 * Opens the saved copy of a scope, keeps it in step with the cloud and takes it away again.
 * Activation publishes what is on disk first and then refreshes; a refresh hands over to
 * RefreshRun and queues a clean-up behind itself. Shutting down and purging first end the scope's
 * lifetime, which aborts work in progress, and only then queue, so they do not wait for a slow
 * network. Queued steps therefore check again that their scope is still the open one. Nothing
 * inside a queued step may await another queued step, since it would wait for itself.
 */
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { ReceiptTargets } from '../../cloud/cache-protocol.ts';
import type { LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import type { PlanUsageEvent } from '../../contracts/agents/plan-usage.ts';
import {
  assertLocalDataScope,
  assertUuid,
  scopesEqual,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { resolveContainedPath } from '../../support/storage-path.ts';
import { openAchievements, type AchievementAccess, type OpenAchievements } from '../achievements/open.ts';
import { openDurableDeviceState } from '../device/durable.ts';
import { endFirstLoad } from '../cache/first-load.ts';
import { ForeignSchemaError } from '../schema/runner.ts';
import { organizationDirectories } from '../scope/folders.ts';
import { localAccountStorageKey } from '../scope/keys.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import type { UsageFlush } from '../usage/delivery.ts';
import type { ActiveScope, LocalDataAccess } from './active-scope.ts';
import { preserveDeviceState } from './cache-files.ts';
import { DesktopLocalDataRuntimeError, failureOf, isUnusableDatabase } from './errors.ts';
import { checkHead, offersHeadCheck, type HeadStatus } from './head-check.ts';
import { openScope, setCacheAside } from './open-scope.ts';
import { ScopeLifetimes } from './lifetimes.ts';
import { applyReceipt, type AppliedReceipt } from './receipts.ts';
import { RefreshRun } from './refresh-run.ts';
import { runtimeServices, type DesktopLocalDataRuntimeOptions } from './options.ts';
import type { RuntimeServices } from './services.ts';
import type { LocalDataSnapshot } from './snapshot.ts';

/**
 * The limit for one clean-up pass. A pass is queued after each run, so what remains is left to
 * later ones.
 */
const MAXIMUM_CLEANUP_DELETES = 10;
/** Leaving an organization waits this long for usage to reach the cloud, and then removes it with the rest. */
const USAGE_DELIVERY_MILLISECONDS = 3_000;

/**
 * Owns the local data of one account and organization at a time. Whatever opens, refreshes, removes or closes it
 * runs one after the other; receipts and head checks run beside that.
 */
export class DesktopLocalDataRuntime {
  readonly #services: RuntimeServices;
  readonly #queue = new SerialQueue();
  /**
   * Set once a scope has opened completely and cleared as soon as it closes. The object's identity
   * matters: the same scope opened again is another ActiveScope.
   */
  #active: ActiveScope | null = null;
  /**
   * Opened when first needed and kept across purges, since it belongs to the device and not to a
   * scope. Only shutdown closes it.
   */
  #durable: SqliteConnection | null = null;
  /** Opens before the scope's copy and may outlive it. */
  #achievements: OpenAchievements | null = null;
  readonly #lifetimes = new ScopeLifetimes();
  /**
   * Covers a refresh from the moment it is queued until it settles, so callers can join it before
   * it has begun.
   */
  #refreshing: Promise<LocalDataSnapshot> | null = null;

  constructor(options: DesktopLocalDataRuntimeOptions) {
    this.#services = runtimeServices(options);
  }

  get snapshot(): LocalDataSnapshot & { readonly durableStateReady: boolean } {
    const durableStateReady = this.#active !== null && this.#durable !== null;
    return { ...this.#services.publisher.current, durableStateReady };
  }

  get access(): LocalDataAccess | null {
    return this.#active?.access ?? null;
  }

  get achievementAccess(): AchievementAccess | null {
    return this.#achievements;
  }

  get headChecksSupported(): boolean {
    return this.#active !== null && offersHeadCheck(this.#services);
  }

  /** The listener is told the present state at once. */
  subscribe(listener: (snapshot: LocalDataSnapshot) => void): () => void {
    return this.#services.publisher.subscribe(listener);
  }

  /** Opens a scope. Saved data is readable before the network is asked; without any, the first refresh is awaited. */
  activate(scope: LocalDataScope, signal: AbortSignal): Promise<LocalDataSnapshot> {
    // This method is not async, so an invalid scope throws at the call and does not come back as a
    // rejected promise.
    assertLocalDataScope(scope);
    // Taken before queueing. A purge or shutdown requested while this waits its turn ends the
    // signal, and the scope is then not opened after all.
    const closing = this.#lifetimes.of(scope);
    return this.#queue.run(async () => {
      signal.throwIfAborted();
      closing.throwIfAborted();
      // With nothing open the given scope is compared with itself and passes. Achievements count
      // as well, because they can stay open after the scope's copy failed to open.
      if (!scopesEqual((this.#active ?? this.#achievements)?.scope ?? scope, scope)) {
        throw new DesktopLocalDataRuntimeError('scope_switch_requires_purge');
      }
      if (this.#active !== null) return this.#run(this.#active, signal);
      const active = await this.#open(scope, closing);
      const saved = await this.#publishSaved(active);
      // Null means that no generation is saved, so there is nothing to show before the first
      // refresh. If that fails, the activation rejects but the scope stays open.
      if (saved === null) return this.#run(active, signal);
      signal.throwIfAborted();
      // Must not be awaited: the refresh queues behind this very step. The caller already has the
      // saved data, so a failure here does not undo the activation.
      this.refresh(signal).catch(() => undefined);
      return saved;
    });
  }

  /** Whoever asks while a refresh waits or runs shares it, unless it must start after the one under way. */
  async refresh(
    signal: AbortSignal,
    { afterCurrent = false }: { readonly afterCurrent?: boolean } = {},
  ): Promise<LocalDataSnapshot> {
    // Remembered at the call, so a refresh meant for one scope cannot run on another that was
    // opened while it waited.
    const active = this.#active;
    if (this.#refreshing !== null) {
      if (!afterCurrent) return this.#refreshing;
      // How the earlier refresh ended does not matter here. If several callers wait at this point,
      // the first to go on starts a new refresh and the others join it.
      await this.#refreshing.catch(() => undefined);
      signal.throwIfAborted();
      this.#require(active);
      return this.refresh(signal);
    }
    const refreshing = this.#queue
      .run(async () => {
        signal.throwIfAborted();
        const current = this.#require(active);
        // Without a retry entry the limit is 0 and never holds anything back.
        const { notBefore = 0 } = this.#services.publisher.current.refreshRetry ?? {};
        // Only polling keeps to the pause that the backend asked for: here a command or the member is waiting.
        if (!afterCurrent && notBefore > this.#services.now()) return this.#services.publisher.current;
        return this.#run(current, signal);
      })
      .finally(() => {
        // Also after a failure. Otherwise later callers would be given the old rejected promise
        // for good.
        this.#refreshing = null;
      });
    // Nothing is awaited between the check above and this line, so two callers in the same turn
    // cannot both queue a refresh.
    this.#refreshing = refreshing;
    return refreshing;
  }

  checkHead(signal: AbortSignal): Promise<HeadStatus> {
    // The open scope is passed as a function, because this runs beside the queue and the scope may
    // be closed while the cloud is answering.
    return checkHead(this.#services, () => this.#active, signal);
  }

  applyReceipt(targets: ReceiptTargets, signal: AbortSignal): Promise<AppliedReceipt | null> {
    return applyReceipt(this.#services, () => this.#active, targets, signal);
  }

  notifyAutomationChanged(): void {
    this.#services.publisher.notice('local_automations');
  }

  notifyPeopleChanged(): void {
    this.#services.publisher.notice('local_people');
  }

  notifyLibraryUsageChanged(): void {
    this.#services.publisher.notice('local_library_usage');
  }

  async enqueueLibraryUsageFacts(facts: readonly LibraryUsageEvent[]): Promise<void> {
    this.#require(this.#active).usage.enqueueLibraryUsage(facts);
  }

  async enqueueLibraryUsageFact(fact: LibraryUsageEvent): Promise<void> {
    await this.enqueueLibraryUsageFacts([fact]);
  }

  async enqueuePlanUsage(event: PlanUsageEvent): Promise<void> {
    this.#require(this.#active).usage.enqueuePlanUsage(event);
  }

  /** Sends all usage that waits on this device, and tells of the Library's. */
  async flushLibraryUsage(signal?: AbortSignal): Promise<UsageFlush> {
    return this.#require(this.#active).usage.flush(signal);
  }

  /** Removes the organization's copy from this device. The member's own device state stays. */
  purgeOrganization(scope: LocalDataScope): Promise<void> {
    assertLocalDataScope(scope);
    // Device state is rescued from this one folder, and that same folder is what gets deleted.
    return this.#purge(
      (open) => scopesEqual(open, scope),
      async () => [organizationDirectories(this.#services.cacheRoot, scope).directoryPath],
      (root) => organizationDirectories(root, scope).directoryPath,
      () => this.#services.projections.purgeScope(scope),
    );
  }

  purgeAccount(accountId: string): Promise<void> {
    assertUuid(accountId, 'accountId');
    const accountFolder = (root: string) =>
      resolveContainedPath(root, 'accounts', localAccountStorageKey(accountId));
    // A UUID may be written in either case, so both sides are lowered before they are compared.
    // Device state is rescued from each organization folder, then the account's folder goes as a
    // whole.
    return this.#purge(
      (open) => open.accountId.toLowerCase() === accountId.toLowerCase(),
      () => foldersIn(path.join(accountFolder(this.#services.cacheRoot), 'organizations')),
      accountFolder,
      () => this.#services.projections.purgeAccount(accountId),
    );
  }

  /** At the start of the application, before anyone is signed in. */
  purgeResidualProjections(): Promise<void> {
    // Queued, so it does not delete files that a refresh is just publishing.
    return this.#queue.run(async () => {
      await this.#services.projections.purgeAll();
      this.#services.publisher.transition({ phase: 'closed', scope: null });
    });
  }

  shutdown(): Promise<void> {
    // Ends all lifetimes before queueing. A read that hangs is aborted this way and cannot hold up
    // the shutdown.
    this.#lifetimes.end(() => true);
    return this.#queue.run(async () => {
      const active = this.#active;
      // Read now, because closing clears the open scope and its projections are removed after
      // that.
      const scope = active?.scope;
      // A first load that was cut off goes on at the next start.
      if (active !== null && active.access.cache.buildingGenerationId(active.scope) !== null) {
        // A failure is only reported, so the databases are closed in any case.
        await this.#endFirstLoad(active).catch((error: unknown) => this.#services.report('refresh', error));
      }
      await this.#close();
      this.#closeAchievements();
      // Together with the null below this makes a second shutdown harmless.
      this.#durable?.close();
      this.#durable = null;
      if (scope !== undefined) await this.#services.projections.purgeScope(scope);
      this.#services.publisher.transition({ phase: 'closed', scope: null });
    });
  }

  async #open(scope: LocalDataScope, closing: AbortSignal): Promise<ActiveScope> {
    const { publisher } = this.#services;
    publisher.transition({ phase: 'activating', scope });
    // Achievements are optional: a failure is reported and leaves null, which also means that the
    // next opening tries again.
    this.#achievements ??= await openAchievements(this.#services, scope).catch((error: unknown) => {
      this.#services.onAchievementError(error);
      return null;
    });
    try {
      const active = await openScope(this.#services, await this.#openDurable(), scope, closing);
      active.connection.watchFailures((error) => {
        // Other failures of the connection do not lead to a replacement.
        if (isUnusableDatabase(error)) this.#replaceDamaged(active, error);
      });
      // Reached only when everything has opened. After a failure no half-open scope is left
      // behind, and activation can be tried again.
      this.#active = active;
      return active;
    } catch (cause) {
      const errorCode = failureOf(cause, 'cache_unavailable');
      publisher.transition({ phase: 'empty', scope, errorCode });
      throw new DesktopLocalDataRuntimeError(errorCode, { cause });
    }
  }

  /** Damage shows when a page is read, which may be long after the database was opened. */
  #replaceDamaged(active: ActiveScope, error: unknown): void {
    const { report } = this.#services;
    const { scope, closing } = active;
    const replace = async () => {
      // Several reads can meet the same damage and queue this more than once. The first replaces
      // the open scope, so the others find a different one and stop.
      if (this.#active !== active || closing.aborted) return;
      report('refresh', error);
      // The connection is closed before its files are moved out of the way. The new scope keeps
      // the old lifetime, so a purge still ends it.
      await this.#close();
      await setCacheAside(this.#services, scope);
      await this.#run(await this.#open(scope, closing), closing);
    };
    // Not awaited, since the failure is reported from within a read, whose caller gets the error
    // without waiting for the reload.
    this.#queue.run(replace).catch((cause: unknown) => report('refresh', cause));
  }

  async #publishSaved({ scope, access, closing }: ActiveScope): Promise<LocalDataSnapshot | null> {
    const { projections, publisher, report } = this.#services;
    const generation = access.cache.activeGeneration(scope);
    if (generation === null) return null;
    const saved = { phase: 'stale', scope, generation } as const;
    // Published before the projection is ready, so records can be read while files are still being
    // written.
    publisher.transition(saved);
    try {
      // Files that already match the generation are used again, and only otherwise are they
      // published anew.
      const projection =
        projections.derived(scope, generation) ?? (await projections.publish(access, generation, closing));
      return publisher.transition({ ...saved, projection });
    } catch (error) {
      report('projection', error);
      // The records themselves are fine, so the scope stays usable and only the missing projection
      // is reported.
      return publisher.transition({ ...saved, errorCode: 'projection_unavailable' });
    }
  }

  async #run(active: ActiveScope, signal: AbortSignal): Promise<LocalDataSnapshot> {
    const until = AbortSignal.any([signal, active.closing]);
    // Stays true if the run throws, because it is then unknown what it had already removed.
    let hasRemoved = true;
    try {
      const snapshot = await new RefreshRun(this.#services, active, until).run();
      hasRemoved = removesRecords(snapshot);
      return snapshot;
    } finally {
      // Queued and not awaited, since this runs inside a queued step. A refresh requested after
      // this one has ended comes behind the clean-up.
      void this.#queue.run(() => this.#cleanUp(active, hasRemoved));
    }
  }

  /** After the answer: a replaced generation can take seconds to delete. */
  async #cleanUp(active: ActiveScope, hasRemoved: boolean): Promise<void> {
    const { access, closing, connection } = active;
    const { cache, scope } = access;
    // A purge, shutdown or replacement may have come first in the queue, and the connection is
    // then closed.
    if (this.#active !== active) return;
    try {
      // Also when the scope is about to be closed: the next start must not load everything once more.
      if (cache.activeGeneration(scope) !== null) await this.#endFirstLoad(active);
      if (closing.aborted) return;
      await cache.cleanupRetiredGenerations({
        scope,
        retainGenerationIds: new Set(),
        maximumDeletes: MAXIMUM_CLEANUP_DELETES,
        signal: closing,
      });
      // Removed records can still be in the database's log, so it is emptied once the old
      // generations have been dealt with.
      if (hasRemoved) connection.emptyLog();
    } catch (error) {
      this.#services.report('refresh', error);
    }
  }

  async #endFirstLoad(active: ActiveScope): Promise<void> {
    if (active.firstLoadFile === null) return;
    await endFirstLoad(active.connection, active.firstLoadFile);
    // Cleared only after success, so a failed attempt is made again at the next clean-up or at
    // shutdown.
    active.firstLoadFile = null;
  }

  #purge(
    concerns: (scope: LocalDataScope) => boolean,
    cacheFolders: () => Promise<readonly string[]>,
    folderUnder: (root: string) => string,
    purgeProjections: () => Promise<void>,
  ): Promise<void> {
    // Aborts a running refresh at once. Waiting for the queue first would mean waiting for its
    // download.
    this.#lifetimes.end(concerns);
    return this.#queue.run(async () => {
      const { cacheRoot, publisher } = this.#services;
      try {
        // Comes before anything is closed or deleted. If the device state cannot be saved, the
        // purge stops here and the scope goes on as before.
        await this.#saveDeviceState(await cacheFolders());
      } catch (error) {
        this.#resume();
        throw error;
      }
      if (this.#active !== null && concerns(this.#active.scope)) {
        // The scope must still be open for this, and the usage that waits lies in the folder
        // deleted below.
        await this.#active.usage.deliver(deadlineSignal(USAGE_DELIVERY_MILLISECONDS));
        await this.#close();
      }
      // Checked separately, because achievements can be open without an open scope.
      if (this.#achievements !== null && concerns(this.#achievements.scope)) this.#closeAchievements();
      // Runs after the connections are closed, so no open database loses its files.
      await Promise.all([removeTree(folderUnder(cacheRoot)), purgeProjections()]);
      publisher.transition({ phase: 'closed', scope: null });
    });
  }

  async #saveDeviceState(cacheFolders: readonly string[]): Promise<void> {
    const durable = await this.#openDurable().catch((error: unknown) => {
      // The newer build that wrote it took over what the caches held.
      if (error instanceof ForeignSchemaError) return null;
      throw error;
    });
    if (durable === null) return;
    for (const folder of cacheFolders) await preserveDeviceState(this.#services, durable, folder);
  }

  /** A scope that was to be closed and stays open after all must follow the cloud again. */
  #resume(): void {
    const active = this.#active;
    if (active === null || !active.closing.aborted) return;
    // An aborted signal cannot be revived, so the scope gets a new one. With the old one each
    // further run would be aborted at its start.
    active.closing = this.#lifetimes.of(active.scope);
    this.refresh(active.closing).catch(() => undefined);
  }

  async #close(): Promise<void> {
    const active = this.#active;
    // Cleared before the first await, so receipts and head checks running beside this find no
    // scope and not a closed connection.
    this.#active = null;
    active?.connection.close();
    await active?.usage.close();
  }

  #closeAchievements(): void {
    this.#achievements?.connection.close();
    this.#achievements = null;
  }

  #require(active: ActiveScope | null): ActiveScope {
    // Compares the object and not the scope's ids, so a scope that was closed and opened again
    // does not count as the one asked for.
    if (active === null || active !== this.#active) throw new DesktopLocalDataRuntimeError('not_active');
    return active;
  }

  async #openDurable(): Promise<SqliteConnection> {
    // Two calls at once could open the file twice. Its callers run in the queue, which rules that
    // out.
    this.#durable ??= await openDurableDeviceState(this.#services);
    return this.#durable;
  }
}

/** True also when there were too many changes to name them all. */
function removesRecords({ cacheChanges }: LocalDataSnapshot): boolean {
  // A snapshot without changes gives false. One deleted record among the tasks gives true, and so
  // does a collection whose list is incomplete, since a removal may be missing from it.
  const changes = Object.values(cacheChanges?.collections ?? {});
  return changes.some(({ complete, records }) => !complete || records.some(({ deleted }) => deleted));
}

/** Folders only: a plain file among them holds no device state. */
async function foldersIn(folder: string): Promise<readonly string[]> {
  // A missing folder counts as empty, so an account that never stored anything here can be purged
  // too.
  const entries = (await readdir(folder, { withFileTypes: true }).catch(ignoreMissing)) ?? [];
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name));
}
