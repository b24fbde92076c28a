import type { HarnessQuestionRequest } from '../../../contracts/harness/questions.ts';
import { BoundedSet } from '../../../contracts/values/recent-map.ts';
import type { PendingQuestionStore } from '../../ports.ts';

const MAX_CHATS = 2000;
const MAX_SETTLED = 2000;

interface ChatQuestions {
  readonly pending: Map<string, HarnessQuestionRequest>;
  /** So that a late or replayed event never reopens a question. */
  readonly settled: Set<string>;
  revision: number;
}

/** Each chat's open and settled questions. They outlive the engine, which forgets its own at a restart. */
export class SessionQuestions {
  readonly #store: PendingQuestionStore;
  readonly #chats = new Map<string, ChatQuestions>();
  #revision = 0;

  constructor(store: PendingQuestionStore) {
    this.#store = store;
  }

  /** Changes with every event of the chat and every change of its questions. */
  revision(sessionId: string): number {
    return this.#chat(sessionId).revision;
  }

  observe(sessionId: string): void {
    this.#chat(sessionId).revision = ++this.#revision;
  }

  get(sessionId: string, questionId: string): HarnessQuestionRequest | undefined {
    return this.#chat(sessionId).pending.get(questionId);
  }

  settled(sessionId: string, questionId: string): boolean {
    return this.#chat(sessionId).settled.has(questionId);
  }

  pending(sessionId: string): boolean {
    return this.#chat(sessionId).pending.size > 0;
  }

  forTool(sessionId: string, messageId: string, callId: string): HarnessQuestionRequest[] {
    return this.#open(sessionId).filter((card) => card.messageId === messageId && card.toolCallId === callId);
  }

  /** False for a question that is settled already. */
  request(sessionId: string, card: HarnessQuestionRequest): boolean {
    if (this.#keep(sessionId, card)) this.#changed(sessionId);
    return !this.settled(sessionId, card.questionId);
  }

  /** Returns every open card, also those that the engine no longer lists. */
  reconcile(sessionId: string, cards: readonly HarnessQuestionRequest[]): HarnessQuestionRequest[] {
    if (cards.some((card) => card.sessionId !== sessionId))
      throw new Error('Question belongs to another session.');
    if (cards.filter((card) => this.#keep(sessionId, card)).length > 0) this.#changed(sessionId);
    else this.observe(sessionId);
    return this.#open(sessionId);
  }

  resolve(sessionId: string, questionId: string): void {
    const { pending, settled } = this.#chat(sessionId);
    pending.delete(questionId);
    settled.add(questionId);
    this.#changed(sessionId);
  }

  finish(sessionId: string): void {
    for (const { questionId } of this.#open(sessionId)) this.resolve(sessionId, questionId);
  }

  delete(sessionId: string): void {
    this.#chats.delete(sessionId);
    this.#store.delete(sessionId);
  }

  #open(sessionId: string): HarnessQuestionRequest[] {
    return [...this.#chat(sessionId).pending.values()];
  }

  /** True when the card is news. Its time is only when it was observed, and does not count. */
  #keep(sessionId: string, card: HarnessQuestionRequest): boolean {
    const { pending, settled } = this.#chat(sessionId);
    const known = pending.get(card.questionId);
    const isKnown = known && JSON.stringify({ ...known, createdAt: card.createdAt }) === JSON.stringify(card);
    if (isKnown || settled.has(card.questionId)) return false;
    pending.set(card.questionId, card);
    return true;
  }

  #changed(sessionId: string): void {
    this.observe(sessionId);
    this.#store.set(sessionId, {
      questions: this.#open(sessionId),
      settled: [...this.#chat(sessionId).settled],
    });
  }

  #chat(sessionId: string): ChatQuestions {
    const loaded = this.#chats.get(sessionId);
    if (loaded) return loaded;
    const saved = this.#store.get(sessionId);
    const pending = new Map(saved?.questions.map((card) => [card.questionId, card]));
    const chat = { pending, settled: new BoundedSet<string>(MAX_SETTLED), revision: ++this.#revision };
    for (const questionId of saved?.settled ?? []) chat.settled.add(questionId);
    if (this.#chats.size >= MAX_CHATS) {
      const idle = [...this.#chats].find(([, other]) => other.pending.size === 0);
      if (idle) this.#chats.delete(idle[0]);
    }
    this.#chats.set(sessionId, chat);
    return chat;
  }
}
