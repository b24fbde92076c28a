/*
 * Ties each failure code of the connector gateway to the reason a chat shows, and defines the
 * envelope in which such a failure travels. The reason table is the single source: its keys give
 * both the code type and the list that the code schema accepts, so a new entry extends both at
 * once. The envelope holds one code and a strict set of diagnostics made of closed lists,
 * identifiers, a bounded status and patterned names, which leaves no field for a sentence of
 * provider text.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import type { ToolOutcomeReason } from './tool-issue-reason.ts';

/** Each failure that the connector gateway reports, with the reason under which a chat shows it. */
export const CONNECTOR_FAILURE_REASONS = {
  provider_request_failed: 'connector_provider',
  provider_transport_failed: 'connector_transport',
  connector_runtime_failed: 'connector_execution',
  provider_rate_limited: 'temporary',
  provider_access_denied: 'access',
  authentication_required: 'connector_connect',
  invalid_arguments: 'invalid',
  request_cancelled: 'cancelled',
  invalid_json: 'connector_provider',
  empty_response: 'connector_provider',
  response_too_large: 'connector_execution',
  request_too_large: 'connector_execution',
  credential_in_response: 'connector_policy',
  credential_unavailable: 'connector_reconnect',
  destination_denied: 'connector_policy',
  handler_denied: 'connector_policy',
  operation_request_limit: 'connector_execution',
  operation_response_limit: 'connector_execution',
  resource_not_found: 'missing',
  mailbox_destination_denied: 'connector_policy',
  mailbox_draft_unavailable: 'missing',
  mailbox_sender_denied: 'connector_policy',
} as const satisfies Readonly<Record<string, ToolOutcomeReason>>;
/**
 * The keys stay literal because the table uses `satisfies`; annotated as a Record with string
 * keys, it would make this type plain `string`.
 */
export type ConnectorFailureCode = keyof typeof CONNECTOR_FAILURE_REASONS;

/**
 * Object.keys is typed as `string[]`, so the cast brings the literal codes back and promises at
 * least one of them.
 */
export const ConnectorFailureCodeSchema = z.enum(
  Object.keys(CONNECTOR_FAILURE_REASONS) as [ConnectorFailureCode, ...ConnectorFailureCode[]],
);

/** Error codes of the Microsoft Graph and Exchange APIs, in the letter case in which they are sent. */
export const MicrosoftDiagnosticCodeSchema = z.enum([
  'ErrorAccessDenied',
  'Authorization_RequestDenied',
  'InvalidAuthenticationToken',
  'insufficient_claims',
  'insufficient_scope',
  'ErrorInvalidUser',
  'ErrorMailboxNotEnabledForRESTAPI',
  'MailboxNotEnabledForRESTAPI',
  'ErrorItemNotFound',
  'ResourceNotFound',
  'Request_ResourceNotFound',
  'ErrorInvalidIdMalformed',
  'ErrorInvalidRequest',
  'BadRequest',
  'InefficientFilter',
  'ErrorInvalidProperty',
  'ErrorInvalidPropertySet',
  'ErrorQuotaExceeded',
  'ErrorTooManyObjectsOpened',
  'TooManyRequests',
  'ErrorServerBusy',
  'ServiceUnavailable',
  'ErrorInternalServerError',
  'UnknownError',
  'badRequest',
  'accessDenied',
  'itemNotFound',
  'notSupported',
  'serviceNotAvailable',
]);

/**
 * No key is optional: a status or provider code that is not known is given as null, and a missing
 * or extra key fails. `abort` ends the check at an overlong name, before the pattern runs. An
 * adapter may be called `google-drive`, but not `google--drive` or `drive-`.
 */
export const ConnectorDiagnosticsSchema = z.strictObject({
  stage: z.enum([
    'argument-validation',
    'tool-execution',
    'provider-transport',
    'provider-response',
    'provider-decode',
  ]),
  adapterId: z
    .string()
    .max(96, { abort: true })
    .regex(/^[a-z\d]+(?:-[a-z\d]+)*$/),
  toolName: z
    .string()
    .max(160, { abort: true })
    .regex(/^[a-z][a-z\d_.]*$/),
  gatewayRequestId: UuidSchema,
  hostedRequestId: UuidSchema,
  upstreamStatus: z.int().min(100).max(599).nullable(),
  providerCode: MicrosoftDiagnosticCodeSchema.nullable(),
  providerRequestId: UuidSchema.nullable(),
  providerClientRequestId: UuidSchema.nullable(),
});

/**
 * Strict at both levels, so a reader with this schema refuses an envelope that has a new field or
 * another version instead of reading part of it.
 */
export const ConnectorFailureEnvelopeSchema = z.strictObject({
  kind: z.literal('connector_failure'),
  schemaVersion: z.literal(1),
  code: ConnectorFailureCodeSchema,
  diagnostics: ConnectorDiagnosticsSchema,
});
