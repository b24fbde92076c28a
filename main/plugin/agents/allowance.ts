import type { EngineMessage } from '../../contracts/engine/parts.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { typedText } from '../chats/history.ts';

export const ADVISOR_USER_MESSAGES_BETWEEN_CALLS = 4;
const MAX_CHATS = 1024;

export function askAgainAfter(count: number): string {
  return `You can ask the advisor again after ${count} more ${count === 1 ? 'message' : 'messages'} from the user.`;
}

/** Ends every answer and failure of the advisor, so that a new engine finds the last use in the chat's history. */
export const ADVISOR_USED_NOTE = `Advisor calls left: 0 of 1. ${askAgainAfter(ADVISOR_USER_MESSAGES_BETWEEN_CALLS)}`;

/** Prompts are compared by when they were made, since their ids are random. */
interface ChatUse {
  /** The newest of the member's own prompts, by id. */
  readonly prompts: Map<string, number>;
  current: number;
  /** The prompt in whose turn the advisor was last asked. */
  lastUse: number | undefined;
}

export class AdvisorAllowance {
  readonly #chats = new BoundedMap<string, ChatUse>(MAX_CHATS);

  /** The list may lack older messages after a compaction, so what was seen before is kept. */
  observe(messages: readonly EngineMessage[]): void {
    const sessionId = messages[0]?.info.sessionID;
    if (sessionId === undefined) return;
    const chat = this.#chat(sessionId);
    const createdAt = new Map(messages.map(({ info }) => [info.id, info.time.created]));
    for (const { info, parts } of messages) {
      if (info.role === 'user') {
        chat.current = info.time.created;
        const isOwn = typedText(parts) !== '' || parts.some(({ type }) => type === 'file');
        if (isOwn) chat.prompts.set(info.id, info.time.created);
      } else if (parts.some(usedAdvisor)) {
        chat.lastUse = Math.max(chat.lastUse ?? 0, createdAt.get(info.parentID) ?? info.time.created);
      }
    }
  }

  /** How many more messages the member must send before the advisor may be asked. */
  wait(sessionId: string): number {
    const { prompts, lastUse } = this.#chat(sessionId);
    if (lastUse === undefined) return 0;
    const since = [...prompts.values()].filter((created) => created > lastUse).length;
    return Math.max(0, ADVISOR_USER_MESSAGES_BETWEEN_CALLS - since);
  }

  /** Returns a function that takes the use back. */
  use(sessionId: string): () => void {
    const chat = this.#chat(sessionId);
    const earlier = chat.lastUse;
    chat.lastUse = chat.current;
    return () => {
      chat.lastUse = earlier;
    };
  }

  #chat(sessionId: string): ChatUse {
    const chat = this.#chats.get(sessionId) ?? {
      prompts: new BoundedMap<string, number>(ADVISOR_USER_MESSAGES_BETWEEN_CALLS),
      current: 0,
      lastUse: undefined,
    };
    this.#chats.set(sessionId, chat);
    return chat;
  }
}

function usedAdvisor(part: EngineMessage['parts'][number]): boolean {
  if (part.type !== 'tool' || part.tool !== 'advisor') return false;
  const { state } = part;
  const text = state.status === 'completed' ? state.output : state.status === 'error' ? state.error : '';
  return text.includes(ADVISOR_USED_NOTE);
}
