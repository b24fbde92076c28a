import type { RuntimeHealth } from '../../main/contracts/product-api/system/runtime-health.ts';
import type { Fault } from './outcome.ts';
import type { Reading } from './readings.ts';

/** Why the local copy of the organization cannot answer yet. The first load of a large one takes minutes. */
export type MissingCopy =
  | 'loading'
  | Extract<Fault, 'offline' | 'proxy_refuses' | 'storage_full' | 'update_required'>;

/** Null when there is a copy. `before` is what was known until now: another try is no news until its first records come. */
export function missingCopy(before: MissingCopy | null, health: RuntimeHealth): MissingCopy | null {
  const { cache, cacheArriving, cacheObstacle, cacheUpdatedAt, proxyRefuses } = health;
  if (cache !== 'empty' && cache !== 'unknown') return null;
  // A proxy may refuse new connections and leave those on which the copy comes in.
  if (cacheArriving) return 'loading';
  if (proxyRefuses) return 'proxy_refuses';
  if (cache === 'empty') return cacheObstacle ?? 'offline';
  const isTriedAgain = before !== null && before !== 'proxy_refuses' && cacheUpdatedAt !== null;
  return isTriedAgain ? before : 'loading';
}

/** What a list shows in place of the failure that most readings end in without a copy. They are repeated by themselves. */
export function withoutCopy<Shown extends Pick<Reading<unknown>, 'fault' | 'loading'>>(
  shown: Shown,
  missing: MissingCopy | null,
): Shown {
  if (missing === null || (shown.fault !== 'stale' && shown.fault !== 'offline')) return shown;
  return missing === 'loading'
    ? { ...shown, fault: null, loading: true }
    : { ...shown, fault: missing, loading: false };
}
