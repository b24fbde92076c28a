import type { ActiveScope } from './active-scope.ts';
import { endOfTrail, isRewritten, longRevisionOf, observedPages, type FeedTrail } from './feed-trail.ts';
import type { RuntimeServices } from './services.ts';

/** "behind": the cloud seems to have lost what this device knows, as after a restored backup. */
export type HeadStatus = 'behind' | 'current' | 'changed' | 'unknown' | 'unsupported';

const COMPARISON_INTERVAL_MILLISECONDS = 60_000;
const LONG_COMPARISON_INTERVAL_MILLISECONDS = 3_600_000;

interface HeadAnswer {
  readonly status: HeadStatus;
  readonly recheckAfterMs: number | null;
}

/** Asks cheaply whether the cloud has moved on. It never waits for a refresh under way. */
export async function checkHead(
  services: RuntimeServices,
  activeScope: () => ActiveScope | null,
  signal: AbortSignal,
): Promise<HeadStatus> {
  signal.throwIfAborted();
  if (!offersHeadCheck(services)) return 'unsupported';
  const active = activeScope();
  if (active === null) return 'unknown';
  if (isDue(active, services.now())) return 'changed';
  const answer = await askHead(services, active, signal);
  signal.throwIfAborted();
  if (answer === null || activeScope() !== active) return 'unknown';
  const now = services.now();
  active.recheckAt = answer.recheckAfterMs === null ? null : now + answer.recheckAfterMs;
  return isDue(active, now) ? 'changed' : answer.status;
}

/** While the feed ends with a long record, looking at that end again means to read all of it. */
export function isTooLongToCompare(
  { comparedAt, longRevision }: ActiveScope,
  trail: FeedTrail,
  now: number,
): boolean {
  const isLong = endOfTrail(trail).marks.some(({ revision }) => revision === longRevision);
  return isLong && Math.abs(now - comparedAt) < LONG_COMPARISON_INTERVAL_MILLISECONDS;
}

export function offersHeadCheck({ remote }: Pick<RuntimeServices, 'remote'>): boolean {
  return remote.checkFeedHead !== undefined || remote.checkHead !== undefined;
}

/** Null without a position that the cloud could compare with. */
async function askHead(
  { remote, now }: RuntimeServices,
  active: ActiveScope,
  signal: AbortSignal,
): Promise<HeadAnswer | null> {
  const { checkFeedHead, checkHead: checkSnapshotHead } = remote;
  const { position } = active;
  const { cache, scope } = active.access;
  const generationId = cache.activeGeneration(scope)?.id ?? null;
  if (checkFeedHead !== undefined) {
    const known = position.feed(generationId);
    if (known === null) return null;
    const { status, headRevision, recheckAfterMs } = await checkFeedHead(scope, known, signal);
    if (headRevision < known.revision) return { status: 'behind', recheckAfterMs };
    if (status !== 'current') return { status: 'changed', recheckAfterMs };
    // A restored cloud with as many new changes as it has lost looks as if nothing had happened.
    const isFresh = Math.abs(now() - active.comparedAt) < COMPARISON_INTERVAL_MILLISECONDS;
    const trail = isFresh ? null : position.trail(generationId, known);
    if (trail === null) return { status, recheckAfterMs };
    if (isTooLongToCompare(active, trail, now())) return { status, recheckAfterMs };
    const observed = observedPages(remote, ({ entries }) => {
      active.longRevision = longRevisionOf(entries, active.longRevision);
    });
    const isLost = await isRewritten(observed, scope, known, endOfTrail(trail), signal);
    active.comparedAt = now();
    return { status: isLost ? 'behind' : status, recheckAfterMs };
  }
  const snapshot = position.baseSnapshot(generationId);
  return snapshot === null ? null : ((await checkSnapshotHead?.(scope, snapshot, signal)) ?? null);
}

function isDue({ recheckAt }: ActiveScope, now: number): boolean {
  return recheckAt !== null && recheckAt <= now;
}
