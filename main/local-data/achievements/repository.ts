/*
 * Gives callers one object for reading and changing a member's achievements. Each call names its
 * scope, gets a fresh ScopeRows for it and hands that to the function that does the work, so
 * nothing but the connection is kept between calls. The snapshot is the exception that computes
 * something itself: it picks the celebration to show from the unlocks it has just read.
 */
import { presentationPosition } from '../../contracts/achievements/keys.ts';
import type { AchievementRun, AchievementRunInput } from '../../contracts/achievements/runs.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { award, type ProductAction } from './actions.ts';
import { listProgress, type Progress } from './counters.ts';
import {
  acknowledgeSync,
  countPending,
  nextBatch,
  readSyncState,
  writeSyncState,
  type DeliveryItem,
  type DeliveryReceipt,
  type SyncState,
} from './outbox.ts';
import type { Unlock } from './records.ts';
import { lastSuccessfulModel, listPendingRuns, loadRun, recordRun } from './runs.ts';
import { ScopeRows, type AchievementChange } from './scope-rows.ts';
import { acknowledgeCelebration, importUnlocks, listUnlocks, type ImportedUnlock } from './unlocks.ts';

/**
 * The revision belongs to the scope and rises with visible changes, so a caller can compare two
 * snapshots by it. It is 0 for a scope that has no row yet.
 */
interface AchievementSnapshot {
  readonly revision: number;
  readonly unlocks: readonly Unlock[];
  /** One at most. */
  readonly celebrations: readonly Unlock[];
  readonly progress: readonly Progress[];
  readonly pendingSyncCount: number;
}

/** The one reader and writer of the achievement database. */
export class SqliteAchievementRepository {
  readonly #connection: SqliteConnection;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
  }

  snapshot(scope: LocalDataScope): AchievementSnapshot {
    const rows = this.#rows(scope);
    const unlocks = listUnlocks(rows);
    // Imported unlocks are never celebrated. Of the local ones still open, the first by
    // presentation position is shown, whenever it was unlocked; with equal positions the stable
    // sort keeps the earlier unlock first. If positions 5 and 2 are open, 2 is shown, and closing
    // it closes both.
    const celebrations = unlocks
      .filter(({ imported, acknowledgedAt }) => !imported && acknowledgedAt === null)
      .toSorted(
        (left, right) =>
          presentationPosition(left.achievementKey) - presentationPosition(right.achievementKey),
      )
      .slice(0, 1);
    return {
      revision: rows.revision,
      unlocks,
      celebrations,
      progress: listProgress(rows),
      pendingSyncCount: countPending(rows),
    };
  }

  award(scope: LocalDataScope, action: ProductAction): AchievementChange {
    // The bare name is the imported function and not this method, so the call doesn't recurse. The
    // same holds for the methods below that share a name with their function.
    return award(this.#rows(scope), action);
  }

  recordRun(scope: LocalDataScope, run: AchievementRunInput): AchievementChange {
    return recordRun(this.#rows(scope), run);
  }

  loadRun(scope: LocalDataScope, runId: string): AchievementRun | undefined {
    return loadRun(this.#rows(scope), runId);
  }

  lastSuccessfulModel(scope: LocalDataScope, sessionId: string): string | undefined {
    return lastSuccessfulModel(this.#rows(scope), sessionId);
  }

  listPendingRuns(scope: LocalDataScope): readonly AchievementRun[] {
    return listPendingRuns(this.#rows(scope));
  }

  importUnlocks(scope: LocalDataScope, imports: readonly ImportedUnlock[], at: string): AchievementChange {
    return importUnlocks(this.#rows(scope), imports, at);
  }

  acknowledgeCelebration(scope: LocalDataScope, key: string, at: string): void {
    acknowledgeCelebration(this.#rows(scope), key, at);
  }

  nextBatch(scope: LocalDataScope): readonly DeliveryItem[] {
    return nextBatch(this.#rows(scope));
  }

  acknowledgeSync(scope: LocalDataScope, receipts: readonly DeliveryReceipt[]): void {
    acknowledgeSync(this.#rows(scope), receipts);
  }

  readSyncState(scope: LocalDataScope): SyncState {
    return readSyncState(this.#rows(scope));
  }

  writeSyncState(scope: LocalDataScope, state: SyncState): void {
    writeSyncState(this.#rows(scope), state);
  }

  /**
   * Building the rows anew normalizes the scope on each call and keeps one account's parameters
   * out of another's statements.
   */
  #rows(scope: LocalDataScope): ScopeRows {
    return new ScopeRows(this.#connection, scope);
  }
}
