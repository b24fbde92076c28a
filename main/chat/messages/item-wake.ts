import { ITEM_CHAT_NOTE_ID_PREFIX, itemChatTurnEndedPrompt } from '../../contracts/chat/item-chat.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { CHAT_MESSAGE_ID_PREFIX } from '../../contracts/harness/internal-agents.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { sha256 } from '../../support/digest.ts';
import type { ChatPost } from './delivery.ts';

const MAX_REPORTED = 512;

/** An agent task ended its turn and waits for the member. */
export interface TaskTurnReport extends LocalDataScope {
  readonly taskId: string;
  readonly title: string;
  readonly workflowRunId: string;
  readonly projectId: string | null;
  /** The task's chat. */
  readonly sessionId: string;
  readonly launchId: string;
  readonly promptMessageId: string;
}

interface ItemChatWakeOptions {
  readonly itemChat: (
    scope: LocalDataScope,
    workflowRunId: string,
    projectId: string | null,
  ) => Promise<HarnessSessionBinding | null>;
  readonly lastReply: (scope: LocalDataScope, sessionId: string) => Promise<string | null>;
  readonly send: ChatPost;
}

/** Tells the chat that looks after a workflow item that one of the item's tasks needs something, once per turn. */
export class ItemChatWake {
  readonly #options: ItemChatWakeOptions;
  readonly #reported = new BoundedSet<string>(MAX_REPORTED);

  constructor(options: ItemChatWakeOptions) {
    this.#options = options;
  }

  async taskTurnEnded(scope: LocalDataScope, report: TaskTurnReport): Promise<void> {
    const { organizationId, accountId, taskId, sessionId, promptMessageId } = report;
    const { itemChat, lastReply, send } = this.#options;
    if (organizationId.toLowerCase() !== scope.organizationId.toLowerCase()) return;
    // Reporting the answer to another chat's message would let the two chats wake each other for ever.
    if (accountId !== scope.accountId || promptMessageId.startsWith(CHAT_MESSAGE_ID_PREFIX)) return;
    const key = sha256(JSON.stringify([accountId, taskId, report.launchId, promptMessageId]));
    if (this.#reported.has(key)) return;
    const chat = await itemChat(scope, report.workflowRunId, report.projectId);
    if (chat?.lifecycle !== 'active' || chat.sessionId === sessionId || this.#reported.has(key)) return;
    this.#reported.add(key);
    const reply = await lastReply(scope, sessionId).catch(() => null);
    try {
      await send(scope, chat, {
        messageId: ITEM_CHAT_NOTE_ID_PREFIX + key.slice(0, 32),
        ...itemChatTurnEndedPrompt(taskId, report.title, sessionId, reply),
      });
    } catch (error) {
      this.#reported.delete(key);
      throw error;
    }
  }
}
