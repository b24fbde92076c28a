/*
 * Declares three edge operations for connecting remote MCP servers and reads the stored OAuth
 * clients of an organization page by page. An operation is only a description: once bound to a
 * transport, its command is parsed before anything is sent, the reply is parsed next, and
 * `answers` last compares the two. A rule broken in the command therefore stops the call, while
 * one broken in the reply or in `answers` ends in the service's invalid-reply failure. The client
 * list goes through paged table reads instead.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { named } from '../../contracts/values/field-kit.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { absoluteUrl, ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { OAUTH_CLIENT_COLUMNS } from '../shared/columns.ts';
import { edgeOperation } from '../shared/edge-operations.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { column, rowMapper } from '../shared/row-mapper.ts';
import { jsonObject, positiveRevision } from '../shared/row-schemas.ts';
import {
  asJsonObject,
  asRevision,
  asText,
  asTextList,
  asTextOrNull,
  asTimestamp,
  invalidRow,
  optionalPositiveInteger,
} from '../shared/row-values.ts';
import { SECRET_KINDS, staticSecretSchema } from './static-secrets.ts';
import { equals, selectByIds } from '../shared/reads.ts';

/**
 * The first character must be a letter or digit and up to 159 more may follow, so a name has 1 to
 * 160 characters.
 */
export const toolName = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,159}$/);
export const protocolVersion = z.enum(['2025-11-25', '2026-07-28']);
export const mcpTransport = z.enum(['legacy_sse', 'streamable_http']);
export const REGISTRATION_MODES = ['pre_registered', 'client_id_metadata_document', 'dynamic'] as const;

const httpsEndpoint = absoluteUrl(2048).refine((text) => text.startsWith('https://'));

/** What a remote server said when it was tried out. */
export const verifiedTools = {
  protocolVersion,
  transport: mcpTransport,
  serverName: z.string().min(1).max(160).nullable(),
  serverVersion: z.string().min(1).max(80).nullable(),
  toolCount: z.int().min(0).max(256),
  tools: z
    .array(
      z.strictObject({
        id: UuidSchema,
        name: toolName,
        schemaDigest: ContentHashSchema,
        description: z.string().max(4096).exactOptional(),
        inputSchema: jsonObject.exactOptional(),
        outputSchema: jsonObject.exactOptional(),
        annotations: jsonObject.exactOptional(),
        title: z.string().max(256).exactOptional(),
      }),
    )
    .max(256),
  warnings: z.array(z.string().min(1).max(320)).max(16),
};

/**
 * The stated count, the list length, the distinct names and the distinct ids must all be the same
 * number. Two tools that share a name with `toolCount` 2 give a set of size 1 and fail; a count of
 * 0 with an empty list passes.
 */
export function hasDistinctTools({ toolCount, tools }: z.infer<z.ZodObject<typeof verifiedTools>>): boolean {
  return (
    toolCount === tools.length &&
    new Set(tools.map(({ name }) => name)).size === toolCount &&
    new Set(tools.map(({ id }) => id)).size === toolCount
  );
}

/**
 * A result has one of two shapes. `verified` needs `protocolVerified`; `authorization_required`
 * needs it false, with a verified OAuth contract and no tools, since a count of 0 also forces an
 * empty list through `hasDistinctTools`.
 */
const remoteMcpPreflightSchema = z
  .strictObject({
    ...verifiedTools,
    schemaVersion: z.literal(1),
    status: z.enum(['authorization_required', 'verified']),
    protocolVerified: z.boolean(),
    authenticationRequirement: z.enum(['none', 'oauth', 'static']),
    oauthContractVerified: z.boolean(),
  })
  .refine(hasDistinctTools)
  .refine((result) =>
    result.status === 'verified'
      ? result.protocolVerified
      : !result.protocolVerified &&
        result.oauthContractVerified &&
        result.authenticationRequirement === 'oauth' &&
        result.toolCount === 0,
  );

/**
 * `verification` is present exactly when `authentication` is `none`, and must then be `verified`
 * for the same protocol version. For `oauth` and `unknown` it has to be null.
 */
export const discoverRemoteMcp = edgeOperation({
  name: 'discoverRemoteMcp',
  command: z.strictObject({ organizationId: UuidSchema, endpoint: httpsEndpoint }),
  reply: z
    .strictObject({
      endpoint: absoluteUrl(2048),
      protocolVersion,
      authentication: z.enum(['none', 'oauth', 'unknown']),
      serverName: z.string().max(160).nullable(),
      oauthResource: absoluteUrl(2048).nullable(),
      verification: remoteMcpPreflightSchema.nullable(),
    })
    .refine(
      ({ authentication, verification, protocolVersion: version }) =>
        (authentication === 'none') === (verification !== null) &&
        (verification === null ||
          (verification.status === 'verified' && verification.protocolVersion === version)),
    )
    .refine(({ authentication, endpoint, oauthResource }) => {
      // `oauth` without a resource fails here, as does a resource without `oauth`; only the pair
      // of neither passes. What goes on below is `oauth` with a resource.
      if (authentication !== 'oauth' || oauthResource === null) {
        return authentication !== 'oauth' && oauthResource === null;
      }
      // This rule is also asked about addresses that their own rule has refused.
      const found = URL.parse(endpoint);
      // The resource is either the bare origin, without a closing slash, or the endpoint itself
      // after normalization. `URL.parse` gives null for unreadable text, so this ends in a
      // comparison and not in an exception.
      return oauthResource === found?.origin || URL.parse(oauthResource)?.href === found?.href;
    }),
  // The server may be found at the address asked for or, if that had neither path nor query, at
  // `/mcp` on the same origin. Asked for `/v1`, a reply naming `/mcp` is refused. Since commands
  // take https only, a plain http endpoint cannot match either.
  answers: (reply, command) => {
    const asked = new URL(command.endpoint);
    const found = new URL(reply.endpoint).href;
    const isBare = asked.pathname === '/' && asked.search === '';
    return found === asked.href || (isBare && found === `${asked.origin}/mcp`);
  },
});

/**
 * Feeds both the accepted strategies and `requirementOf`, so that a strategy added here is at once
 * accepted and treated as OAuth.
 */
const OAUTH_STRATEGIES = ['oauth_authorization_code_pkce', 'oauth_client_credentials'] as const;
const preflightStrategy = z.enum([
  'none',
  ...OAUTH_STRATEGIES,
  ...(Object.keys(SECRET_KINDS) as (keyof typeof SECRET_KINDS)[]),
]);
type PreflightStrategy = z.infer<typeof preflightStrategy>;

/**
 * Whatever is neither `none` nor listed as OAuth counts as `static`: `basic` and `static_bearer`
 * both end there.
 */
function requirementOf(strategy: PreflightStrategy): 'none' | 'oauth' | 'static' {
  if (strategy === 'none') return 'none';
  return OAUTH_STRATEGIES.some((known) => known === strategy) ? 'oauth' : 'static';
}

export const preflightRemoteMcp = edgeOperation({
  name: 'preflightRemoteMcp',
  command: z
    .strictObject({
      organizationId: UuidSchema,
      idempotencyKey: UuidSchema,
      endpoint: httpsEndpoint,
      protocolVersion,
      transport: mcpTransport,
      authenticationStrategy: preflightStrategy,
      apiKeyHeader: z
        .string()
        .max(64)
        .regex(/^(?:api-key|x-[a-z0-9]+(?:-[a-z0-9]+)*)$/i)
        .nullable(),
      oauthIssuer: httpsEndpoint.nullable(),
      oauthResource: httpsEndpoint.exactOptional(),
      secret: staticSecretSchema.nullable(),
    })
    .refine(({ authenticationStrategy: strategy, secret, apiKeyHeader, oauthIssuer, ...command }) => {
      // `none` and the OAuth strategies have no entry, so their kind is null and the command must
      // carry no secret.
      const secretKind = Object.hasOwn(SECRET_KINDS, strategy)
        ? SECRET_KINDS[strategy as keyof typeof SECRET_KINDS]
        : null;
      // Each strategy fixes which fields are filled. `static_api_key` needs a secret of kind
      // `api_key` and a header name but a null issuer; an OAuth strategy needs the issuer alone.
      // The later protocol version goes with `streamable_http` only, the earlier one with either
      // transport.
      return (
        (secret?.kind ?? null) === secretKind &&
        (apiKeyHeader !== null) === (strategy === 'static_api_key') &&
        (oauthIssuer !== null) === (requirementOf(strategy) === 'oauth') &&
        (command.protocolVersion !== '2026-07-28' || command.transport === 'streamable_http')
      );
    }),
  reply: remoteMcpPreflightSchema,
  // A preflight with OAuth has to stop at `authorization_required`, without server name or
  // version; any other strategy must come back `verified`, with `oauthContractVerified` false.
  answers: (reply, command) => {
    const requirement = requirementOf(command.authenticationStrategy);
    const isOAuth = requirement === 'oauth';
    return (
      reply.protocolVersion === command.protocolVersion &&
      reply.transport === command.transport &&
      reply.authenticationRequirement === requirement &&
      reply.status === (isOAuth ? 'authorization_required' : 'verified') &&
      reply.oauthContractVerified === isOAuth &&
      (!isOAuth || (reply.serverName === null && reply.serverVersion === null))
    );
  },
});

export const completeRemoteMcpSetup = edgeOperation({
  name: 'completeRemoteMcpSetup',
  command: z.strictObject({
    organizationId: UuidSchema,
    idempotencyKey: UuidSchema,
    serverId: UuidSchema,
    expectedRevision: positiveRevision,
    displayName: z.string().trim().min(1).max(160),
    description: z.string().max(500),
  }),
  reply: z.strictObject({ serverId: UuidSchema, revision: positiveRevision }),
  // Only the server is compared. The new revision is checked for its form, not against
  // `expectedRevision`.
  answers: (reply, command) => reply.serverId === command.serverId,
});

const mapOAuthClient = rowMapper({
  clientId: asText,
  clientName: asTextOrNull,
  createdAt: asTimestamp,
  id: asText,
  issuer: asText,
  organizationId: asText,
  redirectUris: asTextList,
  registrationMetadata: named('OAuth client registration metadata', asJsonObject),
  revision: asRevision,
  // Returning the list's own entry narrows the type to the known modes. Any other value makes the
  // row unreadable.
  registrationMode: (value) =>
    REGISTRATION_MODES.find((mode) => mode === value) ??
    invalidRow('The credential service returned invalid metadata.'),
  serverId: column('mcp_server_id', asText),
  status: asText,
  tokenEndpointAuthMethod: asTextOrNull,
  updatedAt: asTimestamp,
});

/**
 * `deployedRevision` is absent, not null, on clients that were read without drafts.
 */
export interface McpOAuthClient extends ReturnType<typeof mapOAuthClient> {
  /** Of a draft: the revision that is in use, or null while none is. */
  readonly deployedRevision?: number | null;
}

/**
 * `includeDrafts` swaps the table that is read; drafts and live clients never share a page.
 */
export interface OAuthClientPage extends PageRequest {
  readonly includeDrafts: boolean;
}

export async function listMcpOAuthClients(
  transport: CloudTransport,
  organizationId: string,
  { includeDrafts, ...page }: OAuthClientPage,
  signal?: AbortSignal,
): Promise<Page<McpOAuthClient>> {
  const organization = equals('organization_id', organizationId);
  const { items, nextCursor } = await readPage(
    transport,
    {
      table: includeDrafts ? 'mcp_oauth_client_drafts' : 'mcp_oauth_clients',
      columns: OAUTH_CLIENT_COLUMNS,
      filters: [organization],
      orderColumn: 'updated_at',
      map: mapOAuthClient,
    },
    page,
    signal,
  );
  // The cursor is kept even without items: it comes from the last raw row, so a full page of
  // unreadable rows still leads on to the next.
  if (!includeDrafts || items.length === 0) return { items, nextCursor };
  const source = {
    table: 'credential_draft_bases',
    columns: ['id', 'deployed_draft_revision'],
    filters: [equals('kind', 'oauth'), organization],
    signal,
  };
  const ids = items.map(({ id }) => id);
  const bases = await selectByIds(transport, source, 'id', ids);
  // Looked up by id because a page of 200 is read in two batches, whose rows need not follow the
  // page's order.
  const deployed = new Map(
    bases.map((row) => [row['id'], optionalPositiveInteger(row['deployed_draft_revision'])]),
  );
  // A draft without a base row gets null, the same as one with nothing deployed.
  return {
    items: items.map((client) => ({ deployedRevision: deployed.get(client.id) ?? null, ...client })),
    nextCursor,
  };
}
