import { z } from 'zod';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { jsonSize } from '../../contracts/values/text.ts';
import type { CloudProductContext } from '../context/context.ts';
import { firstVersionCodec, organizationRecord, readableRecord } from '../../local-data/device-records.ts';

const MAX_NOTIFICATION_IDS = 5000;
/** What this device stores as one record. */
const MAX_RECORD_BYTES = 262_144;

const notificationReadCodec = firstVersionCodec(
  z
    .array(z.string().min(1).max(256))
    .max(MAX_NOTIFICATION_IDS)
    .transform((ids) => [...new Set(ids)]),
  'Unsupported notification read state',
);

/** Which notifications the member has read on this device, the oldest first. */
export function readNotificationIds(
  context: CloudProductContext,
  scope: LocalDataScope,
): ReadonlySet<string> {
  // An unreadable record shows everything as new once, and the next one replaces it.
  return new Set(readableRecord(context.deviceState(scope), readState(scope))?.value);
}

export function markRead(context: CloudProductContext, scope: LocalDataScope, ids: readonly string[]): void {
  const all = [...new Set([...readNotificationIds(context, scope), ...ids])].slice(-MAX_NOTIFICATION_IDS);
  while (jsonSize(all) > MAX_RECORD_BYTES) all.splice(0, Math.ceil(all.length / 20));
  context.deviceState(scope).set({ ...readState(scope), value: all, updatedAt: context.now() });
}

function readState(scope: LocalDataScope) {
  return organizationRecord(scope, 'desktop-product', 'notification-read-v1', notificationReadCodec);
}
