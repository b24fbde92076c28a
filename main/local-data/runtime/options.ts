/*
 * Turns the caller's options into the one set of services that the runtime works with. Defaults
 * are filled in, the cache root and the clock are checked, and the remote source is wrapped so
 * that its reads are bounded and persistent. The checked clock is shared by the publisher, the
 * projection and the services, and the same publisher also gets the notice of delivered usage.
 * Callbacks for failures and removals are wrapped so that they cannot throw into the code that
 * calls them.
 */
import { randomUUID } from 'node:crypto';
import { systemClock, type Clock } from '../../support/clock.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { assertSafeStorageRoot } from '../../support/storage-path.ts';
import type { ReadBootId } from '../cache/first-load.ts';
import type { ProjectionCollection } from '../projection/documents.ts';
import { AgentProjection } from '../projection/publisher.ts';
import { boundedRefreshSource } from '../refresh/deadlines.ts';
import { persistentRefreshSource } from '../refresh/persistent-reads.ts';
import type { CacheRefreshSource } from '../refresh/source.ts';
import type { SupersededCacheRemoval } from '../scope/superseded-files.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import type { LibraryUsageDelivery, PlanUsageDelivery } from '../usage/delivery.ts';
import { ReceiptCounter, type ReportedStage, type RuntimeServices } from './services.ts';
import { SnapshotPublisher } from './snapshot.ts';

export interface DesktopLocalDataRuntimeOptions {
  readonly cacheRoot: string;
  readonly projectionRoot: string;
  readonly remote: CacheRefreshSource;
  /** "files" writes out what agents may read; "sqlite", the default, makes it from the cache when they ask. */
  readonly projectionMode?: 'files' | 'sqlite';
  /** What "files" writes. */
  readonly projectionCollections?: readonly ProjectionCollection[];
  readonly libraryUsageDelivery?: LibraryUsageDelivery;
  readonly planUsageDelivery?: PlanUsageDelivery;
  /** Told of every usage delivery that nobody waits for and that failed. */
  readonly onLibraryUsageDeliveryError?: (error: unknown) => void;
  /**
   * Serves the bounded and the persistent reads, and also the silence timer of a running refresh,
   * so replacing it steers all of them.
   */
  readonly refreshReadScheduler?: Scheduler;
  readonly refreshReadDeadlineMilliseconds?: number;
  readonly onRefreshError?: (stage: ReportedStage, cause: unknown) => void;
  /** The achievement database could not be opened; the scope runs without it. */
  readonly onAchievementError?: (error: unknown) => void;
  readonly onSupersededCacheRemoval?: (removal: SupersededCacheRemoval) => void;
  /** Without it a first load that was killed starts anew. */
  readonly readBootId?: ReadBootId;
  readonly now?: Clock;
  /**
   * Names new cache generations. A stored refresh position is refused when its generation id is
   * not an opaque id, so ids of another form would cost the position.
   */
  readonly createId?: () => string;
  readonly openConnection?: (file: string) => SqliteConnection;
}

export function runtimeServices(options: DesktopLocalDataRuntimeOptions): RuntimeServices {
  const { now: clock = systemClock, refreshReadDeadlineMilliseconds: deadline } = options;
  // NaN makes every comparison false: an age check such as NaN - 5 > 300000 would never drop
  // anything. Throwing here keeps such a time out of the journal and the retry times.
  const now = () => {
    const time = clock();
    if (Number.isNaN(time)) throw new TypeError('Desktop local-data clock is invalid.');
    return time;
  };
  const { refreshReadScheduler: scheduler = systemScheduler } = options;
  const { createId = randomUUID, projectionMode = 'sqlite', projectionCollections: collections } = options;
  // An empty list passes, since just a missing one is refused.
  if (projectionMode === 'files' && collections === undefined) {
    throw new TypeError('A projection to files needs its collections.');
  }
  // With "sqlite" this is null even when collections were given.
  const files = projectionMode === 'files' ? (collections ?? null) : null;
  const publisher = new SnapshotPublisher(now);
  // The bounded source lies inside the persistent one, so what the persistent layer calls already
  // has its deadline.
  return {
    cacheRoot: assertSafeStorageRoot(options.cacheRoot),
    remote: persistentRefreshSource(boundedRefreshSource(options.remote, scheduler, deadline), scheduler),
    scheduler,
    publisher,
    projections: new AgentProjection({ root: options.projectionRoot, files, createId, now }),
    receipts: new ReceiptCounter(),
    now,
    createId,
    readBootId: options.readBootId ?? (async () => null),
    openConnection: options.openConnection ?? ((file) => SqliteConnection.open(file)),
    report: guarded(options.onRefreshError),
    onAchievementError: guarded(options.onAchievementError),
    onSupersededCacheRemoval: guarded(options.onSupersededCacheRemoval),
    libraryUsageDelivery: options.libraryUsageDelivery,
    planUsageDelivery: options.planUsageDelivery,
    reportUsageFailure: guarded(options.onLibraryUsageDeliveryError),
    onLibraryUsageDelivered: () => publisher.notice('local_library_usage'),
  };
}

/** Whoever is told of something cannot disturb it. */
function guarded<Input extends readonly unknown[]>(
  call: ((...input: Input) => void) | undefined,
): (...input: Input) => void {
  // A missing callback becomes a call that does nothing. The failure path of a refresh reports
  // before it publishes the stale snapshot, so a throw from here would lose that snapshot.
  return (...input) => {
    try {
      call?.(...input);
    } catch {
      // The callback's own fault.
    }
  };
}
