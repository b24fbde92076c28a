import type { z } from 'zod';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { LocalDataScope } from '../../contracts/values/local-data.ts';
import type { DeviceStateCodec } from '../../local-data/device-state.ts';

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
