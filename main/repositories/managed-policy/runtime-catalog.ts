/*
 * Turns an unknown reply into a runtime catalogue in three steps: the schemas check each value's
 * shape, isConsistent checks how the lists fit together, and mapCatalog evens out the differences
 * between schema versions. The order matters, because the consistency check relies on parsed
 * values and on telling an absent key from a null one, a difference that the mapping erases. A
 * failure in the first two steps throws an error whose code names the step or the place.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { isSupportedProviderRoute, providerRouteFields } from '../../contracts/agents/provider-routes.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { absoluteUrl } from '../../contracts/values/text-forms.ts';
import { backendKey, positiveRevision, uuidOrNull, wholeCount } from '../shared/row-schemas.ts';
import { asJsonObject } from '../shared/row-values.ts';

/**
 * Applies to each list separately: a catalogue may hold 500 remote and 500 local servers. OAuth
 * clients and connection states share the limit.
 */
const MAX_SERVERS = 500;
const MAX_MODELS = 200;
const MAX_CODE_LENGTH = 120;

const url = absoluteUrl(2048);
const displayName = z.string().min(1).max(160);
const description = z.string().max(8192);
/**
 * Five is also the number of different values, so a list without repeats always fits.
 */
const modalities = z
  .array(z.enum(['audio', 'image', 'pdf', 'text', 'video']))
  .min(1)
  .max(5);

/**
 * Shared by both kinds of model. A missing context limit is refused, while the output limit and
 * tool support may be null.
 */
const modelFields = {
  upstreamModelId: z.string().min(1).max(256),
  displayName,
  inputModalities: modalities,
  outputModalities: modalities,
  contextTokenLimit: positiveRevision,
  outputTokenLimit: positiveRevision.nullable(),
  supportsTools: z.boolean().nullable(),
};

const runtimeModelSchema = z
  .strictObject({
    id: UuidSchema,
    organizationId: uuidOrNull,
    providerId: UuidSchema,
    providerKey: backendKey,
    ...providerRouteFields,
    ...modelFields,
  })
  .refine(isSupportedProviderRoute, 'Unsupported runtime provider route.');

/**
 * Unlike a runtime model, a plan model must belong to an organization and can't have a base URL.
 * The refinement compares two yes-or-no answers, which covers both pairs: claude-plan with openai
 * gives true and false and is refused, chatgpt-plan with openai gives false twice and passes.
 */
const runtimePlanModelSchema = z
  .strictObject({
    id: UuidSchema,
    organizationId: UuidSchema,
    providerId: UuidSchema,
    providerKey: z.enum(['claude-plan', 'chatgpt-plan']),
    providerKind: z.enum(['anthropic', 'openai']),
    authenticationMode: z.literal('subscription'),
    baseUrl: z.null(),
    ...modelFields,
  })
  .refine(
    (model) => (model.providerKey === 'claude-plan') === (model.providerKind === 'anthropic'),
    'Unsupported plan provider route.',
  );

const authentication = z.enum([
  'basic',
  'none',
  'oauth_authorization_code_pkce',
  'oauth_client_credentials',
  'static_api_key',
  'static_bearer',
]);

/**
 * The manifest is left unknown here and first examined in mapCatalog. An absent iconAsset becomes
 * null, whereas the other nullable fields must be present. A gateway route id has at most 160
 * characters: one letter or digit, then up to 159 more.
 */
const runtimeServerSchema = z.strictObject({
  id: UuidSchema,
  organizationId: uuidOrNull,
  serverKey: backendKey,
  displayName,
  description,
  sourceKind: z.enum(['api_adapter', 'api_connector', 'remote', 'ostrel_product']),
  gatewayRouteId: z
    .string()
    .regex(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,159}$/)
    .nullable(),
  faviconBaseUrl: url.nullable(),
  iconAsset: z.string().max(96).nullable().default(null),
  authenticationStrategies: z.array(authentication).min(1).max(6),
  activeRevision: positiveRevision,
  activeToolManifest: z.unknown(),
  requestTimeoutMs: z.int().min(1000).max(400_000).nullable(),
});

/**
 * Differs from the remote list: no OAuth strategies, but windows in addition.
 */
const localAuthentication = z.enum(['basic', 'none', 'static_api_key', 'static_bearer', 'windows']);

/**
 * With exactOptional, sharedLogin may be left out but not be given as undefined. isConsistent
 * needs that distinction, since an absent key belongs to versions before 8 and null to version 8.
 * A shared login with the strategy none is refused.
 */
const runtimeLocalServerSchema = z.strictObject({
  id: UuidSchema,
  organizationId: UuidSchema,
  serverKey: backendKey,
  displayName,
  description,
  sourceKind: z.enum(['api_connector', 'remote']),
  authenticationStrategies: z.array(localAuthentication).min(1).max(5),
  activeRevision: positiveRevision,
  activeSourceDefinition: z.record(z.string(), z.unknown()),
  activeToolManifest: z.unknown(),
  /** Names the login that members share, never the login itself. */
  sharedLogin: z
    .strictObject({ version: UuidSchema, authenticationStrategy: localAuthentication.exclude(['none']) })
    .nullable()
    .exactOptional(),
});

const runtimeOAuthClientSchema = z.strictObject({
  id: UuidSchema,
  serverId: UuidSchema,
  clientName: displayName,
});

const runtimeConnectionStateSchema = z.strictObject({
  serverId: UuidSchema,
  status: z.enum(['authorizing', 'available', 'connected', 'error']),
  ownerMode: z.enum(['none', 'shared_connection', 'user_connection']).nullable(),
  authenticationStrategy: authentication.nullable(),
  accountLabel: z.string().max(256).nullable(),
  personalConnectionId: uuidOrNull,
  personalConnectionRevision: positiveRevision.nullable(),
  problem: z.enum(['ambiguous', 'connection_error']).nullable(),
});

/**
 * The lists added by later versions are optional here because one schema reads versions 5 to 8.
 * Which of them must be present for a given version is settled in isConsistent, so a new version
 * needs a change in both places.
 */
const runtimeCatalogSchema = z.strictObject({
  schemaVersion: z.literal([5, 6, 7, 8]),
  localMcpServers: z.array(runtimeLocalServerSchema).max(MAX_SERVERS).exactOptional(),
  planModels: z.array(runtimePlanModelSchema).max(MAX_MODELS).exactOptional(),
  policyPermissions: z
    .strictObject({
      mcpServerIds: z.array(UuidSchema).max(MAX_SERVERS),
      mcpToolIds: z.array(UuidSchema).max(5000),
    })
    .exactOptional(),
  organizationId: UuidSchema,
  userId: UuidSchema,
  managedConfigurationRevision: positiveRevision,
  sourcePolicyEpoch: wholeCount,
  models: z.array(runtimeModelSchema).max(MAX_MODELS),
  mcpServers: z.array(runtimeServerSchema).max(MAX_SERVERS),
  oauthClients: z.array(runtimeOAuthClientSchema).max(MAX_SERVERS),
  connectionStates: z.array(runtimeConnectionStateSchema).max(MAX_SERVERS),
});
type CatalogReply = z.infer<typeof runtimeCatalogSchema>;

/** A catalogue that cannot be accepted. Its code says why, for diagnostics; its message is always the same. */
export class GovernedRuntimeCatalogResponseError extends TypeError {
  override readonly name = 'GovernedRuntimeCatalogResponseError';
  readonly code: string;

  /**
   * Without a cause, no options are passed, so the error has no cause property at all instead of
   * one holding undefined.
   */
  constructor(code: string, cause?: unknown) {
    super('Governed runtime catalog response is invalid.', cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

/**
 * Derived from the mapping, so a change to what mapCatalog returns changes this exported type as
 * well.
 */
export type GovernedRuntimeCatalog = ReturnType<typeof mapCatalog>;

/** Everything that the organization's runtime may use, or nothing: half a catalogue would look like a policy. */
export function parseRuntimeCatalog(value: unknown): GovernedRuntimeCatalog {
  const catalog = parseReply(value);
  if (!isConsistent(catalog)) throw new GovernedRuntimeCatalogResponseError('runtime_catalog_inconsistent');
  try {
    return mapCatalog(catalog);
  } catch (error) {
    // A CloudSupabaseError already carries its own meaning and passes unchanged. Other errors are
    // wrapped and kept as the cause.
    if (error instanceof CloudSupabaseError) throw error;
    throw new GovernedRuntimeCatalogResponseError('runtime_catalog_mapping_failed', error);
  }
}

function parseReply(value: unknown): CatalogReply {
  let result: ReturnType<typeof runtimeCatalogSchema.safeParse>;
  // safeParse reports bad data in its result; the catch is for an exception raised while parsing,
  // for instance inside a refinement.
  try {
    result = runtimeCatalogSchema.safeParse(value);
  } catch (cause) {
    throw new GovernedRuntimeCatalogResponseError('runtime_catalog_schema_parser_failed', cause);
  }
  if (result.success) return result.data;
  // Only the first issue goes into the code, as path and kind without the offending value. A null
  // context limit on the second model gives
  // runtime_catalog_schema_invalid-models-1-contextTokenLimit-invalid_type. An unknown top-level
  // key has an empty path, hence root.
  const [issue] = result.error.issues;
  const place = issue?.path.map(String).join('-') || 'root';
  const code = `runtime_catalog_schema_invalid-${place}-${issue?.code}`;
  throw new GovernedRuntimeCatalogResponseError(code.slice(0, MAX_CODE_LENGTH));
}

function isConsistent(catalog: CatalogReply): boolean {
  const { schemaVersion: version, models, mcpServers, oauthClients, connectionStates } = catalog;
  const { localMcpServers, planModels } = catalog;
  // A set drops repeats, so comparing its size with the list's length below reveals duplicate
  // servers.
  const serverIds = new Set(mcpServers.map(({ id }) => id));
  const localIds = localMcpServers?.map(({ id }) => id) ?? [];
  // The version comparison binds tighter than ===, so each of the first lines demands presence
  // from that version on and absence before it. Version 6, for example, needs localMcpServers,
  // forbids planModels and allows no sharedLogin key. The last three conditions only work
  // together: distinct states, as many as servers, each for a known server, mean exactly one state
  // per remote server.
  return (
    (localMcpServers !== undefined) === version >= 6 &&
    (planModels !== undefined) === version >= 7 &&
    (localMcpServers ?? []).every(({ sharedLogin }) => (sharedLogin !== undefined) === version >= 8) &&
    !hasDuplicates([...models, ...(planModels ?? [])].map(({ id }) => id)) &&
    (planModels ?? []).every(({ organizationId }) => organizationId === catalog.organizationId) &&
    !hasDuplicates(localIds) &&
    !localIds.some((id) => serverIds.has(id)) &&
    hasConsistentProviderRoutes(models) &&
    serverIds.size === mcpServers.length &&
    !hasDuplicates(oauthClients.map(({ id }) => id)) &&
    oauthClients.every(({ serverId }) => serverIds.has(serverId)) &&
    !hasDuplicates(connectionStates.map(({ serverId }) => serverId)) &&
    connectionStates.length === mcpServers.length &&
    connectionStates.every(({ serverId }) => serverIds.has(serverId))
  );
}

/** One provider is reached in one way, by whichever of its two names it is known. */
function hasConsistentProviderRoutes(models: CatalogReply['models']): boolean {
  // Holds the first route seen for each provider key and each provider id. The prefixes keep a key
  // from being mistaken for an id with the same text.
  const routes = new Map<string, string>();
  return models.every((model) => {
    const { authenticationMode, baseUrl, providerId, providerKey, providerKind } = model;
    // The route contains the key and the id themselves, so one key used with two ids is caught
    // too. JSON keeps a null base URL distinct from the text "null".
    const route = JSON.stringify([authenticationMode, baseUrl, providerId, providerKey, providerKind]);
    return [`key ${providerKey}`, `id ${providerId}`].every((provider) => {
      // The first model to name a provider sets its route, and later ones must match it. If a
      // model has a null base URL and the next has the same provider but another address, the
      // stored route differs and the whole check is false.
      const known = routes.get(provider) ?? route;
      routes.set(provider, known);
      return known === route;
    });
  });
}

/**
 * Missing lists become empty and a missing sharedLogin becomes null, so readers need not look at
 * schemaVersion for them. policyPermissions gets no such default and may still be absent. The
 * mapped mcpServers must come after the spread, or the unchecked manifests would replace the
 * checked ones.
 */
function mapCatalog({ localMcpServers = [], planModels = [], ...catalog }: CatalogReply) {
  return {
    ...catalog,
    planModels,
    localMcpServers: localMcpServers.map((server) => ({
      ...server,
      sharedLogin: server.sharedLogin ?? null,
      activeSourceDefinition: asJsonObject(
        server.activeSourceDefinition,
        'runtime local connector definition',
      ),
      activeToolManifest: asJsonObject(server.activeToolManifest, 'runtime local connector tool manifest'),
    })),
    mcpServers: catalog.mcpServers.map((server) => ({
      ...server,
      activeToolManifest: asJsonObject(server.activeToolManifest, 'runtime MCP tool manifest'),
    })),
  };
}
