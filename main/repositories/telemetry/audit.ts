/*
 * Queries an organization's audit events page by page, and requests, follows and downloads exports
 * of them. Requesting an export and asking for its status both end in parseAuditExport, which
 * turns the reply into a job or throws. The job then goes to downloadAuditExport, which needs it
 * completed and checks its path once more before the edge call. An export's place is tied to its
 * organization, its requester and its own id throughout.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import { hasExactKeys, isPlainRecord } from '../../contracts/values/records.ts';
import { ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { mapAuditEvent, type AuditEvent } from '../mappers/telemetry.ts';
import { isSameId } from '../shared/argument-checks.ts';
import { callPage, type Page, type PageRequest } from '../shared/paging.ts';
import { checkedReply, invalidArgument } from '../shared/replies.ts';
import { asTimestamp, invalidRow } from '../shared/row-values.ts';
import { edgeCall, type RepositoryTransport } from '../shared/transport.ts';
import { assertDateRange, type DateRange } from './usage-analytics.ts';

const BUCKET = 'admin-audit-exports';

const eventTypeSchema = z
  .string()
  .max(120)
  .regex(/^[a-z0-9]+(?:[._-][a-z0-9]+)*$/);

export async function queryAuditEvents(
  transport: CloudTransport,
  organizationId: string,
  range: DateRange,
  eventType: string | null,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<AuditEvent>> {
  assertDateRange(range);
  return callPage(
    transport,
    {
      procedure: 'query_audit_events',
      // On a first page there is no cursor, and both cursor keys are left out together. An
      // eventType of null leaves its key out as well, whereas requestAuditExport sends the null.
      input: (limit, after) => ({
        ...(after && { cursor_id: after.id, cursor_occurred_at: after.value }),
        ...(eventType !== null && { event_type_filter: eventType }),
        page_size: limit,
        query_from: range.from,
        query_to: range.to,
        target_organization_id: organizationId,
      }),
      orderColumn: 'occurred_at',
      map: (row) => mapAuditEvent(row, organizationId),
    },
    page,
    signal,
  );
}

export interface AuditExportRequest {
  readonly organizationId: string;
  readonly range: DateRange;
  readonly eventType: string | null;
  readonly idempotencyKey: string;
}

export async function requestAuditExport(
  transport: CloudTransport,
  { organizationId, range, eventType, idempotencyKey }: AuditExportRequest,
  signal?: AbortSignal,
): Promise<AuditExport> {
  assertDateRange(range);
  // Checked before the call, so a malformed filter never reaches the backend. Null means no filter
  // and skips the check.
  if (eventType !== null && !eventTypeSchema.safeParse(eventType).success) {
    throw invalidArgument('Audit event type filter is invalid.');
  }
  const request = {
    command_idempotency_key: idempotencyKey,
    event_type_filter: eventType,
    query_from: range.from,
    query_to: range.to,
    target_organization_id: organizationId,
  };
  // The reply is held against the organization that was asked for, not merely the one it names.
  return parseAuditExport(await transport.rpc('request_audit_export', request, signal), organizationId);
}

export async function getAuditExportStatus(
  transport: CloudTransport,
  organizationId: string,
  exportId: string,
  signal?: AbortSignal,
): Promise<AuditExport> {
  if (!isUuid(exportId)) throw invalidArgument('Audit export identifier is invalid.');
  const input = { target_export_id: exportId, target_organization_id: organizationId };
  return parseAuditExport(await transport.rpc('get_audit_export_status', input, signal), organizationId);
}

/**
 * Kept apart from the schema because parseAuditExport also needs the field names for its list of
 * known keys.
 */
const receiptFields = {
  schemaVersion: z.literal(1),
  id: UuidSchema,
  organizationId: z.string(),
  requestedBy: UuidSchema,
  queryFrom: z.string(),
  queryTo: z.string(),
  expiresAt: z.string(),
  createdAt: z.string(),
};
const ReceiptSchema = z.object(receiptFields);
const StatusSchema = z.enum(['queued', 'processing', 'completed', 'failed', 'expired']);

/**
 * Turns a missing key into null, so later checks have one kind of absence to test for.
 */
const absent = <Value extends z.ZodType>(value: Value) => value.nullish().transform((found) => found ?? null);
/**
 * An export may hold 0 rows, but its file must have at least 1 byte.
 */
const MetadataSchema = z.object({
  eventTypeFilter: absent(eventTypeSchema),
  rowCount: absent(z.int().min(0).max(10_000)),
  byteSize: absent(z.int().min(1).max(8_388_608)),
  sha256: absent(ContentHashSchema),
  failureCode: absent(z.enum(['expired', 'invalid_payload', 'limit_exceeded', 'retry_exhausted'])),
  bucketId: absent(z.literal(BUCKET)),
  objectPath: absent(z.string()),
  completedAt: absent(z.string()),
});
type Metadata = z.infer<typeof MetadataSchema>;

/**
 * The literal types let these names index Metadata; the state table reuses the list for what must
 * be present or absent.
 */
const RESULT = ['rowCount', 'byteSize', 'sha256', 'bucketId', 'objectPath'] as const;

/** What an export must and must not say in each state. */
const STATES: Readonly<
  Record<z.infer<typeof StatusSchema>, Readonly<Record<'present' | 'absent', readonly (keyof Metadata)[]>>>
> = {
  queued: { present: [], absent: [...RESULT, 'failureCode', 'completedAt'] },
  processing: { present: [], absent: [...RESULT, 'failureCode', 'completedAt'] },
  completed: { present: [...RESULT, 'completedAt'], absent: ['failureCode'] },
  failed: { present: ['failureCode', 'completedAt'], absent: RESULT },
  expired: { present: [], absent: ['bucketId', 'objectPath'] },
};

export type AuditExport = ReturnType<typeof parseAuditExport>;

/**
 * Checks in stages, each with its own message: the receipt, the status, the metadata, and finally
 * whether they fit together. Times are converted last, so a malformed one is reported as an
 * invalid timestamp.
 */
export function parseAuditExport(reply: unknown, organizationId: string) {
  const invalid = (what: string) => `Audit export returned ${what}.`;
  const known = [...Object.keys(receiptFields), 'status', ...Object.keys(MetadataSchema.shape)];
  const receipt = checkedReply(ReceiptSchema, reply, invalid('an invalid receipt'));
  // The schemas silently drop keys they do not know, so an unexpected key has to be caught here.
  // Known keys may be missing at this point, because the state decides which are needed.
  if (!isPlainRecord(reply) || !hasExactKeys(reply, [], known) || receipt.organizationId !== organizationId) {
    return invalidRow(invalid('an invalid receipt'));
  }
  const status = checkedReply(StatusSchema, reply['status'], invalid('an invalid status'));
  const metadata = checkedReply(MetadataSchema, reply, invalid('invalid metadata'));
  const { bucketId, objectPath } = metadata;
  const { present, absent: missing } = STATES[status];
  // Bucket and path come together or not at all, and a path must belong to this receipt. Then the
  // state decides: a queued export with a rowCount of 10 fails on the absent fields, and a
  // completed one without completedAt fails on the present ones. An expired export may keep its
  // counts and hash, but not its place.
  const isConsistent =
    (bucketId === null) === (objectPath === null) &&
    (objectPath === null || isOwnPath(objectPath, receipt)) &&
    present.every((field) => metadata[field] !== null) &&
    missing.every((field) => metadata[field] === null);
  // This call throws, so the job below is built only from consistent metadata.
  if (!isConsistent) invalidRow(invalid('inconsistent metadata'));
  // Times are brought to one form: '2025-03-01T12:00:00+00:00' becomes '2025-03-01T12:00:00.000Z'.
  return {
    id: receipt.id,
    organizationId,
    requestedBy: receipt.requestedBy,
    range: { from: asTimestamp(receipt.queryFrom), to: asTimestamp(receipt.queryTo) },
    eventTypeFilter: metadata.eventTypeFilter,
    status,
    rowCount: metadata.rowCount,
    byteSize: metadata.byteSize,
    contentHash: metadata.sha256,
    failureCode: metadata.failureCode,
    bucketId,
    objectPath,
    expiresAt: asTimestamp(receipt.expiresAt),
    createdAt: asTimestamp(receipt.createdAt),
    completedAt: metadata.completedAt === null ? null : asTimestamp(metadata.completedAt),
  };
}

/** An export lies under its organization and the member who asked for it, so no other can be named. */
function isOwnPath(
  path: string,
  owner: { readonly organizationId: string; readonly requestedBy: string; readonly id: string },
): boolean {
  // The expected path is rebuilt from the ids and compared whole, so nothing has to be parsed out
  // of the given one.
  return isSameId(path, `${owner.organizationId}/${owner.requestedBy}/${owner.id}.csv`);
}

export async function downloadAuditExport(
  transport: RepositoryTransport,
  job: AuditExport,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  const { status, bucketId, objectPath } = job;
  // Also narrows objectPath to a string for the steps below.
  if (status !== 'completed' || bucketId !== BUCKET || objectPath === null) {
    throw new CloudSupabaseError('failed_precondition', 'Audit export is not ready to download.');
  }
  // The job may have been changed since it was parsed, so its path is checked again. The ids must
  // be UUIDs first, because otherwise one containing a slash could shape the expected path.
  const isJob = [job.organizationId, job.requestedBy, job.id].every(isUuid) && isOwnPath(objectPath, job);
  if (!isJob) throw invalidArgument('Audit export path is invalid.');
  // Only the path is handed on, as the bucket was already compared with the constant. A transport
  // without this edge call makes edgeCall throw 'unavailable'.
  return edgeCall(transport, 'downloadAuditExport')({ objectPath, signal });
}
