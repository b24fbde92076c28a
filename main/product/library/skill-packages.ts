import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { LibraryFile, PackageDiagnostic } from '../../contracts/product-api/library/branches.ts';
import type { LocalSkillDiscovery } from '../../contracts/product-api/library/skill-discovery.ts';

/** The files of a skill, and what its validation found. */
export interface SkillPackageView {
  readonly files: readonly LibraryFile[];
  readonly diagnostics: readonly PackageDiagnostic[];
}

interface PublishedSkill {
  readonly branchId: string;
}

/** Brings skills into the Library. */
export interface SkillImporter {
  discoverSkills(scope: LocalDataScope, chooseDirectory: boolean): Promise<LocalSkillDiscovery>;
  /** Null when the member cancelled. Without a selection they choose an archive or a folder. */
  importSkill(
    scope: LocalDataScope,
    signal: AbortSignal | undefined,
    idempotencyKey: string,
    selectionId?: string,
  ): Promise<PublishedSkill | null>;
  createSkill(
    scope: LocalDataScope,
    skill: {
      readonly name: string;
      readonly description: string;
      readonly instructions: string;
      readonly idempotencyKey: string;
    },
  ): Promise<PublishedSkill>;
}

interface SkillVersion {
  readonly scope: LocalDataScope;
  readonly branchId: string;
  readonly expectedBranchRevision: number;
  readonly expectedBranchContentHash: string;
}

/** Reads and changes the files of a published skill. */
export interface SkillEditor {
  loadSkillPackage(skill: SkillVersion): Promise<SkillPackageView>;
  /** An edit that leaves the package invalid is shown, and not published. */
  updateSkillFile(
    edit: SkillVersion & { readonly path: string; readonly content: Uint8Array },
  ): Promise<
    ({ readonly published: false } & SkillPackageView) | ({ readonly published: true } & PublishedSkill)
  >;
}

/** Prepares what publishing a skill earns. The answer is to be called once it is published. */
export type PrepareSkillPublication = (scope: LocalDataScope) => (branchId: string) => void;
