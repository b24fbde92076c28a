/*
 * Installs the Library skills a member may use and reports which are ready, awaited, absent or
 * outdated. The rows from the Library drive one acquisition per skill; while a package is still on
 * its way, the last revision installed for that member serves instead. Each folder handed out is
 * backed by a lease, and the caller of install must call release when done with them. Before a
 * package is accepted, a callback can check policy and row against the backend again. Branch data
 * is optional and only refines the result.
 */
import { isDeepStrictEqual } from 'node:util';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { GovernedSkill as GovernedSkillRow } from '../../repositories/library.ts';
import type { EffectiveUserConfiguration } from '../records/effective-configuration.ts';
import type { CatalogueDiagnostics } from './diagnostics.ts';
import { assertOwner, catalogStage, fail } from './errors.ts';
import { isSameVersion, scopeKey, type PolicySource } from './policy-source.ts';
import { SkillDownloads } from './skill-downloads.ts';
import type {
  AwaitedSkill,
  CatalogueOptions,
  ResolvedSkill,
  SkillLease,
  SkillPackageResolver,
} from './types.ts';

/**
 * A change in one of these fields during a download makes the package obsolete; other changes,
 * such as a new display name, do not.
 */
const PACKAGE_FIELDS = [
  'revision',
  'contentHash',
  'packageHash',
  'storageObjectPath',
  'packageManifest',
] as const;

export interface InstalledSkills {
  readonly skills: readonly ResolvedSkill[];
  readonly awaited: readonly AwaitedSkill[];
  /** Permitted, but without any folder here. */
  readonly absentIds: readonly string[];
  /** Sorted; also those of which only an earlier revision is here. A later resolution tries them again. */
  readonly outdatedIds: readonly string[];
  /**
   * Gives back all leases of this installation; a second call finds none left and does nothing.
   */
  release(): void;
}

export interface SkillVersion {
  readonly libraryBranchId: string;
  readonly lineageRootId: string;
  readonly revision: number;
  readonly contentHash: string;
  readonly label: string;
  readonly standard: boolean;
  readonly createdAt: number | null;
}

/** Puts a member's permitted Library skills on disk, and tells their versions apart. */
export class GovernedSkills {
  readonly #library: CatalogueOptions['cloud']['library'];
  readonly #resolver: SkillPackageResolver;
  readonly #downloads: SkillDownloads;
  /** The latest installed revision of each member's skills, which serves until a newer one has come. */
  readonly #latest = new Map<string, ResolvedSkill>();
  readonly #policy: PolicySource;
  readonly #diagnostics: CatalogueDiagnostics;

  constructor(options: CatalogueOptions, policy: PolicySource, diagnostics: CatalogueDiagnostics) {
    this.#library = options.cloud.library;
    this.#resolver = options.skills;
    this.#downloads = new SkillDownloads(options.skills);
    this.#policy = policy;
    this.#diagnostics = diagnostics;
  }

  async install(
    scope: LocalDataScope,
    effective: EffectiveUserConfiguration,
    signal: AbortSignal,
  ): Promise<InstalledSkills> {
    const permitted = new Set(effective.permissions.libraryBranchIds);
    const rows = await catalogStage('governed_skills_unavailable', signal, () =>
      this.#library.loadGovernedSkills(effective.organizationId, [...permitted], signal),
    );

    const leases: SkillLease[] = [];
    // The splice empties the list as it is read, so no lease is released twice.
    const release = () => {
      for (const lease of leases.splice(0)) lease.release();
    };
    const installOne = async (row: GovernedSkillRow) => {
      assertOwner(effective.organizationId, row);
      // The backend was asked for permitted ids only; a row outside them is rejected rather than
      // installed.
      if (!permitted.has(row.libraryBranchId)) fail('catalog_resource_invalid');
      // Handed to the resolver with the request, so the check can run at the time of the download
      // instead of now.
      const authorize = () => this.#assertCurrent(scope, effective, row);
      // The key names member and branch but not the revision, so a newer revision replaces the
      // earlier one.
      const key = `${scopeKey(scope)}/${row.libraryBranchId}`;
      const lease = await this.#downloads.acquire({ ...row, scope, authorize }, signal);
      // The earlier revision takes the place of the new one; awaited is the answer only where
      // there is none to fall back on.
      if (!lease) return this.#earlierRevision(key, leases) ?? 'awaited';
      // The lease is listed before anything else is done, so that release covers it whatever
      // follows.
      leases.push(lease);
      const skill = resolvedSkill(row, lease.directory);
      this.#latest.set(key, skill);
      return skill;
    };
    // All must settle before a failure is passed on, or a lease taken later would never be released.
    const outcomes = await Promise.allSettled(
      rows.map((row) =>
        this.#diagnostics.orRejected('skill', row.libraryBranchId, signal, () => installOne(row)),
      ),
    );
    try {
      // Results stay in the order of the rows, which the lookup by index for awaited relies on.
      const results = outcomes.map((outcome) => {
        if (outcome.status === 'rejected') throw outcome.reason;
        return outcome.value;
      });
      // A cancellation during the downloads must not yield a result; throwing here leads to the
      // release below.
      signal.throwIfAborted();
      const installed = results.filter((skill) => skill !== null && skill !== 'awaited');
      // Compared by revision as well as id. If the Library is at revision 5 and only 4 is here,
      // the skill is installed and not absent, yet it is listed as outdated.
      const current = new Set(installed.map(({ id, revision }) => `${id}@${revision}`));
      const here = new Set(installed.map(({ id }) => id));
      return {
        skills: await this.#markSuperseded(effective.organizationId, installed, signal),
        awaited: rows.filter((_row, index) => results[index] === 'awaited').map(awaitedSkill),
        absentIds: [...permitted].filter((id) => !here.has(id)),
        outdatedIds: rows
          .filter(({ libraryBranchId, revision }) => !current.has(`${libraryBranchId}@${revision}`))
          .map(({ libraryBranchId }) => libraryBranchId)
          .toSorted(compareCodeUnits),
        release,
      };
    } catch (error) {
      // The caller has not received release at this point, so the leases must be given back here.
      release();
      throw error;
    }
  }

  /** Whether another resolution may bring more. It waits for all downloads, so that the engine restarts once. */
  isDegraded({ skills, outdatedIds }: InstalledSkills): boolean {
    // A damaged folder counts even while downloads are running, unlike outdated skills.
    const isDamaged = skills.some(({ directory }) => this.#resolver.isDirectoryInvalid(directory));
    return isDamaged || (outdatedIds.length > 0 && !this.#downloads.isBusy);
  }

  settleDownloads(branchIds: readonly string[], timeoutMilliseconds: number): Promise<void> {
    return this.#downloads.settle(branchIds, timeoutMilliseconds);
  }

  /**
   * Keeps the folders of these skills in place through the resolver; the returned function ends
   * that.
   */
  retain(skills: readonly ResolvedSkill[]): () => void {
    return this.#resolver.retain(skills.map(({ directory }) => directory));
  }

  /**
   * Describes the given skills in their order. If the branch data cannot be read, or lacks a
   * skill, that skill is reported as not standard and without a creation time.
   */
  async versions(
    organizationId: string,
    skills: readonly AwaitedSkill[],
    signal?: AbortSignal,
  ): Promise<SkillVersion[]> {
    const branches = await this.#readBranches(
      organizationId,
      skills,
      'skill-versions.kinds-unavailable',
      signal,
    );
    return skills.map(({ id, lineageRootId, revision, contentHash, label }) => ({
      libraryBranchId: id,
      lineageRootId,
      revision,
      contentHash,
      label,
      ...(branches.get(id) ?? { standard: false, createdAt: null }),
    }));
  }

  /**
   * Reads the policy revision and the row anew, since either may have changed after install
   * started. A changed policy fails with policy_scope_mismatch, a changed or vanished row with
   * package_revision_obsolete.
   */
  async #assertCurrent(
    scope: LocalDataScope,
    effective: EffectiveUserConfiguration,
    row: GovernedSkillRow,
  ): Promise<void> {
    if (!isSameVersion(await this.#policy.checkRevision(scope), effective)) fail('policy_scope_mismatch');
    const [now] = await this.#library.loadGovernedSkills(effective.organizationId, [row.libraryBranchId]);
    // Compared deeply, because the rows come from two separate reads and a structured value would
    // never be the same object.
    if (now && PACKAGE_FIELDS.every((field) => isDeepStrictEqual(now[field], row[field]))) return;
    throw Object.assign(new Error('The skill changed in the Library while it was being downloaded.'), {
      code: 'package_revision_obsolete',
    });
  }

  /**
   * Takes a lease of its own on the earlier folder. The resolver is asked to retain it before
   * anything is pushed, so a throw leaves the list unchanged and the skill counts as awaited.
   */
  #earlierRevision(key: string, leases: SkillLease[]): ResolvedSkill | undefined {
    const skill = this.#latest.get(key);
    try {
      if (skill)
        leases.push({ directory: skill.directory, release: this.#resolver.retain([skill.directory]) });
      return skill;
    } catch {
      // Its folder is damaged, or being removed.
      return undefined;
    }
  }

  /**
   * Skills that share a lineage root are versions of one another. Within such a family all but the
   * most recently created are marked as superseded; none is removed.
   */
  async #markSuperseded(organizationId: string, skills: readonly ResolvedSkill[], signal: AbortSignal) {
    const families = Map.groupBy(skills, (skill) => skill.lineageRootId);
    // Families of one need no comparison. If none is left, the read below returns at once without
    // a request.
    const versioned = [...families.values()].filter((family) => family.length > 1);
    const branches = await this.#readBranches(
      organizationId,
      versioned.flat(),
      'skill-versions.unavailable',
      signal,
    );
    // With creation times 300, 200 and unknown, the skill at 300 stays, the one at 200 is
    // superseded and the unknown one is left out of the comparison, so it stays unmarked. Equal
    // times are decided by id, which keeps the outcome independent of the input order.
    const superseded = new Set(
      versioned.flatMap((family) =>
        family
          .map(({ id }) => ({ id, time: branches.get(id)?.createdAt ?? Number.NaN }))
          .filter(({ time }) => !Number.isNaN(time))
          .toSorted((left, right) => right.time - left.time || compareCodeUnits(left.id, right.id))
          .slice(1)
          .map(({ id }) => id),
      ),
    );
    return skills.map((skill): ResolvedSkill =>
      superseded.has(skill.id) ? { ...skill, superseded: true } : skill,
    );
  }

  /** Empty when the read fails: the skills stay usable without it. */
  async #readBranches(
    organizationId: string,
    skills: readonly AwaitedSkill[],
    failureCode: string,
    signal: AbortSignal | undefined,
  ): Promise<ReadonlyMap<string, Pick<SkillVersion, 'standard' | 'createdAt'>>> {
    if (skills.length === 0) return new Map();
    try {
      const ids = skills.map(({ id }) => id);
      const rows = await this.#library.loadBranchCreationTimes(organizationId, ids, signal);
      return new Map(
        rows.map(({ id, createdAt, branchKind }) => {
          // An unreadable date parses to NaN and is stored as null, so it cannot disturb the
          // sorting.
          const time = Date.parse(createdAt);
          const standard = branchKind === 'standard' || branchKind === 'built_in';
          return [id, { standard, createdAt: Number.isNaN(time) ? null : time }];
        }),
      );
    } catch (error) {
      // Only a real read failure is recorded and survived; a cancellation is passed on.
      signal?.throwIfAborted();
      this.#diagnostics.readFailed(failureCode, error);
      return new Map();
    }
  }
}

/**
 * Carries the same identifying fields as an installed skill but no directory, as there is no
 * folder yet.
 */
function awaitedSkill(row: GovernedSkillRow): AwaitedSkill {
  const { libraryBranchId: id, lineageRootId, revision, contentHash, displayName: label } = row;
  return { id, lineageRootId, revision, contentHash, label };
}

/**
 * The slug becomes the name and the display name becomes the label. The directory comes from the
 * lease, so the result is usable only while that lease or another hold on the folder lasts.
 */
function resolvedSkill(row: GovernedSkillRow, directory: string): ResolvedSkill {
  const { lineageRootId, organizationId, revision, contentHash, description } = row;
  return {
    id: row.libraryBranchId,
    lineageRootId,
    organizationId,
    name: row.slug,
    directory,
    enabled: true,
    revision,
    contentHash,
    label: row.displayName,
    description,
  };
}
