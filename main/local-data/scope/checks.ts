/*
 * Holds the checks that revisions, collection names, cursors, device-state addresses and codecs
 * must pass. The assert functions return nothing and throw on a value that does not fit, some by
 * themselves and some through the assertions of the contracts. Only rowScope gives something back:
 * the scope that a database row belongs to.
 */
import {
  assertCanonicalTimestamp,
  assertNamespace,
  assertOpaqueId,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';

/**
 * Matches a whole word between dots, underscores, hyphens or the ends of the text, in either case:
 * 'oauth.state' matches, 'authority' does not.
 */
const CREDENTIAL_WORD = /(?:^|[._-])(?:auth|credential|oauth|secret|token|vault)(?:$|[._-])/i;

/**
 * Starts at 1, so a 0 that assertRemoteRevision accepts is refused here.
 */
export function assertPositiveRevision(value: number, label: string): void {
  if (!isWholeNumberWithin(value, 1, Infinity)) {
    throw new TypeError(`${label} must be a positive safe integer.`);
  }
}

/** Counters of the cloud may still stand at nothing. */
export function assertRemoteRevision(value: number, label: string): void {
  if (!isWholeNumberWithin(value, 0, Infinity)) {
    throw new TypeError(`${label} must be a nonnegative safe integer.`);
  }
}

export function assertCollection(collection: string): void {
  assertNamespace(collection, 'collection');
}

export function assertCursor(cursor: CacheCursor, label: string): void {
  assertCanonicalTimestamp(cursor.updatedAt, `${label}.updatedAt`);
  assertOpaqueId(cursor.id, `${label}.id`);
}

/**
 * The query must select both columns under these names.
 */
export function rowScope(row: SqliteRow): LocalDataScope {
  return {
    accountId: expectSqliteString(row, 'account_id'),
    organizationId: expectSqliteString(row, 'organization_id'),
  };
}

/** Device state is a plain file: names that speak of credentials are refused before anything is stored under them. */
export function assertStateAddress(namespace: string, key: string): void {
  assertNamespace(namespace, 'namespace');
  assertOpaqueId(key, 'key');
  // One match is enough: namespace 'ui' with key 'oauth.state' is refused.
  if (CREDENTIAL_WORD.test(namespace) || CREDENTIAL_WORD.test(key)) {
    throw new TypeError('Secret and credential material does not belong in device state.');
  }
}

export function assertCodec(codec: { readonly schemaVersion: number }): void {
  assertPositiveRevision(codec.schemaVersion, 'Device state codec schemaVersion');
}
