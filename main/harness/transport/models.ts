/*
 * Reads the engine's provider list in two ways. Selectable options come from connected providers
 * whose models pass the endpoint checks, while usage facts cover the models of every listed
 * provider, connected or not. Both drop models that the options schema rejects and stop at the
 * same maximum, and prices are checked before they are projected.
 */
import type { EngineAnswer } from '../../contracts/engine/calls.ts';
import type { EngineModel, EngineProvider } from '../../contracts/engine/parts.ts';
import { HarnessModelOptionsSchema, type HarnessModelOptions } from '../../contracts/harness/capabilities.ts';
import { MAX_MODELS } from '../../contracts/product-api/chat/catalogue.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import type { ModelUsageFact, UsageCost } from '../engine-transport.ts';

const MAX_COST_TIERS = 31;
const LM_STUDIO_ORIGIN = 'http://127.0.0.1:1234';
const OPENAI_HOSTS: ReadonlySet<string> = new Set(['api.openai.com', 'chatgpt.com']);

type ProviderList = EngineAnswer<'provider.list'>;

/** Whether the runtime configured the model to run: through its relay, a local server, or the member's own account. */
function isConfiguredRunnerModel(provider: EngineProvider, model: EngineModel): boolean {
  if (model.providerID !== provider.id || model.status === 'deprecated') return false;
  // The provider's base URL wins over the model's own. A base URL that is present but not a string
  // makes the model unrunnable; there is no second try with the model's URL.
  const endpoint = provider.options['baseURL'] ?? model.api.url;
  const url = typeof endpoint === 'string' ? URL.parse(endpoint) : null;
  if (!url) return false;
  // Drops one trailing slash, so '/llm/v1/' and '/llm/v1' compare equal.
  const path = url.pathname.replace(/\/$/, '');
  const headers = [
    ...Object.entries(fieldsOf(provider.options['headers'])),
    ...Object.entries(model.headers),
  ];
  // Model headers come after provider headers and the last match is taken, so a model's
  // authorization overrides its provider's. Names are compared without regard to case, and values
  // that are not strings are skipped.
  const [, authorization] =
    headers.findLast(
      ([name, value]) => name.toLowerCase() === 'authorization' && typeof value === 'string',
    ) ?? [];
  // Without an authorization header, String gives 'undefined', which fails the 'Bearer ' test.
  return (
    (path === '/llm/v1' && String(authorization).startsWith('Bearer ')) ||
    (provider.id === 'lmstudio' && url.origin === LM_STUDIO_ORIGIN && path === '/v1') ||
    (provider.id === 'openai' && url.protocol === 'https:' && OPENAI_HOSTS.has(url.hostname))
  );
}

export function runnableModels({ all, connected }: ProviderList): EngineModel[] {
  return all
    .filter(({ id }) => connected.includes(id))
    .flatMap((provider) =>
      Object.values(provider.models).filter((model) => isConfiguredRunnerModel(provider, model)),
    );
}

export function modelOptions(list: ProviderList): HarnessModelOptions[] {
  // A model that fails the schema becomes an empty array and vanishes, so the cut counts valid
  // options only.
  return runnableModels(list)
    .flatMap((model) => toOption(model, Object.keys(model.variants)) ?? [])
    .slice(0, MAX_MODELS);
}

export function modelUsageFacts({ all }: ProviderList): ModelUsageFact[] {
  return all
    .flatMap(({ id, models }) =>
      Object.values(models).filter((model) => model.providerID === id && toOption(model, [])),
    )
    .slice(0, MAX_MODELS)
    .map(({ id, providerID, limit, cost }) => {
      // At most 31 tiers follow the base price, which makes 32 entries at most.
      const tiers = (cost.tiers ?? [])
        .slice(0, MAX_COST_TIERS)
        .map((tier) => projectUsageCost(tier, tier.contextSize));
      // One invalid entry empties the whole list. With a good base price and one tier at a
      // negative price, costs is [], not the base alone.
      const costs = [projectUsageCost(cost, null), ...tiers];
      return {
        providerId: providerID,
        modelId: id,
        contextLimitTokens: isCount(limit.context) ? limit.context : null,
        costs: costs.every((entry) => entry !== undefined) ? costs : [],
      };
    });
}

function toOption({ id, providerID }: EngineModel, variants: string[]): HarnessModelOptions | undefined {
  return HarnessModelOptionsSchema.safeParse({ modelId: id, providerKey: providerID, variants }).data;
}

function isCount(value: number): boolean {
  return Number.isSafeInteger(value) && value > 0;
}

/**
 * A null threshold marks the base price; a tier needs a positive whole number. A price of zero is
 * valid, but a negative, infinite or NaN one makes the entry undefined.
 */
function projectUsageCost(
  { input, output, cache }: EngineModel['cost'],
  threshold: number | null,
): UsageCost | undefined {
  if (threshold !== null && !isCount(threshold)) return undefined;
  if (![input, output, cache.read, cache.write].every((price) => Number.isFinite(price) && price >= 0))
    return undefined;
  return {
    contextThresholdTokens: threshold,
    inputPerMillion: input,
    outputPerMillion: output,
    cacheReadPerMillion: cache.read,
    cacheWritePerMillion: cache.write,
  };
}
