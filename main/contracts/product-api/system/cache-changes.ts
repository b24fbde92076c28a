import { isPlainRecord, type PlainRecord } from '../../values/records.ts';
import {
  ProductContractError,
  asRecord,
  exactly,
  list,
  nullable,
  oneOf,
  optional,
  parseBoolean,
  parseId,
  record,
  refusedAs,
  text,
  whole,
} from '../primitives/index.ts';

const MAX_COLLECTIONS = 64;
const MAX_RECORDS = 256;
const MAX_RECORDS_IN_ALL = 1024;
const MAX_LOST_RECORDS = 512;
const COLLECTION_NAME = /^[a-z][a-z0-9_]{0,63}$/;

/** A record by collection, whose names come from the backend's own list. */
export function isCollectionMap(value: unknown): value is PlainRecord {
  if (!isPlainRecord(value)) return false;
  const names = Object.keys(value);
  return names.length <= MAX_COLLECTIONS && names.every((name) => COLLECTION_NAME.test(name));
}

const recordId = text(128);

const parseRecordChange = record({
  id: recordId,
  taskId: nullable(recordId),
  workflowId: nullable(recordId),
  branchId: nullable(recordId),
  projectId: optional(parseId),
  /** The record names its workflow, and that did not change. */
  workflowKnown: parseBoolean,
  /** The record was there before and changed only in how it looks. */
  displayOnly: parseBoolean,
  deleted: parseBoolean,
});
export type CacheRecordChange = ReturnType<typeof parseRecordChange>;

const parseCollectionChange = record({
  /** Every change of the collection is listed. */
  complete: parseBoolean,
  revision: whole(0),
  records: list(parseRecordChange, MAX_RECORDS),
});
export type CacheCollectionChange = ReturnType<typeof parseCollectionChange>;

function parseCollections(value: unknown): Readonly<Record<string, CacheCollectionChange>> {
  if (!isCollectionMap(value)) throw new ProductContractError('Invalid cache summary collections');
  let room = MAX_RECORDS_IN_ALL;
  return Object.fromEntries(
    Object.entries(value).map(([name, change]) => {
      const { records } = asRecord(change);
      if (!Array.isArray(records) || records.length > Math.min(room, MAX_RECORDS)) {
        throw new ProductContractError('Invalid cache summary records');
      }
      room -= records.length;
      return [name, parseCollectionChange(change)];
    }),
  );
}

function lostRecords(value: unknown): readonly string[] {
  if (!Array.isArray(value) || value.length > MAX_LOST_RECORDS) {
    throw new ProductContractError('Invalid workflow access changes');
  }
  return Array.from(value, (id) => recordId(id, 'access record id'));
}

/** The workflows and tasks that left the member's reach. */
export const parseWorkflowAccessChanges = record({
  complete: parseBoolean,
  policyUnchanged: parseBoolean,
  workflowIds: lostRecords,
  taskIds: lostRecords,
});
export type WorkflowAccessChangeSet = ReturnType<typeof parseWorkflowAccessChanges>;

/** What one refresh or one command receipt changed in the local copy of the organization's data. */
export const parseCacheChangeSummary = record({
  version: refusedAs('Invalid cache summary version', exactly(1)),
  origin: optional(refusedAs('Invalid cache summary origin', oneOf(['refresh', 'receipt']))),
  accountId: parseId,
  organizationId: parseId,
  fromGenerationId: parseId,
  generationId: parseId,
  sequence: optional(whole(1)),
  workflowAccess: optional(parseWorkflowAccessChanges),
  collections: parseCollections,
});
export type CacheChangeSummary = ReturnType<typeof parseCacheChangeSummary>;
