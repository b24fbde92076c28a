/*
 * Describes with zod the two answers a product tool can give, success and failure, and derives the
 * TypeScript types from the schemas so that both change together. The literal `ok` tells the two
 * apart, and they share the operation and next action parts. Objects with fixed keys are strict,
 * so an unexpected key fails validation and is not silently removed. The exported limits belong to
 * these schemas, and code that builds an envelope has to cut its values to them first.
 */
import { z } from 'zod';
import { PRODUCT_TOOLS, ProductMcpToolNameSchema } from '../contracts/agents/product-tools.ts';
import { UuidSchema } from '../contracts/values/identifiers.ts';
import { JsonValueSchema } from '../contracts/values/json.ts';
import { OpaqueIdSchema } from '../contracts/values/text-forms.ts';
import { PRODUCT_MCP_SAFE_MESSAGES, type ProductMcpErrorCode } from './errors.ts';

/**
 * The schema refuses a 17th issue and does not trim the list, so `failureEnvelope` slices to this
 * number beforehand.
 */
export const MAX_ISSUES = 16;
export const MAX_ISSUE_FIELD_LENGTH = 160;
export const MAX_ISSUE_MESSAGE_LENGTH = 300;
export const MAX_WARNINGS = 10;
export const MAX_WARNING_LENGTH = 1000;

const OperationSchema = z.strictObject({
  /** The idempotency key of a write. */
  operation_id: UuidSchema.nullable(),
  commit_state: z.enum(['not_applicable', 'not_committed', 'committed', 'unknown']),
  replayed: z.boolean(),
  /** "receipt": the data is the stored answer to an earlier delivery, and may be out of date. */
  snapshot: z.enum(['current', 'receipt', 'none']),
});
export type Operation = z.infer<typeof OperationSchema>;

export const NextActionSchema = z.strictObject({
  actor: z.enum(['agent', 'runtime', 'user', 'reviewer', 'administrator', 'none']),
  action: z.string().max(96),
  message: z.string().max(800),
});
export type NextAction = z.infer<typeof NextActionSchema>;

/**
 * Checks no lengths: the limits of 96 and 800 characters apply only when the result is parsed, so
 * longer advice would surface there as an invalid envelope.
 */
export function nextAction(actor: NextAction['actor'], action: string, message: string): NextAction {
  return { actor, action, message };
}

/**
 * Revisions start at 1 here; zero is refused.
 */
const ProductMcpMutationReceiptSchema = z.strictObject({
  idempotency_key: UuidSchema,
  authoritative_revision: z.int().positive(),
  audit_event_id: OpaqueIdSchema,
  replayed: z.boolean(),
});
export type MutationReceipt = z.infer<typeof ProductMcpMutationReceiptSchema>;

/** Checked by the schema of the tool that made it. */
const toolRecord = z.record(z.string(), z.unknown());

/**
 * The refinement works in both directions: a tool that mutates must carry a receipt, and a tool
 * that only reads must have `null`. Warnings are either absent or hold at least one entry, so an
 * empty array is invalid.
 */
export const ProductMcpSuccessEnvelopeSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    ok: z.literal(true),
    toolName: ProductMcpToolNameSchema,
    outcome: z.string().max(96),
    operation: OperationSchema,
    next_action: NextActionSchema,
    data: toolRecord,
    mutation: ProductMcpMutationReceiptSchema.nullable(),
    warnings: z.array(z.string().max(MAX_WARNING_LENGTH)).min(1).max(MAX_WARNINGS).exactOptional(),
  })
  .refine(({ toolName, mutation }) => PRODUCT_TOOLS[toolName].mutates === (mutation !== null), {
    path: ['mutation'],
    error: 'Mutation metadata must match the selected product tool.',
  });
export type SuccessEnvelope = z.infer<typeof ProductMcpSuccessEnvelopeSchema>;

/**
 * Unlike in a success, `toolName` may be any short string or `null`, so a call to an unknown tool
 * can still be answered. The accepted codes are the keys of the message table, so a code added
 * there is accepted here too.
 */
export const ProductMcpFailureEnvelopeSchema = z.strictObject({
  schemaVersion: z.literal(1),
  ok: z.literal(false),
  toolName: z.string().min(1).max(128).nullable(),
  outcome: z.enum(['rejected', 'outcome_unknown', 'committed_response_unavailable']),
  error: z.strictObject({
    code: z.enum(Object.keys(PRODUCT_MCP_SAFE_MESSAGES) as ProductMcpErrorCode[]),
    message: z.string().min(1).max(1024),
    requestId: UuidSchema,
    retryable: z.boolean(),
    details: z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.null()])),
  }),
  current_task: toolRecord.nullable(),
  operation: OperationSchema,
  next_action: NextActionSchema,
  issues: z
    .array(
      z.strictObject({
        field: z.string().max(MAX_ISSUE_FIELD_LENGTH),
        message: z.string().max(MAX_ISSUE_MESSAGE_LENGTH),
        before: JsonValueSchema.exactOptional(),
        current: JsonValueSchema.exactOptional(),
        after: JsonValueSchema.exactOptional(),
      }),
    )
    .max(MAX_ISSUES)
    .exactOptional(),
});
export type FailureEnvelope = z.infer<typeof ProductMcpFailureEnvelopeSchema>;

/**
 * Checking `ok` narrows this to one of the two shapes.
 */
export type ProductToolEnvelope = SuccessEnvelope | FailureEnvelope;
