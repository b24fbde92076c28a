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
    // One model cannot see, so that the reading of pictures on this computer can be tried.
    inputModalities: kind === 'openai' ? ['text'] : ['text', 'image'],
    outputModalities: ['text'],
    contextTokenLimit: 128_000,
    outputTokenLimit: 16_000,
    supportsTools: true,
  }));
}

const planModel = (digit: number, providerKey: string, providerKind: string, displayName: string) => ({
  id: `0d0de100-0000-4000-8000-00000000020${digit}`,
  providerId: `0d0de100-0000-4000-8000-00000000030${digit}`,
  providerKey,
  providerKind,
  authenticationMode: 'subscription',
  baseUrl: null,
  upstreamModelId: 'practice',
  displayName,
  inputModalities: ['text', 'image'],
  outputModalities: ['text'],
  contextTokenLimit: 128_000,
  outputTokenLimit: 16_000,
  supportsTools: true,
});

/** One for each plan; the stand-in agents answer for them. */
export const PLAN_MODELS = [
  planModel(1, 'claude-plan', 'anthropic', 'Claude plan (practice)'),
  planModel(2, 'chatgpt-plan', 'openai', 'ChatGPT plan (practice)'),
] as const;
