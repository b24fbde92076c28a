import {
  maximumModelOutputTokenLimit,
  type GovernedProviderKind,
} from '../../contracts/agents/provider-routes.ts';
import { llmGatewayBaseUrl, type GatewayConfiguration } from '../records/gateway.ts';
import type { GovernedModelRoute } from '../records/models.ts';
import { refuse } from './errors.ts';

export const OPENCODE_NATIVE_PROVIDER_PACKAGES: Readonly<Record<GovernedProviderKind, string>> = {
  anthropic: '@ai-sdk/anthropic',
  custom: '@ai-sdk/openai-compatible',
  google: '@ai-sdk/google',
  openai: '@ai-sdk/openai',
};

/** The engine keeps this much of the context free for the answer, unless it is given an input limit. */
const OPENCODE_OUTPUT_RESERVATION = 32_000;

const ROUTE_FIELDS = ['providerId', 'providerKind', 'authenticationMode', 'baseUrl'] as const;

/** The provider entries by key, in the order of first use. */
export function compileProviders(models: readonly GovernedModelRoute[], gateway: GatewayConfiguration) {
  const groups = Map.groupBy(models, ({ providerKey }) => providerKey);
  return new Map([...groups].map(([key, group]) => [key, providerEntry(group, gateway)]));
}

function providerEntry(
  models: readonly GovernedModelRoute[],
  { llmBaseUrl, llmCapability }: GatewayConfiguration,
) {
  const [first] = models;
  if (!first || models.some((model) => ROUTE_FIELDS.some((field) => model[field] !== first[field]))) {
    refuse('invalid_configuration');
  }
  const usesGateway = first.authenticationMode === 'api_key';
  const npm = OPENCODE_NATIVE_PROVIDER_PACKAGES[first.providerKind];
  const api = usesGateway ? llmGatewayBaseUrl(llmBaseUrl) : first.baseUrl;
  const options = usesGateway
    ? { apiKey: llmCapability, baseURL: api, headers: { Authorization: `Bearer ${llmCapability}` } }
    : { baseURL: api };
  const modelEntry = (model: GovernedModelRoute) => ({
    // The gateway knows a model by our id; a provider that is called directly, by its own name.
    id: usesGateway ? model.id : model.upstreamModelId,
    name: model.displayName,
    provider: { npm, ...(api !== null && { api }) },
    tool_call: model.supportsTools,
    attachment: model.inputModalities.some((modality) => modality !== 'text'),
    modalities: { input: model.inputModalities, output: model.outputModalities },
    limit: tokenLimits(model),
    status: 'active',
  });
  return {
    name: `Ostrel ${first.providerKey}`,
    id: first.providerId,
    npm,
    ...(api !== null && { api, options }),
    models: Object.fromEntries(models.map((model) => [model.id, modelEntry(model)])),
  };
}

function tokenLimits({ contextTokenLimit: context, outputTokenLimit }: GovernedModelRoute) {
  // The engine insists on a number; the plugin lifts its cap where this is 0.
  const output = outputTokenLimit ?? 0;
  if (output <= OPENCODE_OUTPUT_RESERVATION || output >= context) return { context, output };
  return { context, input: context - Math.min(output, maximumModelOutputTokenLimit(context)), output };
}
