import type { HarnessEvent } from '../../../contracts/harness/events.ts';
import type { HarnessMessageId } from '../../../contracts/harness/identifiers.ts';
import { BoundedMap } from '../../../contracts/values/recent-map.ts';
import { assertBoundary } from '../guards.ts';

const MAX_KEYS = 1000;
const MAX_FACTS_PER_MESSAGE = 128;

type Fact = Extract<HarnessEvent, { kind: 'approval.resolved' | 'tool.activity' }>;

interface AttributionOptions {
  /** The prompt that a message answers, read from the engine; null when there is none or nobody listens. */
  readonly readPrompt: (sessionId: string, messageId: string) => Promise<HarnessMessageId | null>;
  readonly publish: (event: HarnessEvent) => void;
}

/**
 * Ties completed tool calls and approval decisions to the prompt whose run they belong to. One whose prompt is
 * not known yet is published without it, and once more when it is.
 */
export class PromptAttribution {
  readonly #options: AttributionOptions;
  /** Null for a user message, and while a lookup has not succeeded. */
  readonly #prompts = new BoundedMap<string, HarnessMessageId | null>(MAX_KEYS);
  readonly #approvalMessages = new BoundedMap<string, string>(MAX_KEYS);
  readonly #held = new BoundedMap<string, Map<string, Fact>>(MAX_KEYS);

  constructor(options: AttributionOptions) {
    this.#options = options;
  }

  promptOf(sessionId: string, messageId: string): HarnessMessageId | undefined {
    return this.#prompts.get(key(sessionId, messageId)) ?? undefined;
  }

  /** Returns the facts that waited for this prompt. */
  learn(sessionId: string, messageId: string, promptMessageId: HarnessMessageId | null): HarnessEvent[] {
    const message = key(sessionId, messageId);
    assertBoundary((this.#prompts.get(message) ?? promptMessageId) === promptMessageId);
    this.#prompts.set(message, promptMessageId);
    const facts = this.#held.get(message);
    if (!facts || promptMessageId === null) return [];
    this.#held.delete(message);
    return Array.from(facts.values(), (fact) => ({ ...fact, promptMessageId }));
  }

  rememberApproval(sessionId: string, approvalId: string, messageId: string): void {
    this.#approvalMessages.set(key(sessionId, approvalId), messageId);
    this.#lookUp(sessionId, messageId);
  }

  /** Returns the event with its prompt, when that is known. */
  attribute(event: HarnessEvent): HarnessEvent {
    if (event.kind === 'tool.activity') {
      return this.#attribute(
        event,
        event.messageId,
        event.state === 'completed' && `tool:${event.toolCallId}`,
      );
    }
    if (event.kind !== 'approval.resolved') return event;
    const approval = key(event.sessionId, event.approvalId);
    const messageId = this.#approvalMessages.get(approval);
    this.#approvalMessages.delete(approval);
    return messageId === undefined
      ? event
      : this.#attribute(event, messageId, `approval:${event.approvalId}`);
  }

  forget(sessionId: string): void {
    for (const map of [this.#prompts, this.#approvalMessages, this.#held]) {
      for (const known of map.keys()) if (known.startsWith(key(sessionId, ''))) map.delete(known);
    }
  }

  #attribute(fact: Fact, messageId: string, holdAs: string | false): Fact {
    const promptMessageId = this.promptOf(fact.sessionId, messageId);
    if (promptMessageId) return { ...fact, promptMessageId };
    if (!holdAs) return fact;
    const message = key(fact.sessionId, messageId);
    const facts = this.#held.get(message) ?? new Map<string, Fact>();
    if (facts.size < MAX_FACTS_PER_MESSAGE || facts.has(holdAs)) facts.set(holdAs, fact);
    this.#held.set(message, facts);
    this.#lookUp(fact.sessionId, messageId);
    return fact;
  }

  /** Once for each message; after a failure the message's next event still releases its facts. */
  #lookUp(sessionId: string, messageId: string): void {
    if (this.#prompts.has(key(sessionId, messageId))) return;
    this.#prompts.set(key(sessionId, messageId), null);
    this.#options
      .readPrompt(sessionId, messageId)
      .then((prompt) => prompt && this.learn(sessionId, messageId, prompt).forEach(this.#options.publish))
      .catch(() => undefined);
  }
}

function key(sessionId: string, id: string): string {
  return `${sessionId}\0${id}`;
}
