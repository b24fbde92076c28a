import { LEARNING_GUIDE_AGENT, PROJECT_MEMORY_AGENT } from '../agents/engine-names.ts';

/** The engine agents of the runtime's own chats; no member's prompt may select them. */
export const INTERNAL_SESSION_AGENTS: readonly string[] = [PROJECT_MEMORY_AGENT, LEARNING_GUIDE_AGENT];

/** Begins the id of a message that another chat's agent delivers. */
export const CHAT_MESSAGE_ID_PREFIX = 'msg_chat_';

export function internalSessionAgent(binding: {
  readonly generalWorkspace?: { readonly kind: string };
}): string | undefined {
  const kind = binding.generalWorkspace?.kind;
  if (kind === 'memory') return PROJECT_MEMORY_AGENT;
  return kind === 'learning' ? LEARNING_GUIDE_AGENT : undefined;
}

/** Such a turn works for an agent that the member has allowed nothing in this chat. */
export function isAskedByAnotherChat(promptMessageId: string | undefined): boolean {
  return promptMessageId?.startsWith(CHAT_MESSAGE_ID_PREFIX) ?? false;
}
