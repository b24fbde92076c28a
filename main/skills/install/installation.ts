/*
 * Takes one request from whatever is on disk to a verified skill folder. `run` surveys the
 * installed generations, checks the folder, and downloads only if neither it nor a candidate from
 * an interrupted repair is sound. A first copy is renamed straight into place; a repair goes
 * through a journal and a candidate, and is promoted only while nobody holds a lease. The fields
 * gather the state of this one run, and `#step` has to be set before each phase, because errors
 * are classified by it. Leases, budget and diagnostics are shared with other installations.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../support/clock.ts';
import { removeTree } from '../../support/remove-tree.ts';
import type { SerialQueue } from '../../support/serial-queue.ts';
import { DESKTOP_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import { skillDigest } from '../package/manifest.ts';
import { readSkillPackageDirectory } from '../package/read-folder.ts';
import { readSkillPackageZip } from '../package/read-zip.ts';
import { materializeSkillPackage } from '../package/write-folder.ts';
import type { RecordOutcome, SkillPackageDiagnostics } from './diagnostics.ts';
import type { DownloadBudget } from './download-budget.ts';
import type { SkillArchiveDownloader } from './download.ts';
import {
  classifySkillFailure,
  defer,
  DesktopSkillPackageResolverError,
  type SkillFailureContext,
  type SkillStep,
} from './failure.ts';
import { readRepairJournal, reserveRepairJournal } from './journal.ts';
import {
  DOWNLOAD_PREFIX,
  ensureSafeFolder,
  folderExists,
  installedGenerations,
  type SkillPlaces,
} from './layout.ts';
import type { SkillLeases } from './leases.ts';
import type { AdmittedRequest } from './request.ts';
import { verifyPackage } from './verify.ts';

/**
 * With these answers the object itself counts as at fault, so the failure is remembered and not
 * downloaded again at once. Another refusal, such as 500, may pass.
 */
const MISSING_STATUSES: readonly unknown[] = [404, 410];

/** What all installations of one resolver share. */
export interface InstallationServices {
  readonly downloader: SkillArchiveDownloader;
  readonly leases: SkillLeases;
  readonly budget: DownloadBudget;
  readonly diagnostics: SkillPackageDiagnostics;
  readonly journalQueue: SerialQueue;
  readonly now: Clock;
}

/** One attempt to have one package verified in its folder. Whatever a kill leaves of it, the next attempt takes up. */
export class Installation {
  readonly #services: InstallationServices;
  readonly #request: AdmittedRequest;
  readonly #places: SkillPlaces;
  readonly #identity: string;
  readonly #attemptId = randomUUID();
  readonly #startedAt: number;
  #step: SkillStep = { stage: 'metadata', origin: 'cache' };
  #olderGenerations: readonly string[] = [];
  /**
   * Set when a journal was found or has been reserved. Only then is a candidate looked for, and
   * only then does `#tidyUp` clear the repair files.
   */
  #hasJournal = false;
  #isRepair = false;
  #repairCause: SkillFailureContext | undefined;
  #repairAttempt = 0;
  #wasRace = false;
  #temporaryFolder: string | undefined;

  constructor(services: InstallationServices, request: AdmittedRequest, places: SkillPlaces) {
    const { scope, scopeEpoch, contentHash, manifestHash, storageObjectPath } = request;
    this.#services = services;
    this.#request = request;
    this.#places = places;
    // The key under which the budget remembers a failure. It covers scope, folder, hashes and
    // object path, so a changed package or a new epoch is not held back by an old failure.
    this.#identity = skillDigest([
      scope,
      scopeEpoch,
      places.directory,
      contentHash,
      manifestHash,
      storageObjectPath,
    ]);
    this.#startedAt = services.now();
  }

  async run(): Promise<void> {
    const { leases, budget, diagnostics } = this.#services;
    try {
      await this.#survey();
      if (!(await this.#isIntact())) await this.#install();
      // An abort has to be noticed before the folder loses its invalid mark and the run is
      // reported as verified.
      this.#request.signal.throwIfAborted();
      leases.invalid.delete(this.#places.directory);
      budget.forget(this.#identity);
      if (this.#isRepair) this.#recordRecovery();
      await this.#tidyUp();
      diagnostics.resolution(this.#request, 'verified', this.#step, this.#wasRace);
    } catch (error) {
      throw this.#failed(error);
    } finally {
      // Runs after success as well as failure. An error while removing is dropped, so it cannot
      // replace the result of the run.
      if (this.#temporaryFolder) await removeTree(this.#temporaryFolder).catch(() => undefined);
    }
  }

  async #survey(): Promise<void> {
    const { root, branch, generation } = this.#places;
    const { revision, signal } = this.#request;
    signal.throwIfAborted();
    // Left outside `#costingThisSkill` on purpose of scope: the root is shared by the skills,
    // while the branch below belongs to this one.
    await ensureSafeFolder(root);
    const installed = await this.#costingThisSkill(async () => {
      await ensureSafeFolder(branch);
      return installedGenerations(branch);
    });
    const others = installed.filter(({ folder }) => folder !== generation);
    // Another folder of the same revision counts as well. If 5 is requested and 3, 5 and 9 lie
    // beside it, the other 5 and the 9 call for confirmation, and only 3 is listed for removal.
    if (others.some((other) => other.revision >= revision)) await this.#confirmRevision();
    this.#olderGenerations = others.filter((other) => other.revision < revision).map(({ folder }) => folder);
    this.#hasJournal = await this.#costingThisSkill(
      async () => (await folderExists(generation)) && readRepairJournal(this.#places, this.#request),
    );
  }

  /** A newer revision is here. Either this request is old, or the Library was restored from a backup. */
  async #confirmRevision(): Promise<void> {
    const context = { ...this.#step, category: 'unknown', resourceLocal: true } as const;
    await this.#authorize().catch((cause: unknown) => {
      throw new DesktopSkillPackageResolverError('package_revision_obsolete', { cause }, context);
    });
  }

  /** Also decides whether what follows is a repair. */
  async #isIntact(): Promise<boolean> {
    const { leases } = this.#services;
    const { directory } = this.#places;
    this.#step = { stage: 'cache_read', origin: 'cache' };
    try {
      // A missing folder is no error here. It falls through to the decision between a first
      // installation and a repair.
      if (await this.#costingThisSkill(() => folderExists(directory))) {
        await this.#verify(directory);
        this.#step = { stage: 'cache_compare', origin: 'cache' };
        return true;
      }
    } catch (error) {
      // An abort makes the reading fail too. Without this check an intact folder would be marked
      // invalid and recorded as unavailable.
      this.#request.signal.throwIfAborted();
      leases.invalid.add(directory);
      const { context } = classifySkillFailure(error, this.#step);
      // What may not be replaced, such as a folder containing a link, is thrown and left as it is,
      // but stays marked invalid.
      if (!context.repairable) throw error;
      this.#repairCause = context;
      this.#record(context, 'unavailable');
    }
    // A journal alone makes it a repair: an earlier attempt may have been cut off after moving the
    // damaged folder away.
    this.#isRepair = this.#repairCause !== undefined || this.#hasJournal;
    const isLeased = leases.count(this.#places.generation) > 0;
    if (this.#isRepair || isLeased) leases.invalid.add(directory);
    if (isLeased)
      defer('deferred_active_lease', this.#repairCause ?? { ...this.#step, category: 'missing_file' });
    return false;
  }

  async #install(): Promise<void> {
    const remembered = this.#services.budget.failureOf(this.#identity);
    // A remembered failure is thrown again without any request. Asking to retry gets past it, but
    // is charged like a repair.
    if (remembered && !this.#request.retry) throw remembered;
    if (!(await this.#hasSoundCandidate())) {
      this.#chargeBudget(remembered !== undefined);
      this.#request.onDownload?.();
      const staged = await this.#costingThisSkill(() => this.#stage());
      await (this.#isRepair ? this.#placeCandidate(staged) : this.#placeFirstCopy(staged));
    }
    if (this.#isRepair) await this.#promoteCandidate();
    this.#step = { stage: 'installed_verify', origin: 'candidate' };
    // The folder is read once more in its final place. After a lost race this is the only check of
    // the other installation's copy.
    await this.#verify(this.#places.directory);
  }

  /** A repair that was cut short after its download needs no second one. */
  async #hasSoundCandidate(): Promise<boolean> {
    const { repairArea, candidate } = this.#places;
    if (!this.#hasJournal) return false;
    this.#step = { stage: 'candidate_verify', origin: 'candidate' };
    const exists = await this.#costingThisSkill(
      async () => (await folderExists(repairArea)) && folderExists(candidate),
    );
    if (!exists) return false;
    try {
      await this.#verify(candidate);
      return true;
    } catch (error) {
      // A damaged candidate only means downloading again; `#placeCandidate` then replaces it.
      // Other failures end the attempt.
      if (classifySkillFailure(error, this.#step).context.repairable) return false;
      throw error;
    }
  }

  #chargeBudget(isRetry: boolean): void {
    const { budget } = this.#services;
    // Once the memory for failures is full, a new one could not be noted and might be downloaded
    // endlessly, so even a first installation waits.
    if (budget.isFull) defer('deferred_budget', this.#step);
    // A first installation without a remembered failure is free. Repairs and retries share one
    // allowance.
    if (!this.#isRepair && !isRetry) return;
    if (!budget.chargeRepair()) defer('deferred_budget', this.#step);
    this.#repairAttempt = 1;
    // The old failure goes, so if this attempt fails as well, it is remembered with a new time.
    budget.forget(this.#identity);
  }

  /** Returns a verified copy in a temporary folder. */
  async #stage(): Promise<string> {
    const request = this.#request;
    const { slug, signal, storageObjectPath } = request;
    this.#step = { stage: 'download', origin: 'download' };
    // Created below the same root as the final folder, because a rename cannot cross file systems.
    // The field is set before the download, so `run` can remove the folder if that fails.
    this.#temporaryFolder = await mkdtemp(path.join(this.#places.root, DOWNLOAD_PREFIX));
    const archive = path.join(this.#temporaryFolder, 'package.zip');
    const destination = path.join(this.#temporaryFolder, slug);
    await this.#services.downloader.download(storageObjectPath, archive, LIMITS.maxArchiveBytes, signal);

    this.#step = { stage: 'archive_read', origin: 'download' };
    const source = await readSkillPackageZip(archive, slug, LIMITS, signal);
    this.#step = { stage: 'archive_validate', origin: 'download' };
    const skill = verifyPackage(source, request, this.#step);
    await this.#authorize();

    this.#step = { stage: 'materialize', origin: 'download' };
    await materializeSkillPackage({ destination, limits: LIMITS, package: skill, signal });
    this.#step = { stage: 'candidate_verify', origin: 'candidate' };
    await this.#verify(destination);
    // Permission is asked again after the slow steps, since it may have ended while the package
    // was being fetched and written.
    await this.#authorize();
    return destination;
  }

  #placeFirstCopy(staged: string): Promise<void> {
    const { generation, directory } = this.#places;
    this.#step = { stage: 'promote', origin: 'candidate' };
    return this.#costingThisSkill(async () => {
      await ensureSafeFolder(generation);
      await rename(staged, directory).catch(async (error: unknown) => {
        // Another installation came first. Its copy is verified like our own.
        this.#wasRace = await folderExists(directory);
        if (!this.#wasRace) throw error;
      });
    });
  }

  #placeCandidate(staged: string): Promise<void> {
    const places = this.#places;
    return this.#costingThisSkill(async () => {
      // The journal comes before any change to the repair area. After a kill it tells the next
      // attempt that the candidate belongs to this package.
      if (!this.#hasJournal) {
        await this.#services.journalQueue.run(() =>
          reserveRepairJournal(places, this.#request, path.dirname(staged)),
        );
        this.#hasJournal = true;
      }
      await ensureSafeFolder(places.repairArea);
      // A rename cannot replace a folder that has contents, so a leftover candidate has to go
      // first.
      await removeFolder(places.candidate);
      await rename(staged, places.candidate);
    });
  }

  async #promoteCandidate(): Promise<void> {
    const { generation, repairArea, candidate, directory, rejected } = this.#places;
    const promoting = { stage: 'promote', origin: 'candidate' } as const;
    this.#step = promoting;
    await this.#authorize();
    const isPromoted = await this.#services.leases.whileUnused(generation, () =>
      this.#costingThisSkill(async () => {
        await ensureSafeFolder(repairArea);
        await this.#verify(candidate);
        // A kill between the two renames leaves no installed folder, but the journal and the
        // candidate are still there. The next attempt promotes that candidate without a download.
        if (await folderExists(directory)) {
          await removeFolder(rejected);
          await rename(directory, rejected);
        }
        await rename(candidate, directory);
      }),
    );
    // Journal and candidate stay behind, so once the lease has ended the repair can finish without
    // another download.
    if (!isPromoted) defer('deferred_active_lease', promoting);
  }

  /** The skill is usable by now. What cannot be removed, because a program still runs in it, is tried again next time. */
  async #tidyUp(): Promise<void> {
    const { repairArea, rejected, journal } = this.#places;
    const later = () =>
      this.#record(
        { stage: 'cleanup', origin: 'candidate', category: 'io', resourceLocal: true },
        'cleanup_deferred',
      );
    const endRepair = async () => {
      await removeFolder(repairArea);
      await removeFolder(rejected);
      // The journal goes last. If a removal before it fails, the journal remains and the next
      // attempt clears up the rest.
      await rm(journal, { force: true });
    };
    if (this.#hasJournal) await endRepair().catch(later);
    for (const older of this.#olderGenerations) {
      this.#request.signal.throwIfAborted();
      // A generation still on lease is passed over, and a failed removal is only recorded. The
      // next survey finds the folder again in both cases.
      await this.#services.leases.whileUnused(older, () => removeFolder(older)).catch(later);
    }
  }

  #verify(folder: string): Promise<unknown> {
    const request = this.#request;
    return this.#costingThisSkill(async () =>
      verifyPackage(await readSkillPackageDirectory(folder, LIMITS, request.signal), request, this.#step),
    );
  }

  async #authorize(): Promise<void> {
    await this.#request.authorize();
    this.#request.signal.throwIfAborted();
  }

  /** What is wrong in the skill's own folder, or keeps its package from coming, never keeps the member's agents from starting. */
  async #costingThisSkill<Value>(work: () => Promise<Value>): Promise<Value> {
    try {
      return await work();
    } catch (cause) {
      const { code, context } = classifySkillFailure(cause, this.#step);
      // Code and findings are kept and only the reach is narrowed, so nested calls do no harm.
      throw new DesktopSkillPackageResolverError(code, { cause }, { ...context, resourceLocal: true });
    }
  }

  #failed(cause: unknown): unknown {
    const { diagnostics, budget } = this.#services;
    const { signal } = this.#request;
    // The signal is asked before the error, because an abort can surface as almost any failure. It
    // is neither recorded as one nor remembered.
    if (signal.aborted) {
      diagnostics.resolution(this.#request, 'cancelled', this.#step, this.#wasRace);
      return signal.reason;
    }
    const { code, context } = classifySkillFailure(cause, this.#step);
    const isBadObject =
      code === 'package_integrity_mismatch' || MISSING_STATUSES.includes(context.httpStatus);
    const failure = new DesktopSkillPackageResolverError(
      code,
      { cause },
      {
        ...context,
        attemptId: this.#attemptId,
        ...(context.origin === 'download' && { mayPass: !isBadObject }),
      },
    );
    // A remembered failure that was thrown again is not stored anew. Otherwise each attempt would
    // renew its time, and it would never expire for a skill that is asked for often.
    const isNew = budget.failureOf(this.#identity) === undefined;
    if (isNew && isBadObject && context.resourceLocal && context.origin !== 'cache') {
      budget.remember(this.#identity, failure);
    }
    this.#record(
      context,
      context.outcome ?? (context.origin === 'download' ? 'rejected_download' : 'unavailable'),
    );
    return failure;
  }

  #recordRecovery(): void {
    // Without a known cause only a journal made this a repair, so it is recorded as a missing
    // file. The current step replaces the stage and origin of the cause.
    const cause = this.#repairCause ?? { category: 'missing_file' };
    this.#record({ ...cause, ...this.#step, resourceLocal: true }, 'recovered');
  }

  #record(context: SkillFailureContext, outcome: RecordOutcome): void {
    const { diagnostics, leases, now } = this.#services;
    diagnostics.record(this.#request, context, {
      attemptId: this.#attemptId,
      outcome,
      leaseCount: leases.count(this.#places.generation),
      repairAttempt: this.#repairAttempt,
      durationMs: Math.max(0, now() - this.#startedAt),
    });
  }
}

/** Refuses a link or a file in the folder's place. */
async function removeFolder(folder: string): Promise<void> {
  if (await folderExists(folder)) await removeTree(folder);
}
