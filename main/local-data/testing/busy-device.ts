// A device at work until it is killed: it refreshes, saves commands, notes and usage, leaves its organization and comes
// back. The cloud is another process, which answers its reads. It says what it has stored as soon as it is stored.
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import process from 'node:process';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { PROTOCOL_OF, type CacheRefreshProtocol, type CacheRefreshSource } from '../refresh/source.ts';
import { DesktopLocalDataRuntime } from '../runtime/runtime.ts';
import { noteAddress } from './notes.ts';
import { servedBy } from './protocols.ts';
import { SeededRandom } from './random.ts';
import { libraryUse } from './usage.ts';

/**
 * Comes as JSON in the first command line argument, so it can hold plain values only.
 */
export interface DeviceTask {
  readonly folder: string;
  readonly scope: LocalDataScope;
  readonly protocol: CacheRefreshProtocol;
  readonly seed: number;
  readonly bootId: string;
}

export type DeviceMessage =
  | {
      readonly kind: 'call';
      readonly number: number;
      readonly name: string;
      readonly input: readonly unknown[];
    }
  | { readonly kind: 'stored'; readonly what: 'note' | 'usage'; readonly key: string };

/**
 * Carries the number of the call it answers; answers may therefore come in any order.
 */
export type CloudAnswer = { readonly number: number; readonly value?: unknown; readonly failed?: true };

const { folder, scope, protocol, seed, bootId } = JSON.parse(process.argv[2] ?? '{}') as DeviceTask;
/**
 * The same seed draws the same choices, though keys and timing still differ from run to run.
 */
const random = new SeededRandom(seed);
const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
const say = (message: DeviceMessage) => process.send?.(message);

// An answer whose number is not waiting is ignored. Each entry is deleted first, so a call settles
// once.
process.on('message', ({ number, value, failed }: CloudAnswer) => {
  const call = waiting.get(number);
  waiting.delete(number);
  if (failed) call?.reject(new Error('The cloud refused.'));
  else call?.resolve(value);
});

let calls = 0;
/**
 * Sends one numbered call to the parent process and stays pending until its answer comes; there is
 * no time limit.
 */
async function ask(name: string, ...input: readonly unknown[]): Promise<any> {
  const number = (calls += 1);
  return new Promise((resolve, reject) => {
    // Registered before the call goes out, so that the answer finds its entry.
    waiting.set(number, { resolve, reject });
    say({ kind: 'call', number, name, input });
  });
}

/**
 * Builds a source in which each read named in PROTOCOL_OF becomes a call to the parent; servedBy
 * then leaves out those newer than the protocol under test.
 */
const everything = Object.fromEntries(
  Object.keys(PROTOCOL_OF).map((read) => [
    read,
    // All but the signal, which ends with this process.
    async (...input: readonly unknown[]) => ask(read, ...input.slice(0, -1)),
  ]),
) as CacheRefreshSource;

const runtime = new DesktopLocalDataRuntime({
  cacheRoot: path.join(folder, 'cache'),
  projectionRoot: path.join(folder, 'projection'),
  remote: servedBy(protocol, everything),
  readBootId: async () => bootId,
  libraryUsageDelivery: { ingestLibraryUsageEvents: async (events) => ask('ingest', events) },
});
/**
 * Only the signal is kept, so nothing here can abort the work; it ends with the process.
 */
const { signal } = new AbortController();

/**
 * The cloud makes the change and answers with the id of its task, which the receipt then brings
 * into the cache.
 */
async function command(): Promise<void> {
  const taskId: string = await ask('command');
  await runtime.applyReceipt({ taskIds: [taskId], workflowIds: [] }, signal);
}

async function note(): Promise<void> {
  const { access } = runtime;
  if (access === null) return;
  const key = randomUUID();
  access.deviceState.set({ ...noteAddress(key), value: key, updatedAt: new Date().toISOString() });
  // Sent only after the write has returned: whoever hears of the key may expect to find it after a
  // kill.
  say({ kind: 'stored', what: 'note', key });
}

async function use(): Promise<void> {
  const key = randomUUID();
  await runtime.enqueueLibraryUsageFact(libraryUse(scope, key));
  say({ kind: 'stored', what: 'usage', key });
}

async function refresh(): Promise<void> {
  // The catch is attached at once, because a refresh that is not awaited would otherwise end the
  // process with an unhandled rejection.
  const refreshing = runtime.refresh(signal).catch(() => undefined);
  if (random.chance(2)) await refreshing;
}

/**
 * Commands hold two of the five places, so they are drawn more often than the rest.
 */
const works = [command, command, note, use, refresh];
// Has no way out but a kill. Failures are swallowed, so a refused call does not stop the device,
// and after a purge the next round activates the same scope again.
for (;;) {
  await runtime.activate(scope, signal).catch(() => undefined);
  for (let left = random.below(60); left > 0; left -= 1)
    await random
      .pick(works)()
      .catch(() => undefined);
  if (random.chance(2)) await runtime.purgeOrganization(scope).catch(() => undefined);
}
