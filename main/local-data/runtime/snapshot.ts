/*
 * Holds the one current snapshot of the local data and hands it to the listeners whenever it
 * changes. Changes go through `#replace`, which stamps the time and raises `sequence` by one.
 * `transition` builds the snapshot afresh from its argument and the local revisions, so what the
 * caller leaves out is gone, while `notice`, `withdrawProjection`, `setArriving` and
 * `publishReceipt` copy the current one and alter a few fields. The two ways differ when a
 * listener throws: a transition passes the error on to its caller, an amendment reports it and
 * goes on to the next listener.
 */
import type { LocalCollection } from '../../contracts/cloud/collections.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CacheChangeSummary } from '../../contracts/product-api/system/cache-changes.ts';
import { reportListenerFailure } from '../../contracts/values/listeners.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import type { CacheGeneration } from '../cache/records.ts';
import type { ProjectionManifest } from '../projection/manifest.ts';
import type { LocalDataFailure } from './errors.ts';

export type LocalDataPhase = 'closed' | 'activating' | 'empty' | 'refreshing' | 'fresh' | 'stale';

/** How the next attempt may follow a failed refresh. */
export interface RefreshRetry {
  readonly kind: 'transient' | 'deferred';
  /** In milliseconds since 1970. */
  readonly notBefore?: number;
}

/** What everyone knows of the local data at one moment. Replaced whole, never changed. */
export interface LocalDataSnapshot {
  readonly phase: LocalDataPhase;
  readonly scope: LocalDataScope | null;
  readonly cacheGenerationId: string | null;
  /** What agents may read of exactly this data. */
  readonly projection: ProjectionManifest | null;
  readonly collectionRevisions?: Readonly<Record<string, number>>;
  readonly cacheChanges?: CacheChangeSummary;
  readonly errorCode?: Exclude<LocalDataFailure, 'not_active' | 'scope_switch_requires_purge'>;
  readonly refreshRetry?: RefreshRetry;
  /** Pages of newer data come in just now. */
  readonly arriving?: boolean;
  readonly changedAt: string;
  readonly sequence: number;
}

interface PhaseChange {
  readonly phase: LocalDataPhase;
  readonly scope: LocalDataScope | null;
  readonly generation?: CacheGeneration | null;
  readonly projection?: ProjectionManifest | null;
  readonly changes?: CacheChangeSummary | undefined;
  readonly errorCode?: NonNullable<LocalDataSnapshot['errorCode']>;
  readonly refreshRetry?: RefreshRetry;
}

type Listener = (snapshot: LocalDataSnapshot) => void;

export class SnapshotPublisher {
  readonly #now: Clock;
  readonly #listeners = new Set<{ readonly call: Listener }>();
  readonly #localRevisions: Record<LocalCollection, number> = {
    local_automations: 0,
    local_people: 0,
    local_library_usage: 0,
  };
  /**
   * Counts change summaries from refreshes and receipts together, apart from the snapshot's own
   * `sequence`. Amendments carry the last summary along, so a reader knows a new one by its higher
   * number: after a refresh numbered 1 a receipt gets 2, and a `notice` after that still shows 2.
   */
  #changeSequence = 0;
  #current: LocalDataSnapshot;

  constructor(now: Clock) {
    this.#now = now;
    this.#current = {
      phase: 'closed',
      scope: null,
      cacheGenerationId: null,
      projection: null,
      changedAt: timestamp(now),
      sequence: 0,
    };
  }

  get current(): LocalDataSnapshot {
    return this.#current;
  }

  /** The listener is told the present state at once. */
  subscribe(call: Listener): () => void {
    // The wrapper makes each subscription its own entry: a function subscribed twice is told
    // twice, and each returned function removes just one of the two.
    const entry = { call };
    this.#listeners.add(entry);
    call(this.#current);
    return () => void this.#listeners.delete(entry);
  }

  /** Replaces the whole snapshot. A listener's failure is the operation's own: it asked for this phase. */
  transition(change: PhaseChange): LocalDataSnapshot {
    const { phase, scope, generation = null, projection = null, changes, errorCode, refreshRetry } = change;
    const remote = generation?.checkpoints.map((checkpoint) => [
      checkpoint.collection,
      checkpoint.remoteRevision,
    ]);
    // Without a generation only the local revisions are left in `collectionRevisions`. `arriving`
    // is not carried over, so after a transition it counts as false until `setArriving` says
    // otherwise.
    this.#replace({
      phase,
      scope,
      cacheGenerationId: generation?.id ?? null,
      projection,
      collectionRevisions: { ...this.#localRevisions, ...Object.fromEntries(remote ?? []) },
      ...(changes === undefined ? {} : { cacheChanges: this.#numbered(changes, 'refresh') }),
      ...(errorCode === undefined ? {} : { errorCode }),
      ...(refreshRetry === undefined ? {} : { refreshRetry }),
    });
    // Iterating over a copy lets listeners subscribe or leave during the round. An error ends the
    // round before the later listeners are told, but the new snapshot is already in place.
    for (const { call } of Array.from(this.#listeners)) call(this.#current);
    return this.#current;
  }

  /** Says that something changed which only this device knows. */
  notice(collection: LocalCollection): void {
    // The counter is kept outside the snapshot because `transition` rebuilds the revisions from
    // it; raised in the snapshot alone, the count would fall back at the next transition.
    this.#localRevisions[collection] += 1;
    this.#amend({
      collectionRevisions: {
        ...this.#current.collectionRevisions,
        [collection]: this.#localRevisions[collection],
      },
    });
  }

  /** The data behind the projection has just been replaced. */
  withdrawProjection(): void {
    if (this.#current.projection !== null) this.#amend({ projection: null });
  }

  setArriving(arriving: boolean): void {
    if ((this.#current.arriving ?? false) !== arriving) this.#amend({ arriving });
  }

  publishReceipt(changes: CacheChangeSummary | undefined, projection: ProjectionManifest | null): void {
    // Two missing projections compare as equal, so a receipt that brings neither changes nor a
    // projection wakes nobody. With changes it goes out in any case, and a null projection then
    // replaces the present one.
    if (changes === undefined && projection?.snapshotRevision === this.#current.projection?.snapshotRevision)
      return;
    this.#amend({
      projection,
      ...(changes === undefined ? {} : { cacheChanges: this.#numbered(changes, 'receipt') }),
    });
  }

  #numbered(changes: CacheChangeSummary, origin: 'refresh' | 'receipt'): CacheChangeSummary {
    this.#changeSequence += 1;
    return { ...changes, origin, sequence: this.#changeSequence };
  }

  /** Keeps the phase. Whoever listens cannot disturb what was done already. */
  #amend(changes: Partial<LocalDataSnapshot>): void {
    this.#replace({ ...this.#current, ...changes });
    for (const { call } of Array.from(this.#listeners)) {
      try {
        call(this.#current);
      } catch (error) {
        reportListenerFailure(error);
      }
    }
  }

  #replace(snapshot: Omit<LocalDataSnapshot, 'changedAt' | 'sequence'>): void {
    this.#current = { ...snapshot, changedAt: timestamp(this.#now), sequence: this.#current.sequence + 1 };
  }
}
