import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';

/** One Library skill at one revision. */
export interface GovernedSkillPackageRequest {
  readonly libraryBranchId: string;
  readonly revision: number;
  readonly contentHash: string;
  readonly packageHash: string;
  readonly packageManifest: unknown;
  readonly slug: string;
  readonly storageObjectPath: string;
  /** Null for a skill that comes with the product. */
  readonly organizationId: string | null;
  readonly scope: LocalDataScope;
  readonly signal?: AbortSignal | undefined;
  /** Rejects when the caller may no longer install exactly this package. */
  readonly authorize: () => Promise<void>;
  /** Called when the package is not here and has to be downloaded. */
  readonly onDownload?: () => void;
  /** Downloads again although the last download was missing or corrupt. */
  readonly retry?: boolean;
}

export interface AdmittedRequest extends GovernedSkillPackageRequest {
  /** Also aborts when the member or the organization changes. */
  readonly signal: AbortSignal;
  readonly scopeEpoch: number;
  readonly manifestHash: string;
}

export interface SkillPackageLease {
  readonly directory: string;
  release(): void;
}
