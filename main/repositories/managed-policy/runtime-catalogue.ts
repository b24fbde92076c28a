/*
 * Checks a runtime catalogue reply and turns it into one typed catalogue, or throws
 * GovernedRuntimeCatalogResponseError. parseRuntimeCatalog first checks the envelope, whose lists
 * hold unknown values, and readCatalogue then reads those lists entry by entry, so one bad entry
 * does not fail the envelope. Connection states are read before servers, because a server without
 * a readable state is refused; the ids of the servers that remain then filter the OAuth clients
 * and the states. isConsistent runs last, on what was read, and looks for contradictions within
 * and between the lists.
 */
import { z } from 'zod';
import { isSupportedProviderRoute, providerRouteFields } from '../../contracts/agents/provider-routes.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import { absoluteUrl } from '../../contracts/values/text-forms.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { backendKey, positiveRevision, uuidOrNull, wholeCount } from '../shared/row-schemas.ts';
import { asJsonObject } from '../shared/row-values.ts';

/**
 * OAuth clients and connection states share this limit. It belongs to the envelope, so a list of
 * 501 refuses the whole catalogue instead of losing its last entry.
 */
const MAX_SERVERS = 500;
const MAX_MODELS = 10_000;
const MAX_TOOLS = 100_000;
const MAX_CODE_LENGTH = 120;

const url = absoluteUrl(2048);
const displayName = z.string().min(1).max(160);
const description = z.string().max(8192);
const modalities = z
  .array(z.enum(['audio', 'image', 'pdf', 'text', 'video']))
  .min(1)
  .max(5);

const modelFields = {
  upstreamModelId: z.string().min(1).max(256),
  displayName,
  inputModalities: modalities,
  outputModalities: modalities,
  contextTokenLimit: positiveRevision,
  outputTokenLimit: positiveRevision.nullable(),
  supportsTools: z.boolean().nullable(),
};

/**
 * A field that is not listed here fails the strict object, which costs this one model and not the
 * catalogue.
 */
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
 * Both enums have two values, so one equality ties the pairs: claude-plan goes with anthropic, and
 * chatgpt-plan with openai. For claude-plan with openai it compares true with false, and the model
 * is refused.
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
 * The tool manifest stays unknown here because readCatalogue checks it afterwards with
 * asJsonObject. An absent iconAsset becomes null, while faviconBaseUrl, gatewayRouteId and
 * requestTimeoutMs must be sent, if only as null.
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

const localAuthentication = z.enum(['basic', 'none', 'static_api_key', 'static_bearer', 'windows']);

/**
 * An absent sharedLogin and a null one differ: readCatalogue demands the key from version 8 on and
 * refuses it before that, and only then turns absence into null.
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
 * Entries stay unknown so that a malformed one passes the envelope and is judged alone by
 * readList.
 */
const serverList = z.array(z.unknown()).max(MAX_SERVERS);
const modelList = z.array(z.unknown()).max(MAX_MODELS);

/** The catalogue around its entries, which are read one by one. */
const runtimeCatalogSchema = z.strictObject({
  schemaVersion: z.literal([5, 6, 7, 8]),
  localMcpServers: serverList.exactOptional(),
  planModels: modelList.exactOptional(),
  policyPermissions: z
    .strictObject({
      mcpServerIds: z.array(UuidSchema).max(MAX_SERVERS),
      mcpToolIds: z.array(UuidSchema).max(MAX_TOOLS),
    })
    .exactOptional(),
  organizationId: UuidSchema,
  userId: UuidSchema,
  managedConfigurationRevision: positiveRevision,
  sourcePolicyEpoch: wholeCount,
  models: modelList,
  mcpServers: serverList,
  oauthClients: serverList,
  connectionStates: serverList,
});
type CatalogueReply = z.infer<typeof runtimeCatalogSchema>;

/** A catalogue that cannot be accepted. Its code says why, for diagnostics; its message is always the same. */
export class GovernedRuntimeCatalogResponseError extends TypeError {
  override readonly name = 'GovernedRuntimeCatalogResponseError';
  readonly code: string;

  /**
   * The options are left out when there is no cause, so the error gets no cause property that
   * holds undefined.
   */
  constructor(code: string, cause?: unknown) {
    super('Governed runtime catalog response is invalid.', cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

export type GovernedRuntimeCatalogue = ReturnType<typeof readCatalogue>;

/**
 * Everything that the organization's runtime may use. An entry that cannot be read is missing, with what refers to it;
 * a catalogue that contradicts itself is refused whole.
 */
export function parseRuntimeCatalog(value: unknown): GovernedRuntimeCatalogue {
  const reply = checked(runtimeCatalogSchema, value);
  const { schemaVersion: version, localMcpServers, planModels } = reply;
  // The comparison with the version binds first: localMcpServers must be present exactly from
  // version 6 on, and planModels from version 7 on. A version 6 reply with planModels is therefore
  // refused. The test looks at the reply itself, because readCatalogue replaces an absent list
  // with an empty one.
  const hasOwnLists =
    (localMcpServers !== undefined) === version >= 6 && (planModels !== undefined) === version >= 7;
  const catalog = readCatalogue(reply);
  if (hasOwnLists && isConsistent(catalog)) return catalog;
  throw inconsistent();
}

function inconsistent(): GovernedRuntimeCatalogResponseError {
  return new GovernedRuntimeCatalogResponseError('runtime_catalog_inconsistent');
}

/** A refusal names the rule and the place of the value within the catalogue. */
function checked<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  place: readonly PropertyKey[] = [],
): z.output<Schema> {
  let result: z.ZodSafeParseResult<z.output<Schema>>;
  try {
    result = schema.safeParse(value);
  } catch (cause) {
    // A parser that throws, instead of reporting an issue, gets its own code and keeps the cause.
    throw new GovernedRuntimeCatalogResponseError('runtime_catalog_schema_parser_failed', cause);
  }
  if (result.success) return result.data;
  // Only the first issue is told. A number as displayName in the fourth server gives
  // runtime_catalog_schema_invalid-mcpServers-3-displayName-invalid_type. An issue with no path at
  // all, such as an unknown key of the envelope, gets root as its place.
  const [issue] = result.error.issues;
  const path = [...place, ...(issue?.path ?? [])].map(String).join('-') || 'root';
  const code = `runtime_catalog_schema_invalid-${path}-${issue?.code}`;
  throw new GovernedRuntimeCatalogResponseError(code.slice(0, MAX_CODE_LENGTH));
}

function readCatalogue({ localMcpServers = [], planModels = [], ...catalog }: CatalogueReply) {
  const states = readList('connectionStates', catalog.connectionStates, runtimeConnectionStateSchema);
  const withState = new Set(states.map(({ serverId }) => serverId));
  const mcpServers = readList('mcpServers', catalog.mcpServers, runtimeServerSchema, (server) => {
    // Thrown inside the entry callback, so it reaches readableEntries just as a schema failure of
    // this server would.
    if (!withState.has(server.id)) throw inconsistent();
    return {
      ...server,
      activeToolManifest: asJsonObject(server.activeToolManifest, 'runtime MCP tool manifest'),
    };
  });
  const serverIds = new Set(mcpServers.map(({ id }) => id));
  // The set holds only servers that could be read, so a client or state that names a dropped one
  // goes with it.
  const isOfServer = ({ serverId }: { readonly serverId: string }) => serverIds.has(serverId);
  return {
    ...catalog,
    models: readList('models', catalog.models, runtimeModelSchema),
    planModels: readList('planModels', planModels, runtimePlanModelSchema),
    localMcpServers: readList('localMcpServers', localMcpServers, runtimeLocalServerSchema, (server) => {
      if ((server.sharedLogin !== undefined) !== catalog.schemaVersion >= 8) throw inconsistent();
      return {
        ...server,
        sharedLogin: server.sharedLogin ?? null,
        activeSourceDefinition: asJsonObject(
          server.activeSourceDefinition,
          'runtime local connector definition',
        ),
        activeToolManifest: asJsonObject(server.activeToolManifest, 'runtime local connector tool manifest'),
      };
    }),
    /** Also those that cannot be read: the member's login for one must outlast that. */
    namedLocalServerIds: localMcpServers.map((server) => fieldsOf(server)['id']).filter(isUuid),
    mcpServers,
    oauthClients: readList('oauthClients', catalog.oauthClients, runtimeOAuthClientSchema).filter(isOfServer),
    connectionStates: states.filter(isOfServer),
  };
}

/**
 * The list name and the index begin the place that a refusal reports. Without a map function, the
 * entry is returned as the schema gave it.
 */
function readList<Schema extends z.ZodType, Entry = z.output<Schema>>(
  name: string,
  entries: readonly unknown[],
  schema: Schema,
  map: (entry: z.output<Schema>) => Entry = (entry) => entry as Entry,
): readonly Entry[] {
  return readableEntries(`runtime-catalog.${name}`, entries, (entry, index) =>
    map(checked(schema, entry, [name, index])),
  );
}

/**
 * Models and plan models share one set of ids, and so do local and other servers: the same id in
 * both lists refuses the catalogue. Entries that were dropped are already gone, so a duplicate
 * among them does not count.
 */
function isConsistent(catalog: GovernedRuntimeCatalogue): boolean {
  const { connectionStates, localMcpServers, mcpServers, models, oauthClients, planModels } = catalog;
  return (
    !hasDuplicates([...models, ...planModels].map(({ id }) => id)) &&
    planModels.every(({ organizationId }) => organizationId === catalog.organizationId) &&
    !hasDuplicates([...localMcpServers, ...mcpServers].map(({ id }) => id)) &&
    hasConsistentProviderRoutes(models) &&
    !hasDuplicates(oauthClients.map(({ id }) => id)) &&
    !hasDuplicates(connectionStates.map(({ serverId }) => serverId))
  );
}

/** One provider is reached in one way, by whichever of its two names it is known. */
function hasConsistentProviderRoutes(models: GovernedRuntimeCatalogue['models']): boolean {
  const routes = new Map<string, string>();
  return models.every((model) => {
    const { authenticationMode, baseUrl, providerId, providerKey, providerKind } = model;
    const route = JSON.stringify([authenticationMode, baseUrl, providerId, providerKey, providerKind]);
    // The first model to name a provider sets its route, and later ones must match it exactly. Two
    // models with one providerId but different baseUrl values give different JSON, so the second
    // returns false. The prefixes keep keys and ids apart in the one map.
    return [`key ${providerKey}`, `id ${providerId}`].every((provider) => {
      const known = routes.get(provider) ?? route;
      routes.set(provider, known);
      return known === route;
    });
  });
}
