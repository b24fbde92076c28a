/*
 * Builds valid sample records for tests of the configuration compiler, from single models and
 * connectors up to a whole request. Each builder starts from fixed defaults and spreads the
 * caller's changes over them last, so a test states only what matters to it. `compileRequest` sits
 * on top and derives its permissions from the models and servers it is given. Nothing is parsed
 * here, so the result is only as valid as the changes.
 */
import { OPENCODE_PINNED_VERSION } from '../../contracts/agents/engine-names.ts';
import { PRODUCT_MCP_SERVER_ID, PRODUCT_TOOLS } from '../../contracts/agents/product-tools.ts';
import { uuid } from '../../support/testing/uuid.ts';
import type {
  CompileGovernedOpenCodeConfigurationRequest as CompileRequest,
  EffectiveUserConfiguration,
  GovernedLocalMcp,
  GovernedModelRoute,
  GovernedRemoteMcp,
} from '../records.ts';

export const scope = { accountId: uuid(1), organizationId: uuid(2) };
/**
 * At 43 characters it meets the minimum of 32 that both the gateway capabilities and a local
 * server's bearer token have.
 */
export const TOKEN = 't'.repeat(43);

/**
 * The number sets the id and both names, so different numbers give different models. They share
 * one provider unless `changes` says otherwise.
 */
export function model(number: number, changes: Partial<GovernedModelRoute> = {}): GovernedModelRoute {
  return {
    id: uuid(number),
    organizationId: null,
    providerId: uuid(90),
    providerKey: 'house',
    providerKind: 'custom',
    authenticationMode: 'api_key',
    baseUrl: null,
    upstreamModelId: `upstream-${number}`,
    displayName: `Model ${number}`,
    enabled: true,
    contextTokenLimit: 200_000,
    outputTokenLimit: 8000,
    inputModalities: ['text'],
    outputModalities: ['text'],
    supportsTools: true,
    ...changes,
  };
}

/**
 * The name also becomes the runtime name and the gateway route id. It should therefore fit the
 * narrowest pattern, that of the runtime name: lower-case letters and digits joined by single
 * hyphens.
 */
export function connector(
  number: number,
  name: string,
  changes: Partial<GovernedRemoteMcp>,
): GovernedRemoteMcp {
  const identity = { id: uuid(number), organizationId: null, name, runtimeName: name, enabled: true };
  return {
    type: 'remote',
    ...identity,
    gatewayRouteId: name,
    requestTimeoutMs: 30_000,
    tools: [],
    ...changes,
  };
}

/**
 * Reached by URL and token, so it must have no `command`, `cwd` or `environment`; the schema of
 * local servers refuses the mixture.
 */
export const productServer: GovernedLocalMcp = {
  type: 'local',
  id: PRODUCT_MCP_SERVER_ID,
  organizationId: null,
  name: 'ostrel-product',
  enabled: true,
  url: 'http://127.0.0.1:4100/v1/mcp',
  bearerToken: TOKEN,
  requestTimeoutMs: 30_000,
  tools: (['tasks.get', 'tasks.create', 'tasks.skip'] as const).map((name) => ({
    id: PRODUCT_TOOLS[name].mcpToolId,
    name,
  })),
};

/**
 * Starts with nothing permitted and no default model, so a test lists exactly what the member may
 * use.
 */
export function effective(
  permissions: Partial<EffectiveUserConfiguration['permissions']>,
  modelDefaults: Partial<EffectiveUserConfiguration['modelDefaults']> = {},
): EffectiveUserConfiguration {
  const none = { defaultModelId: null, reasoningModelId: null, smallModelId: null, writingModelId: null };
  return {
    organizationId: scope.organizationId,
    userId: scope.accountId,
    revision: 1,
    sourcePolicyEpoch: 1,
    sourcePolicyGroupIds: [],
    selectedModelId: null,
    modelDefaults: { ...none, ...modelDefaults },
    permissions: { modelIds: [], mcpServerIds: [], mcpToolIds: [], libraryBranchIds: [], ...permissions },
  };
}

/** Permits everything that it holds. */
export function compileRequest(changes: Partial<CompileRequest> = {}): CompileRequest {
  // Taken out of `changes` first, because the permissions below are computed from them. With
  // `models: []` no model is permitted and the default model is null.
  const { models = [model(10)], mcpServers = [productServer] } = changes;
  // To test something that is not permitted, pass an `effectiveConfiguration` of your own; it
  // replaces the derived one as a whole. The same goes for `gateway` and `compatibility`, since
  // the final spread does not merge nested objects.
  const permissions = {
    modelIds: models.map(({ id }) => id),
    mcpServerIds: mcpServers.map(({ id }) => id),
    mcpToolIds: mcpServers.flatMap(({ tools }) => tools.map(({ id }) => id)),
  };
  return {
    effectiveConfiguration: effective(permissions, { defaultModelId: models[0]?.id ?? null }),
    gateway: {
      llmBaseUrl: 'http://127.0.0.1:4200',
      mcpBaseUrl: 'http://127.0.0.1:4200',
      llmCapability: TOKEN,
      mcpCapability: TOKEN,
      capabilityManagement: {
        url: 'http://127.0.0.1:4200/capabilities',
        token: TOKEN,
        failureContractVersion: 2,
      },
    },
    compatibility: {
      cliVersion: OPENCODE_PINNED_VERSION,
      sdkVersion: OPENCODE_PINNED_VERSION,
      pluginVersion: OPENCODE_PINNED_VERSION,
      externalPluginRequested: true,
      isolation: {
        hostSecurityModel: 'macos-user-mode',
        privateConfigDirectory: true,
        privateHomeDirectory: true,
        privateXdgDirectories: true,
        projectConfigDisabled: true,
        pureMode: false,
        workspaceConfigReadsBlocked: false,
      },
    },
    models,
    mcpServers,
    skills: [],
    toolPolicy: { protectedRoots: [], readOnlyRoots: [], connectorRules: {} },
    trustedPluginPath: '/app/plugin.js',
    ...changes,
  };
}
