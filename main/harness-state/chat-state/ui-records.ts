/*
 * Defines the device records behind the chat screens: one row for the navigation, one for each
 * chat, and an index of chats with unsent work. The older single record is split into these rows
 * inside one transaction, which also sets a marker so that it happens once. Raw and validated
 * access share a namespace, so rows copied unchecked during the split are checked against the
 * schema when they are read later.
 */
import { z } from 'zod';
import { HarnessSessionIdSchema, type HarnessSessionId } from '../../contracts/harness/identifiers.ts';
import { EMPTY_UI_VALUE, HarnessSessionUiStateSchema } from '../../contracts/harness/ui-state.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  organizationRecord,
  type DeviceAccess,
} from '../../local-data/device-records.ts';
import { sha256 } from '../../support/digest.ts';
import { isSameId } from '../active-access.ts';
import { HarnessSessionUiStateError } from './error.ts';

const NAMESPACE = 'harness-session-ui';
const UNSUPPORTED = 'Unsupported session UI state.';
/** Earlier versions kept the navigation and every chat in this one record. */
export const WHOLE_RECORD_KEY = 'state';
const PARTITION_MARKER = 'partitioned-v2';

/**
 * Accepts any JSON value, which lets the split move data that may no longer fit the schema.
 */
const rawCodec = firstVersionCodec(z.custom<JsonValue>(), UNSUPPORTED);
const rawRecords = new OrganizationRecords(NAMESPACE, rawCodec);

export const uiRecords = new OrganizationRecords(
  NAMESPACE,
  firstVersionCodec(HarnessSessionUiStateSchema, UNSUPPORTED),
);

/** One row for each chat that has something left to send. */
export const queueIndex = new OrganizationRecords(
  'harness-chat-queue-index',
  firstVersionCodec(HarnessSessionIdSchema, UNSUPPORTED),
);

export function partitionKey(sessionId: string | null): string {
  // The hash gives every chat key the same length, and the prefixes keep chats apart from the
  // navigation.
  return sessionId === null ? 'navigation-v2' : `chat-${sha256(sessionId)}`;
}

export function indexQueuedWork(
  access: DeviceAccess,
  sessionId: HarnessSessionId,
  entry: PlainRecord | undefined,
  updatedAt: string,
): void {
  // The entry may come straight from the split, unvalidated, hence the loose checks. No entry
  // means no work, which removes the row.
  const { followUps, ordinarySend } = entry ?? {};
  const hasWork = (Array.isArray(followUps) && followUps.length > 0) || Boolean(ordinarySend);
  // The key holds only a hash, so the id itself is stored as the value for listing it later.
  if (hasWork) queueIndex.set(access, sha256(sessionId), sessionId, updatedAt);
  else queueIndex.delete(access, sha256(sessionId));
}

export function isPartitioned(access: DeviceAccess): boolean {
  return rawRecords.get(access, PARTITION_MARKER) !== null;
}

/** Splits the whole record, once. Each piece is validated only when it is loaded, so one bad chat spoils no other. */
export function importWholeRecord(access: DeviceAccess, now: string): void {
  if (isPartitioned(access)) return;
  const { scope, deviceState } = access;
  // The marker and the rows are committed together. If the split throws, neither remains and the
  // next call tries again.
  deviceState.transaction(() => {
    const whole = deviceState.get(organizationRecord(scope, NAMESPACE, WHOLE_RECORD_KEY, rawCodec));
    if (whole) split(access, whole.value, whole.updatedAt);
    // Set even when there was no old record, so later calls return early.
    rawRecords.set(access, PARTITION_MARKER, true, now);
  });
}

function split(access: DeviceAccess, whole: unknown, updatedAt: string): void {
  const invalid = () => new HarnessSessionUiStateError('invalid_state');
  if (!isPlainRecord(whole) || !isPlainRecord(whole['value'])) throw invalid();
  if (!isSameId(String(whole['organizationId']), access.scope.organizationId)) throw invalid();
  // The outer fields are copied into every piece: from a whole record at revision 7, the
  // navigation and each chat all start at 7.
  const write = (sessionId: string | null, value: object) =>
    rawRecords.set(access, partitionKey(sessionId), { ...whole, value } as JsonValue, updatedAt);
  const { sessions } = whole['value'];
  write(null, { ...whole['value'], sessions: [] });
  const seen = new Set<string>();
  // Entries that are not plain records are dropped, but an unreadable or repeated id below aborts
  // the whole split.
  for (const entry of Array.isArray(sessions) ? sessions.filter(isPlainRecord) : []) {
    const { data: sessionId } = HarnessSessionIdSchema.safeParse(entry['sessionId']);
    if (sessionId === undefined || seen.has(sessionId)) throw invalid();
    seen.add(sessionId);
    write(sessionId, { ...EMPTY_UI_VALUE, sessions: [entry] });
    indexQueuedWork(access, sessionId, entry, updatedAt);
  }
}
