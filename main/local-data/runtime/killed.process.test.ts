/*
 * Kills a device in a child process with SIGKILL, then opens the same folder with a runtime in
 * this process and looks for losses. The test process plays the cloud: the child sends its calls
 * as messages and gets answers from a `ModelCloud`. A `Trial` keeps the cloud, the keys reported
 * as stored and the usage events delivered across all kills, so each check covers the earlier ones
 * too. The device must have exited before a check starts, because both work on the same files. A
 * second test kills a first load halfway and counts the pages read afterwards.
 */
import { fork, type ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CACHE_FEED_V6_COLLECTIONS } from '../../cloud/cache-protocol.ts';
import type { CacheCursor } from '../../contracts/cloud/local-data.ts';
import type { CacheRecordPage } from '../cache/records.ts';
import { PAGE_READS, wrapReads, type CacheRefreshSource, type RefreshRead } from '../refresh/source.ts';
import { organizationDirectories } from '../scope/folders.ts';
import { DATABASE_COMPANIONS } from '../scope/superseded-files.ts';
import type { CloudAnswer, DeviceMessage, DeviceTask } from '../testing/busy-device.ts';
import { scope } from '../testing/cache-fixture.ts';
import { ModelCloud } from '../testing/model-cloud.ts';
import { noteAddress } from '../testing/notes.ts';
import { PROTOCOLS, servedBy } from '../testing/protocols.ts';
import { SeededRandom } from '../testing/random.ts';
import type { DesktopLocalDataRuntimeOptions } from './options.ts';
import { DesktopLocalDataRuntime } from './runtime.ts';

/**
 * The number also seeds the random choices, scales the time limit (5 kills give 300,000 ms) and
 * sets how much evidence the test demands.
 */
const KILLS = process.env['OSTREL_TRIALS'] === 'full' ? 100 : 5;
const COLLECTIONS = ['tasks', 'workflows', 'skills'] as const;
/**
 * The device and the runtime that follows it report the same boot, so a restart looks like a
 * killed process and not like a crash of the system.
 */
const BOOT_ID = 'boot';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'killed-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

function startDevice(task: Pick<DeviceTask, 'protocol' | 'seed'>): ChildProcess {
  const program = path.join(import.meta.dirname, '../testing/busy-device.ts');
  const whole: DeviceTask = { ...task, folder, scope, bootId: BOOT_ID };
  // Without the empty `execArgv` the child would inherit the Node options of the test process.
  return fork(program, [JSON.stringify(whole)], { execArgv: [] });
}

/**
 * `more` is spread last, so a test can replace the defaults, such as `readBootId`.
 */
const startRuntime = (remote: CacheRefreshSource, more: Partial<DesktopLocalDataRuntimeOptions> = {}) =>
  new DesktopLocalDataRuntime({
    cacheRoot: path.join(folder, 'cache'),
    projectionRoot: path.join(folder, 'projection'),
    remote,
    readBootId: async () => BOOT_ID,
    ...more,
  });

/**
 * The name comes from another process as a plain string, hence the casts. The call stays on
 * `cloud[...]` so that the method keeps its `this`.
 */
const readFrom = (cloud: ModelCloud, name: string, input: readonly unknown[]) =>
  (cloud[name as RefreshRead] as (...values: readonly unknown[]) => Promise<unknown>)(...input);

/** The cloud, the devices that are killed, and what they said they had stored. */
class Trial {
  readonly #random = new SeededRandom(KILLS);
  readonly #cloud = new ModelCloud(scope);
  /**
   * Usage events that reached the cloud, whether the device or the checking runtime sent them.
   */
  readonly #delivered = new Set<string>();
  readonly #stored = { note: new Set<string>(), usage: new Set<string>() };

  constructor() {
    for (let index = 0; index < 150; index += 1) this.#cloud.save('tasks', randomUUID(), { index });
  }

  async killDevice(): Promise<void> {
    if (this.#random.chance(4)) await this.#ageCache();
    const protocol = this.#random.pick(PROTOCOLS);
    const device = startDevice({ protocol, seed: this.#random.below(1_000_000) });
    // Listens before any kill can be scheduled, so the exit cannot be missed.
    const ended = once(device, 'exit');
    let messages = 1 + this.#random.below(400);
    device.on('message', (message: DeviceMessage) => {
      messages -= 1;
      // The countdown passes zero once, so one kill is scheduled. The short random delay lets it
      // land in the middle of work and not just after a message.
      if (messages === 0) setTimeout(() => device.kill('SIGKILL'), this.#random.below(8));
      // A key counts from the moment its message arrives here. A write whose message was lost in
      // the kill is not demanded later.
      if (message.kind === 'stored') this.#stored[message.what].add(message.key);
      else
        void this.#answer(message).then((answer) => device.connected && device.send(answer, () => undefined));
    });
    // A device that ended by itself or crashed would have an exit code or another signal, and
    // fails here.
    expect(await ended).toEqual([null, 'SIGKILL']);
  }

  /** As the next start finds it: it opens, catches up and has everything. */
  async check(): Promise<void> {
    // The protocol is picked anew, so a cache that was filled over one may have to be continued
    // over another.
    const runtime = startRuntime(servedBy(this.#random.pick(PROTOCOLS), this.#cloud), {
      libraryUsageDelivery: { ingestLibraryUsageEvents: async (events) => this.#ingest(events) },
    });
    const { signal } = new AbortController();
    await runtime.activate(scope, signal);
    expect(await runtime.refresh(signal, { afterCurrent: true })).toMatchObject({ phase: 'fresh' });
    for (const collection of COLLECTIONS) {
      const copy: string[] = [];
      // Reads 200 records at a time. Without access the page is undefined, the cursor becomes null
      // and the loop ends with an empty copy.
      for (let after: CacheCursor | null = null, more = true; more;) {
        const page: CacheRecordPage | undefined = runtime.access?.cache.listRecords({
          scope,
          collection,
          after,
          limit: 200,
        });
        copy.push(...(page?.records ?? []).map(({ id, revision }) => `${collection}/${id} ${revision}`));
        after = page?.nextCursor ?? null;
        more = after !== null;
      }
      const expected = Array.from(this.#cloud.records, ([address, { revision }]) => `${address} ${revision}`);
      // Each line holds address and revision, so a missing record, a surplus one and an outdated
      // one all fail.
      expect(new Set(copy)).toEqual(new Set(expected.filter((line) => line.startsWith(`${collection}/`))));
    }
    for (const key of this.#stored.note) {
      expect(runtime.access?.deviceState.get(noteAddress(key))?.value).toBe(key);
    }
    // Events may still wait in the outbox after the kill, so they have to be sent before the
    // comparison with what was delivered.
    await runtime.flushLibraryUsage(signal);
    expect([...this.#stored.usage].filter((key) => !this.#delivered.has(key))).toEqual([]);
    await runtime.shutdown();
  }

  /** How much the devices said they had stored. */
  get evidence(): number {
    // The smaller of the two counts, so that notes cannot make up for missing usage events.
    return Math.min(this.#stored.note.size, this.#stored.usage.size);
  }

  /** What an update of the application finds: a cache of an older version, to be promoted. */
  async #ageCache(): Promise<void> {
    const { directoryPath } = organizationDirectories(path.join(folder, 'cache'), scope);
    for (const part of ['', ...DATABASE_COMPANIONS]) {
      const file = (version: number) => path.join(directoryPath, `cache-v${version}.sqlite3${part}`);
      // The old target goes first, so that no leftover companion ends up beside a database it does
      // not belong to. A file that does not exist at version 6 is simply skipped by the catch
      // below.
      await rm(file(5), { force: true });
      await rename(file(6), file(5)).catch(() => undefined);
    }
  }

  async #answer({ number, name, input }: DeviceMessage & { readonly kind: 'call' }): Promise<CloudAnswer> {
    // The change comes before the answer, so the cloud can move between two pages of the same
    // read.
    if (this.#random.chance(6)) this.#changeCloud();
    try {
      if (name === 'command') return { number, value: this.#save() };
      if (name === 'ingest') return { number, value: this.#ingest(input[0] as never) };
      return { number, value: await readFrom(this.#cloud, name, input) };
    } catch {
      // The failure travels as a value with the call's number, so the device can tell which call
      // it belongs to.
      return { number, failed: true };
    }
  }

  #save(): string {
    const id = randomUUID();
    this.#cloud.save('tasks', id, { title: 'Saved by the device' });
    return id;
  }

  #ingest(events: readonly { readonly runtimeEventId: string }[]) {
    return events.map(({ runtimeEventId }) => {
      // Noted before the answer goes out: an event whose answer the kill cuts off has still been
      // delivered.
      this.#delivered.add(runtimeEventId);
      return { runtimeEventId, status: 'inserted' };
    });
  }

  #changeCloud(): void {
    const [address] = this.#random.pick([...this.#cloud.records]);
    const [name, id = ''] = address.split('/');
    const collection = CACHE_FEED_V6_COLLECTIONS.find((known) => known === name) ?? 'tasks';
    // 0 changes a view, 1 raises the horizon, 2 to 4 remove the picked record, 5 to 7 add a new
    // one, and from 8 on the picked record is saved again.
    const kind = this.#random.below(12);
    if (kind === 0) this.#cloud.changeView(this.#random.pick(['organization', 'library']));
    else if (kind === 1) this.#cloud.raiseHorizon();
    else if (kind < 5) this.#cloud.remove(collection, id);
    else if (kind < 8) this.#cloud.save(this.#random.pick(COLLECTIONS), randomUUID(), {});
    else this.#cloud.save(collection, id, { kind });
  }
}

test(
  `a device that is killed at work ${KILLS} times has lost nothing, and goes on`,
  async () => {
    const trial = new Trial();
    for (let kill = 0; kill < KILLS; kill += 1) {
      await trial.killDevice();
      await trial.check();
    }
    // Without enough stored keys the checks above would pass while proving little.
    expect(trial.evidence).toBeGreaterThan(KILLS);
  },
  KILLS * 60_000,
);

/**
 * The load is laid out as 100 pages of 20 tasks, hence the 2,000 records.
 */
const PAGES = 100;

// The last column is the number of pages still to be read. The tolerance is under 25, so 50
// accepts 26 to 74 and 100 accepts 76 to 124, and the two outcomes cannot be confused.
test.each([
  ['goes on where it was', BOOT_ID, PAGES / 2],
  // What was written may not have reached the disk.
  ['starts anew after a crash of the system', 'next boot', PAGES],
])('a first load that is killed %s', async (_, bootId, left) => {
  const cloud = new ModelCloud(scope);
  for (let index = 0; index < PAGES * 20; index += 1) cloud.save('tasks', randomUUID(), { index });
  const device = startDevice({ protocol: 'v6', seed: 1 });
  let pages = 0;
  device.on('message', (message: DeviceMessage) => {
    if (message.kind !== 'call') return;
    const { number, name, input } = message;
    pages += name === 'readFeedBootstrap' ? 1 : 0;
    // The 51st bootstrap request is never answered, so the device has received 50 pages when it
    // dies.
    if (pages > PAGES / 2) device.kill('SIGKILL');
    else void readFrom(cloud, name, input).then((value) => device.send({ number, value }));
  });
  expect(await once(device, 'exit')).toEqual([null, 'SIGKILL']);

  // The same counter now serves the second runtime.
  pages = 0;
  const counted = wrapReads(cloud, (read, signal, call) => {
    pages += PAGE_READS.has(read) ? 1 : 0;
    return call(signal);
  });
  const runtime = startRuntime(counted, { readBootId: async () => bootId });
  const { signal } = new AbortController();
  expect(await runtime.activate(scope, signal)).toMatchObject({ phase: 'fresh' });
  const ids = runtime.access?.cache.listRecordIds({ scope, collection: 'tasks', limit: PAGES * 20 });
  expect(ids).toHaveLength(PAGES * 20);
  // Beside them, one for each other collection, and those that waited to be stored together.
  expect(Math.abs(pages - left)).toBeLessThan(PAGES / 4);
  await runtime.shutdown();
});
