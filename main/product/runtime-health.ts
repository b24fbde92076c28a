/*
 * Combines the separate states of session, start-up, local data, proxy and engine into one frozen
 * record for the window. Each load reads the current snapshots afresh, and a subscription does the
 * same whenever one of the five sources reports a change. The one thing remembered between loads
 * is whether the cloud was last found to be unreachable. Policy health is derived from a record in
 * the local cache, so it depends on both the signed-in user and the open data.
 */
import type { StartupSnapshot } from '../contracts/desktop/startup.ts';
import { LOCAL_OBSTACLES } from '../contracts/product-api/auth/state.ts';
import { isPlainRecord } from '../contracts/values/records.ts';
import type { ProxyWatch } from '../cloud/proxy-watch.ts';
import type { DesktopSessionController } from '../cloud/session.ts';
import type { RuntimeHealth } from '../contracts/product-api/system/runtime-health.ts';
import type { LocalDataSnapshot, ProductLocalData } from './context/local-data.ts';

/** The agent engine as far as its health is shown. */
interface EngineHealthSource {
  readonly snapshot: {
    /**
     * The window has no word for stopping, so load turns it into starting.
     */
    readonly phase: RuntimeHealth['harness'] | 'stopping';
    readonly reasonCode?: string | undefined;
  };
  /**
   * Null leaves the generation out of the record altogether.
   */
  readonly generation: number | null;
  subscribeStatus(listener: () => void): () => void;
}

interface RuntimeHealthOptions {
  readonly appVersion: string;
  readonly platform: string;
  readonly engine: EngineHealthSource;
  readonly localData: Pick<ProductLocalData, 'snapshot' | 'access' | 'subscribe'>;
  readonly proxy: Pick<ProxyWatch, 'refuses' | 'subscribe'>;
  readonly session: Pick<DesktopSessionController, 'snapshot' | 'subscribe'>;
  readonly startup: {
    readonly snapshot: StartupSnapshot;
    subscribe(listener: () => void): () => void;
  };
}

/** One record that tells the window how the runtime is: sign-in, start-up, cloud, local data, policy and agents. */
export class DesktopRuntimeHealthAdapter {
  readonly #options: RuntimeHealthOptions;
  /**
   * Updated only by load, and left as it is while a validation is running. After a failed check, a
   * load during the next attempt therefore still says offline.
   */
  #isOffline = false;

  constructor(options: RuntimeHealthOptions) {
    this.#options = options;
  }

  load(): RuntimeHealth {
    const { appVersion, platform, engine, localData, proxy, session, startup } = this.#options;
    const { phase, errorCode, validation } = session.snapshot;
    // An outage lasts until the cloud has answered, not until it is asked again.
    if (validation !== 'refreshing') this.#isOffline = errorCode === 'cloud_unavailable';
    const { phase: startupPhase, reasonCode: startupReason } = startup.snapshot;
    const local = localData.snapshot;
    // Other error codes of the local data are not passed on; only a known obstacle reaches the
    // window.
    const obstacle = LOCAL_OBSTACLES.find((known) => known === local.errorCode);
    const harness = engine.snapshot.phase;
    const harnessGeneration = engine.generation;
    // Optional parts are spread in only when they have a value, so their keys are absent rather
    // than undefined. A platform other than macOS or Windows is given as unknown, and an engine
    // without a reason code counts as compatible.
    return Object.freeze({
      authentication: phase === 'authenticated' || phase === 'signed_out' ? phase : 'pending',
      appVersion,
      platform: platform === 'darwin' || platform === 'win32' ? platform : 'unknown',
      startupPhase,
      ...(startupReason === undefined ? {} : { startupReason }),
      cloud: this.#isOffline ? 'offline' : phase === 'authenticated' ? 'online' : 'unknown',
      ...(proxy.refuses ? { proxyRefuses: true } : {}),
      cache: cacheHealth(local),
      ...(local.arriving ? { cacheArriving: true } : {}),
      ...(obstacle === undefined ? {} : { cacheObstacle: obstacle }),
      cacheGenerationId: local.cacheGenerationId,
      ...(local.cacheChanges ? { cacheChanges: local.cacheChanges } : {}),
      ...(local.collectionRevisions ? { cacheCollectionRevisions: local.collectionRevisions } : {}),
      cacheUpdatedAt: local.phase === 'closed' ? null : local.changedAt,
      policy: this.#policyHealth(),
      harness: harness === 'stopping' ? 'starting' : harness,
      ...(harnessGeneration === null ? {} : { harnessGeneration }),
      // The cause may follow after a full stop.
      schemaCompatible: engine.snapshot.reasonCode?.split('.')[0] !== 'runtime-incompatible',
    });
  }

  /** The listener gets the whole record at each change of any part. */
  subscribe(listener: (health: RuntimeHealth) => void): () => void {
    const { engine, localData, proxy, session, startup } = this.#options;
    // Guards against a source that still calls after the subscription has ended, for instance in
    // the middle of its own round of notifications.
    let open = true;
    const notify = () => {
      if (open) listener(this.load());
    };
    const ends = [
      engine.subscribeStatus(notify),
      localData.subscribe(notify),
      session.subscribe(notify),
      startup.subscribe(notify),
      proxy.subscribe(notify),
    ];
    // The flag is cleared before the sources are released, and splice empties the list, so calling
    // this a second time releases nothing twice.
    return () => {
      open = false;
      for (const end of ends.splice(0)) end();
    };
  }

  /** The organization's policy reaches this device as the member's one managed configuration. */
  #policyHealth(): RuntimeHealth['policy'] {
    const { localData, session } = this.#options;
    const { user } = session.snapshot;
    const { access } = localData;
    // Without a user or open data there is nothing to judge by, which is different from a policy
    // that is missing.
    if (!user || !access) return 'unknown';
    try {
      // At most two records are fetched, whoever they belong to; the filter below then picks the
      // member's own.
      const { records } = access.cache.listRecords({
        scope: access.scope,
        collection: 'managed_configurations',
        after: null,
        limit: 2,
      });
      const own = records.filter(({ payload }) => isPlainRecord(payload) && payload['user_id'] === user.id);
      // None and two are treated alike, since neither gives the one configuration that applies.
      if (own.length !== 1) return 'unavailable';
      return localData.snapshot.phase === 'fresh' ? 'active' : 'stale';
    } catch {
      // A cache that cannot be read affects this one field, and the rest of the record is still
      // delivered.
      return 'unavailable';
    }
  }
}

/**
 * A refresh over existing data makes it stale, while a first load, which has no generation yet, is
 * unknown. Phases not named here, such as closed, are unknown as well.
 */
function cacheHealth({ phase, cacheGenerationId }: LocalDataSnapshot): RuntimeHealth['cache'] {
  if (phase === 'refreshing') return cacheGenerationId === null ? 'unknown' : 'stale';
  return phase === 'fresh' || phase === 'stale' || phase === 'empty' ? phase : 'unknown';
}
