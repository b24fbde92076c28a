import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { firstVersionCodec, organizationRecord, type DeviceAccess } from './device-records.ts';

const deviceCodec = firstVersionCodec(z.uuid(), 'Unsupported execution device');

/** What this device is called in the records of an organization. Made at the first use, and kept. */
export function taskExecutionDevice({ scope, deviceState }: DeviceAccess, now: string): string {
  const record = organizationRecord(scope, 'task-agent-launches', 'device', deviceCodec);
  const known = deviceState.get(record)?.value;
  if (known !== undefined) return known;
  const device = randomUUID();
  deviceState.set({ ...record, value: device, updatedAt: now });
  return device;
}
