import type { JsonValue } from '../../contracts/values/json.ts';

const codec = { schemaVersion: 1, encode: (value: JsonValue) => value, decode: (value: JsonValue) => value };

/** Where tests keep a note in the device state. */
export function noteAddress(key: string) {
  return { scope: { kind: 'device' }, namespace: 'notes', key, codec } as const;
}
