/*
 * Test support that fills a real cache with records and puts a running broker with an open session
 * on top of it. Publishing follows the order of a feed bootstrap: begin a generation, apply its
 * pages, activate it. The returned world object is shared with the runtime through closures, so a
 * test can change the clock or the access while the broker runs.
 */
import { rgPath } from '@vscode/ripgrep';
import { DEFAULT_AGENT_DATA_BROKER_LIMITS } from '../../contracts/agents/data-broker.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { createCacheProjectionManifest } from '../../local-data/projection.ts';
import { CacheFixture, record, scope } from '../../local-data/testing/cache-fixture.ts';
import { runOstrelDataCli } from '../../tools/ostrel-data/command.ts';
import {
  CacheAgentProjectionSource,
  DesktopAgentDataRuntime,
  OSTREL_PROJECTION_COLLECTIONS,
} from '../runtime.ts';

/**
 * Its controller is not kept, so nothing can abort this signal.
 */
export const never = new AbortController().signal;

/**
 * Keyed by collection name.
 */
export type Payloads = Readonly<Record<string, readonly JsonValue[]>>;

/** The records of each collection get the ids "r0000", "r0001" and so on. */
export function publish(fixture: CacheFixture, payloads: Payloads, generationId = 'first'): void {
  // Pages belong to a generation that has begun, and activation comes last, after the pages of all
  // collections.
  fixture.begin(generationId, 'bootstrap');
  for (const [collection, all] of Object.entries(payloads)) {
    // Padding to four digits keeps the ids in array order when sorted as text, up to 10,000
    // records.
    const records = all.map((payload, index) => record(`r${String(index).padStart(4, '0')}`, 1, payload));
    // With 250 records this applies pages 1, 2 and 3 with 100, 100 and 50 records, and only the
    // third is marked done. Exactly 100 records make one page that is already done. An empty list
    // applies no page.
    for (let start = 0; start < records.length; start += 100) {
      const page = {
        pageNumber: start / 100 + 1,
        records: records.slice(start, start + 100),
        done: start + 100 >= records.length,
      };
      fixture.cache.applyFeedBootstrapPage({ scope, generationId, collection, revision: 1, ...page });
    }
  }
  // Names every collection of the payloads at revision 1, the revision its pages were applied
  // with.
  fixture.activate(generationId, Object.fromEntries(Object.keys(payloads).map((name) => [name, 1])));
}

/** A listening broker over a real cache, with one open session and the command that reaches it. */
export async function startBroker(payloads: Payloads) {
  const fixture = new CacheFixture();
  publish(fixture, payloads);
  // Mutable on purpose: the runtime reads both values through functions, so setting access to null
  // or moving time takes effect on its next call.
  const world = {
    time: 0,
    access: { scope, cache: fixture.cache } as { scope: typeof scope; cache: CacheFixture['cache'] } | null,
  };
  const runtime = new DesktopAgentDataRuntime({
    source: new CacheAgentProjectionSource({
      access: () => world.access,
      collections: OSTREL_PROJECTION_COLLECTIONS,
      ripgrepExecutablePath: rgPath,
      limits: DEFAULT_AGENT_DATA_BROKER_LIMITS,
    }),
    projectionRoot: '/unused',
    ripgrepExecutablePath: rgPath,
    cliCommand: ['/unused'],
    now: () => world.time,
  });
  await runtime.start(never);
  // Reads the active generation at each call, so a session made after another publish describes
  // the new one.
  const session = () => {
    const generation = fixture.cache.activeGeneration(scope);
    return {
      scope,
      localSessionId: 'engine-1',
      projection: generation && createCacheProjectionManifest(scope, generation),
    };
  };
  const { environment } = await runtime.openSession(session());
  // Bound to the environment of the session opened above, even if the test opens more sessions
  // later.
  const run = (...words: string[]) => runOstrelDataCli(words, environment, never);
  return { fixture, world, runtime, session, environment, run };
}
