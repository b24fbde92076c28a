import type { PlanCliId } from './plan-providers.ts';

/** Where the vendors sign their members in. A tool may print any address; only these are opened or shown. */
export const PLAN_AUTH_HOSTS: Readonly<Record<PlanCliId, readonly string[]>> = Object.freeze({
  'claude-code': Object.freeze(['claude.ai', 'claude.com', 'platform.claude.com', 'console.anthropic.com']),
  codex: Object.freeze(['auth.openai.com', 'chatgpt.com']),
});

export function isPlanAuthUrl(id: PlanCliId, address: string): boolean {
  const url = URL.parse(address);
  return (
    url?.protocol === 'https:' &&
    url.username === '' &&
    url.password === '' &&
    url.port === '' &&
    PLAN_AUTH_HOSTS[id].includes(url.hostname)
  );
}
