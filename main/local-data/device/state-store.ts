import { canonicalJson, parseBoundedJson, type JsonLimits } from '../../support/canonical-json.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import {
  assertCanonicalTimestamp,
  assertNamespace,
  assertOpaqueId,
  assertUuid,
  normalizeScope,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { assertCodec, assertStateAddress } from '../scope/checks.ts';
import { DeviceStateDecodeError } from '../scope/errors.ts';
import { labelledKey, localDataScopeKey } from '../scope/keys.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString, expectSqliteText, longText } from '../sqlite/row-readers.ts';
import {
  listHarnessSessionKeys,
  prepareHarnessSessions,
  type HarnessSessionQuery,
} from './harness-sessions.ts';

/** Whose small records of this device are meant. */
export type DeviceStateScope =
  | { readonly kind: 'device' }
  | { readonly kind: 'account'; readonly accountId: string }
  | { readonly kind: 'organization'; readonly scope: LocalDataScope };

/** How a value is written, and how it is read back from every version that was ever written. */
export interface DeviceStateCodec<Value> {
  /** The version that `encode` writes. */
  readonly schemaVersion: number;
  encode(value: Value): JsonValue;
  /** Throws for a version or form that it doesn't know. */
  decode(value: JsonValue, schemaVersion: number): Value;
  /** For records that are read over and over, and that no reader changes: an equal text then answers with an equal value. */
  readonly remembers?: boolean;
}

export interface DeviceStateAddress {
  readonly scope: DeviceStateScope;
  readonly namespace: string;
  readonly key: string;
}

export interface DeviceStateRecord<Value> {
  readonly namespace: string;
  readonly key: string;
  /** The version it was written in, which may be older than the codec's. */
  readonly schemaVersion: number;
  readonly value: Value;
  readonly updatedAt: string;
}

interface NewRecord<Value> extends DeviceStateAddress {
  readonly codec: DeviceStateCodec<Value>;
  readonly value: Value;
  readonly updatedAt: string;
}

export interface DeviceStateKeyPage {
  readonly scope: DeviceStateScope;
  readonly namespace: string;
  readonly after: string | null;
  readonly limit: number;
}

interface EncodedScope {
  readonly scopeKey: string;
  readonly scopeKind: DeviceStateScope['kind'];
  readonly accountId: string | null;
  readonly organizationId: string | null;
}

const DEFAULT_MAXIMUM_JSON_BYTES = 262_144;
const MAX_REMEMBERED = 32;

const INSERT = `INSERT INTO device_state (scope_key, scope_kind, account_id, organization_id, namespace, state_key,
    schema_version, value_json, updated_at)
  VALUES (@scopeKey, @scopeKind, @accountId, @organizationId, @namespace, @key, @schemaVersion, @json, @updatedAt)`;

/** Small records that belong to this device and not to the cloud. */
export class SqliteDeviceStateRepository {
  readonly #connection: SqliteConnection;
  readonly #defaultLimits: JsonLimits;
  readonly #namespaceLimits: ReadonlyMap<string, JsonLimits>;
  /** By the stored text. */
  readonly #remembered = new RecentMap<{
    readonly codec: object;
    readonly version: number;
    readonly value: unknown;
  }>(MAX_REMEMBERED);

  constructor(
    connection: SqliteConnection,
    maximumJsonBytes: number = DEFAULT_MAXIMUM_JSON_BYTES,
    namespaceLimits: ReadonlyMap<string, JsonLimits> = new Map(),
  ) {
    if (!isWholeNumberWithin(maximumJsonBytes, 2, Infinity)) {
      throw new RangeError('maximumJsonBytes must be a positive safe integer.');
    }
    this.#connection = connection;
    this.#defaultLimits = { maximumBytes: maximumJsonBytes, maximumDepth: 24, maximumKeys: 5_000 };
    this.#namespaceLimits = namespaceLimits;
    prepareHarnessSessions(connection);
  }

  /** For a thread that works on the same records; null when they are kept in memory only. */
  get file(): string | null {
    return this.#connection.file;
  }

  /** Reads and writes several records as one step. */
  transaction<Value>(operation: () => Value): Value {
    return this.#connection.transaction(operation);
  }

  /** For records that can be made again: a power cut may undo what `write` does. */
  withoutSync<Value>(write: () => Value): Value {
    return this.#connection.withoutSync(write);
  }

  get<Value>({
    scope,
    namespace,
    key,
    codec,
  }: DeviceStateAddress & { readonly codec: DeviceStateCodec<Value> }): DeviceStateRecord<Value> | null {
    assertStateAddress(namespace, key);
    assertCodec(codec);
    const row = this.#connection.get(
      `SELECT schema_version, ${longText('value_json', 'value_json')}, updated_at FROM device_state
       WHERE scope_key = @scopeKey AND namespace = @namespace AND state_key = @key`,
      { scopeKey: encodeScope(scope).scopeKey, namespace, key },
    );
    if (row === undefined) return null;
    const schemaVersion = expectSqliteNumber(row, 'schema_version');
    try {
      const text = expectSqliteText(row, 'value_json');
      const known = codec.remembers ? this.#remembered.get(text) : undefined;
      const isKnown = known?.codec === codec && known.version === schemaVersion;
      const value = isKnown
        ? (known.value as Value)
        : codec.decode(parseBoundedJson(text, this.#limits(namespace)), schemaVersion);
      if (codec.remembers) this.#remembered.touch(text, { codec, version: schemaVersion, value });
      return { namespace, key, schemaVersion, value, updatedAt: expectSqliteString(row, 'updated_at') };
    } catch (error) {
      throw new DeviceStateDecodeError(namespace, key, error);
    }
  }

  /** The last write wins. */
  set<Value>(record: NewRecord<Value>): void {
    this.#connection.run(
      `${INSERT} ON CONFLICT (scope_key, namespace, state_key) DO UPDATE SET
         schema_version = excluded.schema_version, value_json = excluded.value_json, updated_at = excluded.updated_at`,
      this.#rowOf(record),
    );
  }

  /**
   * Takes the place of the record that was written at `before`, or of none for null; else it answers false and writes
   * nothing. For a long record this locks the database for a fraction of the time.
   */
  replace<Value>(record: NewRecord<Value>, before: string | null): boolean {
    const row = this.#rowOf(record);
    const { scopeKey, namespace, key } = row;
    return this.#connection.transaction(() => {
      if (before !== null) {
        const { changes } = this.#connection.run(
          `DELETE FROM device_state
           WHERE scope_key = @scopeKey AND namespace = @namespace AND state_key = @key AND updated_at = @before`,
          { scopeKey, namespace, key, before },
        );
        if (changes === 0) return false;
      }
      return this.#connection.run(`${INSERT} ON CONFLICT DO NOTHING`, row).changes > 0;
    });
  }

  /** In bytes; 0 when there is none. */
  lengthOf({ scope, namespace, key }: DeviceStateAddress): number {
    const row = this.#connection.get(
      `SELECT octet_length(value_json) AS length FROM device_state
       WHERE scope_key = @scopeKey AND namespace = @namespace AND state_key = @key`,
      { scopeKey: encodeScope(scope).scopeKey, namespace, key },
    );
    return row === undefined ? 0 : expectSqliteNumber(row, 'length');
  }

  delete(scope: DeviceStateScope, namespace: string, key: string): void {
    assertStateAddress(namespace, key);
    this.#connection.run(
      'DELETE FROM device_state WHERE scope_key = @scopeKey AND namespace = @namespace AND state_key = @key',
      { scopeKey: encodeScope(scope).scopeKey, namespace, key },
    );
  }

  /** In byte order. A page shorter than its limit is the last. */
  listKeys({ scope, namespace, after, limit }: DeviceStateKeyPage): readonly string[] {
    assertNamespace(namespace, 'namespace');
    if (after !== null) assertOpaqueId(after, 'after');
    if (!isWholeNumberWithin(limit, 1, 200)) {
      throw new RangeError('Device state key limit must be between one and 200.');
    }
    const { scopeKey, accountId, organizationId } = encodeScope(scope);
    return this.#connection
      .all(
        // The plus sign keeps it to the index of accounts. To search the table, SQLite reads long values whole.
        `SELECT state_key FROM device_state
         WHERE account_id IS @accountId AND organization_id IS @organizationId AND +scope_key = @scopeKey
           AND namespace = @namespace AND state_key > @after
         ORDER BY state_key LIMIT @limit`,
        { scopeKey, accountId, organizationId, namespace, after: after ?? '', limit },
      )
      .map((row) => expectSqliteString(row, 'state_key'));
  }

  /** Chats of an organization, the last used first. */
  listHarnessSessionKeys(query: HarnessSessionQuery): readonly string[] {
    return listHarnessSessionKeys(this.#connection, query);
  }

  purgeOrganization(scope: LocalDataScope): number {
    this.#remembered.clear();
    return this.#connection.run(
      'DELETE FROM device_state WHERE account_id = @accountId AND organization_id = @organizationId',
      { ...normalizeScope(scope) },
    ).changes;
  }

  purgeAccount(accountId: string): number {
    this.#remembered.clear();
    assertUuid(accountId, 'accountId');
    return this.#connection.run('DELETE FROM device_state WHERE account_id = @accountId', {
      accountId: accountId.toLowerCase(),
    }).changes;
  }

  purgeAll(): number {
    this.#remembered.clear();
    return this.#connection.run('DELETE FROM device_state').changes;
  }

  #rowOf<Value>({ scope, namespace, key, codec, value, updatedAt }: NewRecord<Value>) {
    assertStateAddress(namespace, key);
    assertCodec(codec);
    assertCanonicalTimestamp(updatedAt, 'updatedAt');
    return {
      ...encodeScope(scope),
      namespace,
      key,
      schemaVersion: codec.schemaVersion,
      json: canonicalJson(codec.encode(value), this.#limits(namespace)).json,
      updatedAt,
    };
  }

  #limits(namespace: string): JsonLimits {
    return this.#namespaceLimits.get(namespace) ?? this.#defaultLimits;
  }
}

function encodeScope(scope: DeviceStateScope): EncodedScope {
  if (scope.kind === 'device') {
    return { scopeKey: 'device', scopeKind: 'device', accountId: null, organizationId: null };
  }
  if (scope.kind === 'account') {
    assertUuid(scope.accountId, 'accountId');
    return {
      scopeKey: labelledKey('ostrel-device-state-account', scope.accountId),
      scopeKind: 'account',
      accountId: scope.accountId.toLowerCase(),
      organizationId: null,
    };
  }
  return {
    scopeKey: localDataScopeKey(scope.scope),
    scopeKind: 'organization',
    ...normalizeScope(scope.scope),
  };
}
