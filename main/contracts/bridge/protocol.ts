// The protocol by which a page of the product's web application would reach this runtime from a browser.
// Nothing serves it: the records are kept so that both sides could check each other.
import { z } from 'zod';
import { capabilityFields } from '../harness/capabilities.ts';
import { HARNESS_CONTRACT_VERSION } from '../harness/identifiers.ts';
import {
  LibraryBranchIdSchema,
  McpServerIdSchema,
  ModelIdSchema,
  OrganizationIdSchema,
  RevisionSchema,
  SchemaVersionSchema,
  UserIdSchema,
  UuidSchema,
} from '../values/identifiers.ts';
import { absoluteUrl, ContentHashSchema } from '../values/text-forms.ts';
import { UtcTimestampSchema } from '../values/times.ts';
import { trimmedText } from '../values/trimmed-text.ts';

/**
 * Requests, answers, event envelopes and handshake records hold this as a literal, so raising it
 * makes them refuse a side that still sends the old number.
 */
export const LOCAL_RUNTIME_BRIDGE_PROTOCOL_VERSION = 4;
export const LOCAL_RUNTIME_BRIDGE_HARNESS_CONTRACT_VERSION = HARNESS_CONTRACT_VERSION;
/** Names this runtime to the other side, which holds the same text. */
export const LOCAL_RUNTIME_BRIDGE_AUDIENCE = 'com.ostrel.runtime';

/** Every secret, nonce, capability and proof. */
export const Base64UrlSchema = z.string().regex(/^[A-Za-z\d_-]{32,128}$/);
export const RuntimeRequestIdSchema = UuidSchema;
export const RuntimeTrustedBrowserIdSchema = UuidSchema;
/**
 * One to 64 characters, the first a letter or digit: "1.4.0+build-2" fits, "-1" does not.
 */
export const RuntimeVersionSchema = z.string().regex(/^[A-Za-z\d][A-Za-z\d.+_-]{0,63}$/);

/** "localhost" is none: a name can be made to lead elsewhere. */
export function isLoopbackHostname(hostname: string): boolean {
  // A parsed URL gives an IPv6 host in brackets; the bare form serves a caller that has the
  // address without them.
  return hostname === '127.0.0.1' || hostname === '[::1]' || hostname === '::1';
}

function isWebOrigin(text: string): boolean {
  // Gives null for a text that is no URL, where the constructor would throw.
  const url = URL.parse(text);
  return (
    url !== null &&
    (url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHostname(url.hostname))) &&
    url.href === `${url.origin}/`
  );
}

/** Comes out as scheme, host and port. */
export const RuntimeWebOriginSchema = z
  .string()
  .max(2048, { abort: true })
  .refine(isWebOrigin, { error: 'Runtime web origin is invalid.', abort: true })
  .overwrite((text) => new URL(text).origin);

/**
 * The groups from here on are spread into the strict records below. Their order matters: in a
 * signed payload it is the order of the fields, so moving one inside a group changes what is
 * signed wherever that group is used.
 */
const version = { protocolVersion: z.literal(LOCAL_RUNTIME_BRIDGE_PROTOCOL_VERSION) };
const frame = { runtimeAudience: z.literal(LOCAL_RUNTIME_BRIDGE_AUDIENCE), ...version };
const contract = { harnessContractVersion: z.literal(LOCAL_RUNTIME_BRIDGE_HARNESS_CONTRACT_VERSION) };
const request = { requestId: RuntimeRequestIdSchema };
const origin = { webOrigin: RuntimeWebOriginSchema };
const runtime = { runtimeVersion: RuntimeVersionSchema };
const member = { userId: UserIdSchema, organizationId: OrganizationIdSchema };
const browser = { trustedBrowserId: RuntimeTrustedBrowserIdSchema };
const proofTime = { expiresAt: UtcTimestampSchema };
const proof = { runtimeProof: Base64UrlSchema };

/**
 * Leaves out requestId on purpose of the two records built from it: the payload puts the id first,
 * while the proof record refuses it. Whoever rebuilds the payload from a proof must take the id
 * from elsewhere, such as the request it belongs to.
 */
const pairing = {
  ...frame,
  ...contract,
  ...runtime,
  ...member,
  ...browser,
  trustedBrowserSecret: Base64UrlSchema,
  sessionCapability: Base64UrlSchema,
  ...proofTime,
};
/**
 * Holds the requestId itself, unlike the pairing group, so the challenge that is sent differs from
 * its signed payload by runtimeProof alone.
 */
const challenge = {
  ...frame,
  ...request,
  ...runtime,
  ...origin,
  ...member,
  ...browser,
  clientNonce: Base64UrlSchema,
  runtimeNonce: Base64UrlSchema,
  ...proofTime,
};

// First a browser is paired with the runtime.
export const RuntimePairingStartSchema = z.strictObject({
  ...frame,
  ...request,
  ...origin,
  ...member,
  codeChallenge: Base64UrlSchema,
  pairingSecret: Base64UrlSchema,
});
/**
 * Differs from the start by carrying codeVerifier in place of codeChallenge, and an expiry.
 */
export const RuntimePairingGrantSchema = z.strictObject({
  ...frame,
  ...request,
  ...origin,
  ...member,
  codeVerifier: Base64UrlSchema,
  pairingSecret: Base64UrlSchema,
  ...proofTime,
});
export const RuntimeBridgeProbeSchema = z.strictObject(frame);
export const RuntimeCallbackRelaySchema = z.strictObject({ callbackUrl: z.string().min(1).max(8192) });
/**
 * The key must be present; null says that there is no address to continue to.
 */
export const RuntimeContinueLocationSchema = z.strictObject({
  ...frame,
  continueUrl: absoluteUrl(8192).nullable(),
});
export const RuntimePairingRedeemSchema = z.strictObject({
  ...frame,
  ...request,
  codeVerifier: Base64UrlSchema,
});
// A payload is signed with its fields in the order given here.
export const RuntimePairingProofPayloadSchema = z.strictObject({ ...request, ...pairing });
export const RuntimePairingProofSchema = z.strictObject({ ...pairing, ...proof });

// A browser that was trusted once comes back without pairing again.
export const RuntimeTrustedBrowserChallengeRequestSchema = z.strictObject({
  ...frame,
  ...browser,
  ...member,
  clientNonce: Base64UrlSchema,
});
export const RuntimeTrustedBrowserChallengePayloadSchema = z.strictObject(challenge);
export const RuntimeTrustedBrowserChallengeSchema = z.strictObject({ ...challenge, ...proof });
/**
 * Repeats neither the member nor the nonces of the challenge, so requestId is what ties this
 * answer to it.
 */
export const RuntimeTrustedBrowserExchangeRequestSchema = z.strictObject({
  ...frame,
  ...request,
  ...browser,
  browserProof: Base64UrlSchema,
});
/**
 * Here requestId stands after the contract version, not first as in the pairing payload. Code that
 * signs cannot assume one order for both.
 */
export const RuntimeTrustedBrowserExchangeProofPayloadSchema = z.strictObject({
  ...frame,
  ...contract,
  ...request,
  ...runtime,
  ...origin,
  ...member,
  ...browser,
  sessionCapability: Base64UrlSchema,
  ...proofTime,
});
/**
 * Derived from the payload, so a field added there is also sent. The id is dropped and the proof
 * added, as with pairing.
 */
export const RuntimeTrustedBrowserExchangeProofSchema = RuntimeTrustedBrowserExchangeProofPayloadSchema.omit({
  requestId: true,
}).extend(proof);
export const RuntimeHelloSchema = z.strictObject({ ...frame, ...runtime });

export const RuntimeBridgeErrorCodeSchema = z.enum([
  'cancelled',
  'conflict',
  'identity_mismatch',
  'incompatible',
  'internal',
  'invalid_request',
  'not_authorized',
  'not_found',
  'not_ready',
  'origin_denied',
  'pairing_denied',
  'pairing_pending',
  'rate_limited',
  'replayed',
  'unavailable',
]);

/**
 * "ok" decides the shape: a success with an error, or a failure with a value, is refused. The
 * value is left open here, because its record depends on the operation that was asked for.
 */
export const RuntimeBridgeResponseSchema = z.discriminatedUnion('ok', [
  z.strictObject({ ...version, ...request, ok: z.literal(true), value: z.unknown() }),
  z.strictObject({
    ...version,
    ...request,
    ok: z.literal(false),
    error: z.strictObject({
      code: RuntimeBridgeErrorCodeSchema,
      message: z.string().min(1).max(512),
      retryable: z.boolean(),
    }),
  }),
]);

/**
 * "kind" tells how the payload is to be read; the envelope itself accepts anything there. The
 * sequence starts at 0 or above, and its order is not checked by a single record.
 */
export const RuntimeBridgeEventEnvelopeSchema = z.strictObject({
  ...version,
  sequence: z.int().min(0),
  kind: z.enum(['harness.event', 'harness.status', 'runtime.revoked']),
  payload: z.unknown(),
});

/**
 * A reason is made of lower-case words joined by single dots or hyphens, as in
 * "engine.start-failed"; a doubled dot leaves an empty word and fails. It may be left out, and no
 * rule here ties it to a phase. The length check aborts, so the pattern does not run on an
 * over-long text.
 */
export const RuntimeHarnessStatusSchema = z.strictObject({
  schemaVersion: SchemaVersionSchema,
  phase: z.enum(['unconfigured', 'starting', 'ready', 'degraded', 'stopping', 'stopped']),
  sequence: z.int().min(0),
  enteredAt: UtcTimestampSchema,
  reasonCode: z
    .string()
    .max(96, { abort: true })
    .regex(/^[a-z\d]+(?:[.-][a-z\d]+)*$/)
    .exactOptional(),
});

export const RuntimeCapabilitiesSchema = z.strictObject(capabilityFields);

/**
 * One rule for the names of models, skills and connectors, so a change to the length applies to
 * all three lists.
 */
const label = trimmedText(256);

/** What a member can choose from when writing a prompt. */
export const RuntimeCatalogueSchema = z.strictObject({
  models: z.array(z.strictObject({ id: ModelIdSchema, label })).max(10_000),
  skills: z
    .array(
      z.strictObject({
        libraryBranchId: LibraryBranchIdSchema,
        revision: RevisionSchema,
        contentHash: ContentHashSchema,
        label,
      }),
    )
    .max(500),
  connectors: z
    .array(
      z.strictObject({
        id: McpServerIdSchema,
        label,
        faviconUrl: absoluteUrl(2048).nullable(),
        fallbackIcon: z.literal('plug'),
      }),
    )
    .max(500),
  agentProfile: z.strictObject({
    id: z.literal('default'),
    label: z.literal('Default'),
    variant: z.literal('default'),
  }),
  authority: z.strictObject({
    fixedDefaultAgent: z.literal(true),
    fixedDefaultVariant: z.literal(true),
    connectorBranding: z.literal('google_favicon_v2'),
    sessionLifecycle: z.literal('opencode'),
    partLevelRedo: z.literal(false),
    textualBackgroundSummaries: z.literal(true),
  }),
});
