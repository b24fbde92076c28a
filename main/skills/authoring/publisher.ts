import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { LibraryRepository, LibrarySkill, SkillUpload } from '../../repositories/library.ts';
import { anySignal } from '../../support/wait.ts';
import type { SkillPackageScopeLifetime } from '../install/scope-lifetime.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import { isSameSkillJson } from '../package/manifest.ts';
import type { ValidatedSkillPackage } from '../package/model.ts';
import { createVerifiedSkillPackageCopy } from '../package/validate.ts';
import { writeDeterministicSkillPackageZip } from '../package/write-zip.ts';
import { validateExpectedLoad, type SkillVersion } from './editable.ts';
import { fail } from './error.ts';
import type { SupabaseSkillPackageTransport } from './transport.ts';
import type { SkillWorkspaces } from './workspaces.ts';

const ARCHIVE_NAME = 'package.zip';

interface PublisherOptions {
  readonly cloud: Pick<LibraryRepository, 'reserveSkillPackageUpload' | 'publishSkillPackage'>;
  readonly transfer: Pick<SupabaseSkillPackageTransport, 'upload' | 'validate'>;
  readonly workspaces: SkillWorkspaces;
  readonly lifetime: Pick<SkillPackageScopeLifetime, 'signal' | 'assertScope'>;
}

interface Publication {
  readonly scope: LocalDataScope;
  readonly package: ValidatedSkillPackage;
  /** The version that this one follows; null for a new skill. */
  readonly base: Omit<SkillVersion, 'scope'> | null;
  /** A publication that is repeated under the same key happens once. */
  readonly idempotencyKey?: string;
  /** Asked before each step in the cloud; rejects when the caller may no longer publish. */
  readonly authorize?: () => Promise<unknown>;
}

export interface PublishedSkill {
  readonly branchId: string;
}

/** The one way into the Library: archive, reserve, upload, validate, publish, and check what came back. */
export class SkillPublisher {
  readonly #options: PublisherOptions;

  constructor(options: PublisherOptions) {
    this.#options = options;
  }

  async publishPreparedPackage(publication: Publication, signal?: AbortSignal): Promise<PublishedSkill> {
    const { scope, base } = publication;
    const { lifetime, workspaces } = this.#options;
    assertLocalDataScope(scope);
    // Every step uses the token of whoever is signed in by then.
    lifetime.assertScope(scope);
    const untilSignOut = anySignal(signal, lifetime.signal);
    if (base) validateExpectedLoad({ scope, ...base });
    const skill =
      createVerifiedSkillPackageCopy(publication.package, LIMITS) ??
      fail('package_invalid', 'The prepared skill package changed.');
    return workspaces.use((workspace) =>
      this.#publish({ ...publication, package: skill }, path.join(workspace, ARCHIVE_NAME), untilSignOut),
    );
  }

  async #publish(
    publication: Publication,
    archivePath: string,
    signal: AbortSignal,
  ): Promise<PublishedSkill> {
    const { cloud, transfer } = this.#options;
    const { scope, package: skill, idempotencyKey: key = randomUUID() } = publication;
    const authorize = async () => {
      await publication.authorize?.();
      signal.throwIfAborted();
    };
    const request = { destination: archivePath, limits: LIMITS, package: skill, signal };
    const { archiveSha256, byteSize } = await writeDeterministicSkillPackageZip(request);
    const upload = { ...describe(publication), archiveSha256, byteSize, idempotencyKey: `${key}-reserve` };
    const objectPath = `${scope.organizationId}/${archiveSha256}/${ARCHIVE_NAME}`;

    await authorize();
    const { intentId, ...reserved } = await cloud.reserveSkillPackageUpload(upload, signal);
    if (!isUuid(intentId) || reserved.archiveSha256 !== archiveSha256 || reserved.objectPath !== objectPath) {
      fail('publication_invalid', 'Cloud reservation did not match the organization-scoped archive.');
    }

    await authorize();
    await transfer.upload({ archivePath, archiveSha256, byteSize, objectPath }, signal);
    const { readiness, validationCode, diagnostics } = await transfer.validate(intentId, signal);
    if (readiness !== 'ready' || validationCode !== 'approved') {
      const message = `Skill package was rejected by the cloud validator (${validationCode}).`;
      fail('package_rejected', message, { diagnostics });
    }

    await authorize();
    const published = await cloud.publishSkillPackage(intentId, `${key}-publish`, signal);
    if (!isAsReserved(published, upload, objectPath)) {
      fail('publication_invalid', 'Cloud publication did not return the reserved organization-scoped skill.');
    }
    return { branchId: published.libraryBranchId };
  }
}

function describe({ scope, base, package: skill }: Publication) {
  const { description, compatibility } = skill.skillDocument.frontmatter;
  return {
    organizationId: scope.organizationId,
    branchId: base?.branchId ?? null,
    expectedBranchRevision: base?.expectedBranchRevision ?? null,
    expectedBranchContentHash: base?.expectedBranchContentHash ?? null,
    slug: skill.packageName,
    displayName: skill.packageName,
    description,
    manifest: skill.manifest,
    packageHash: skill.packageHash,
    compatibility: compatibility === undefined ? {} : { agentSkills: compatibility },
  };
}

function isAsReserved(skill: LibrarySkill, upload: SkillUpload, objectPath: string): boolean {
  const sameFields = [
    'organizationId',
    'packageHash',
    'slug',
    'displayName',
    'description',
    'compatibility',
  ] as const;
  return (
    isUuid(skill.libraryBranchId) &&
    skill.libraryBranchId === (upload.branchId ?? skill.libraryBranchId) &&
    skill.status === 'ready' &&
    skill.storageObjectPath === objectPath &&
    isSameSkillJson(skill.packageManifest, upload.manifest) &&
    sameFields.every((field) => isSameSkillJson(skill[field], upload[field]))
  );
}
