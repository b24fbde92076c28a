import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { WorkflowCardCountQuery, WorkflowCardPage, WorkflowCardQuery } from '../cache/cards.ts';
import { MAXIMUM_WORKFLOW_RECORDS } from '../cache/limits.ts';
import type { CacheRecordView } from '../cache/records.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import { jsonRecord, nullableString, requiredNumber, requiredString } from './fields.ts';

const WORKFLOW_RECORD_BOUND = MAXIMUM_WORKFLOW_RECORDS;

/** The local copy cannot answer a read whole and consistent just now. The cloud is asked instead; nobody sees this. */
export class MirrorMiss extends Error {
  override readonly name = 'MirrorMiss';

  constructor(reason: string) {
    super(`Mirrored workflow data cannot serve this read: ${reason}.`);
  }
}

/** Refusals that hold whoever answers, so that asking the cloud would change nothing. */
export function mustSurfaceMirrorError(error: unknown): error is ProductBoundaryError {
  return (
    error instanceof ProductBoundaryError && (error.issue === 'forbidden' || error.issue === 'auth_expired')
  );
}

/** What the local copy answers, or nothing where another source must be asked. */
export function unlessMissing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    if (mustSurfaceMirrorError(error)) throw error;
    return undefined;
  }
}

function orMiss<Value>(read: () => Value, reason: string): Value {
  try {
    return read();
  } catch (error) {
    throw mustSurfaceMirrorError(error) ? error : new MirrorMiss(reason);
  }
}

export function mirrorObject(value: unknown, label: string): PlainRecord {
  return orMiss(() => jsonRecord(value, label), `${label} is malformed`);
}

export function mirrorString(row: PlainRecord, key: string, label: string): string {
  return orMiss(() => requiredString(row, key, label), `${label}.${key} is malformed`);
}

export function mirrorNullableString(row: PlainRecord, key: string, label: string): string | null {
  return orMiss(() => nullableString(row, key, label), `${label}.${key} is malformed`);
}

export function mirrorInteger(row: PlainRecord, key: string, label: string): number {
  return orMiss(() => requiredNumber(row, key, label), `${label}.${key} is malformed`);
}

export function mirrorStringList(row: PlainRecord, key: string, label: string): readonly string[] {
  const items = row[key];
  if (!Array.isArray(items)) throw new MirrorMiss(`${label}.${key} is not a list`);
  return items.map((item: unknown) => mirrorString({ item }, 'item', `${label}.${key}`));
}

/** Identifiers are compared in this form. */
export function canonicalId(id: string): string {
  return id.toLowerCase();
}

export function outsideWorkflow(): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', 'Workflow access is unavailable.');
}

export function assertMirrorTenant(row: PlainRecord, organizationId: string): void {
  const owner = row['organization_id'];
  if (typeof owner !== 'string') throw new MirrorMiss('record has no organization');
  if (canonicalId(owner) !== canonicalId(organizationId)) throw outsideWorkflow();
}

/** Settled when the workflow is made: the backend writes the key then and never takes it away. */
export function isBoardWorkflow(workflow: PlainRecord, label: string): boolean {
  const settings = workflow['settings'] ?? null;
  return settings !== null && Object.hasOwn(mirrorObject(settings, `${label}.settings`), 'workflow_board');
}

const TIMESTAMP =
  /^(\d{4}-\d{2}-\d{2})[T ](\d{2}:\d{2}:\d{2})(?:\.(\d{1,9}))?(?:Z|([+-])(\d{2})(?::?(\d{2}))?)$/;

/** Microseconds since 1970: the backend's times are finer than a `Date`. */
export function timestampMicros(value: unknown, label: string): number {
  const match = typeof value === 'string' ? TIMESTAMP.exec(value) : null;
  const [, date, time, fraction = '', sign, hours = '0', minutes = '0'] = match ?? [];
  const offset = (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes));
  // A part out of its range, such as a leap second, carries over.
  const [year = NaN, month = NaN, ...rest] = `${date}-${time}`.split(/[-:]/).map(Number);
  const milliseconds = Date.UTC(year, month - 1, ...rest) - offset * 60_000;
  if (!Number.isFinite(milliseconds)) throw new MirrorMiss(`${label} is not a timestamp`);
  return milliseconds * 1000 + Number(fraction.padEnd(6, '0').slice(0, 6));
}

/** Null when the workflow holds more than is ever read of one. */
function boundedRecords(records: readonly CacheRecordView[]): readonly CacheRecordView[] | null {
  return records.length > WORKFLOW_RECORD_BOUND ? null : records;
}

type MirrorCache = Pick<
  SqliteLocalCacheRepository,
  | 'getRecord'
  | 'recordsByIds'
  | 'recordsForWorkflow'
  | 'recordsForWorkflows'
  | 'listWorkflowCards'
  | 'countWorkflowCards'
>;

export interface MirroredWorkflowAccess {
  readonly scope: LocalDataScope;
  readonly cache: MirrorCache;
}

export type MirroredWorkflowStore = ReturnType<typeof mirroredWorkflowStore>;

/** The reads of one scope's copy that workflow views are made of. */
export function mirroredWorkflowStore({ cache, scope }: MirroredWorkflowAccess) {
  return {
    record: (collection: string, id: string) => cache.getRecord(scope, collection, id),
    recordsByIds: (collection: string, ids: readonly string[]) =>
      cache.recordsByIds({ scope, collection, ids }),
    workflowRecords: (collection: string, workflowId: string) =>
      boundedRecords(
        cache.recordsForWorkflow({ scope, collection, workflowId, maximumRecords: WORKFLOW_RECORD_BOUND }),
      ),
    recordsForWorkflows(collection: string, workflowIds: readonly string[]) {
      const maximumRecordsPerWorkflow = WORKFLOW_RECORD_BOUND;
      const records = cache.recordsForWorkflows({
        scope,
        collection,
        workflowIds,
        maximumRecordsPerWorkflow,
      });
      return new Map([...records].map(([id, list]) => [id, boundedRecords(list)]));
    },
    listWorkflowCards: (query: Omit<WorkflowCardQuery, 'scope'>): WorkflowCardPage =>
      cache.listWorkflowCards({ ...query, scope }),
    countWorkflowCards: (query: Omit<WorkflowCardCountQuery, 'scope'>) =>
      cache.countWorkflowCards({ ...query, scope }),
  };
}
