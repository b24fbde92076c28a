import type { z } from 'zod';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  DeviceStateDecodeError,
  type DeviceStateCodec,
  type SqliteDeviceStateRepository,
} from '../../local-data/device-state.ts';

/** For records whose form has never changed. */
export function firstVersionCodec<Value extends JsonValue>(
  schema: z.ZodType<Value>,
  unsupported: string,
): DeviceStateCodec<Value> {
  return {
    schemaVersion: 1,
    encode: (value) => value,
    decode: (value, schemaVersion) => {
      if (schemaVersion !== 1) throw new TypeError(unsupported);
      return schema.parse(value);
    },
  };
}

/** Where a record of the member in one organization lies on this device. */
export function organizationRecord<Value>(
  scope: LocalDataScope,
  namespace: string,
  key: string,
  codec: DeviceStateCodec<Value>,
) {
  return { scope: { kind: 'organization', scope }, namespace, key, codec } as const;
}

/** Null for a record that is missing or that this version cannot read. */
export function readableRecord<Value>(
  records: SqliteDeviceStateRepository,
  address: Parameters<typeof records.get<Value>>[0],
): ReturnType<typeof records.get<Value>> {
  try {
    return records.get(address);
  } catch (error) {
    if (error instanceof DeviceStateDecodeError) return null;
    throw error;
  }
}
