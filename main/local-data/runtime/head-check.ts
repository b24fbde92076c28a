import type { ActiveScope } from './active-scope.ts';
import type { RuntimeServices } from './services.ts';

export type HeadStatus = 'current' | 'changed' | 'unknown' | 'unsupported';

/** Asks cheaply whether the cloud has moved on. It never waits for a refresh under way. */
export async function checkHead(
  { remote, milliseconds }: RuntimeServices,
  activeScope: () => ActiveScope | null,
  signal: AbortSignal,
): Promise<HeadStatus> {
  signal.throwIfAborted();
  const { checkFeedHead } = remote;
  if (checkFeedHead === undefined) return 'unsupported';
  const active = activeScope();
  if (active === null) return 'unknown';
  if (isDue(active, milliseconds())) return 'changed';
  const { cache, scope } = active.access;
  const position = active.position.read(cache.activeGeneration(scope)?.id ?? null);
  if (position === null) return 'unknown';

  const head = await checkFeedHead(scope, position, signal);
  signal.throwIfAborted();
  if (activeScope() !== active) return 'unknown';
  const now = milliseconds();
  active.recheckAt = head.recheckAfterMs === null ? null : now + head.recheckAfterMs;
  return isDue(active, now) || head.status !== 'current' ? 'changed' : 'current';
}

function isDue({ recheckAt }: ActiveScope, now: number): boolean {
  return recheckAt !== null && recheckAt <= now;
}
