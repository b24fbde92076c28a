export type ProviderKind = 'custom' | 'openai' | 'anthropic' | 'google';

export interface GatewayModel {
  readonly id: string;
  readonly providerId: string;
  /** Decides the route on which it answers. */
  readonly kind: ProviderKind;
  readonly name: string;
  /** Its names in the public model catalogue. */
  readonly providerKey: string;
  readonly upstreamModelId: string;
}

export const PRACTICE_MODEL_NAME = 'Practice model';

/** US dollars per million tokens, for every model. */
export const PRICES = { input: 1, output: 5 } as const;

const model = (digit: number, kind: ProviderKind, name: string): GatewayModel => ({
  id: `0d0de100-0000-4000-8000-00000000000${digit}`,
  providerId: `0d0de100-0000-4000-8000-00000000010${digit}`,
  kind,
  name,
  providerKey: kind,
  upstreamModelId: 'local-gateway',
});

/** One for each route; the same model answers behind all of them. The first is the members' default. */
export const GATEWAY_MODELS = [
  model(1, 'custom', PRACTICE_MODEL_NAME),
  model(2, 'openai', `${PRACTICE_MODEL_NAME} (responses)`),
  model(3, 'anthropic', `${PRACTICE_MODEL_NAME} (messages)`),
  model(4, 'google', `${PRACTICE_MODEL_NAME} (generate content)`),
] as const;

export const PUBLIC_CATALOGUE_PATH = '/api.json';

/** Where the desktop learns prices and variants. */
export const PUBLIC_CATALOGUE = Object.fromEntries(
  GATEWAY_MODELS.map(({ providerKey, upstreamModelId, name }) => {
    const listed = { name, tool_call: true, cost: PRICES, limit: { context: 128_000, output: 16_000 } };
    return [providerKey, { name: providerKey, models: { [upstreamModelId]: listed } }];
  }),
);
