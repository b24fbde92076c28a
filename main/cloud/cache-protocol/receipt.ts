/*
 * Prepares the targets of a receipt request and checks the receipt that comes back. Targets are
 * normalized first, and the same normalized lists must be both sent and given to the parser, which
 * compares returned ids with them as plain strings. The parser reads the records of each
 * collection under one shared bound, then the absent targets, which it needs the records for. The
 * result also says whether the receipt can be taken as the full answer.
 */
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { RECEIPT_COLLECTIONS, type ReceiptCollection } from './collections.ts';
import {
  asExactObject,
  isStrictlyAscending,
  readBoolean,
  readEnvelope,
  readList,
  readRecords,
  readString,
  readUuid,
  assertReply,
  assertInput,
  type CacheRecord,
} from './contract.ts';
import { assertRecordOrder } from './cursors.ts';

export const CACHE_REFRESH_RECEIPT_MAX_TASKS = 50;
export const CACHE_REFRESH_RECEIPT_MAX_WORKFLOWS = 20;
/**
 * Bound on the records of all collections together, not of each one.
 */
const RECEIPT_MAX_RECORDS = 2000;

/** The tasks and workflows that a command has just changed. */
export interface ReceiptTargets {
  readonly taskIds: readonly string[];
  readonly workflowIds: readonly string[];
}

export interface AbsentTarget {
  readonly collection: 'tasks' | 'workflows';
  readonly id: string;
}

export interface CacheReceipt {
  readonly contractVersion: 1;
  readonly scope: LocalDataScope;
  readonly collections: Readonly<Record<ReceiptCollection, readonly CacheRecord[]>>;
  /** Asked for and not returned: removed, or no longer visible. */
  readonly absent: readonly AbsentTarget[];
  /** False when the backend cut the receipt short, or a record of it cannot be read. */
  readonly complete: boolean;
}

export function normalizeTargets({ taskIds, workflowIds }: ReceiptTargets): ReceiptTargets {
  return {
    taskIds: normalizeIds(taskIds, 'receipt task id', CACHE_REFRESH_RECEIPT_MAX_TASKS),
    workflowIds: normalizeIds(workflowIds, 'receipt workflow id', CACHE_REFRESH_RECEIPT_MAX_WORKFLOWS),
  };
}

/**
 * Lowercases before removing duplicates, so that one UUID written in two cases counts once, and
 * keeps the order of first appearance. The limit applies to what is left: 51 task ids with one
 * repeated make 50 and pass. An empty list passes as well.
 */
function normalizeIds(ids: readonly string[], label: string, most: number): readonly string[] {
  const distinct = [...new Set(ids.map((id) => id.toLowerCase()))];
  assertInput(distinct.every(isUuid), `${label} must be a UUID.`);
  assertInput(distinct.length <= most, `Cache receipts accept at most ${most} ${label}s.`);
  return distinct;
}

/** `targets` as normalized and sent. */
export function parseReceipt(reply: unknown, scope: LocalDataScope, targets: ReceiptTargets): CacheReceipt {
  const label = 'Cache receipt';
  const fields = asExactObject(reply, label, [
    'absent',
    'collections',
    'complete',
    'contractVersion',
    'scope',
  ]);
  const envelope = readEnvelope(fields, scope, label);
  const lists = asExactObject(fields.collections, 'Cache receipt collections', RECEIPT_COLLECTIONS);
  // Two running sums over all collections: values received and records that could be read. With 12
  // received and 11 readable, the receipt is incomplete even if the backend calls it complete.
  let total = 0;
  let readable = 0;
  const entries = RECEIPT_COLLECTIONS.map((collection) => {
    const values = readList(lists[collection], 'Cache receipt collection records must be an array.');
    total += values.length;
    // Tested before this collection is parsed, so the work stops at the first list that goes over
    // the bound.
    assertReply(total <= RECEIPT_MAX_RECORDS, 'Cache receipt exceeds its record bound.');
    const records = readReceiptRecords(collection, values, scope);
    readable += records.length;
    return [collection, records] as const;
  });
  const collections = Object.fromEntries(entries) as Record<ReceiptCollection, readonly CacheRecord[]>;
  return {
    ...envelope,
    collections,
    absent: readAbsentTargets(fields.absent, targets, collections),
    complete: readBoolean(fields.complete, 'Cache receipt complete') && readable === total,
  };
}

/**
 * Checks the order of the records and then their ids, since an order that does not rest on the id
 * alone need not reveal a repeated one.
 */
function readReceiptRecords(
  collection: string,
  values: readonly unknown[],
  scope: LocalDataScope,
): readonly CacheRecord[] {
  const records = readRecords(collection, values, scope);
  assertRecordOrder(records);
  const ids = new Set(records.map((record) => record.id));
  assertReply(ids.size === records.length, 'Cache receipt repeats a record.');
  return records;
}

/**
 * Reads the targets reported as absent. The records must be parsed already, because a target may
 * not be both returned and absent.
 */
function readAbsentTargets(
  value: unknown,
  targets: ReceiptTargets,
  returned: Readonly<Record<ReceiptCollection, readonly CacheRecord[]>>,
): readonly AbsentTarget[] {
  const requested = { tasks: targets.taskIds, workflows: targets.workflowIds };
  const absent = readList(value, 'Cache receipt absent must be an array.').map((entry): AbsentTarget => {
    const fields = asExactObject(entry, 'Cache receipt absent target', ['collection', 'id']);
    const collection = readString(fields.collection, 'Cache receipt absent collection');
    const id = readUuid(fields.id, 'Cache receipt absent id');
    assertReply(
      collection === 'tasks' || collection === 'workflows',
      'Cache receipt absent target has an unknown collection.',
    );
    // An absent id has to be one that was asked for in that same collection: a task id listed
    // under workflows is refused.
    assertReply(
      requested[collection].includes(id) && !returned[collection].some((record) => record.id === id),
      'Cache receipt absent target is inconsistent with its request.',
    );
    return { collection, id };
  });
  // Ordered by collection, then id, so tasks come before workflows. Being strict, the order also
  // rules out listing a target twice.
  assertReply(
    isStrictlyAscending(
      absent,
      (left, right) =>
        compareCodeUnits(left.collection, right.collection) || compareCodeUnits(left.id, right.id),
    ),
    'Cache receipt absent targets are not in strict order.',
  );
  return absent;
}
