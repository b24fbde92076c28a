/*
 * Decides which configured providers may be used and merges what is known of each model. Settings
 * come from the configuration first, then from the plugins, which are given the catalogue's entry
 * for the provider, and at last from a blank model. `resolve` builds the whole object before
 * handing it out, and `find` then looks up a model with its client and wire format. A provider
 * that cannot be reached is still listed, but its models are not found.
 */
import type { LanguageModelV4 } from '@ai-sdk/provider';
import type { EngineModel, EngineProvider, ModelReference } from '../../main/contracts/engine/parts.ts';
import { once } from '../../main/support/once.ts';
import type { Configuration, ModelSettings, ProviderSettings } from '../configuration.ts';
import type { Plugins } from '../instances/plugins.ts';
import { matchesWildcard } from '../permissions/rules.ts';
import { unlistedModel, type ModelCatalogue } from './catalogue.ts';
import { WIRE_FORMATS, type WireFormat } from './wire-formats.ts';

export interface ConnectedModel {
  readonly model: EngineModel;
  readonly format: WireFormat;
  readonly client: LanguageModelV4;
}

/** The configured models of one folder, with what the catalogue and the plugins know about them. */
export class Providers {
  /**
   * Holds each permitted provider, whereas `connected` has only those with an address and a
   * supported package.
   */
  readonly all: EngineProvider[] = [];
  readonly connected: string[] = [];
  /**
   * Keyed by "provider/model". The values are functions, so an entry holds the way to a client and
   * `find` asks for it.
   */
  readonly #models = new Map<string, () => ConnectedModel>();

  static async resolve(
    configuration: Configuration,
    catalogue: ModelCatalogue,
    plugins: Plugins,
  ): Promise<Providers> {
    const providers = new Providers();
    for (const [id, settings] of configuration.provider) {
      if (!mayUse(configuration, id)) continue;
      // The provider's own ID goes first. Its configured `id` lets a renamed provider use the
      // catalogue entry of another.
      const listed = catalogue.get(id) ?? catalogue.get(settings.id ?? id) ?? {};
      const provider = { id, name: settings.name ?? id, options: settings.options, models: listed };
      providers.#add(provider, settings, new Map(Object.entries(await plugins.modelsOf(provider))));
    }
    return providers;
  }

  /**
   * Undefined covers an unknown model, a provider that is not connected and a model whose package
   * has no wire format.
   */
  find({ providerID, modelID }: ModelReference): ConnectedModel | undefined {
    return this.#models.get(`${providerID}/${modelID}`)?.();
  }

  #add(provider: EngineProvider, settings: ProviderSettings, known: ReadonlyMap<string, EngineModel>): void {
    const models = [...settings.models].map(([id, own]) => {
      // Looks up the configured key, then the `id` set for it. A model "fast" with `id` "big-1"
      // takes the known data of "big-1" but stays "fast" here, and "big-1" goes to the provider as
      // `api.id`.
      const base = known.get(id) ?? known.get(own.id ?? id) ?? unlistedModel(provider.id, id);
      return configure({ ...base, id, providerID: provider.id }, own, settings);
    });
    this.all.push({ ...provider, models: Object.fromEntries(models.map((model) => [model.id, model])) });

    const { apiKey = '', baseURL, headers } = settings.options;
    // Tested after the push to `all`, so the provider stays listed. An empty address counts as
    // none.
    if (!(baseURL ?? settings.api) || !WIRE_FORMATS.has(settings.npm ?? '')) return;
    this.connected.push(provider.id);
    for (const model of models) {
      // A model may name another package than its provider, so the format is looked up for each
      // one.
      const format = WIRE_FORMATS.get(model.api.npm);
      if (!format) continue;
      // The provider's `baseURL` option beats the model's address, while the model's headers beat
      // the provider's.
      const endpoint = {
        baseURL: baseURL ?? model.api.url,
        apiKey,
        headers: { ...headers, ...model.headers },
      };
      const connect = () => ({ model, format, client: format.connect(endpoint, model.api.id) });
      this.#models.set(`${provider.id}/${model.id}`, once(connect));
    }
  }
}

/**
 * The last matching policy counts. Deny beats the list of enabled providers, but allow does not
 * add to it: when the list exists, the ID must be on it.
 */
function mayUse({ enabled_providers: enabled, experimental }: Configuration, id: string): boolean {
  const policy = experimental.policies.findLast(
    ({ action, resource }) => matchesWildcard(action, 'provider.use') && matchesWildcard(resource, id),
  );
  return policy?.effect !== 'deny' && (enabled?.includes(id) ?? true);
}

/**
 * The model's own setting wins, then the provider's for address and package, then the base.
 * `limit` and `modalities` are replaced whole, not merged.
 */
function configure(base: EngineModel, own: ModelSettings, provider: ProviderSettings): EngineModel {
  return {
    ...base,
    name: own.name ?? base.name,
    status: own.status ?? base.status,
    api: {
      id: own.id ?? base.api.id,
      url: own.provider?.api ?? provider.api ?? base.api.url,
      npm: own.provider?.npm ?? provider.npm ?? base.api.npm,
    },
    limit: own.limit ?? base.limit,
    modalities: own.modalities ?? base.modalities,
    toolCall: own.tool_call ?? base.toolCall,
  };
}
