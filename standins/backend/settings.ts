interface Addresses {
  readonly origin: string;
  readonly publishableKey: string;
  readonly clientId: string;
  readonly sitePort: number;
  readonly services: { readonly port: number };
}

/** What a runtime is told so that it works with this backend, its gateway and its list of models. */
export function runtimeSettings({
  origin,
  publishableKey,
  clientId,
  sitePort,
  services,
}: Addresses): Readonly<Record<string, string>> {
  return {
    SUPABASE_URL: origin,
    SUPABASE_PUBLISHABLE_KEY: publishableKey,
    OSTREL_DESKTOP_OAUTH_CLIENT_ID: clientId,
    OSTREL_INFERENCE_GATEWAY_URL: origin,
    OSTREL_PRACTICE_SERVICES_PORT: String(services.port),
    OSTREL_DEVELOPMENT_SITE_PORT: String(sitePort),
    OSTREL_MODEL_CATALOG_URL: `${origin}/api.json`,
  };
}
