import type { HarnessEvent } from '../../../../main/contracts/harness/events.ts';
import type { HarnessMessageId, HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import type { HarnessTodo } from '../../../../main/contracts/harness/todos.ts';
import type { HarnessContextUsage } from '../../../../main/contracts/harness/usage.ts';
import { Cell } from '../../../data/cell.ts';
import type { Relay, Result } from './relay.ts';
import { Transcript } from './transcript.ts';
import type { ChatFault } from './failures.ts';

/** Few enough to paint at once; the rest is read as the member scrolls up. */
const NEWEST_PAGE_SIZE = 20;
const OLDER_PAGE_SIZE = 100;

export interface History {
  readonly messages: readonly HarnessMessage[];
  readonly loaded: boolean;
  /** Why the newest messages could not be read. */
  readonly failure: ChatFault | null;
  readonly older: 'none' | 'more' | 'loading' | 'failed';
}

export interface Progress {
  readonly todos: readonly HarnessTodo[];
  readonly usage: HarnessContextUsage | null;
  readonly compaction: 'running' | 'failed' | null;
  /** How the last run ended, until the next prompt. */
  readonly run: Extract<HarnessEvent, { kind: 'execution.finished' }> | null;
}

/** What one chat shows. It follows the chat's events from the moment it exists, and is read when it is opened. */
export class Conversation {
  readonly history = new Cell<History>({ messages: [], loaded: false, failure: null, older: 'none' });
  readonly progress = new Cell<Progress>({ todos: [], usage: null, compaction: null, run: null });
  readonly #relay: Relay;
  readonly #chat: { readonly schemaVersion: 1; readonly sessionId: HarnessSessionId };
  readonly #onUsage: (usage: HarnessContextUsage) => void;
  readonly #transcript = new Transcript();
  /** The messages that events changed while the newest page is read; null when no read is under way. */
  #changedDuringRead: Set<string> | null = null;
  #readAgain = false;

  constructor(relay: Relay, sessionId: HarnessSessionId, onUsage: (usage: HarnessContextUsage) => void) {
    this.#relay = relay;
    this.#chat = { schemaVersion: 1, sessionId };
    this.#onUsage = onUsage;
  }

  /** The prompt that a stop refers to. */
  get latestPromptId(): HarnessMessageId | undefined {
    const last = this.#transcript.messages.at(-1);
    return last?.parentMessageId ?? last?.id;
  }

  async reload(): Promise<void> {
    await this.#readNewest();
    await Promise.all([this.readUsage(), this.#readTodos()]);
  }

  async readOlder(): Promise<void> {
    const first = this.#transcript.messages[0];
    const { older } = this.history.get();
    if (!first || older === 'none' || older === 'loading') return;
    this.history.patch({ older: 'loading' });
    const { page, limit } = await this.#readPage(first.id, OLDER_PAGE_SIZE);
    if (this.#transcript.messages[0]?.id !== first.id) return;
    if (page.ok) this.#transcript.prepend(page.value);
    this.history.patch({
      messages: this.#transcript.messages,
      older: !page.ok ? 'failed' : page.value.length < limit ? 'none' : 'more',
    });
  }

  async readUsage(refreshQuotas = false): Promise<void> {
    const usage = await this.#relay.call('context.get', { ...this.#chat, refreshQuotas });
    if (usage.ok) this.#showUsage(usage.value);
  }

  /** The answer of a send; the events may have brought a newer copy already. */
  admit(prompt: HarnessMessage): void {
    if (this.#transcript.has(prompt.id)) return;
    this.progress.patch({ run: null });
    this.#edit(prompt.id, (transcript) => transcript.put(prompt));
  }

  /** One that is cut short by a stop, or by the end of the engine, reports nothing. */
  endCompaction(): void {
    if (this.#runningCompaction()) this.progress.patch({ compaction: null });
  }

  apply(event: HarnessEvent): void {
    switch (event.kind) {
      case 'message.delta':
        this.#transcript.append(event);
        // The first words go out at once: waiting for a frame first would cost a second one.
        if (event.sequence === 0) return this.history.patch({ messages: this.#transcript.messages });
        return this.history.patchThrottled({ messages: this.#transcript.messages });
      case 'message.upserted':
        if (event.observation !== 'replay' && !this.#transcript.has(event.message.id)) {
          this.progress.patch({ run: null, compaction: this.#runningCompaction() });
        }
        return this.#edit(event.message.id, (transcript) => transcript.put(event.message));
      case 'message.removed':
        this.progress.patch({ usage: null });
        return this.#edit(event.messageId, (transcript) => transcript.remove(event.messageId));
      case 'message.part.upserted':
        if (!this.#transcript.has(event.messageId)) return this.#missed();
        return this.#edit(event.messageId, (transcript) => transcript.putPart(event.messageId, event.part));
      case 'message.part.removed':
        if (!this.#transcript.has(event.messageId)) return;
        return this.#edit(event.messageId, (transcript) =>
          transcript.removePart(event.messageId, event.partId),
        );
      case 'todo.updated':
        return this.progress.patch({ todos: event.todo.items });
      case 'context.updated':
        return this.#showUsage(event.usage);
      case 'compaction.updated':
        return this.progress.patch({ compaction: event.state === 'completed' ? null : event.state });
      case 'execution.finished':
        this.#transcript.endStreams();
        this.endCompaction();
        this.progress.patch({ run: event });
        if (event.error?.code === 'quota_exceeded') void this.readUsage(true);
        return;
      default:
    }
  }

  #runningCompaction(): Progress['compaction'] {
    return this.progress.get().compaction === 'running' ? 'running' : null;
  }

  /** A part of a message that is not here yet: the read under way may be older than the part. */
  #missed(): void {
    if (this.#changedDuringRead) this.#readAgain = true;
  }

  async #readNewest(): Promise<void> {
    if (this.#changedDuringRead) return this.#missed();
    const changed = new Set<string>();
    this.#changedDuringRead = changed;
    if (this.history.get().failure) this.history.patch({ failure: null });
    const { page, limit } = await this.#readPage(null, NEWEST_PAGE_SIZE);
    this.#changedDuringRead = null;
    if (page.ok) {
      const joined = this.#transcript.replaceNewest(page.value, changed);
      const { loaded, older } = this.history.get();
      this.history.set({
        messages: this.#transcript.messages,
        loaded: true,
        failure: null,
        older: page.value.length < limit ? 'none' : joined && loaded ? older : 'more',
      });
    } else this.history.patch({ failure: page.code });
    if (!this.#readAgain) return;
    this.#readAgain = false;
    await this.#readNewest();
  }

  /** A page of very long messages is refused as too large, so it is asked for again in halves. */
  async #readPage(
    beforeMessageId: HarnessMessageId | null,
    limit: number,
  ): Promise<{ readonly page: Result<readonly HarnessMessage[]>; readonly limit: number }> {
    const page = await this.#relay.call('messages.list', { ...this.#chat, limit, beforeMessageId });
    if (page.ok || page.code !== 'invalid-response' || limit === 1) return { page, limit };
    return this.#readPage(beforeMessageId, Math.floor(limit / 2));
  }

  async #readTodos(): Promise<void> {
    const before = this.progress.get().todos;
    const todos = await this.#relay.call('todos.get', this.#chat);
    if (todos.ok && before === this.progress.get().todos) this.progress.patch({ todos: todos.value.items });
  }

  #showUsage(usage: HarnessContextUsage): void {
    // Taking messages back empties it until the next prompt, but what was known holds again once they are restored.
    if (usage.messageCount > 0) this.progress.patch({ usage });
    this.#onUsage(usage);
  }

  #edit(messageId: string, edit: (transcript: Transcript) => void): void {
    this.#changedDuringRead?.add(messageId);
    edit(this.#transcript);
    this.history.patchThrottled({ messages: this.#transcript.messages });
  }
}
