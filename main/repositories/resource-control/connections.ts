/*
 * Describes the operations that create, change, delete and inspect integration connections and MCP
 * OAuth clients, and the one that checks cloud destinations. Each description pairs a strict
 * command schema with a strict reply schema and an answers predicate that ties the reply to the
 * command by ids, revision or order. Reply schemas carry metadata such as credentialPresent but
 * have no field for a secret, so a reply with an extra key fails to parse. secretConnectionCommand
 * turns the caller-friendly input into the flat command for creating a connection.
 */
import { z } from 'zod';
import { areDistinct } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { boundedSecret, distinct, edgeOperation, timestamp } from '../shared/edge-operations.ts';
import { positiveRevision, uuidOrNull } from '../shared/row-schemas.ts';
import { toolName } from './remote-mcp.ts';
import { connectionStrategy, SECRET_KINDS, staticSecretSchema, type StaticSecret } from './static-secrets.ts';

const ownerMode = z.enum(['user_connection', 'shared_connection']);

const identified = { organizationId: UuidSchema, idempotencyKey: UuidSchema };
/**
 * Changes to an existing connection name the revision the caller last saw as well as the
 * connection itself. Put and delete share this shape, and put adds the secret.
 */
const connection = { ...identified, connectionId: UuidSchema, expectedRevision: positiveRevision };
const oauthClient = { ...identified, oauthClientId: UuidSchema, expectedRevision: positiveRevision };

const integrationMetadataSchema = z.strictObject({
  id: UuidSchema,
  organizationId: UuidSchema,
  serverId: UuidSchema,
  ownerMode,
  ownerUserId: uuidOrNull,
  authenticationStrategy: connectionStrategy,
  status: z.enum(['disconnected', 'error', 'ready', 'revoked']),
  credentialPresent: z.boolean(),
  lastCheckedAt: timestamp.nullable(),
  revision: positiveRevision,
  replayed: z.boolean(),
});

/**
 * Lower-case words joined by single separators: "files.read" and "repo:read-all" pass, while
 * "files..read", "Files" and a trailing colon fail. The empty string fails too.
 */
const scope = z
  .string()
  .max(160)
  .regex(/^[a-z0-9]+(?:[._:-][a-z0-9]+)*$/);

/**
 * Two rules span several fields. The secret's kind must be the one SECRET_KINDS gives for the
 * chosen strategy, and ownerUserId must be set exactly when the mode is user_connection. A shared
 * connection with a null user gives false === false and passes; a shared connection with a user id
 * gives false === true and fails.
 */
export const createIntegrationConnectionWithSecret = edgeOperation({
  name: 'createIntegrationConnectionWithSecret',
  command: z
    .strictObject({
      ...identified,
      serverId: UuidSchema,
      ownerMode,
      ownerUserId: uuidOrNull,
      authenticationStrategy: connectionStrategy,
      externalAccountLabel: z.string().max(256).nullable(),
      scopes: distinct(scope, 256),
      secret: staticSecretSchema,
    })
    .refine(
      (command) =>
        command.secret.kind === SECRET_KINDS[command.authenticationStrategy] &&
        (command.ownerMode === 'user_connection') === (command.ownerUserId !== null),
    ),
  reply: integrationMetadataSchema,
  // The command has no connection id to compare, because the connection does not exist yet, so the
  // organization and server identify the reply.
  answers: (reply, command) =>
    reply.organizationId === command.organizationId && reply.serverId === command.serverId,
});

/** A connector's account with a login that its owner typed in. */
export interface NewSecretConnection {
  readonly organizationId: string;
  readonly serverId: string;
  /**
   * The union lets only a user connection carry a userId, so the pairing that the command schema
   * checks at run time already holds in the types.
   */
  readonly owner:
    | { readonly mode: 'shared_connection' }
    | { readonly mode: 'user_connection'; readonly userId: string };
  readonly authenticationStrategy: keyof typeof SECRET_KINDS;
  readonly externalAccountLabel: string | null;
  readonly scopes: readonly string[];
  readonly idempotencyKey: string;
  readonly secret: StaticSecret;
}

/**
 * Fields are copied by name, so a stray property on the input cannot reach the strict command
 * schema and make it fail. Scopes are spread into a new array, which leaves the caller's readonly
 * list untouched.
 */
export function secretConnectionCommand(input: NewSecretConnection) {
  const { owner } = input;
  return {
    organizationId: input.organizationId,
    serverId: input.serverId,
    authenticationStrategy: input.authenticationStrategy,
    externalAccountLabel: input.externalAccountLabel,
    scopes: [...input.scopes],
    idempotencyKey: input.idempotencyKey,
    secret: input.secret,
    ownerMode: owner.mode,
    ownerUserId: owner.mode === 'user_connection' ? owner.userId : null,
  };
}

interface Identity {
  readonly id: string;
  readonly organizationId: string;
}

/**
 * Both ids must match, so metadata for another connection in the same organization is not taken as
 * the answer.
 */
function isConnection(
  reply: Identity,
  command: { readonly organizationId: string; readonly connectionId: string },
) {
  return reply.organizationId === command.organizationId && reply.id === command.connectionId;
}

function isOAuthClient(
  reply: Identity,
  command: { readonly organizationId: string; readonly oauthClientId: string },
) {
  return reply.organizationId === command.organizationId && reply.id === command.oauthClientId;
}

export const putIntegrationConnectionCredential = edgeOperation({
  name: 'putIntegrationConnectionCredential',
  command: z.strictObject({ ...connection, secret: staticSecretSchema }),
  reply: integrationMetadataSchema,
  answers: isConnection,
});

export const deleteIntegrationConnectionCredential = edgeOperation({
  name: 'deleteIntegrationConnectionCredential',
  command: z.strictObject(connection),
  reply: integrationMetadataSchema,
  answers: isConnection,
});

/**
 * Unlike connection metadata, this includes the public clientId. The client secret has no field
 * here; credentialPresent is the only sign of it.
 */
const oauthClientMetadataSchema = z.strictObject({
  id: UuidSchema,
  organizationId: UuidSchema,
  serverId: UuidSchema,
  clientId: z.string().min(1).max(512),
  tokenEndpointAuthMethod: z.string().regex(/^[a-z0-9_]{1,96}$/),
  status: z.enum(['active', 'disabled']),
  credentialPresent: z.boolean(),
  revision: positiveRevision,
  replayed: z.boolean(),
});

export const putMcpOAuthClientCredential = edgeOperation({
  name: 'putMcpOAuthClientCredential',
  command: z.strictObject({ ...oauthClient, secret: boundedSecret(65_536) }),
  reply: oauthClientMetadataSchema,
  answers: isOAuthClient,
});

export const deleteMcpOAuthClientCredential = edgeOperation({
  name: 'deleteMcpOAuthClientCredential',
  command: z.strictObject(oauthClient),
  reply: oauthClientMetadataSchema,
  answers: isOAuthClient,
});

/**
 * Sends no idempotency key, unlike the operations that change something. Tool names in the reply
 * must be distinct, so a name picks out one tool.
 */
export const loadConnectionTools = edgeOperation({
  name: 'loadConnectionTools',
  command: z.strictObject({
    organizationId: UuidSchema,
    connectionId: UuidSchema,
    expectedRevision: positiveRevision,
  }),
  reply: z
    .strictObject({
      connectionId: UuidSchema,
      connectionRevision: positiveRevision,
      tools: z.array(z.strictObject({ name: toolName, description: z.string().max(4096) })).max(256),
    })
    .refine(({ tools }) => areDistinct(tools.map(({ name }) => name))),
  // The revision must equal the expected one exactly. If the caller asks at revision 4 and the
  // reply describes revision 5, it does not count as an answer, so tools are not shown against a
  // connection state the caller has not seen.
  answers: (reply, command) =>
    reply.connectionId === command.connectionId && reply.connectionRevision === command.expectedRevision,
});

/** Exactly as a parser writes it, so that one origin has one text. */
const origin = z
  .string()
  .max(2048)
  .refine((text) => /^https?:/.test(text) && URL.parse(text)?.origin === text);

/**
 * An origin must equal its own parsed form, so a trailing slash, an upper-case host or a
 * spelled-out default port is refused. URL.parse gives null for malformed text, which then fails
 * the comparison instead of throwing.
 */
export const checkCloudDestinations = edgeOperation({
  name: 'checkCloudDestinations',
  command: z.strictObject({ organizationId: UuidSchema, origins: distinct(origin, 16, 1) }),
  reply: z.strictObject({
    schemaVersion: z.literal(1),
    destinations: z.array(z.strictObject({ origin: z.string().max(2048), public: z.boolean() })).max(16),
  }),
  // Results are matched by position. For origins [a, b], a reply of [b, a] or just [a] is refused,
  // so a caller can pair the two lists by index.
  answers: ({ destinations }, { origins }) =>
    destinations.length === origins.length &&
    destinations.every((destination, index) => destination.origin === origins[index]),
});
