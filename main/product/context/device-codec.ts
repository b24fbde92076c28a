import type { z } from 'zod';
import type { JsonValue } from '../../contracts/values/json.ts';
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
