import { pathToFileURL } from 'node:url';
import type { CapabilityBridge } from '../bridge/endpoints.ts';
import type { CompileGovernedOpenCodeConfigurationRequest as CompileRequest } from '../records/compile-request.ts';
import {
  GatewayPluginOptionsSchema,
  type CapabilityManagement,
  type GatewayPluginOptions,
} from '../records/plugin-options.ts';
import type { ToolAction } from '../records/servers.ts';
import type { Features } from './permissions.ts';
import type { Selection } from './selection.ts';

interface ConnectorRules {
  readonly connectorRules: ReadonlyMap<string, ToolAction>;
  readonly connectorAlwaysAsk: string[];
}

type PluginEntry = [location: string, options: GatewayPluginOptions];

/** The trusted plugin, then one metadata instance for each provider: an instance has only one models hook. */
export function compilePlugins(
  request: CompileRequest,
  selection: Selection,
  rules: ConnectorRules,
  features: Features,
): [PluginEntry, ...PluginEntry[]] {
  const options = pluginOptions(request, selection, rules, features);
  GatewayPluginOptionsSchema.parse(options);
  const { gatewayBaseUrl, capability } = options;
  const byProvider = Map.groupBy(options.routes, ({ providerId }) => providerId);
  const metadata = [...byProvider].map(([metadataProviderId, routes]): PluginEntry => {
    // The engine loads one instance for each distinct URL.
    const url = pathToFileURL(request.trustedMetadataPluginPath ?? request.trustedPluginPath);
    url.searchParams.set('ostrel-metadata-provider', metadataProviderId);
    return [url.href, { metadataProviderId, gatewayBaseUrl, capability, routes }];
  });
  return [[request.trustedPluginPath, options], ...metadata];
}

function pluginOptions(
  { builtinSkillDirectories, toolPolicy, gateway, effectiveConfiguration }: CompileRequest,
  selection: Selection,
  { connectorRules, connectorAlwaysAsk }: ConnectorRules,
  { computerUse }: Features,
): GatewayPluginOptions {
  const { media, websearch, templateCommands, capabilityManagement: bridge } = gateway;
  return {
    ...(computerUse && { computerUse }),
    ...(builtinSkillDirectories && { builtinSkillDirectories }),
    ...(toolPolicy && {
      toolPolicy: {
        protectedRoots: toolPolicy.protectedRoots,
        ...(toolPolicy.ripgrepExecutable !== undefined && {
          ripgrepExecutable: toolPolicy.ripgrepExecutable,
        }),
        ...(toolPolicy.memberFolders && { memberFolders: toolPolicy.memberFolders }),
        ...(toolPolicy.programRoots && { programRoots: toolPolicy.programRoots }),
        ...(toolPolicy.commandPlaces && { commandPlaces: toolPolicy.commandPlaces }),
        scratchRoots: toolPolicy.scratchRoots ?? [],
        workspaceDirectoryAliases: toolPolicy.workspaceDirectoryAliases ?? [],
        readOnlyRoots: [
          ...toolPolicy.readOnlyRoots,
          ...selection.skills.map(({ directory }) => directory),
          ...Object.values(builtinSkillDirectories ?? {}),
        ],
        connectorRules: Object.fromEntries(connectorRules),
        connectorAlwaysAsk,
      },
    }),
    ...(media && { media }),
    ...(websearch && { websearch }),
    ...(templateCommands && { templateCommands }),
    subagentScope: `${effectiveConfiguration.organizationId}:${effectiveConfiguration.userId}`,
    ...(bridge && { capabilityManagement: capabilityManagement(bridge, selection, connectorRules) }),
    gatewayBaseUrl: gateway.llmBaseUrl,
    capability: gateway.llmCapability,
    routes: selection.models.map((model) => ({
      providerId: model.providerKey,
      providerKind: model.providerKind,
      authenticationMode: model.authenticationMode,
      baseUrl: model.baseUrl,
      modelId: model.id,
      outputTokenLimit: model.outputTokenLimit,
      upstreamModelId: model.upstreamModelId,
    })),
  };
}

function capabilityManagement(
  bridge: CapabilityBridge,
  { servers }: Selection,
  rules: ConnectorRules['connectorRules'],
): CapabilityManagement {
  const connectors = servers.filter(({ server }) => server.type !== 'local');
  return {
    ...bridge,
    connectors: connectors.map(({ server, name, stored, tools }) => ({
      id: server.id,
      ...(server.type === 'remote' && server.hostedAdapter && { hosted: true }),
      serverName: name,
      ...(stored && {
        tools: tools.filter((tool) => rules.get(tool.name) !== 'deny').map(({ tool }) => tool),
      }),
    })),
    externalPrefixes: connectors.map(({ name }) => `${name}_`),
  };
}
