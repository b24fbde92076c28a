/*
 * Sends a member's commands as JSON POST requests to edge functions and turns the replies into
 * parsed values or errors. Each exported function first asks `MemberCalls` for authorized calls,
 * so the token is fetched anew per command, and then sends one request. Commands that may hold
 * secrets go through `sendSecrets`, which strips the cause from a failed exchange. Where a refusal
 * is mapped here, its status picks the error, together with the payload for provider and MCP
 * commands.
 */
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { LONG_WORK_LIMIT_MS } from '../../support/silence-limit.ts';
import { CloudSupabaseError } from '../errors.ts';
import { parseErrorPayload, parseSuccess } from '../http/bounded-body.ts';
import type { EdgeCalls } from './edge-calls.ts';
import {
  MCP_OAUTH_FAILURES,
  RESOURCE_CONTROL_FAILURES,
  mapEdgeError,
  mapLibraryUsageError,
} from './edge-failures.ts';
import type { MemberCall, MemberCalls } from './member-calls.ts';

/**
 * Typed as `unknown` so that `includes` accepts an operation that nobody has validated yet.
 */
const PROVIDER_CATALOG_OPERATIONS: readonly unknown[] = [
  'loadModelsDevCatalog',
  'loadModelsDevProviderPresets',
  'resolveModelsDevProviderPreset',
];

/**
 * An undefined `body` stringifies to undefined, and `#initOf` then leaves the body out of the
 * request while the JSON content type stays.
 */
function functionCall(name: string, body: unknown): MemberCall {
  return {
    path: `/functions/v1/${name}`,
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  };
}

export async function deliverInvitation(
  calls: MemberCalls,
  invitation: Parameters<EdgeCalls['deliverInvitation']>[0],
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const authorized = await calls.authorize(signal);
  return authorized.exchangeJson(
    functionCall('organization-invitation', invitation),
    'Invitation email could not be confirmed. Refresh the invitation list before resending.',
  );
}

/** Commands of model providers, credentials and connections, and those of the shared inbox, which has its own function. */
export async function resourceControl(
  calls: MemberCalls,
  command: PlainRecord,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  // `sharedInbox` is only an envelope: its inner `command` is sent alone. Any other operation is
  // sent whole, because the receiving function needs `operation` itself.
  const { operation } = command;
  const call =
    operation === 'sharedInbox'
      ? functionCall('shared-inbox', command['command'])
      : functionCall('resource-control', command);
  const unreachable = PROVIDER_CATALOG_OPERATIONS.includes(operation)
    ? 'Ostrel could not reach its provider configuration service. Retry or contact your administrator if the problem persists.'
    : 'The credential service is unavailable.';
  const response = await sendSecrets(calls, call, unreachable, signal);
  // The body can be read once, so exactly one of the two parsers gets it.
  if (response.ok) return parseSuccess(response);
  throw mapEdgeError(RESOURCE_CONTROL_FAILURES, response.status, await parseErrorPayload(response));
}

export async function mcpOAuthStart(
  calls: MemberCalls,
  command: PlainRecord,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const call = functionCall('mcp-oauth-start', command);
  const response = await sendSecrets(calls, call, 'The MCP OAuth service is unavailable.', signal);
  if (response.ok) return parseSuccess(response);
  throw mapEdgeError(MCP_OAUTH_FAILURES, response.status, await parseErrorPayload(response));
}

/**
 * These functions ask the member's provider in turn. A failed exchange may carry its request, and with it the command's
 * secrets: its cause goes no further.
 */
async function sendSecrets(
  calls: MemberCalls,
  call: MemberCall,
  unreachable: string,
  signal: AbortSignal | undefined,
): Promise<Response> {
  // Stands outside the `catch` below, so a missing token keeps its `unauthenticated` code instead
  // of being reported as an unreachable service.
  const authorized = await calls.authorize(signal);
  return authorized
    .send({ ...call, silenceLimitMs: LONG_WORK_LIMIT_MS }, unreachable)
    .catch((error: unknown) => {
      // `send` wraps a network failure in a `CloudSupabaseError` that holds the cause. This builds
      // a new one without it. A plain cancellation arrives unwrapped and passes through, so
      // callers can still tell it from an outage.
      throw error instanceof CloudSupabaseError ? new CloudSupabaseError('unavailable', unreachable) : error;
    });
}

export async function libraryUsageIngest(
  calls: MemberCalls,
  events: readonly unknown[],
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const authorized = await calls.authorize(signal);
  const call = functionCall('library-usage-ingestor', { events });
  const response = await authorized.send(call, 'Library usage service is unavailable.');
  if (response.ok) return parseSuccess(response);
  // Read only to give the connection back.
  await parseErrorPayload(response);
  throw mapLibraryUsageError(response.status);
}

export async function validateBugEvidence(
  calls: MemberCalls,
  { intentId, signal }: Parameters<EdgeCalls['validateBugEvidence']>[0],
): Promise<unknown> {
  // Checked before `authorize`, so a malformed id costs neither a token nor a request.
  if (!isUuid(intentId)) {
    throw new CloudSupabaseError('invalid_argument', 'Bug evidence intent is invalid.');
  }
  const authorized = await calls.authorize(signal);
  // `sendWithKey` throws on a refusal by itself, so only a successful reply gets as far as
  // `parseSuccess`.
  const response = await authorized.sendWithKey(
    { ...functionCall('bug-evidence-validator', { intentId }), silenceLimitMs: LONG_WORK_LIMIT_MS },
    'Bug evidence validation is unavailable.',
    'Bug evidence validation failed.',
  );
  return parseSuccess(response);
}
