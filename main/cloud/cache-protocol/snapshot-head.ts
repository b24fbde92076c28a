/*
 * Turns the backend's untyped answer about one snapshot into a typed head. The reply is held
 * against its five field names, the scope and token that were asked about, and the known statuses,
 * and the first broken rule ends the parse.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import {
  asExactObject,
  assertReply,
  MAXIMUM_RECHECK_AFTER_MS,
  readEnvelope,
  readString,
  readUuid,
} from './contract.ts';

/** Whether anything has changed since a snapshot, and for how long the answer holds. */
export interface SnapshotHead {
  readonly contractVersion: 1;
  readonly scope: LocalDataScope;
  readonly snapshotToken: string;
  readonly status: 'changed' | 'current' | 'unknown';
  /** Null exactly when the backend cannot tell. */
  readonly recheckAfterMs: number | null;
}

export function parseSnapshotHead(reply: unknown, scope: LocalDataScope, token: string): SnapshotHead {
  const label = 'Cache head';
  const fields = asExactObject(reply, label, [
    'contractVersion',
    'recheckAfterMs',
    'scope',
    'snapshotToken',
    'status',
  ]);
  const envelope = readEnvelope(fields, scope, label);
  const snapshotToken = readUuid(fields.snapshotToken, 'Cache head snapshotToken');
  // The caller's token is compared as it stands, so it must already have the form that readUuid
  // returns.
  assertReply(snapshotToken === token, `${label} returned a different snapshot.`);
  const status = readString(fields.status, 'Cache head status');
  assertReply(
    status === 'changed' || status === 'current' || status === 'unknown',
    `${label} status is unknown to this client.`,
  );
  const { recheckAfterMs } = fields;
  assertReply(
    recheckAfterMs === null || isWholeNumberWithin(recheckAfterMs, 0, MAXIMUM_RECHECK_AFTER_MS),
    `${label} recheckAfterMs must be a bounded non-negative integer.`,
  );
  // Two booleans are compared, so the rule holds both ways: 'unknown' with 5000 is refused,
  // 'current' with null too, while 'current' with 0 passes.
  assertReply(
    (recheckAfterMs === null) === (status === 'unknown'),
    `${label} recheckAfterMs is inconsistent with its status.`,
  );
  return { ...envelope, snapshotToken, status, recheckAfterMs };
}
