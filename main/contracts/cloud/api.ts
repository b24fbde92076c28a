import { z } from 'zod';
import {
  GatewayRequestIdSchema,
  IdempotencyKeySchema,
  RevisionSchema,
  SchemaVersionSchema,
} from '../values/identifiers.ts';
import { PaginationCursorSchema } from '../values/text-forms.ts';

export const ErrorCodeSchema = z.enum([
  'conflict',
  'failed_precondition',
  'internal',
  'invalid_argument',
  'not_found',
  'permission_denied',
  'rate_limited',
  'stale_revision',
  'unauthenticated',
  'unavailable',
  'unsupported_schema_version',
]);
export type ErrorCode = z.infer<typeof ErrorCodeSchema>;

export const SafeErrorDetailValueSchema = z.union([z.boolean(), z.number(), z.string().max(512), z.null()]);

/** How the cloud's services answer a request that they refuse. */
export const ErrorEnvelopeSchema = z.strictObject({
  schemaVersion: SchemaVersionSchema,
  error: z.strictObject({
    code: ErrorCodeSchema,
    message: z.string().min(1).max(1024),
    requestId: GatewayRequestIdSchema.nullable(),
    retryable: z.boolean(),
    details: z.record(z.string().max(64), SafeErrorDetailValueSchema),
  }),
});

/** What a change says about the record that it changes. */
export const MutationPreconditionSchema = z.strictObject({
  expectedRevision: RevisionSchema,
  idempotencyKey: IdempotencyKeySchema,
});

/** The details of a change that came too late. */
export const StaleRevisionDetailsSchema = z.strictObject({
  expectedRevision: RevisionSchema,
  currentRevision: RevisionSchema,
});

export const PageRequestSchema = z.strictObject({
  /** Null for the first page. */
  after: PaginationCursorSchema.nullable(),
  limit: z.int().min(1).max(200),
});
