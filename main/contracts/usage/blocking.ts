import type { UsageQuotaMeter, UsageQuotaSnapshot } from './quota.ts';

/** How the relay refuses a message. Its code is shared with other refusals, so callers tell it by this text. */
export const USAGE_LIMIT_MESSAGE =
  'The weekly usage limit has been reached. The note above the message box shows when it resets.';

const USD_DECIMALS = 12;

/** A dollar amount as a whole number of its smallest unit, so that comparing never rounds. */
function usdUnits(amount: string): bigint {
  const [whole = '0', fraction = ''] = amount.split('.');
  return BigInt(whole + fraction.padEnd(USD_DECIMALS, '0'));
}

/** A new message needs some allowance left, or its answer would be cut off at once. A running answer may use all of it. */
const RESERVE = { message: usdUnits('0.10'), inference: 0n } as const;
type QuotaAdmissionKind = keyof typeof RESERVE;

/** The meters that keep the member from using a model. A snapshot of a week that has ended blocks nothing. */
export function blockingQuotas(
  snapshot: UsageQuotaSnapshot | undefined,
  modelId: string,
  kind: QuotaAdmissionKind,
  nowMilliseconds: number = Date.now(),
): UsageQuotaMeter[] {
  if (!snapshot || Date.parse(snapshot.resetsAt) <= nowMilliseconds) return [];
  return snapshot.meters.filter(
    (meter) =>
      (meter.modelId === null || meter.modelId.toLowerCase() === modelId.toLowerCase()) &&
      usdUnits(meter.allowanceUsd) - usdUnits(meter.usedUsd) <= RESERVE[kind],
  );
}

/** Snapshots of concurrent calls arrive in any order. Neither the week, the policy nor a meter ever goes back. */
export function mergeQuotaSnapshot(
  held: UsageQuotaSnapshot | undefined,
  next: UsageQuotaSnapshot,
): UsageQuotaSnapshot {
  if (!held) return next;
  const weeks = Date.parse(next.windowStart) - Date.parse(held.windowStart);
  if (weeks !== 0) return weeks > 0 ? next : held;
  if (next.policyRevision !== held.policyRevision) {
    return next.policyRevision > held.policyRevision ? next : held;
  }
  const known = new Map(held.meters.map((meter) => [meter.id, meter]));
  const meters = next.meters.map((meter) => {
    const before = known.get(meter.id);
    return before && before.revision > meter.revision ? before : meter;
  });
  return { ...next, meters };
}
