import {
  machineText,
  nullableId,
  nullableTimestamp,
  oneOf,
  optional,
  parseBoolean,
  record,
  text,
  whole,
} from '../primitives/index.ts';
import { LOCAL_OBSTACLES } from '../auth/state.ts';
import { isCollectionMap, parseCacheChangeSummary } from './cache-changes.ts';

const revision = whole(0);

function parseCollectionRevisions(value: unknown): Readonly<Record<string, number>> {
  if (!isCollectionMap(value)) throw new TypeError('Invalid cache collection revisions');
  return Object.fromEntries(
    Object.entries(value).map(([name, number]) => [name, revision(number, 'collection revision')]),
  );
}

/** The state of the runtime, as a whole each time: the window never joins two of them. */
export const parseRuntimeHealth = record({
  startupReason: optional(text(128)),
  cacheChanges: optional(parseCacheChangeSummary),
  authentication: optional(oneOf(['authenticated', 'signed_out', 'pending'])),
  cacheCollectionRevisions: optional(parseCollectionRevisions),
  appVersion: text(64),
  platform: oneOf(['darwin', 'win32', 'unknown']),
  startupPhase: machineText(64),
  cloud: oneOf(['offline', 'online', 'unknown']),
  /** The proxy on the way to the cloud refuses: waiting does not help. */
  proxyRefuses: optional(parseBoolean),
  cache: oneOf(['empty', 'fresh', 'stale', 'unknown']),
  /** The copy is old because it is large, not because the connection is lost: newer data comes in just now. */
  cacheArriving: optional(parseBoolean),
  /** Why the last refresh could not be stored, where the member can do something about it. */
  cacheObstacle: optional(oneOf(LOCAL_OBSTACLES)),
  cacheGenerationId: nullableId,
  cacheUpdatedAt: nullableTimestamp,
  policy: oneOf(['active', 'stale', 'unavailable', 'unknown']),
  harness: oneOf(['degraded', 'ready', 'starting', 'stopped', 'unconfigured']),
  harnessGeneration: optional(whole(0)),
  schemaCompatible: parseBoolean,
});
export type RuntimeHealth = ReturnType<typeof parseRuntimeHealth>;
