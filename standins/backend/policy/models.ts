import { GATEWAY_MODELS, PRACTICE_MODEL_NAME } from '../../gateway/models.ts';

/** The gateway's models as the runtime catalogue lists them. `realName` is that of the model behind it, if any. */
export function runtimeModels(realName = PRACTICE_MODEL_NAME) {
  return GATEWAY_MODELS.map(({ kind, name, ...identifiers }) => ({
    ...identifiers,
    organizationId: null,
    providerKind: kind,
    authenticationMode: 'api_key',
    baseUrl: null,
    displayName: name.replace(PRACTICE_MODEL_NAME, () => realName.slice(0, 120)),
    inputModalities: ['text', 'image'],
    outputModalities: ['text'],
    contextTokenLimit: 128_000,
    outputTokenLimit: 16_000,
    supportsTools: true,
  }));
}
