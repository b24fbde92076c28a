/*
 * Compiles one policy request into the engine's configuration, in a fixed order. The request is
 * parsed and the engine's compatibility settled before anything is built. The selection of models,
 * servers and skills then feeds the providers, permissions, plugins and agents, so these agree on
 * what is available. A request that cannot be honoured is refused, with no partial configuration.
 */
import {
  CHAT_IMAGE_BASE64_BYTES,
  CHAT_IMAGE_EDGE,
  GOVERNED_ENVIRONMENT,
  OPENCODE_CONFIG_FILE_NAME,
  TOOL_OUTPUT_LIMITS,
} from '../../contracts/agents/engine-names.ts';
import {
  CompileGovernedOpenCodeConfigurationRequestSchema,
  type CompileGovernedOpenCodeConfigurationRequest,
} from '../records/compile-request.ts';
import { compileAgents, modelReference } from './agents.ts';
import { assessOpenCodeCompatibility } from './compatibility.ts';
import { refuse } from './errors.ts';
import { compilePermissions, type Features } from './permissions.ts';
import { compilePlugins } from './plugins.ts';
import { compileProviders } from './providers.ts';
import { selectResources } from './selection.ts';
import { compileMcp } from './servers.ts';

/** Only names the format; nobody fetches it. */
const CONFIG_SCHEMA_ID = 'urn:ostrel:engine-configuration:1';

export type CompiledOpenCodeConfiguration = ReturnType<typeof compileGovernedOpenCodeConfiguration>;

/**
 * Turns an organization's policy into the engine's configuration file. The same request always gives the same
 * text, byte for byte: the runtime verifies the file by its digest.
 */
export function compileGovernedOpenCodeConfiguration(given: CompileGovernedOpenCodeConfigurationRequest) {
  // From here on only the parsed request is used, not `given`.
  const request = CompileGovernedOpenCodeConfigurationRequestSchema.parse(given);
  const { gateway, effectiveConfiguration } = request;
  const compatibility = assessOpenCodeCompatibility(request.compatibility);
  // The plugin is asked for separately, because the compatibility check can also pass without one
  // when pure mode is on.
  if (!compatibility.governedProductionSupported || !request.compatibility.externalPluginRequested) {
    refuse('incompatible_runtime');
  }

  const selection = selectResources(request);
  const providers = compileProviders(selection.models, gateway);
  const managed = gateway.capabilityManagement !== undefined;
  const judged = request.toolPolicy !== undefined;
  // Computer use needs all three: the request, capability management and a tool policy. If one is
  // missing it is off, without an error.
  const features: Features = {
    managed,
    judged,
    websearch: gateway.websearch !== undefined,
    computerUse: request.computerUse === true && managed && judged,
  };
  // The engine gets `permission`; the remaining rules go to the plugin.
  const { permission, ...rules } = compilePermissions(selection, features);
  // Desktop and stored servers get no entry of their own here, though they stay in the selection
  // that permissions and plugins are built from.
  const mcp = selection.servers.flatMap(({ server, name, stored }) =>
    server.type === 'desktop' || stored ? [] : [[name, compileMcp(server, gateway)] as const],
  );

  const { selectedModelId, modelDefaults } = effectiveConfiguration;
  const modelOf = (id: string | null) => selection.models.find((model) => model.id === id);
  // A model chosen by the member goes before the default.
  const selectedId = selectedModelId ?? modelDefaults.defaultModelId;
  // No id at all is fine and leaves `model` out. An id that is not among the selected models is
  // refused, while a small model that cannot be found is just left undefined.
  const selected =
    selectedId === null ? undefined : (modelOf(selectedId) ?? refuse('unresolved_policy_reference'));

  // The order of the keys is part of the text and so of its digest. Among the provider policies
  // the general denial comes first and the compiled providers are allowed after it.
  const config = {
    $schema: CONFIG_SCHEMA_ID,
    autoupdate: false,
    tool_output: { max_bytes: TOOL_OUTPUT_LIMITS.maxBytes, max_lines: TOOL_OUTPUT_LIMITS.maxLines },
    attachment: {
      image: {
        max_width: CHAT_IMAGE_EDGE,
        max_height: CHAT_IMAGE_EDGE,
        max_base64_bytes: CHAT_IMAGE_BASE64_BYTES,
      },
    },
    formatter: false,
    lsp: false,
    share: 'disabled',
    plugin: compilePlugins(request, selection, rules, features),
    ...(selected && { model: modelReference(selected) }),
    agent: compileAgents(request.userName, selected, modelOf(modelDefaults.smallModelId)),
    provider: Object.fromEntries(providers),
    // Keeps the provider listing, which is read for every prompt, from holding the whole public catalogue.
    enabled_providers: [...providers.keys()],
    mcp: Object.fromEntries(mcp),
    skills: { paths: managed ? [] : selection.skills.map(({ directory }) => directory) },
    permission,
    experimental: {
      policies: [
        { action: 'provider.use', resource: '*', effect: 'deny' },
        ...[...providers.keys()].map((resource) => ({ action: 'provider.use', resource, effect: 'allow' })),
      ],
    },
  };
  // `json` is written from `config` at this point, so a later change to the object would not reach
  // the text.
  return {
    fileName: OPENCODE_CONFIG_FILE_NAME,
    config,
    json: `${JSON.stringify(config, null, 2)}\n`,
    requiredEnvironment: GOVERNED_ENVIRONMENT,
    compatibility,
    /** The text holds capabilities and bearer tokens: write it only into the sealed private folder. */
    containsSecrets: true,
    omittedToolNames: selection.omittedToolNames,
  } as const;
}
