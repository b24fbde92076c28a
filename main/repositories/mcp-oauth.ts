/*
 * Describes and sends the requests that discover, register and authorize OAuth access for remote
 * MCP servers. Each operation pairs a strict command schema with a reply schema and, where the
 * reply can be tied to the question, an answers test. The usual path runs from discovery to
 * registerClient, whose reply id serves as the oauthClientId for startAuthorization or
 * establishClientCredentials. The class at the end binds these descriptions to one transport.
 */
import { z } from 'zod';
import { UuidSchema } from '../contracts/values/identifiers.ts';
import { isLoopbackHost } from '../contracts/values/loopback-url.ts';
import { absoluteUrl, ContentHashSchema } from '../contracts/values/text-forms.ts';
import {
  hasDistinctTools,
  protocolVersion,
  REGISTRATION_MODES,
  verifiedTools,
} from './resource-control/remote-mcp.ts';
import {
  distinct,
  edgeOperation,
  lineOfText,
  edgeOperationsOver,
  timestamp,
  type EdgeService,
} from './shared/edge-operations.ts';
import { positiveRevision, uuidOrNull, wholeCount } from './shared/row-schemas.ts';
import { asJsonObject, invalidRow } from './shared/row-values.ts';
import type { RepositoryTransport } from './shared/transport.ts';

const OAUTH_SERVICE: EdgeService = {
  call: 'mcpOAuthStart',
  invalidCommand: 'The MCP OAuth request is invalid.',
  invalidReply: 'The MCP OAuth service returned invalid metadata.',
};

/** HTTPS, or plain HTTP that never leaves this computer; and nothing hidden in the address. */
function safeUrl(longest = 2048) {
  return absoluteUrl(longest).refine((text) => {
    // URL.parse gives null for unreadable text, so the refinement simply fails where the URL
    // constructor would throw.
    const url = URL.parse(text);
    // The '#' is looked for in the raw text because a URL ending in a bare '#' parses to an empty
    // hash and could not be told apart from one without it.
    return (
      url !== null &&
      (url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url))) &&
      !url.username &&
      !url.password &&
      !text.includes('#') &&
      url.hostname !== ''
    );
  });
}

const address = safeUrl();
/**
 * One leading letter or digit plus up to 159 more characters makes a scope 1 to 160 long. Spaces
 * are refused, which matters because OAuth separates scopes with them.
 */
const scopes = distinct(z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._:/-]{0,159}$/), 256);
const registrationMode = z.enum(REGISTRATION_MODES);
const authenticationMethod = z.enum([
  'none',
  'client_secret_basic',
  'client_secret_post',
  'client_secret_jwt',
  'private_key_jwt',
]);
const grantType = z.enum(['authorization_code', 'client_credentials', 'refresh_token']);

/** What an authorization server offers. */
const offered = {
  issuer: address,
  authorizationServerMetadataUrl: address,
  tokenEndpoint: address,
  authorizationEndpoint: address.nullable(),
  grantTypes: distinct(grantType, 3, 1),
  tokenEndpointAuthMethods: distinct(authenticationMethod, 5),
  registrationModes: distinct(registrationMode, 3, 1),
  authorizationResponseIssParameterSupported: z.boolean(),
};
/**
 * Spread into the preview replies and the discover reply alike, so a field added here becomes
 * required in both.
 */
const protectedResource = {
  resource: address,
  resourceMetadataUrl: address,
  scopes,
  callbackUrl: address,
  clientMetadataUrl: address,
};
const previewed = { ...protectedResource, authorizationServers: distinct(address, 8, 1) };

/** A bare origin is the same with and without its "/". */
function canonicalIdentityUrl(text: string): string {
  const url = new URL(text);
  // Parsing gives a bare origin the path "/", and url.origin leaves it off again. Any other path
  // is kept as written, so /mcp and /mcp/ remain different identities. Credentials and fragments,
  // which origin would drop, were already refused by safeUrl.
  return url.pathname === '/' && url.search === '' ? url.origin : url.href;
}

const previewDiscovery = edgeOperation({
  name: 'previewDiscovery',
  command: z.strictObject({
    organizationId: UuidSchema,
    resource: address,
    issuer: address.nullable(),
    protocolVersion,
    requiredGrant: grantType.exclude(['refresh_token']),
  }),
  reply: z.discriminatedUnion('status', [
    z.strictObject({ status: z.literal('issuer_selection_required'), ...previewed }),
    z.strictObject({
      status: z.literal('ready'),
      ...previewed,
      ...offered,
      registrationEndpoint: address.nullable(),
    }),
  ]),
  // Ties the preview to the question. Asking about a resource at /mcp accepts a reply that names
  // the same /mcp or the bare origin, but not one that names /other.
  answers: (reply, { resource, issuer }) => {
    // A server may state its whole origin as what it protects.
    const asked = [canonicalIdentityUrl(resource), new URL(resource).origin];
    if (!asked.includes(canonicalIdentityUrl(reply.resource))) invalidRow('Invalid OAuth resource binding');
    // The issuer is compared only if the caller chose one and the reply is ready, because the
    // issuer_selection_required reply has no issuer field, only the list to choose from.
    return (
      issuer === null ||
      reply.status !== 'ready' ||
      canonicalIdentityUrl(reply.issuer) === canonicalIdentityUrl(issuer)
    );
  },
});

const discover = edgeOperation({
  name: 'discover',
  command: z.strictObject({ organizationId: UuidSchema, serverId: UuidSchema }),
  reply: z.strictObject({
    ...protectedResource,
    ...offered,
    serverId: UuidSchema,
    serverRevision: positiveRevision,
    activeRevision: positiveRevision,
    activeDefinitionHash: ContentHashSchema,
  }),
  // The server id is the only part of the command that this reply repeats, so it is all that can
  // be compared.
  answers: (reply, command) => reply.serverId === command.serverId,
});

const microsoftPlatformApp = edgeOperation({
  name: 'microsoftPlatformApp',
  command: z.strictObject({ organizationId: UuidSchema }),
  reply: z.strictObject({
    clientId: z
      .string()
      .regex(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
      .nullable(),
  }),
});

const server = { organizationId: UuidSchema, serverId: UuidSchema, idempotencyKey: UuidSchema };
const clientId = lineOfText(512);
const clientName = lineOfText(160);

/**
 * Creates or updates an OAuth client. The first refinement ties the two cases to the revision: a
 * null oauthClientId needs expectedRevision 0, and an existing id needs a revision above 0, so an
 * id with revision 0 is refused before anything is sent.
 */
const registerClient = edgeOperation({
  name: 'registerClient',
  command: z
    .strictObject({
      ...server,
      /** Null to register a new client. */
      oauthClientId: uuidOrNull,
      expectedRevision: wholeCount,
      registrationMode,
      clientId: clientId.nullable(),
      clientName,
      tokenEndpointAuthMethod: authenticationMethod.nullable(),
      clientSecret: z
        .string()
        .max(65_536)
        .regex(/^[ -~]+$/)
        .nullable(),
      tenantId: UuidSchema.exactOptional(),
      microsoftPlatformApp: z.literal(true).exactOptional(),
    })
    .refine(({ oauthClientId, expectedRevision }) => (oauthClientId === null) === (expectedRevision === 0))
    .refine((client) => {
      // Decides which credentials may accompany a registration. Only a pre_registered client
      // without the microsoftPlatformApp flag brings its own; in all other cases the client id,
      // method and secret must be null. The flag additionally requires pre_registered mode and no
      // tenantId.
      const { clientSecret: secret, tokenEndpointAuthMethod: method } = client;
      const isPreRegistered = client.registrationMode === 'pre_registered';
      if (client.microsoftPlatformApp || !isPreRegistered) {
        const isUnset = client.clientId === null && method === null && secret === null;
        return (
          isUnset && (!client.microsoftPlatformApp || (isPreRegistered && client.tenantId === undefined))
        );
      }
      // The secret must be missing exactly when the method is 'none'. For example,
      // client_secret_basic with a null secret compares true with false and is refused, as is
      // 'none' with a secret.
      return client.clientId !== null && method !== null && (secret === null) === (method === 'none');
    }),
  reply: z.strictObject({
    id: UuidSchema,
    organizationId: UuidSchema,
    serverId: UuidSchema,
    registrationMode,
    issuer: address,
    clientId,
    clientName,
    tokenEndpointAuthMethod: authenticationMethod,
    redirectUris: distinct(address, 8, 1),
    registrationMetadata: z.unknown(),
    credentialPresent: z.boolean(),
    status: z.enum(['active', 'disabled']),
    revision: positiveRevision,
    createdAt: timestamp,
    updatedAt: timestamp,
    replayed: z.boolean(),
  }),
  // For a new client the reply's id is compared with itself and so passes, since the caller could
  // not know it; for an update it must equal the id that was sent.
  answers: (reply, command) =>
    reply.organizationId === command.organizationId &&
    reply.serverId === command.serverId &&
    reply.registrationMode === command.registrationMode &&
    reply.id === (command.oauthClientId ?? reply.id),
});

/**
 * Common to both ways of connecting. The owner variants are strict, so a shared connection that
 * also carries a userId is refused.
 */
const connection = {
  ...server,
  oauthClientId: UuidSchema,
  owner: z.discriminatedUnion('mode', [
    z.strictObject({ mode: z.literal('shared_connection') }),
    z.strictObject({ mode: z.literal('user_connection'), userId: UuidSchema }),
  ]),
  externalAccountLabel: lineOfText(256).nullable(),
  requestedScopes: scopes,
};

const startAuthorization = edgeOperation({
  name: 'startAuthorization',
  command: z.strictObject({
    ...connection,
    /** Which build of the desktop the provider sends the member back to. */
    desktopTarget: z.enum(['release', 'staging']).exactOptional(),
    reconnect: z
      .strictObject({ connectionId: UuidSchema, expectedRevision: positiveRevision })
      .exactOptional(),
  }),
  reply: z.strictObject({
    sessionId: UuidSchema,
    connectionId: UuidSchema,
    connectionRevision: positiveRevision,
    authorizationUrl: safeUrl(8192),
    expiresAt: timestamp,
  }),
  // Without reconnect any connection id is accepted; with it, the reply must concern that same
  // connection.
  answers: (reply, { reconnect }) => reply.connectionId === (reconnect?.connectionId ?? reply.connectionId),
});

/**
 * A reply may carry no verification in either status. If it does carry one, the status must be
 * 'ready', the tools must pass hasDistinctTools, and the protocol version named in the refinement
 * is accepted only over streamable_http.
 */
const establishClientCredentials = edgeOperation({
  name: 'establishClientCredentials',
  command: z.strictObject(connection),
  reply: z
    .strictObject({
      connectionId: UuidSchema,
      connectionRevision: positiveRevision,
      connectionStatus: z.enum(['error', 'ready']),
      scopes,
      expiresAt: timestamp.nullable(),
      replayed: z.boolean(),
      verification: z.strictObject(verifiedTools).nullable(),
    })
    .refine(
      ({ verification, connectionStatus }) =>
        verification === null ||
        (connectionStatus === 'ready' &&
          hasDistinctTools(verification) &&
          (verification.protocolVersion !== '2026-07-28' || verification.transport === 'streamable_http')),
    ),
});

/** How connectors are signed in to. The cloud does it; this computer only opens the provider's page. */
export class McpOAuthRepository {
  readonly #transport: RepositoryTransport;
  /**
   * The transport is passed as a function because field initializers run before the constructor
   * body, when #transport is still undefined. This field must also stay above the operations
   * below, which call it while they are being initialized.
   */
  readonly #command = edgeOperationsOver(() => this.#transport, OAUTH_SERVICE);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly previewDiscovery = this.#command(previewDiscovery);
  readonly startAuthorization = this.#command(startAuthorization);
  readonly establishClientCredentials = this.#command(establishClientCredentials);
  readonly #discover = this.#command(discover);
  readonly #microsoftPlatformApp = this.#command(microsoftPlatformApp);
  readonly #registerClient = this.#command(registerClient);

  discover(organizationId: string, serverId: string, signal?: AbortSignal) {
    return this.#discover({ organizationId, serverId }, signal);
  }

  microsoftPlatformApp(organizationId: string, signal?: AbortSignal) {
    return this.#microsoftPlatformApp({ organizationId }, signal);
  }

  /**
   * The reply schema leaves registrationMetadata unknown, so it is narrowed to a JSON object here,
   * after the reply has come back. Metadata of another shape therefore fails the call even though
   * the server has already answered.
   */
  async registerClient(input: z.input<typeof registerClient.command>, signal?: AbortSignal) {
    const client = await this.#registerClient(input, signal);
    const metadata = asJsonObject(client.registrationMetadata, 'OAuth client registration metadata');
    return { ...client, registrationMetadata: metadata };
  }
}
