import { PLAN_CLI_IDS, type PlanCliId } from '../ipc/plan-providers.ts';

/** Under which provider the model catalogue lists each tool's models. */
export const PLAN_PROVIDER_KEYS = { 'claude-code': 'claude-plan', codex: 'chatgpt-plan' } as const;
export type PlanProviderKey = (typeof PLAN_PROVIDER_KEYS)[PlanCliId];

export function isPlanProviderKey(key: unknown): key is PlanProviderKey {
  return PLAN_CLI_IDS.some((id) => PLAN_PROVIDER_KEYS[id] === key);
}

/** For a key that `isPlanProviderKey` accepts. */
export function planCliForProvider(key: string): PlanCliId {
  return key === PLAN_PROVIDER_KEYS['claude-code'] ? 'claude-code' : 'codex';
}
