import { z } from 'zod';
import { absoluteUrl } from '../values/text-forms.ts';

export const GovernedProviderKindSchema = z.enum(['anthropic', 'custom', 'google', 'openai']);
export type GovernedProviderKind = z.infer<typeof GovernedProviderKindSchema>;

export const providerRouteFields = {
  providerKind: GovernedProviderKindSchema,
  authenticationMode: z.enum(['api_key', 'local', 'oauth']),
  baseUrl: absoluteUrl(2048).nullable(),
};

interface ProviderRoute {
  readonly authenticationMode: string;
  readonly baseUrl: string | null;
  readonly providerKey: string;
  readonly providerKind: string;
}

/** A key can go to any provider; a login or a local model has one known way each. */
export function isSupportedProviderRoute(route: ProviderRoute): boolean {
  const { authenticationMode, baseUrl, providerKey, providerKind } = route;
  if (authenticationMode === 'api_key') return true;
  return authenticationMode === 'oauth'
    ? providerKey === 'openai' && providerKind === 'openai' && baseUrl === null
    : providerKey === 'lmstudio' && providerKind === 'custom' && baseUrl === 'http://127.0.0.1:1234/v1';
}

/** A model's answer never takes more than half of its context. */
export function maximumModelOutputTokenLimit(contextTokenLimit: number): number {
  return Math.floor(contextTokenLimit / 2);
}
