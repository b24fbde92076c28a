import { MAX_TEMPLATE_BYTES } from '../../contracts/templates/size.ts';
import { fieldKit } from '../../contracts/values/field-kit.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import {
  assertCanonicalTimestamp,
  assertLocalDataScope,
  isNamespace,
  isOpaqueId,
  scopesEqual,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import {
  fieldsOf,
  hasExactKeys,
  isWholeNumberWithin,
  type PlainRecord,
} from '../../contracts/values/records.ts';
import { canonicalJson, type JsonLimits } from '../../support/canonical-json.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { CloudSupabaseError } from '../errors.ts';

// What every cache protocol shares: one exact-object rule, one reader for each form of value, one record.

export const CACHE_REFRESH_CONTRACT_VERSION = 1;
export const CACHE_REFRESH_RPC_PAGE_LIMIT = 20;
export const MAXIMUM_REVISION = Number.MAX_SAFE_INTEGER;
export const MAXIMUM_RECHECK_AFTER_MS = 86_400_000;
export const CACHE_PAYLOAD_LIMITS: JsonLimits = {
  maximumBytes: MAX_TEMPLATE_BYTES,
  maximumDepth: 32,
  maximumKeys: 100_000,
};

/** In UTF-16 units of JSON. */
const LONG_PAYLOAD = 65_536;

/** One row of the organization's data as every cache protocol sends it. */
export interface CacheRecord {
  readonly id: string;
  readonly organizationId: string;
  /** In canonical form. */
  readonly payload: JsonValue;
  /** Of a long payload its text, which had to be written already: a template's takes a quarter of a second. */
  readonly payloadJson?: string;
  readonly revision: number;
  readonly updatedAt: string;
}

/** A reply that breaks the protocol. It never reaches callers alone, but as the cause of a retryable cloud error. */
class ResponseContractError extends Error {
  override readonly name = 'ResponseContractError';
}

/** Raises `message` as a break of the protocol unless the condition holds. */
export function assertReply(condition: boolean, message: string): asserts condition {
  if (!condition) throw new ResponseContractError(message);
}

/** Raises `message` as the caller's own mistake unless the condition holds. */
export function assertInput(condition: boolean, message: string): asserts condition {
  if (!condition) throw new CloudSupabaseError('invalid_argument', message);
}

export function assertScope(scope: LocalDataScope): void {
  try {
    assertLocalDataScope(scope);
  } catch (cause) {
    throw new CloudSupabaseError('invalid_argument', 'Cache refresh scope is invalid.', { cause });
  }
}

export function assertPageLimit(limit: number): void {
  assertInput(
    isWholeNumberWithin(limit, 1, CACHE_REFRESH_RPC_PAGE_LIMIT),
    `Cache refresh page limit must be an integer from 1 to ${CACHE_REFRESH_RPC_PAGE_LIMIT}.`,
  );
}

/** Reads a whole reply or refuses it whole. Only single records may be missing from it, see `readRecords`. */
export function verifyReply<Result>(message: string, read: () => Result): Result {
  try {
    return read();
  } catch (cause) {
    throw new CloudSupabaseError('unavailable', message, { cause });
  }
}

const kit = fieldKit((label, expected) => new ResponseContractError(`${label} must be ${expected}.`));

export const { boolean: readBoolean, string: readString, uuid: readUuid } = kit;
export const readOpaqueId = kit.form('a bounded opaque identifier', isOpaqueId);
export const readNamespace = kit.form('a bounded namespace', isNamespace);

export function asExactObject<Key extends string>(
  value: unknown,
  label: string,
  keys: readonly Key[],
): Readonly<Record<Key, unknown>> {
  assertReply(hasExactKeys(kit.object(value, label), keys), `${label} has unexpected fields.`);
  return value as PlainRecord & Readonly<Record<Key, unknown>>;
}

export function readRevision(value: unknown, label: string, least: 0 | 1 = 1): number {
  return kit.integer(value, label, least, MAXIMUM_REVISION);
}

export function readTimestamp(value: unknown, label: string): string {
  const text = readString(value, label);
  try {
    assertCanonicalTimestamp(text, label);
  } catch (cause) {
    throw new ResponseContractError(`${label} must be a canonical UTC timestamp.`, { cause });
  }
  return text;
}

export function readList(value: unknown, message: string): readonly unknown[] {
  assertReply(Array.isArray(value), message);
  return value;
}

/** Version and scope, which every reply names: an answer for another member or organization is refused. */
export function readEnvelope(
  reply: { readonly contractVersion: unknown; readonly scope: unknown },
  requested: LocalDataScope,
  label: string,
): { readonly contractVersion: 1; readonly scope: LocalDataScope } {
  assertReply(
    reply.contractVersion === CACHE_REFRESH_CONTRACT_VERSION,
    `${label} uses an unsupported contract version.`,
  );
  const fields = asExactObject(reply.scope, 'Cache refresh scope', ['accountId', 'organizationId']);
  const scope = {
    accountId: readUuid(fields.accountId, 'Cache refresh accountId'),
    organizationId: readUuid(fields.organizationId, 'Cache refresh organizationId'),
  };
  assertReply(scopesEqual(scope, requested), `${label} crossed its requested scope.`);
  return { contractVersion: CACHE_REFRESH_CONTRACT_VERSION, scope };
}

/**
 * What can be read of a page's records. Those that cannot are missing, and the caller takes their older forms away: kept,
 * they would look current. One record of another organization refuses all.
 */
export function readRecords(
  collection: string,
  values: readonly unknown[],
  { organizationId: requested }: LocalDataScope,
): readonly CacheRecord[] {
  for (const value of values) {
    const { organizationId } = fieldsOf(value);
    assertReply(
      typeof organizationId !== 'string' || organizationId.toLowerCase() === requested.toLowerCase(),
      'Cache record crossed its requested organization scope.',
    );
  }
  return readableEntries(collection, values, readRecord);
}

function readRecord(value: unknown): CacheRecord {
  const fields = asExactObject(value, 'Cache record', [
    'id',
    'organizationId',
    'payload',
    'revision',
    'updatedAt',
  ]);
  return {
    organizationId: readUuid(fields.organizationId, 'Cache record organizationId'),
    ...readPayload(fields.payload),
    ...readVersion(fields),
  };
}

type RecordVersion = Pick<CacheRecord, 'id' | 'revision' | 'updatedAt'>;

/** Which version of which record a value is, readable or not. */
export function readVersion(value: unknown): RecordVersion {
  const fields = fieldsOf(value);
  return {
    id: readOpaqueId(fields['id'], 'Cache record id'),
    revision: readRevision(fields['revision'], 'Cache record revision'),
    updatedAt: readTimestamp(fields['updatedAt'], 'Cache record updatedAt'),
  };
}

/** The versions whose records could not be read. */
export function unreadableVersions(
  versions: readonly RecordVersion[],
  records: readonly CacheRecord[],
): readonly RecordVersion[] {
  const ids = new Set(records.map(({ id }) => id));
  return versions.filter(({ id }) => !ids.has(id));
}

function readPayload(value: unknown): Pick<CacheRecord, 'payload' | 'payloadJson'> {
  try {
    const { value: payload, json: payloadJson } = canonicalJson(value, CACHE_PAYLOAD_LIMITS);
    return payloadJson.length > LONG_PAYLOAD ? { payload, payloadJson } : { payload };
  } catch (cause) {
    throw new ResponseContractError('Cache record payload is malformed or exceeds its bound.', { cause });
  }
}

/** True when each item stands strictly after the one before it, the first after `start`. */
export function isStrictlyAscending<Item>(
  items: readonly Item[],
  compare: (left: Item, right: Item) => number,
  start: Item | null = null,
): boolean {
  return items.every((item, index) => {
    const before = index === 0 ? start : (items[index - 1] ?? null);
    return before === null || compare(before, item) < 0;
  });
}
