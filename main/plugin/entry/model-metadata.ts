/*
 * Builds a provider hook that adds entries under the routes' own model ids to one provider's model
 * list. Each entry copies a known model but carries the gateway's URL and authorization header.
 */
import type { EngineProvider } from '../../contracts/engine/parts.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { llmGatewayBaseUrl, type GatewayPluginOptions } from '../../governance/records.ts';

/** The public catalogue knows a model by its provider's name for it; this lends its prices and variants to our id. */
export function compatibilityModelMetadata(options: GatewayPluginOptions): Hooks {
  const { metadataProviderId: id, gatewayBaseUrl, capability } = options;
  const routes = options.routes.filter(({ providerId }) => providerId === id);
  // Thrown while the hooks are built, before any model list is requested.
  if (id === undefined || routes.length === 0) throw new Error('Unknown governed metadata provider.');

  async function models(provider: EngineProvider) {
    if (provider.id !== id) throw new Error('Unexpected metadata provider.');
    const known = new Map(Object.entries(provider.models));
    const aliases = routes.flatMap(({ authenticationMode, upstreamModelId, modelId }) => {
      // A route with another authentication mode, or with an upstream model that the provider does
      // not list, gets no alias and raises no error.
      const model = authenticationMode === 'api_key' ? known.get(upstreamModelId) : undefined;
      if (!model) return [];
      const alias = {
        ...structuredClone(model),
        id: modelId,
        api: { ...model.api, id: modelId, url: llmGatewayBaseUrl(gatewayBaseUrl) },
        headers: { Authorization: `Bearer ${capability}` },
        options: {},
      };
      return [[modelId, alias] as const];
    });
    // Aliases come last, so one replaces a listed model of the same id.
    return { ...provider.models, ...Object.fromEntries(aliases) };
  }
  return { provider: { id, models } };
}
