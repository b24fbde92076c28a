import { createAnthropic } from '@ai-sdk/anthropic';
import { createGoogleGenerativeAI } from '@ai-sdk/google';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
import type { LanguageModelV4, SharedV4ProviderOptions } from '@ai-sdk/provider';

export interface Endpoint {
  readonly baseURL: string;
  readonly apiKey: string;
  readonly headers: Record<string, string>;
}

export interface WireFormat {
  readonly connect: (endpoint: Endpoint, model: string) => LanguageModelV4;
  readonly callOptions?: SharedV4ProviderOptions;
  /** Marks the end of a prefix worth caching, where the provider does not find it by itself. */
  readonly cacheMark?: SharedV4ProviderOptions;
}

/** By the package name that the configuration gives a provider. */
export const WIRE_FORMATS: ReadonlyMap<string, WireFormat> = new Map<string, WireFormat>([
  [
    '@ai-sdk/openai-compatible',
    {
      connect: (endpoint, model) =>
        createOpenAICompatible({ ...endpoint, name: 'custom', includeUsage: true }).chatModel(model),
    },
  ],
  [
    '@ai-sdk/openai',
    {
      connect: (endpoint, model) => createOpenAI(endpoint).responses(model),
      // The whole conversation travels with each request; the provider keeps none of it.
      callOptions: { openai: { store: false } },
    },
  ],
  [
    '@ai-sdk/anthropic',
    {
      connect: (endpoint, model) => createAnthropic(endpoint).messages(model),
      cacheMark: { anthropic: { cacheControl: { type: 'ephemeral' } } },
    },
  ],
  ['@ai-sdk/google', { connect: (endpoint, model) => createGoogleGenerativeAI(endpoint).chat(model) }],
]);
