/*
 * Plays the harness and its engine for task tests, keeping chats in a map and announcing changes
 * as events. Requests enter through `invoke`, which picks the effect by operation name; a send
 * sets its chat running and opens an empty streaming answer. That answer stays open until the test
 * ends the turn, a request cancels it, or a crash cuts it off. Results and events leave as
 * structured clones, while tests that take a chat from the map hold the live object and see it
 * change.
 */
import { randomUUID } from 'node:crypto';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import { ipcFailure, ipcSuccess, type IpcErrorCode } from '../../contracts/ipc/envelope.ts';
import { productHarnessRelayResponse } from '../../contracts/ipc/harness-relay.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';

export interface MemoryChat {
  readonly session: any;
  /**
   * Oldest first. A prompt adds a pair, the user's message and then its answer, so an open answer
   * is the last entry and its prompt is the one before.
   */
  readonly messages: any[];
  /** Every prompt that was sent, repeats included. */
  readonly sends: any[];
}

/** Harness and engine in memory. Its chats outlive a crash, and a turn goes on only when the test says so. */
export class MemoryEngine {
  /**
   * Keyed by session id. A map keeps insertion order, so `chatsOf` lists a task's chats from
   * oldest to newest.
   */
  readonly chats = new Map<string, MemoryChat>();
  readonly events = new ListenerSet<HarnessEvent>();
  readonly #status = new ListenerSet<void>();
  /** Refuses the next sends. */
  readonly refusals: IpcErrorCode[] = [];
  /**
   * Goes up with each crash, before the status listeners hear of it, so that they read the new
   * number.
   */
  generation = 1;
  /**
   * The last time given out, in milliseconds. It starts at the real time and then grows by one per
   * stamp, so no two stamps of an engine are equal.
   */
  #ticks = Date.now();

  isReadyForScope(_scope: LocalDataScope): boolean {
    return true;
  }

  subscribeStatus(listener: () => void): () => void {
    return this.#status.add(listener);
  }

  chatsOf(taskId: string): MemoryChat[] {
    return [...this.chats.values()].filter(({ session }) => session.taskId === taskId);
  }

  invoke(request: any, creation?: { readonly sessionId: string }) {
    // Only a send uses up a refusal, in queue order: with two queued, the third send goes through.
    // A refused send never reaches `#answer` and so is missing from `sends`.
    const refusal = request.operation === 'messages.send' ? this.refusals.shift() : undefined;
    const result = refusal
      ? ipcFailure(refusal, 'Not now.')
      : ipcSuccess(structuredClone(this.#answer(request, creation)));
    return productHarnessRelayResponse(request, result);
  }

  /** A chat of the member's that belongs to no task. */
  newChat(organizationId: string): MemoryChat {
    const place = { organizationId, taskId: null, workspaceHandleId: null, parentSessionId: null };
    const { id } = this.#create({ schemaVersion: 1, title: 'Chat', ...place }, `ses_${randomUUID()}`);
    return this.chats.get(id)!;
  }

  /** Takes a prompt and begins to answer it. */
  prompt(chat: MemoryChat, id: string, text: string): void {
    // A repeated id starts no second answer. `messages.send` has noted it in `sends` by then,
    // which is how a test can tell that it came twice.
    if (chat.messages.some((message) => message.id === id)) return;
    chat.session.state = 'running';
    this.#add(chat, { id, role: 'user', state: 'complete', parentMessageId: null }, text);
    this.#add(
      chat,
      { id: `msg_${randomUUID()}`, role: 'assistant', state: 'streaming', parentMessageId: id },
      '',
    );
  }

  /**
   * Needs a chat whose last message is an answer. `text` replaces what the answer held, so a
   * cancelled turn ends up empty by default.
   */
  endTurn(chat: MemoryChat, status: 'completed' | 'cancelled', text = ''): void {
    const answer = chat.messages.at(-1);
    const end = status === 'completed' ? { state: 'complete', finishReason: 'stop' } : { state: 'cancelled' };
    Object.assign(answer, end, { completedAt: this.#tick() }).parts[0].text = text;
    chat.session.state = 'idle';
    this.emit({ kind: 'message.upserted', message: chat.messages.at(-2) });
    this.emit({
      kind: 'execution.finished',
      sessionId: chat.session.id,
      promptMessageId: answer.parentMessageId,
      status,
      error: null,
    });
  }

  /**
   * Idle chats are left alone. Running ones fail before anything is announced, so a listener that
   * looks at the chats finds them already failed.
   */
  crash(): void {
    for (const { session, messages } of this.chats.values()) {
      if (session.state !== 'running') continue;
      session.state = 'failed';
      const last = messages.at(-1);
      if (last.role === 'assistant') last.state = 'interrupted';
    }
    this.generation += 1;
    this.#status.notify();
    this.announceFailures();
  }

  /** As the harness does once it is connected again. */
  announceFailures(): void {
    const error = { code: 'execution_failed', message: 'The local execution failed.', correlationId: 'c' };
    // Covers each chat that is failed at this moment, not just those of the latest crash. Calling
    // it again repeats the events until a new prompt sets the chat running.
    for (const { session, messages } of this.chats.values()) {
      if (session.state !== 'failed') continue;
      const promptMessageId = messages.at(-1)?.parentMessageId;
      this.emit({
        kind: 'execution.finished',
        sessionId: session.id,
        promptMessageId,
        status: 'failed',
        error,
      });
    }
  }

  emit(event: object): void {
    // The clone fixes the message as it is now; without it, an event kept by a listener would
    // change along with the stored message.
    this.events.notify(structuredClone({ schemaVersion: 1, ...event }) as HarnessEvent);
  }

  #answer({ operation, payload }: any, creation?: { readonly sessionId: string }): unknown {
    if (operation === 'sessions.create') return this.#create(payload, creation?.sessionId ?? '');
    if (operation === 'sessions.list') {
      const sessions = this.chatsOf(payload.taskId).map(({ session }) => ({
        ...session,
        nativePresence: 'present',
      }));
      return sessions.filter(({ lifecycle }) => lifecycle === payload.lifecycle);
    }
    const chat = this.chats.get(payload.sessionId);
    if (!chat) throw new Error(`No chat for ${operation}.`);
    if (operation === 'messages.list') return chat.messages;
    if (operation === 'messages.restore') {
      // Gives back the first prompt as it was sent, minus `delivery`, so at least one send must
      // have come before.
      const { delivery: _, ...snapshot } = chat.sends.at(0);
      return snapshot;
    }
    // Operations not named above fall to the second branch and act as a stop: a running turn is
    // cancelled, and an idle or failed chat stays as it is.
    if (operation === 'messages.send') {
      chat.sends.push(payload);
      this.prompt(chat, payload.messageId, payload.text);
    } else if (chat.session.state !== 'idle' && chat.session.state !== 'failed')
      this.endTurn(chat, 'cancelled');
    return null;
  }

  #create(request: object, id: string) {
    const createdAt = this.#tick();
    const times = { createdAt, updatedAt: createdAt, lastUsedAt: null, archivedAt: null };
    const session = { ...request, ...times, id, state: 'idle', lifecycle: 'active', revertedMessageId: null };
    // Creating with a known id changes nothing and returns the existing session, so a repeated
    // create keeps the messages and the state.
    if (!this.chats.has(id)) this.chats.set(id, { session, messages: [], sends: [] });
    return this.chats.get(id)?.session;
  }

  #add(chat: MemoryChat, fields: object, text: string): void {
    const part = {
      kind: 'text',
      id: randomUUID(),
      text,
      synthetic: false,
      ignored: false,
      startedAt: null,
      completedAt: null,
    };
    const unknowns = {
      agentName: null,
      modelId: null,
      completedAt: null,
      finishReason: null,
      tokenUsage: null,
      error: null,
    };
    const message = {
      schemaVersion: 1,
      sessionId: chat.session.id,
      parts: [part],
      createdAt: this.#tick(),
      summary: false,
      ...unknowns,
      ...fields,
    };
    chat.messages.push(message);
    this.emit({ kind: 'message.upserted', message });
  }

  #tick(): string {
    this.#ticks += 1;
    return new Date(this.#ticks).toISOString();
  }
}
