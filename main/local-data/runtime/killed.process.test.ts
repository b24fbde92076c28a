import { fork } from 'node:child_process';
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
import { organizationDirectories } from '../scope/folders.ts';
import { DATABASE_COMPANIONS } from '../scope/superseded-files.ts';
import type { CloudAnswer, DeviceMessage, DeviceTask } from '../testing/busy-device.ts';
import { scope } from '../testing/cache-fixture.ts';
import { ModelCloud } from '../testing/model-cloud.ts';
import { noteAddress } from '../testing/notes.ts';
import { PROTOCOLS, servedBy } from '../testing/protocols.ts';
import { SeededRandom } from '../testing/random.ts';
import { DesktopLocalDataRuntime } from './runtime.ts';

const KILLS = process.env['OSTREL_TRIALS'] === 'full' ? 100 : 5;
const COLLECTIONS = ['tasks', 'workflows', 'skills'] as const;

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'killed-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** The cloud, the devices that are killed, and what they said they had stored. */
class Trial {
  readonly #random = new SeededRandom(KILLS);
  readonly #cloud = new ModelCloud(scope);
  readonly #delivered = new Set<string>();
  readonly #stored = { note: new Set<string>(), usage: new Set<string>() };

  constructor() {
    for (let index = 0; index < 150; index += 1) this.#cloud.save('tasks', randomUUID(), { index });
  }

  async killDevice(): Promise<void> {
    if (this.#random.chance(4)) await this.#ageCache();
    const protocol = this.#random.pick(PROTOCOLS);
    const task: DeviceTask = { folder, scope, protocol, seed: this.#random.below(1_000_000) };
    const program = path.join(import.meta.dirname, '../testing/busy-device.ts');
    const device = fork(program, [JSON.stringify(task)], { execArgv: [] });
    const ended = once(device, 'exit');
    let messages = 1 + this.#random.below(400);
    device.on('message', (message: DeviceMessage) => {
      messages -= 1;
      if (messages === 0) setTimeout(() => device.kill('SIGKILL'), this.#random.below(8));
      if (message.kind === 'stored') this.#stored[message.what].add(message.key);
      else
        void this.#answer(message).then((answer) => device.connected && device.send(answer, () => undefined));
    });
    expect(await ended).toEqual([null, 'SIGKILL']);
  }

  /** As the next start finds it: it opens, catches up and has everything. */
  async check(): Promise<void> {
    const runtime = new DesktopLocalDataRuntime({
      cacheRoot: path.join(folder, 'cache'),
      projectionRoot: path.join(folder, 'projection'),
      remote: servedBy(this.#random.pick(PROTOCOLS), this.#cloud),
      libraryUsageDelivery: { ingestLibraryUsageEvents: async (events) => this.#ingest(events) },
    });
    const { signal } = new AbortController();
    await runtime.activate(scope, signal);
    expect(await runtime.refresh(signal, { afterCurrent: true })).toMatchObject({ phase: 'fresh' });
    for (const collection of COLLECTIONS) {
      const copy: string[] = [];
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
      expect(new Set(copy)).toEqual(new Set(expected.filter((line) => line.startsWith(`${collection}/`))));
    }
    for (const key of this.#stored.note) {
      expect(runtime.access?.deviceState.get(noteAddress(key))?.value).toBe(key);
    }
    await runtime.flushLibraryUsage(signal);
    expect([...this.#stored.usage].filter((key) => !this.#delivered.has(key))).toEqual([]);
    await runtime.shutdown();
  }

  /** How much the devices said they had stored. */
  get evidence(): number {
    return Math.min(this.#stored.note.size, this.#stored.usage.size);
  }

  /** What an update of the application finds: a cache of an older version, to be promoted. */
  async #ageCache(): Promise<void> {
    const { directoryPath } = organizationDirectories(path.join(folder, 'cache'), scope);
    for (const part of ['', ...DATABASE_COMPANIONS]) {
      const file = (version: number) => path.join(directoryPath, `cache-v${version}.sqlite3${part}`);
      await rm(file(5), { force: true });
      await rename(file(6), file(5)).catch(() => undefined);
    }
  }

  async #answer({ number, name, input }: DeviceMessage & { readonly kind: 'call' }): Promise<CloudAnswer> {
    if (this.#random.chance(6)) this.#changeCloud();
    try {
      if (name === 'command') return { number, value: this.#save() };
      if (name === 'ingest') return { number, value: this.#ingest(input[0] as never) };
      const read = this.#cloud[name as 'readPage'].bind(this.#cloud) as (...values: unknown[]) => unknown;
      return { number, value: await read(...input) };
    } catch {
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
      this.#delivered.add(runtimeEventId);
      return { runtimeEventId, status: 'inserted' };
    });
  }

  #changeCloud(): void {
    const [address] = this.#random.pick([...this.#cloud.records]);
    const [name, id = ''] = address.split('/');
    const collection = CACHE_FEED_V6_COLLECTIONS.find((known) => known === name) ?? 'tasks';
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
    expect(trial.evidence).toBeGreaterThan(KILLS);
  },
  KILLS * 60_000,
);
