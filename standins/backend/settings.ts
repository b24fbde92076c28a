import type { Backend } from './main.ts';

/** What a runtime is told so that it works with this backend, its gateway and its list of models. */
export function runtimeSettings({
  origin,
  publishableKey,
  clientId,
}: Backend): Readonly<Record<string, string>> {
  return {
    SUPABASE_URL: origin,
    SUPABASE_PUBLISHABLE_KEY: publishableKey,
    OSTREL_DESKTOP_OAUTH_CLIENT_ID: clientId,
    OSTREL_INFERENCE_GATEWAY_URL: origin,
    OSTREL_MODEL_CATALOG_URL: `${origin}/api.json`,
  };
}
