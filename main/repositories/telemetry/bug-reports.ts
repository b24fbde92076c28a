/*
 * Reads and writes bug reports through a cloud transport, and carries evidence files to storage
 * before a report refers to them. Evidence takes two calls in order: a reservation fixes the path,
 * size, type and hash, and the upload then takes that reservation, sends the blob and asks for
 * validation. The reference that comes back has the form a submission expects in its evidence
 * list. Submitting, triaging and resolving each call one procedure and map the row it answers
 * with, while listing reads the table page by page.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { findProhibitedContent } from '../../contracts/safety/prohibited-content.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { isDateOrTime } from '../../contracts/values/times.ts';
import { mapBugReport, type BugReport, type EvidenceReference } from '../mappers/telemetry.ts';
import { isSameId } from '../shared/argument-checks.ts';
import { BUG_REPORT_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { invalidRow } from '../shared/row-values.ts';
import { edgeCall, type RepositoryTransport } from '../shared/transport.ts';
import { equals } from '../shared/reads.ts';

/**
 * The bound is inclusive, so a file of exactly 52,428,800 bytes passes. It applies both to the
 * caller's metadata and to the size in the backend's reservation.
 */
const BUG_EVIDENCE_MAX_BYTES = 50 * 1024 * 1024;

const byteSize = z.int().min(0).max(BUG_EVIDENCE_MAX_BYTES);
/**
 * Type and subtype each start with a letter or digit and have at most 64 characters. `image/png`
 * passes, while `text/plain; charset=utf-8` fails because neither a semicolon nor a space is
 * allowed.
 */
const mimeType = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9.+-]{0,63}\/[A-Za-z0-9][A-Za-z0-9.+-]{0,63}$/);

/**
 * A plain object schema ignores keys it does not list, which lets a whole `EvidenceMetadata`, with
 * its `organizationId`, be passed through it.
 */
const EvidenceSchema = z.object({ byteSize, mimeType, contentHash: ContentHashSchema });

export interface EvidenceMetadata {
  readonly organizationId: string;
  readonly byteSize: number;
  readonly mimeType: string;
  readonly contentHash: string;
}

const ReservationSchema = z
  .strictObject({
    bucket_id: z.literal('bug-report-evidence'),
    intent_id: UuidSchema,
    reference: z.strictObject({
      objectPath: z.string(),
      sha256: ContentHashSchema,
      byteSize,
      mimeType,
    }),
    upload_user_metadata: z.strictObject({
      organization_id: z.string(),
      uploader_user_id: UuidSchema,
      sha256: z.string(),
    }),
  })
  .refine(({ intent_id: intentId, reference, upload_user_metadata: metadata }) => {
    // The path is rebuilt from the ids in the same reply, so a reservation whose parts disagree is
    // refused. With organization `o`, user `u` and intent `i`, the object path has to match
    // `o/u/i/blob`, and its ending is compared once more, exactly.
    const path = `${metadata.organization_id}/${metadata.uploader_user_id}/${intentId}/blob`;
    return (
      metadata.sha256 === reference.sha256 &&
      isSameId(reference.objectPath, path) &&
      reference.objectPath.endsWith('/blob')
    );
  });

export type EvidenceReservation = ReturnType<typeof mapBugEvidenceReservation>;

/**
 * The schema proves that the reply agrees with itself; the comparison with `organizationId` ties
 * it to the request. Without that, a well-formed reservation for another organization would be
 * accepted.
 */
export function mapBugEvidenceReservation(reply: unknown, organizationId: string) {
  const malformed = 'Bug evidence reservation is malformed.';
  const reservation = checkedReply(ReservationSchema, reply, malformed);
  if (reservation.upload_user_metadata.organization_id !== organizationId) invalidRow(malformed);
  // The backend's `sha256` becomes `contentHash` here, and size and type pass through in `file`.
  // `submitBugReport` makes the opposite change when the reference is sent back.
  const { objectPath, sha256, ...file } = reservation.reference;
  const reference: EvidenceReference = Object.freeze({ objectPath, contentHash: sha256, ...file });
  // Freezing is shallow, so the reference and the upload metadata are frozen separately from the
  // object that holds them.
  return Object.freeze({
    bucketId: reservation.bucket_id,
    intentId: reservation.intent_id,
    reference,
    uploadUserMetadata: Object.freeze(reservation.upload_user_metadata),
  });
}

export async function reserveBugEvidence(
  transport: CloudTransport,
  evidence: EvidenceMetadata,
  signal?: AbortSignal,
): Promise<EvidenceReservation> {
  // Runs before the call, so metadata that breaks a limit never leads to a reservation.
  if (!EvidenceSchema.safeParse(evidence).success) {
    throw invalidArgument('Bug evidence metadata is invalid.');
  }
  const { organizationId } = evidence;
  const input = {
    evidence_byte_size: evidence.byteSize,
    evidence_mime_type: evidence.mimeType,
    evidence_sha256: evidence.contentHash,
    target_organization_id: organizationId,
  };
  return mapBugEvidenceReservation(
    await transport.rpc('reserve_bug_evidence', input, signal),
    organizationId,
  );
}

/** Returns the reference only once the backend has confirmed the stored file. */
export async function uploadBugEvidence(
  transport: RepositoryTransport,
  { intentId, reference, uploadUserMetadata }: EvidenceReservation,
  content: Blob,
  signal?: AbortSignal,
): Promise<EvidenceReference> {
  // A blob that has no type is let through, because the reserved type is the one sent with the
  // upload. A type that is present must match the reserved one apart from letter case, and the
  // size must match exactly.
  const type = content.type.toLowerCase();
  if (content.size !== reference.byteSize || (type !== '' && type !== reference.mimeType.toLowerCase())) {
    throw invalidArgument('Bug evidence content is invalid.');
  }
  const { objectPath, mimeType: mime, byteSize: size } = reference;
  const upload = { objectPath, content, mimeType: mime, byteSize: size, uploadUserMetadata, signal };
  // The upload has to finish before validation starts, since the validation call names only the
  // intent and carries no content. If either call throws, the caller gets no reference.
  await edgeCall(transport, 'uploadBugEvidence')(upload);
  const receipt = await edgeCall(transport, 'validateBugEvidence')({ intentId, signal });
  assertBugEvidenceValidationReceipt(receipt, intentId);
  return reference;
}

/**
 * Spread into both variants below, so the version and intent id are checked whichever way
 * validation went. The `receipt` inside `uploadBugEvidence` is a separate local value.
 */
const receipt = { schemaVersion: z.literal(1), intentId: UuidSchema };
/**
 * A ready receipt must carry the code `verified` and a time. A rejected one may carry any code
 * text, but a `verifiedAt` on it is refused because the objects are strict.
 */
const ValidationSchema = z.discriminatedUnion('readiness', [
  z.strictObject({
    ...receipt,
    readiness: z.literal('ready'),
    validationCode: z.literal('verified'),
    verifiedAt: z.string().refine(isDateOrTime),
  }),
  z.strictObject({ ...receipt, readiness: z.literal('rejected'), validationCode: z.string() }),
]);

/**
 * Separates two failures: a reply that cannot be relied on is an invalid row, while a proper
 * rejection is a `failed_precondition`. The intent id is compared before readiness is looked at,
 * so a `ready` receipt for another intent still fails.
 */
export function assertBugEvidenceValidationReceipt(reply: unknown, intentId: string): void {
  const malformed = 'Bug evidence validation is malformed.';
  const { readiness, intentId: validated } = checkedReply(ValidationSchema, reply, malformed);
  if (validated !== intentId) invalidRow(malformed);
  if (readiness === 'ready') return;
  throw new CloudSupabaseError(
    'failed_precondition',
    'Bug evidence did not pass content-integrity validation.',
  );
}

export interface BugReportList {
  readonly organizationId: string;
  /**
   * When this is undefined the filter is left out altogether, and the list covers reports by every
   * submitter that the backend lets the caller read.
   */
  readonly submittedBy?: string | undefined;
  readonly page: PageRequest;
}

export function listBugReports(
  transport: CloudTransport,
  { organizationId, submittedBy, page }: BugReportList,
  signal?: AbortSignal,
): Promise<Page<BugReport>> {
  return readPage(
    transport,
    {
      table: 'bug_reports',
      columns: BUG_REPORT_COLUMNS,
      filters: [
        equals('organization_id', organizationId),
        ...(submittedBy === undefined ? [] : [equals('submitted_by', submittedBy)]),
      ],
      orderColumn: 'created_at',
      map: mapBugReport,
    },
    page,
    signal,
  );
}

export interface BugReportSubmission {
  readonly organizationId: string;
  readonly idempotencyKey: string;
  readonly category: string;
  readonly summary: string;
  readonly description: string;
  readonly diagnosticMetadata: PlainRecord;
  readonly evidenceReferences: readonly EvidenceReference[];
}

/** A report is read by people who may not see what its author works on. */
function assertBugBoundary(submission: BugReportSubmission): void {
  // Only the first violation is reported, by its place and not its content, for example
  // `diagnosticMetadata.items.0`. A violation of the submission as a whole has an empty path and
  // is called `root`.
  const [violation] = findProhibitedContent(submission, 'telemetry');
  if (!violation) return;
  const path = violation.path.map(String).join('.') || 'root';
  throw invalidArgument(`Bug report contains prohibited diagnostic content at ${path}.`);
}

export async function submitBugReport(
  transport: CloudTransport,
  submission: BugReportSubmission,
  signal?: AbortSignal,
): Promise<BugReport> {
  // The check sees the submission before its fields are renamed, so the path in an error uses the
  // caller's own names. Nothing is sent when it throws.
  assertBugBoundary(submission);
  const report = {
    command_idempotency_key: submission.idempotencyKey,
    target_category: submission.category,
    target_description: submission.description,
    target_diagnostic_metadata: submission.diagnosticMetadata,
    target_evidence_references: submission.evidenceReferences.map(({ contentHash, ...file }) => ({
      ...file,
      sha256: contentHash,
    })),
    target_organization_id: submission.organizationId,
    target_summary: submission.summary,
  };
  return mapBugReport(asRow(await transport.rpc('submit_bug_report', report, signal)));
}

export async function triageBugReport(
  transport: CloudTransport,
  reportId: string,
  expectedRevision: number,
  classificationCode: string,
  signal?: AbortSignal,
): Promise<BugReport> {
  // The revision the caller expects travels with the change. Nothing on this side compares it with
  // the stored report, so the caller has to pass the revision it actually read.
  const triage = {
    expected_revision: expectedRevision,
    target_bug_report_id: reportId,
    target_classification_code: classificationCode,
  };
  return mapBugReport(asRow(await transport.rpc('triage_bug_report', triage, signal)));
}

export async function resolveBugReport(
  transport: CloudTransport,
  reportId: string,
  expectedRevision: number,
  signal?: AbortSignal,
): Promise<BugReport> {
  const resolution = { expected_revision: expectedRevision, target_bug_report_id: reportId };
  return mapBugReport(asRow(await transport.rpc('resolve_bug_report', resolution, signal)));
}
