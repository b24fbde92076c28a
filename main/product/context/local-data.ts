import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CacheChangeSummary } from '../../contracts/product-api/system/cache-changes.ts';
import type { AchievementAccess } from '../../local-data/achievements.ts';
import type { LocalDataAccess } from '../../local-data/runtime.ts';

export type { LocalDataAccess } from '../../local-data/runtime.ts';

export interface LocalDataSnapshot {
  readonly phase: 'closed' | 'activating' | 'empty' | 'refreshing' | 'fresh' | 'stale';
  readonly cacheGenerationId: string | null;
  /** Why the last step failed. */
  readonly errorCode?: string | undefined;
  readonly collectionRevisions?: Readonly<Record<string, number>> | undefined;
  /** What the last refresh or command changed. */
  readonly cacheChanges?: CacheChangeSummary | undefined;
  /** Pages of newer data come in just now. */
  readonly arriving?: boolean;
  readonly changedAt: string;
}

/** The tasks and workflows that a command touched. */
export interface CommitTargets {
  readonly taskIds: readonly string[];
  readonly workflowIds: readonly string[];
}

/** What the product services ask of the local data runtime. */
export interface ProductLocalData {
  readonly snapshot: LocalDataSnapshot;
  readonly access: LocalDataAccess | null;
  readonly achievementAccess: AchievementAccess | null;
  /** The listener is told the present state at once. */
  subscribe(listener: (snapshot: LocalDataSnapshot) => void): () => void;
  activate(scope: LocalDataScope, signal: AbortSignal): Promise<unknown>;
  refresh(signal: AbortSignal, options: { readonly afterCurrent: boolean }): Promise<LocalDataSnapshot>;
  /** Null when the backend offers no receipts for these targets. */
  applyReceipt(
    targets: CommitTargets,
    signal: AbortSignal,
  ): Promise<{ readonly applied: number; readonly covered: boolean } | null>;
  /** Sends the usage that still waits on this device. */
  flushLibraryUsage(signal: AbortSignal): Promise<unknown>;
  notifyAutomationChanged(): void;
  notifyPeopleChanged(): void;
  notifyLibraryUsageChanged(): void;
  purgeOrganization(scope: LocalDataScope): Promise<void>;
  purgeAccount(accountId: string): Promise<void>;
}

/** The scope that is open on this device, also while only its achievements are. */
export function openScope({ access, achievementAccess }: ProductLocalData): LocalDataScope | null {
  return access?.scope ?? achievementAccess?.scope ?? null;
}
