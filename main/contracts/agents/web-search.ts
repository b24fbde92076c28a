import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { isPlainRecord } from '../values/records.ts';
import { ChatIdSchema } from '../values/text-forms.ts';
import { trimmedText } from '../values/trimmed-text.ts';

/** What an agent may say of a search; all but the query has a default at the search provider. */
export const webSearchArguments = {
  query: trimmedText(2_000).describe('Web search query'),
  numResults: z.int().min(1).max(20).exactOptional(),
  livecrawl: z.enum(['fallback', 'preferred']).exactOptional(),
  type: z.enum(['auto', 'fast', 'deep']).exactOptional(),
  contextMaxCharacters: z.int().min(256).max(50_000).exactOptional(),
};

export const searchGatewayRequestSchema = z.strictObject({
  ...webSearchArguments,
  sessionId: ChatIdSchema,
  /** Only other callers of the gateway choose one; the desktop searches with the organization's. */
  provider: z.string().max(120).exactOptional(),
});
export type SearchGatewayRequest = z.infer<typeof searchGatewayRequestSchema>;

export const searchGatewayResponseSchema = z.looseObject({ output: z.string() });
export type SearchGatewayResponse = z.infer<typeof searchGatewayResponseSchema>;

export const searchCapabilityRequestSchema = z.strictObject({
  organizationId: UuidSchema,
  deviceId: z.string().min(1).max(128),
  sessionId: ChatIdSchema,
});
export type SearchCapabilityRequest = z.infer<typeof searchCapabilityRequestSchema>;

/** The right to search for a few minutes, without the member's own token. */
export const searchCapabilitySchema = z.object({
  endpointUrl: z.url(),
  path: z.string().startsWith('/').max(1_024),
  token: z.string().min(1).max(16_384),
  defaultProviderId: z.string().max(120),
  configurationRevision: z.int().min(0),
});
export type SearchCapability = z.infer<typeof searchCapabilitySchema>;

const MESSAGES = {
  search_not_configured: 'No web search provider is set up for this organization.',
  search_not_allowed: 'Web search is not allowed in this chat.',
  session_expired: 'The session has expired. Ask the user to sign in again.',
  invalid_request: 'The search request was refused. Change the query and try again.',
  rate_limited: 'There were too many searches. Wait a moment before the next one.',
  provider_unavailable: 'The search provider does not answer. Try again later.',
  internal_error: 'The search failed. Try again later.',
} as const;
type WebSearchFailureCode = keyof typeof MESSAGES;

const CODES_BY_STATUS: ReadonlyMap<number, WebSearchFailureCode> = new Map([
  [400, 'invalid_request'],
  [401, 'session_expired'],
  [403, 'search_not_allowed'],
  [412, 'search_not_configured'],
  [422, 'invalid_request'],
  [429, 'rate_limited'],
  [502, 'provider_unavailable'],
  [503, 'provider_unavailable'],
  [504, 'provider_unavailable'],
]);

/** A search that failed, in words meant for the agent. What the provider said stays out of them. */
export class WebSearchFailure extends Error {
  override readonly name = 'WebSearchFailure';
  readonly code: WebSearchFailureCode;

  constructor(code: WebSearchFailureCode, options?: ErrorOptions) {
    super(MESSAGES[code], options);
    this.code = code;
  }
}

/** A code that this version knows says more than the status that it came with. */
export function webSearchFailureFromResponse(body: unknown, status: number): WebSearchFailure {
  const code = isPlainRecord(body) ? body['code'] : undefined;
  const known = typeof code === 'string' && Object.hasOwn(MESSAGES, code);
  return new WebSearchFailure(
    known ? (code as WebSearchFailureCode) : (CODES_BY_STATUS.get(status) ?? 'internal_error'),
  );
}
