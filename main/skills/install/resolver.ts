/*
 * Turns a request for a skill into a lease on a verified folder. A request is first admitted
 * against the current scope, then waits for its turn in the queue of its branch, where the
 * installation runs and the lease is taken. All installations share one set of services, so
 * leases, budget and the journal queue hold across branches. The caller has to release the lease,
 * because a generation in use cannot be replaced.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { once } from '../../support/once.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { KeyedQueue, SerialQueue } from '../../support/serial-queue.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import { skillDigest } from '../package/manifest.ts';
import type { SkillStorageAccess } from '../storage-access.ts';
import { SkillPackageDiagnostics } from './diagnostics.ts';
import { DownloadBudget } from './download-budget.ts';
import { SkillArchiveDownloader } from './download.ts';
import { Installation, type InstallationServices } from './installation.ts';
import { DOWNLOAD_PREFIX, ensureSafeFolder, placesFor, safeRoot, subfolders } from './layout.ts';
import { SkillLeases } from './leases.ts';
import type { AdmittedRequest, GovernedSkillPackageRequest, SkillPackageLease } from './request.ts';
import type { SkillPackageScopeLifetime } from './scope-lifetime.ts';

interface ResolverOptions {
  /** One resolver has a root to itself. */
  readonly rootDirectory: string;
  readonly storage: SkillStorageAccess;
  readonly lifetime: Pick<SkillPackageScopeLifetime, 'signal' | 'assertScope'>;
  readonly record: RecordDiagnostic;
  readonly now?: Clock;
}

/** Installs Library skills as folders that the engine can read, and verifies a folder in full each time it is asked for. */
export class DesktopSkillPackageResolver {
  readonly #root: string;
  readonly #lifetime: ResolverOptions['lifetime'];
  readonly #services: InstallationServices;
  readonly #branches = new KeyedQueue();
  /**
   * The sweep takes every folder with the download prefix, so it has to come before the first
   * installation, not beside one. Its failure is swallowed and does not stop an installation.
   */
  readonly #swept = once(() => removeAbandonedDownloads(this.#root).catch(() => undefined));
  #scopeSignal: AbortSignal | undefined;
  #scopeEpoch = 0;

  constructor({ rootDirectory, storage, lifetime, record, now = systemClock }: ResolverOptions) {
    this.#root = safeRoot(rootDirectory);
    this.#lifetime = lifetime;
    // The journal queue covers the whole root, as the limit on journals does. The queues in
    // `#branches` would let two branches count at the same time.
    this.#services = {
      downloader: new SkillArchiveDownloader(storage),
      leases: new SkillLeases(),
      budget: new DownloadBudget(now),
      diagnostics: new SkillPackageDiagnostics(record, now),
      journalQueue: new SerialQueue(),
      now,
    };
  }

  async acquire(given: GovernedSkillPackageRequest): Promise<SkillPackageLease> {
    const request = this.#admit(given);
    const places = placesFor(this.#root, request);
    const { directory } = places;
    const leased = this.#branches.run(places.branch, async () => {
      await this.#swept();
      await new Installation(this.#services, request, places).run();
      // Inside the branch's turn, so that nothing is pruned or repaired between the check and the lease.
      return { directory, release: this.retain([directory]) };
    });
    // An abort frees the caller at once, but the queued work may still finish and take a lease
    // that nobody holds. That lease is released here, or its generation would count as in use for
    // good.
    return raceSignal(leased, request.signal).catch((error: unknown) => {
      void leased.then((lease) => lease.release()).catch(() => undefined);
      throw error;
    });
  }

  retain(directories: readonly string[]): () => void {
    return this.#services.leases.retain(directories);
  }

  isDirectoryInvalid(directory: string): boolean {
    return this.#services.leases.invalid.has(directory);
  }

  /** Settles when no installation touches the disk any more. */
  idle(): Promise<void> {
    return this.#branches.idle();
  }

  /**
   * Throws before anything is queued when the signal has aborted or the scope is not the current
   * one.
   */
  #admit(request: GovernedSkillPackageRequest): AdmittedRequest {
    const scopeSignal = this.#lifetime.signal;
    const signal = anySignal(request.signal, scopeSignal);
    signal.throwIfAborted();
    this.#lifetime.assertScope(request.scope);
    // Signals are compared by identity, as each scope has its own. The first request moves the
    // epoch from 0 to 1, and the first one after a change of scope moves it to 2 and clears the
    // budget, so refusals do not carry over to another member.
    if (scopeSignal !== this.#scopeSignal) {
      this.#scopeSignal = scopeSignal;
      this.#scopeEpoch += 1;
      this.#services.budget.forgetAll();
    }
    const manifestHash = skillDigest(request.packageManifest);
    return { ...request, signal, scopeEpoch: this.#scopeEpoch, manifestHash };
  }
}

async function removeAbandonedDownloads(root: string): Promise<void> {
  // Reading the entries of a missing root would reject, so it is created first.
  await ensureSafeFolder(root);
  const folders = await subfolders(root, (name) => name.startsWith(DOWNLOAD_PREFIX));
  // A folder that cannot be removed does not keep the others from going.
  await Promise.allSettled(folders.map(removeTree));
}
