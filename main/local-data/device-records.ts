import type { JsonValue } from '../contracts/values/json.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import {
  DeviceStateDecodeError,
  type DeviceStateCodec,
  type SqliteDeviceStateRepository,
} from './device-state.ts';

/** For records whose form has never changed. */
export function firstVersionCodec<Value extends JsonValue>(
  schema: { parse(value: unknown): Value },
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

/** The open organization's device state. */
export interface DeviceAccess {
  readonly scope: LocalDataScope;
  readonly deviceState: SqliteDeviceStateRepository;
}

/** The local data runtime, as far as a store of small records needs it. */
export interface DeviceData {
  readonly access: DeviceAccess | null;
}

export type UnreadableRecordListener = (error: DeviceStateDecodeError) => void;

const KEY_PAGE_SIZE = 200;

/** The records of one namespace, for the member and organization of whichever access is passed. */
export class OrganizationRecords<Value> {
  readonly #namespace: string;
  readonly #codec: DeviceStateCodec<Value>;

  constructor(namespace: string, codec: DeviceStateCodec<Value>) {
    this.#namespace = namespace;
    this.#codec = codec;
  }

  /** Throws for a record that this version cannot read. */
  get({ scope, deviceState }: DeviceAccess, key: string): Value | null {
    return deviceState.get(organizationRecord(scope, this.#namespace, key, this.#codec))?.value ?? null;
  }

  /** A record that this version cannot read counts as missing, and stays on disk. */
  find(access: DeviceAccess, key: string, onUnreadable?: UnreadableRecordListener): Value | null {
    try {
      return this.get(access, key);
    } catch (error) {
      if (!(error instanceof DeviceStateDecodeError)) throw error;
      onUnreadable?.(error);
      return null;
    }
  }

  set({ scope, deviceState }: DeviceAccess, key: string, value: Value, updatedAt: string): void {
    deviceState.set({ ...organizationRecord(scope, this.#namespace, key, this.#codec), value, updatedAt });
  }

  delete({ scope, deviceState }: DeviceAccess, key: string): void {
    deviceState.delete({ kind: 'organization', scope }, this.#namespace, key);
  }

  keyPage({ scope, deviceState }: DeviceAccess, after: string | null, limit: number): readonly string[] {
    const namespace = this.#namespace;
    return deviceState.listKeys({ scope: { kind: 'organization', scope }, namespace, after, limit });
  }

  /** Every key in byte order. Records may be deleted along the way. */
  *keys(access: DeviceAccess): Generator<string, void> {
    for (let after: string | null = null; ;) {
      const page = this.keyPage(access, after, KEY_PAGE_SIZE);
      yield* page;
      if (page.length < KEY_PAGE_SIZE) return;
      after = page.at(-1) ?? null;
    }
  }

  /** Every record that can be read, in the order of the keys. */
  values(access: DeviceAccess, onUnreadable?: UnreadableRecordListener): Value[] {
    return [...this.keys(access)].flatMap((key) => {
      const value = this.find(access, key, onUnreadable);
      return value === null ? [] : [value];
    });
  }
}
