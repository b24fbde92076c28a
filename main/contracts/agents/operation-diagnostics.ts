import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { ChatIdSchema } from '../values/text-forms.ts';

const SEVEN_DAYS_MS = 604_800_000;

const CAPABILITY_DIAGNOSTIC_CAUSES = [
  'unknown',
  'cancelled',
  'timeout',
  'network',
  'invalid_response',
  'limit_exceeded',
  'access_denied',
  'missing',
  'workspace_changed',
  'invalid_attachment',
  'storage_failure',
] as const;
export type CapabilityDiagnosticCause = (typeof CAPABILITY_DIAGNOSTIC_CAUSES)[number];

/** What became of one capability request, as its two ends tell it to each other and to the agent. */
export const CapabilityDiagnosticsSchema = z.strictObject({
  origin: z.enum(['capability_bridge', 'capability_client', 'connector_result']),
  stage: z.enum([
    'local_admission',
    'request_validation',
    'capability_handler',
    'approval_wait',
    'connector_execution',
    'connector_materialization',
    'client_connect',
    'client_response',
    'client_decode',
  ]),
  cause: z.enum(CAPABILITY_DIAGNOSTIC_CAUSES),
  requestId: UuidSchema.exactOptional(),
  callId: ChatIdSchema.exactOptional(),
  httpStatus: z.int().min(100).max(599).exactOptional(),
  /** Whose answer `httpStatus` is: the bridge's own, or that of a service behind it. */
  statusLayer: z.enum(['bridge', 'upstream']).exactOptional(),
  durationMs: z.int().min(0).max(SEVEN_DAYS_MS).exactOptional(),
  disconnected: z.boolean().exactOptional(),
  /** The serving engine generation, or the whole process, was shutting down. */
  invalidated: z.boolean().exactOptional(),
  cancellationSource: z.enum(['caller', 'unknown']).exactOptional(),
  execution: z.enum(['not_started', 'succeeded', 'failed', 'unknown']),
  resultAvailability: z.enum(['available', 'partial', 'unavailable', 'unknown']).exactOptional(),
  /** What the agent may safely do next. */
  recovery: z.enum([
    'inspect_operation_status',
    'read_saved_result',
    'retry_after_recovery',
    'stop',
    'do_not_replay',
  ]),
});
export type CapabilityDiagnostics = z.infer<typeof CapabilityDiagnosticsSchema>;

/** Asks what became of an earlier request, so that nobody repeats an operation that may have run. */
export const CapabilityDiagnosticLookupSchema = z.strictObject({
  action: z.literal('operation.diagnostics'),
  sessionId: ChatIdSchema,
  requestId: UuidSchema,
});

const CapabilityDiagnosticAnswerSchema = z.strictObject({
  /** "unknown": no such request of that chat is held any more. */
  status: z.enum(['pending', 'succeeded', 'failed', 'unknown']),
  diagnostics: CapabilityDiagnosticsSchema.exactOptional(),
});
export type CapabilityDiagnosticAnswer = z.infer<typeof CapabilityDiagnosticAnswerSchema>;
