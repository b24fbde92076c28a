/*
 * Passes a text from one chat to another as a queued prompt, once the recipient proves reachable
 * and the sender is within its rate limits. Chat lookup, project lookup, clock and sending are
 * handed in, so the class itself keeps just a list of recent messages. A delivery resolves both
 * chats, checks reach, counts, then sends. A refused target therefore uses up no allowance.
 */
import { randomUUID } from 'node:crypto';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { chatMessagePrompt } from '../../contracts/chat/chat-message.ts';
import { isItemChat } from '../../contracts/chat/item-chat.ts';
import type { PromptNote } from '../../contracts/chat/prompt-note.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { isInternalHarnessSession } from '../../contracts/harness/capabilities.ts';
import { CHAT_MESSAGE_ID_PREFIX } from '../../contracts/harness/internal-agents.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import type { Clock } from '../../support/clock.ts';

/** Two agents that keep answering each other run into these. */
const WINDOW_MS = 600_000;
/**
 * Counts a sender's messages to all chats together: within one window the twentieth passes and the
 * twenty-first is refused.
 */
const MAX_PER_SENDER = 20;
/**
 * Applies to one direction, so A to B and B to A have five each.
 */
const MAX_PER_PAIR = 5;

/** Queues a prompt behind whatever the chat is doing. */
export type ChatPost = (
  scope: LocalDataScope,
  chat: HarnessSessionBinding,
  message: { readonly messageId: string; readonly text: string; readonly note?: PromptNote },
) => Promise<void>;

type Lookup = (scope: LocalDataScope, id: string) => Promise<HarnessSessionBinding | null>;

interface DeliveryOptions {
  readonly binding: Lookup;
  /** The newest active top-level chat of a task. */
  readonly taskChat: Lookup;
  readonly projectId: (chat: HarnessSessionBinding) => string | null;
  readonly now: Clock;
  readonly send: ChatPost;
}

/** Delivers one agent's message to another chat of the same project. */
export class ChatMessageDelivery {
  readonly #options: DeliveryOptions;
  /**
   * One list for all senders, held in memory. Old entries leave when #count next runs.
   */
  #sent: { readonly from: string; readonly to: string; readonly at: number }[] = [];

  constructor(options: DeliveryOptions) {
    this.#options = options;
  }

  async deliver(
    scope: LocalDataScope,
    { fromSessionId, toSessionId, text }: Readonly<Record<'fromSessionId' | 'toSessionId' | 'text', string>>,
  ): Promise<{ readonly delivered: true; readonly chat: string }> {
    const { binding, taskChat, send } = this.#options;
    const sender = await binding(scope, fromSessionId);
    // An item chat knows its tasks by their ids, not by their chats.
    const namesTask = sender !== null && isItemChat(sender) && isUuidShaped(toSessionId);
    // A session id wins over a task id. The lower-casing applies to the task lookup alone.
    const recipient =
      (await binding(scope, toSessionId)) ??
      (namesTask ? await taskChat(scope, toSessionId.toLowerCase()) : null);
    // An unknown sender, an unknown recipient and a forbidden one give the same code, so the
    // caller can't tell them apart.
    if (!sender || !recipient || !this.#mayReach(sender, recipient)) {
      throw new CapabilityFailure('chat_message_target_unavailable');
    }
    // Must stay before the await on send: concurrent deliveries then see each other's entries. A
    // send that fails afterwards has still used up a place.
    this.#count(sender.sessionId, recipient.sessionId);
    await send(scope, recipient, {
      messageId: CHAT_MESSAGE_ID_PREFIX + randomUUID().replaceAll('-', ''),
      text: chatMessagePrompt({ fromSessionId, fromTitle: sender.title, text }),
    });
    return { delivered: true, chat: recipient.title };
  }

  #mayReach(sender: HarnessSessionBinding, recipient: HarnessSessionBinding): boolean {
    // Null has to be ruled out separately, or two chats without a project would count as sharing
    // one.
    const project = this.#options.projectId(sender);
    return (
      recipient.sessionId !== sender.sessionId &&
      recipient.lifecycle === 'active' &&
      recipient.parentSessionId === null &&
      !recipient.isSubagent &&
      !recipient.creationPending &&
      !isInternalHarnessSession(recipient) &&
      project !== null &&
      project === this.#options.projectId(recipient)
    );
  }

  #count(from: string, to: string): void {
    const at = this.#options.now();
    // At 1,000,000 an entry made at 400,000 is dropped and one made at 400,001 still counts.
    this.#sent = this.#sent.filter((sent) => sent.at > at - WINDOW_MS);
    const own = this.#sent.filter((sent) => sent.from === from);
    if (own.length >= MAX_PER_SENDER || own.filter((sent) => sent.to === to).length >= MAX_PER_PAIR) {
      throw new CapabilityFailure('chat_message_rate_limited');
    }
    // Reached only by accepted messages, so refused attempts don't prolong the block.
    this.#sent.push({ from, to, at });
  }
}
