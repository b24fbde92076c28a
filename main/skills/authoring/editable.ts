/*
 * Loads the files of a skill for editing, provided the Library still holds the revision and
 * content hash that the caller expects. The resolver reads the branch and its skill record, has
 * the installer acquire the package under a lease, and copies the folder into memory. The records
 * are loaded again along the way, so a package that changed meanwhile is refused instead of
 * returned.
 */
import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { DesktopSkillPackageResolver } from '../install/resolver.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS } from '../package/limits.ts';
import { isSameSkillJson } from '../package/manifest.ts';
import type { SkillPackageSource } from '../package/model.ts';
import { readSkillPackageDirectory } from '../package/read-folder.ts';
import { fail } from './error.ts';

/**
 * What ties a skill record to its stored package. If one of these differs between two loads, the
 * files being fetched no longer belong to the record.
 */
const PACKAGE_FIELDS = ['organizationId', 'packageHash', 'storageObjectPath', 'packageManifest'] as const;

export interface SkillVersion {
  readonly scope: LocalDataScope;
  readonly branchId: string;
  readonly expectedBranchRevision: number;
  readonly expectedBranchContentHash: string;
}

type Library = Pick<LibraryRepository, 'loadBranch' | 'loadSkill'>;
type Installer = Pick<DesktopSkillPackageResolver, 'acquire'>;

export function validateExpectedLoad(
  { scope, branchId, expectedBranchRevision: revision, expectedBranchContentHash: hash }: SkillVersion,
  refusal = 'Editable skill package request is invalid.',
): void {
  assertLocalDataScope(scope);
  // Revisions count from 1, so 0, 1.5 and anything beyond the safe integers are refused before the
  // Library is asked.
  const isValid =
    isUuid(branchId) && Number.isSafeInteger(revision) && revision >= 1 && SHA256_HEX_PATTERN.test(hash);
  if (!isValid) fail('input_invalid', refusal);
}

/** Reads the Library's current revision of a skill, whichever version a running chat has pinned. */
export class CloudEditableSkillPackageResolver {
  readonly #library: Library;
  readonly #installer: Installer;

  constructor(library: Library, installer: Installer) {
    this.#library = library;
    this.#installer = installer;
  }

  /** The installed files, and the hash that they ought to have. The lease ends once they are in memory. */
  async resolve(
    version: SkillVersion,
    signal?: AbortSignal,
  ): Promise<{ readonly source: SkillPackageSource; readonly packageHash: string }> {
    const { scope, expectedBranchRevision: revision, expectedBranchContentHash: contentHash } = version;
    const skill = await this.#load(version, signal);
    // Loads everything afresh and compares it with the first load. The installer receives this
    // function as well, and it throws rather than returning a verdict.
    const authorize = async () => {
      const now = await this.#load(version, signal);
      if (!PACKAGE_FIELDS.every((field) => isSameSkillJson(now[field], skill[field]))) changed();
    };
    const request = { ...skill, revision, contentHash, scope, signal, authorize, retry: true };
    const lease = await this.#installer.acquire(request);
    try {
      // Acquiring the package can take time, so the records are checked once more before its files
      // are read.
      await authorize();
      const source = await readSkillPackageDirectory(lease.directory, NATIVE_SKILL_PACKAGE_LIMITS, signal);
      return { source, packageHash: skill.packageHash };
    } finally {
      // Runs on failure and abort too, so the lease does not outlive this call.
      lease.release();
    }
  }

  async #load(version: SkillVersion, signal: AbortSignal | undefined) {
    const { branchId } = version;
    const { organizationId } = version.scope;
    signal?.throwIfAborted();
    // Two separate reads may see different moments, so the checks below also tie the skill record
    // to the branch.
    const [branch, skill] = await Promise.all([
      this.#library.loadBranch(organizationId, branchId, signal),
      this.#library.loadSkill(organizationId, branchId, signal),
    ]);
    // A branch without an organization passes for any organization in the scope, but its skill
    // record must then have none either. A missing branch or skill fails the comparison as well.
    const isExpected =
      branch?.id === branchId &&
      branch.componentType === 'skill' &&
      branch.deletedAt === null &&
      (branch.organizationId ?? organizationId) === organizationId &&
      branch.revision === version.expectedBranchRevision &&
      branch.contentHash === version.expectedBranchContentHash &&
      skill?.libraryBranchId === branchId &&
      skill.organizationId === branch.organizationId &&
      skill.status === 'ready';
    return isExpected ? skill : changed();
  }
}

/**
 * One message covers a missing, deleted, moved or unready skill, so the caller learns no more than
 * that it must load again.
 */
function changed(): never {
  fail('publication_invalid', 'The governed skill branch changed or is unavailable.');
}
