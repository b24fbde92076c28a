/*
 * Sets a refresh coordinator against a model cloud and compares the cached records with the
 * cloud's. The random device mixes refreshes with remote and local changes, late receipts, lost
 * connections and crashes; what one refresh returns as feed position and snapshot token goes into
 * the next. The wrapped reads call back into the device, so changes also land in the middle of a
 * refresh. After each round one undisturbed refresh must leave both sides equal. A second test
 * scripts one exact order of events around a record that changes between feed pages.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { KnownFeedPosition } from '../../cloud/cache-protocol.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import { CacheFixture } from '../testing/cache-fixture.ts';
import { ModelCloud } from '../testing/model-cloud.ts';
import { PROTOCOLS, servedBy } from '../testing/protocols.ts';
import { SeededRandom } from '../testing/random.ts';
import { CacheRefreshCoordinator } from './coordinator.ts';
import { CacheRefreshError, DEFAULT_CACHE_REFRESH_LIMITS } from './request.ts';
import {
  wrapReads,
  type CacheFeedReads,
  type CacheRefreshProtocol,
  type CacheRefreshSource,
} from './source.ts';

const COLLECTIONS = ['tasks', 'workflows', 'skills'] as const satisfies readonly CacheCollection[];
/**
 * Few ids make the random changes hit the same record again and again. A collection holds at most
 * nine records, which is still several pages at the page size of 2 used below.
 */
const IDS = Array.from({ length: 9 }, (_, index) => `record-${index}`);

/**
 * A device that follows a cloud while both change at random, also in the middle of a refresh. It crashes at times, and may
 * then find the backend older or newer than before.
 */
class RandomDevice {
  readonly cloud = new ModelCloud();
  readonly cache: SqliteLocalCacheRepository;
  readonly #random: SeededRandom;
  #coordinator: CacheRefreshCoordinator;
  /**
   * Replaced at the start of each refresh, so that a read can end the race that this refresh is
   * waiting in.
   */
  #crash: () => void = () => undefined;
  /**
   * Position and snapshot come from the last refresh that returned a result. Failures and crashes
   * leave them as they are, so the next request goes on from the older state.
   */
  #position: KnownFeedPosition | null = null;
  #snapshot: string | null = null;
  /**
   * Receipts created since the last read of the head, including those still on their way. They are
   * applied again after a refresh that built something new.
   */
  #receipts: (() => void)[] = [];
  /** Receipts whose answer is still on its way. */
  #late: (() => void)[] = [];
  /** What a receipt brought last, as long as the cloud has it. */
  readonly #shown = new Map<string, number>();
  /** Nothing changes or fails while the device catches up for a comparison. */
  quiet = false;

  constructor(seed: number, protocol: CacheRefreshProtocol) {
    this.#random = new SeededRandom(seed);
    this.cache = new CacheFixture().cache;
    this.#coordinator = this.#start(protocol);
  }

  #start(protocol: CacheRefreshProtocol): CacheRefreshCoordinator {
    const limits = { ...DEFAULT_CACHE_REFRESH_LIMITS, pageSize: 2 };
    return new CacheRefreshCoordinator(this.cache, this.#disturbed(protocol), limits);
  }

  /** Only what was stored is there still. */
  async #restart(): Promise<void> {
    const { scope } = this.cloud;
    // Receipts are held in memory only, so a crash loses them. The position, the snapshot and what
    // was shown are kept, and the next protocol is picked at random, so it may be handed the state
    // that another one left.
    this.#receipts = [];
    this.#late = [];
    this.#coordinator = this.#start(this.#random.pick(PROTOCOLS));
    this.cache.clearUnconfirmedOverlays(scope);
    await this.cache.abandonGeneration(scope, this.cache.buildingGenerationId(scope) ?? 'none');
  }

  /**
   * Takes one random step, may then deliver the oldest late receipt, and checks the versions after
   * every step, also when the refresh failed or crashed.
   */
  async act(): Promise<void> {
    if (this.#random.chance(4)) await this.refresh();
    else this.#change();
    if (this.#random.chance(2)) this.#late.shift()?.();
    this.#checkVersions();
  }

  async refresh(): Promise<void> {
    const { scope } = this.cloud;
    const crash = Promise.withResolvers<null>();
    // Must be set before the refresh starts, because its reads may call it.
    this.#crash = () => crash.resolve(null);
    try {
      const refreshing = this.#coordinator.refresh({
        scope,
        generationId: randomUUID(),
        createdAt: new Date().toISOString(),
        signal: new AbortController().signal,
        feedState: this.#position,
        baseSnapshotToken: this.#snapshot,
      });
      // A crashed read never settles, so the refresh would stay pending for good. The crash
      // promise gives null instead, and the device restarts without the check for a building
      // generation at the end.
      const result = await Promise.race([refreshing, crash.promise]);
      if (result === null) return await this.#restart();
      this.#position = result.feedState ?? null;
      this.#snapshot = result.snapshotToken ?? null;
      // What came by receipt after the head was read may be missing from what was built.
      if (result.refreshed) for (const apply of this.#receipts) apply();
    } catch (error) {
      // Disturbances may make a refresh fail with these two kinds of error. Anything else, or any
      // failure while quiet, fails the test.
      const expected = error instanceof CloudSupabaseError || error instanceof CacheRefreshError;
      if (this.quiet || !expected) throw error;
    }
    // Holds after success and after an expected failure alike: no half-built generation may be
    // left behind.
    expect(this.cache.buildingGenerationId(scope)).toBeNull();
  }

  #disturbed(protocol: CacheRefreshProtocol): CacheRefreshSource {
    // The steps can add up: a change and a late receipt may both come before the same read then
    // fails or crashes.
    const disturb = async () => {
      if (this.quiet) return;
      if (this.#random.chance(3)) this.#change();
      if (this.#random.chance(3)) this.#late.shift()?.();
      if (this.#random.chance(40)) throw new CloudSupabaseError('unavailable', 'The network went away.');
      if (this.#random.chance(30)) {
        this.#crash();
        // Never resolves, so the abandoned coordinator gets no answer to this read and can't go on
        // beside its successor.
        await new Promise(() => undefined);
      }
    };
    return wrapReads(servedBy(protocol, this.cloud), async (read, signal, call) => {
      // Page reads are disturbed before the call, so that the cloud has already changed when it
      // answers. The two head reads are disturbed after it, so that the change is newer than the
      // head the refresh works from.
      if (read !== 'checkFeedHead' && read !== 'checkRevisions') {
        await disturb();
        return call(signal);
      }
      // Emptied before the call: whatever was saved until now is already in the cloud that the
      // head describes. Later receipts collect again and are replayed after the refresh.
      this.#receipts = [];
      const head = await call(signal);
      await disturb();
      return head;
    });
  }

  #change(): void {
    const collection = this.#random.pick(COLLECTIONS);
    const id = this.#random.pick(IDS);
    const exists = this.cloud.records.has(`${collection}/${id}`);
    // 0 changes the view and 1 raises the horizon. 2 to 5 remove the record, but if it doesn't
    // exist they fall through to a local change, as 6 to 8 do. 9 to 13 save with a receipt, the
    // rest without.
    const kind = this.#random.below(20);
    if (kind === 0) this.cloud.changeView(this.#random.pick(['organization', 'library']));
    else if (kind === 1) this.cloud.raiseHorizon();
    else if (kind < 6 && exists) this.#remove(collection, id);
    else if (kind < 9) this.#changeLocally(collection, id);
    else this.#command(collection, id, kind < 14);
  }

  #remove(collection: CacheCollection, id: string): void {
    this.cloud.remove(collection, id);
    // A removed record may vanish from the device, so its revision is no longer demanded by the
    // version check.
    this.#shown.delete(`${collection}/${id}`);
  }

  /** Saves a record. With a receipt it is on the device as soon as that has come, and stays. */
  #command(collection: CacheCollection, id: string, withReceipt: boolean): void {
    const { scope } = this.cloud;
    const address = `${collection}/${id}`;
    const record = this.cloud.save(collection, id, { value: this.#random.below(1_000) });
    if (!withReceipt) return;
    const apply = () => {
      this.cache.applyReceipt({ scope, receipt: { collections: { [collection]: [record] } } });
      // A late receipt may carry a record that has since been saved again or removed. Only one
      // that the cloud still holds sets the revision that must be shown.
      if (this.cloud.records.get(address) === record) this.#shown.set(address, record.revision);
    };
    // Listed before it is applied or delayed, so a receipt may be applied twice: by the replay
    // after a refresh and when it arrives.
    this.#receipts.push(apply);
    if (this.#random.chance(3)) this.#late.push(apply);
    else apply();
  }

  #changeLocally(collection: CacheCollection, recordId: string): void {
    const { scope } = this.cloud;
    const record = this.cache.getRecord(scope, collection, recordId);
    // A record gets one local change at a time, and only once the device has it, since the overlay
    // needs its revision to build on.
    if (record === null || record.optimistic !== null) return;
    this.cache.putOptimisticOverlay({
      scope,
      collection,
      recordId,
      expectedRevision: record.revision,
      idempotencyKey: randomUUID(),
      createdAt: new Date().toISOString(),
      payload: { value: 'local' },
    });
  }

  /** A local change is shown exactly as long as the cloud has nothing newer. */
  #checkVersions(): void {
    const { scope } = this.cloud;
    // Before the first generation is published, nothing has to be shown yet.
    if (this.cache.activeGeneration(scope) !== null) {
      for (const [address, revision] of this.#shown) {
        const [collection = '', id = ''] = address.split('/');
        // A missing record counts as revision 0, so one that disappeared fails the comparison just
        // as an outdated one does.
        const shown = this.cache.getRecord(scope, collection, id)?.revision ?? 0;
        expect(shown, address).toBeGreaterThanOrEqual(revision);
      }
    }
    for (const collection of COLLECTIONS) {
      for (const { revision, optimistic } of this.stored(collection)) {
        if (optimistic === null) continue;
        // With a local change made on revision 5, a stored revision 7 must turn it into a
        // conflict. At 5 itself nothing is asserted about the state.
        const isOvertaken = revision > optimistic.expectedRevision;
        if (isOvertaken) expect(optimistic.state).toBe('conflict');
      }
    }
  }

  stored(collection: CacheCollection) {
    // One page is enough, as nine ids per collection stay far below the limit.
    return this.cache.listRecords({ scope: this.cloud.scope, collection, after: null, limit: 200 }).records;
  }
}

// In the last two a receipt comes late, with a record that the refresh under way has staged already.
const seeds = [...Array.from({ length: 12 }, (_, seed) => seed), 72, 88];
/**
 * Each seed runs once over each protocol, though a crash may switch the device to another one
 * midway.
 */
const runs = seeds.flatMap((seed) => PROTOCOLS.map((protocol) => ({ seed, protocol })));

test.each(runs)(
  'over $protocol the device ends with exactly what the cloud has, whatever came between (seed $seed)',
  async ({ seed, protocol }) => {
    const device = new RandomDevice(seed, protocol);
    // Eight rounds of twelve steps, each round starting from the state that the one before left.
    for (let round = 0; round < 8; round += 1) {
      for (let step = 0; step < 12; step += 1) await device.act();
      // Quiet reads neither change the cloud nor fail, so the cloud stands still for the refresh
      // and the comparison after it.
      device.quiet = true;
      await device.refresh();
      device.quiet = false;
      for (const collection of COLLECTIONS) {
        const stored = device
          .stored(collection)
          .map(({ id, revision, payload }) => ({ id, revision, payload }));
        const expected = [...device.cloud.records]
          .filter(([address]) => address.startsWith(`${collection}/`))
          .map(([, { id, revision, payload }]) => ({ id, revision, payload }));
        // Sets are compared by content without regard to order, as the two sides list their
        // records differently.
        expect(new Set(stored)).toEqual(new Set(expected));
      }
    }
  },
);

test('a new record that changes again while the feed is read does not disappear', async () => {
  const cloud = new ModelCloud();
  const { scope } = cloud;
  const { cache } = new CacheFixture();
  // Counts feed pages over both refreshes, not for each one anew.
  let readPages = 0;
  const remote: CacheFeedReads = {
    checkFeedHead: async (...input) => cloud.checkFeedHead(input[0], input[1]),
    readFeedBootstrap: async (input) => cloud.readFeedBootstrap(input),
    readFeedPage: async (input) => {
      readPages += 1;
      // Saves the record again just before the third page is read, so its entry moves to a later
      // revision while the refresh is under way.
      if (input.untilRevision !== null && readPages === 3) cloud.save('tasks', 'new', { title: 'Again' });
      return cloud.readFeedPage(input);
    },
  };
  // One entry to a page spreads the feed over several reads, which leaves a gap for the change to
  // fall into.
  const limits = { ...DEFAULT_CACHE_REFRESH_LIMITS, pageSize: 1 };
  const refresh = async (feedState: KnownFeedPosition | null) =>
    new CacheRefreshCoordinator(cache, remote, limits).refresh({
      scope,
      generationId: randomUUID(),
      createdAt: new Date().toISOString(),
      signal: new AbortController().signal,
      feedState,
    });
  const { feedState = null } = await refresh(null);
  cloud.save('tasks', 'other', {});
  const created = cloud.save('tasks', 'new', { title: 'New' });
  // The device now has the record by receipt only; the published generation was read before it
  // existed.
  cache.applyReceipt({ scope, receipt: { collections: { tasks: [created] } } });
  // The record must not be taken for one that the cloud has lost, and the refresh must still bring
  // its newest payload.
  expect(await refresh(feedState)).toMatchObject({ removedReceiptRecords: [] });
  expect(cache.getRecord(scope, 'tasks', 'new')?.payload).toEqual({ title: 'Again' });
});
