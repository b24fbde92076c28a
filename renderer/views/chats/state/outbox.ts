import type { PromptNote } from '../../../../main/contracts/chat/prompt-note.ts';
import type { HarnessEvent } from '../../../../main/contracts/harness/events.ts';
import type { HarnessMessageId, HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import { QUOTA_RECOVERY_TEXT } from '../../../../main/contracts/harness/prompt-text.ts';
import type { SendHarnessPromptRequest } from '../../../../main/contracts/harness/prompts.ts';
import type {
  HarnessQueuedPrompt,
  HarnessSessionUiEntry,
} from '../../../../main/contracts/harness/ui-state.ts';
import type { UtcTimestamp } from '../../../../main/contracts/values/times.ts';
import { Cell } from '../../../data/cell.ts';
import { isBusy, type ChatDirectory } from './directory.ts';
import { wasNotSent, type ChatFault } from './failures.ts';
import {
  cleared,
  createChatRecord,
  DRAFT_SAVE_DELAY_MS,
  EMPTY_PROMPT,
  newMessageId,
  withPromptRestored,
  type ChatRecord,
  type Prompt,
  type ReadyPrompt,
} from './prompts.ts';
import type { Relay } from './relay.ts';

export const MAX_FOLLOW_UPS = 20;
const MAX_HISTORY = 50;
/** Longer prompts are not recalled: fifty of them would not fit into the chat's record. */
const MAX_RECALLED_LENGTH = 20_000;

type Delivery = 'admitted' | 'refused' | 'offline' | 'unknown';
type SendOptions = Pick<SendHarnessPromptRequest, 'delivery' | 'quotaRecoveryMessageId'>;
type Finished = Extract<HarnessEvent, { kind: 'execution.finished' }>;

interface OutboxOptions {
  readonly relay: Relay;
  readonly directory: ChatDirectory;
  readonly sessionId: HarnessSessionId;
  readonly isOnline: () => boolean;
  readonly onAdmitted: (prompt: HarnessMessage) => void;
  /** The agent has a message that it is to see at once. */
  readonly onSteered: () => void;
  /** A refusal names no reason. It may be the weekly limit, or an outage that nobody has noticed yet. */
  readonly explainRefusal: () => Promise<'refused' | 'offline'>;
}

export interface Sending {
  readonly active: boolean;
  readonly failure: ChatFault | null;
}

/**
 * Gets what the member writes in one chat to the engine, exactly once. Each prompt is stored with its message id before
 * it is sent, so that after any failure, or a restart, the engine can be asked whether it has it.
 */
export class Outbox {
  readonly record: ChatRecord;
  readonly sending = new Cell<Sending>({ active: false, failure: null });
  readonly #options: OutboxOptions;
  /** A prompt that the engine did not have when asked. It may still store it, so a second try keeps the id. */
  #lastRefused: { readonly text: string; readonly messageId: HarnessMessageId } | null = null;
  #note: PromptNote | null = null;
  /** A prompt that waits keeps the note of its time: "this mail" may be another one when its turn comes. */
  readonly #notesOfPrompts = new Map<HarnessMessageId, PromptNote | null>();
  #finishedRuns = 0;
  /** The end of the run that a steering prompt cuts short is no stop by the member. */
  #steering = false;
  /** The queue waits for a run whose end was missed. One that ends with its engine, or unwatched, reports nothing. */
  #awaitsRun = true;

  constructor(options: OutboxOptions) {
    this.#options = options;
    this.record = createChatRecord(options.relay, options.sessionId);
  }

  /** Whether a prompt sent now would have to wait its turn. */
  get wouldQueue(): boolean {
    const { followUps, queuePaused } = this.record.get();
    return !this.#isFree() || (followUps.length > 0 && !queuePaused);
  }

  /** Goes to the agent with the next prompt, unseen by the member. */
  attachNote(note: PromptNote | null): void {
    this.#note = note;
  }

  /** Sends what the message box holds, or queues it behind the work in hand. */
  async submit(prompt: ReadyPrompt): Promise<void> {
    if (this.wouldQueue && this.record.get().followUps.length >= MAX_FOLLOW_UPS) return;
    const emptyBox = (entry: HarnessSessionUiEntry) => ({
      ...entry,
      // A model that only stood in for the draft's own, which was not on offer, is not kept.
      draft: cleared(entry.draft.selectedModelId === null ? prompt : entry.draft),
      history: recall(entry.history, prompt),
    });
    // Saved together with the prompt, which changes the record too.
    this.record.change(emptyBox, DRAFT_SAVE_DELAY_MS);
    await this.sendOrQueue(prompt);
  }

  /** Leaves the message box as it is. */
  async sendOrQueue(prompt: ReadyPrompt): Promise<void> {
    if (this.wouldQueue) this.#enqueue(prompt);
    else await this.send(prompt);
  }

  async send(prompt: ReadyPrompt): Promise<void> {
    if (this.sending.get().active || this.record.get().ordinarySend) return;
    const messageId = this.#lastRefused?.text === prompt.text ? this.#lastRefused.messageId : newMessageId();
    this.#lastRefused = null;
    this.#awaitsRun = false;
    this.#notesOfPrompts.set(messageId, this.#note);
    const ordinarySend = {
      messageId,
      prompt,
      draft: prompt,
      clearedDraft: cleared(prompt),
      createdAt: new Date().toISOString() as UtcTimestamp,
      deliveryState: 'pending',
    } as const;
    this.record.change((entry) => ({ ...entry, ordinarySend }));
    this.#settleSend(await this.#deliver(prompt, messageId, {}));
    await this.drain();
  }

  /** Goes on with the answer that the weekly limit cut short. */
  async continueAfterLimit(answerId: HarnessMessageId, model: ReadyPrompt): Promise<void> {
    if (this.sending.get().active) return;
    const prompt = { ...cleared(model), text: QUOTA_RECOVERY_TEXT };
    await this.#deliver(prompt, newMessageId(), { quotaRecoveryMessageId: answerId });
  }

  /** Sends the first follow-up if the chat can take it. */
  async drain(): Promise<void> {
    const { followUps, queuePaused } = this.record.get();
    const [next] = followUps;
    if (!next || queuePaused || isUnsettled(next) || !this.#isFree()) return;
    await (this.#awaitsRun ? this.#checkLastAnswer() : this.sendFollowUp(next.id));
  }

  /** Sends a follow-up out of turn; it redirects an answer that is running. */
  async sendFollowUp(id: HarnessQueuedPrompt['id']): Promise<void> {
    const followUp = this.record.get().followUps.find((one) => one.id === id);
    if (!followUp || this.sending.get().active) return;
    const messageId = followUp.messageId ?? newMessageId();
    const steer = isBusy(this.#options.directory.get(this.#options.sessionId));
    this.#steering = steer;
    this.#changeFollowUp(id, (one) => [{ ...one, messageId, deliveryState: 'pending' }]);
    const delivery = await this.#deliver(followUp.prompt, messageId, { delivery: steer ? 'steer' : 'queue' });
    if (delivery !== 'admitted') this.#steering = false;
    else if (steer) this.#options.onSteered();
    this.#settleFollowUp(id, delivery);
    await this.drain();
  }

  /** Takes a follow-up out of the queue and back into the message box. */
  editFollowUp({ id, prompt }: HarnessQueuedPrompt): void {
    this.restore(prompt);
    this.removeFollowUp(id);
  }

  removeFollowUp(id: HarnessQueuedPrompt['id']): void {
    this.#changeFollowUp(id, () => []);
  }

  restore(prompt: Prompt): void {
    this.record.change((entry) => ({ ...entry, draft: withPromptRestored(entry.draft, prompt) }));
  }

  pause(): void {
    if (this.record.get().followUps.length === 0) return;
    this.record.change((entry) => ({ ...entry, queuePaused: true }));
  }

  resume(): Promise<void> {
    this.#awaitsRun = false;
    this.record.change((entry) => ({ ...entry, queuePaused: false }));
    return this.drain();
  }

  /** The chat is gone: nothing that was typed in it stays on this computer. */
  discard(): void {
    this.record.change((entry) => ({
      ...withoutSend(entry),
      draft: EMPTY_PROMPT,
      history: [],
      followUps: [],
    }));
  }

  runFinished({ status }: Finished): void {
    this.#finishedRuns += 1;
    const redirected = this.#steering && status === 'cancelled';
    this.#steering = false;
    // The run that the steering prompt has begun is still to come.
    this.#awaitsRun = redirected;
    if (status === 'completed') void this.drain();
    // What was queued builds on an answer that did not come.
    else if (!redirected) this.pause();
  }

  /** Finds out what became of the prompts that were under way when the engine or the window went. */
  async recover(): Promise<void> {
    if (!(await this.record.load()) || this.sending.get().active) return;
    const { ordinarySend, followUps } = this.record.get();
    if (!ordinarySend && !followUps.some(isUnsettled)) return this.drain();
    this.sending.patch({ active: true });
    if (ordinarySend) {
      const delivery = await this.#lookUp(ordinarySend.messageId);
      if (delivery !== 'unknown') {
        this.sending.patch({ failure: delivery === 'refused' ? 'prompt-not-admitted' : null });
      }
      this.#settleSend(delivery);
    }
    for (const { id, messageId } of followUps.filter(isUnsettled)) {
      this.#settleFollowUp(id, messageId ? await this.#lookUp(messageId) : 'refused');
    }
    this.sending.patch({ active: false });
    await this.drain();
  }

  #isFree(): boolean {
    const { directory, sessionId, isOnline } = this.#options;
    const session = directory.get(sessionId);
    const underWay = this.sending.get().active || this.record.get().ordinarySend !== undefined;
    return session?.lifecycle === 'active' && !isBusy(session) && !underWay && isOnline();
  }

  /** Goes on with the queue if the stored answer is whole, and pauses it otherwise. */
  async #checkLastAnswer(): Promise<void> {
    const { relay, sessionId } = this.#options;
    const finishedRuns = this.#finishedRuns;
    const request = { schemaVersion: 1, sessionId, limit: 1, beforeMessageId: null } as const;
    const newest = await relay.call('messages.list', request);
    if (!this.#awaitsRun || finishedRuns !== this.#finishedRuns || !this.#isFree()) return;
    // Without an engine nothing is known yet; `recover` asks the next one.
    if (!newest.ok && newest.code !== 'invalid-response') return;
    if (!newest.ok || !newest.value.every(isWholeAnswer)) return this.pause();
    this.#awaitsRun = false;
    await this.drain();
  }

  #enqueue(prompt: ReadyPrompt): void {
    const { directory, sessionId } = this.#options;
    if (this.record.get().followUps.length === 0) this.#awaitsRun = isBusy(directory.get(sessionId));
    const messageId = newMessageId();
    this.#notesOfPrompts.set(messageId, this.#note);
    const followUp = queued(prompt, messageId);
    this.record.change((entry) => ({ ...entry, followUps: [...entry.followUps, followUp] }));
  }

  async #deliver(prompt: Prompt, messageId: HarnessMessageId, options: SendOptions): Promise<Delivery> {
    const { relay, directory, sessionId, onAdmitted, explainRefusal } = this.#options;
    const { selectedModelId } = prompt;
    if (selectedModelId === null) return 'refused';
    this.sending.set({ active: true, failure: null });
    if (this.record.hasUnsentChanges) await this.record.flush();
    const finishedRuns = this.#finishedRuns;
    const note = this.#notesOfPrompts.get(messageId);
    const request = {
      schemaVersion: 1,
      sessionId,
      messageId,
      ...prompt,
      selectedModelId,
      ...(note && { note }),
      ...options,
    } as const;
    const sent = await relay.call('messages.send', request);
    if (sent.ok) {
      onAdmitted(sent.value);
      this.#notesOfPrompts.delete(messageId);
      if (this.#note === note) this.#note = null;
      // No event says that a run has begun. One that ended meanwhile was this one, or that of the prompt before.
      const session = directory.get(sessionId);
      if (finishedRuns !== this.#finishedRuns) await directory.verify();
      else if (session && !isBusy(session)) directory.put({ ...session, state: 'running' });
      if (finishedRuns === this.#finishedRuns || isBusy(directory.get(sessionId))) this.#awaitsRun = true;
      this.sending.set({ active: false, failure: null });
      return 'admitted';
    }
    let delivery: Delivery = wasNotSent(sent.code) ? 'refused' : await this.#lookUp(messageId);
    if (sent.code === 'prompt-not-admitted') delivery = await explainRefusal();
    if (delivery === 'admitted' || delivery === 'unknown') this.#awaitsRun = true;
    if (delivery === 'admitted') await directory.verify();
    this.sending.set({ active: false, failure: delivery === 'refused' ? sent.code : null });
    return delivery;
  }

  async #lookUp(messageId: HarnessMessageId): Promise<Delivery> {
    const { relay, sessionId } = this.#options;
    const stored = await relay.call('messages.restore', { schemaVersion: 1, sessionId, messageId });
    if (stored.ok) return 'admitted';
    return stored.code === 'not-found' ? 'refused' : 'unknown';
  }

  #settleSend(delivery: Delivery): void {
    const send = this.record.get().ordinarySend;
    if (!send) return;
    if (delivery === 'refused') this.#lastRefused = { text: send.prompt.text, messageId: send.messageId };
    // An admitted prompt that still stands in the record is looked up after a crash, so this can wait for the answer.
    const delayMs = delivery === 'admitted' ? DRAFT_SAVE_DELAY_MS : 0;
    this.record.change((current) => {
      const entry = withoutSend(current);
      if (delivery === 'admitted') return entry;
      if (delivery === 'unknown') return { ...entry, ordinarySend: { ...send, deliveryState: 'unknown' } };
      if (delivery === 'offline' && entry.followUps.length < MAX_FOLLOW_UPS) {
        return { ...entry, followUps: [queued(send.prompt, send.messageId), ...entry.followUps] };
      }
      const queuePaused = entry.followUps.length > 0;
      return { ...entry, queuePaused, draft: withPromptRestored(entry.draft, send.draft) };
    }, delayMs);
  }

  #settleFollowUp(id: HarnessQueuedPrompt['id'], delivery: Delivery): void {
    this.#changeFollowUp(id, (one) => {
      if (delivery === 'admitted') return [];
      if (delivery === 'offline') return [{ ...one, deliveryState: 'queued' }];
      return [{ ...one, deliveryState: delivery === 'refused' ? 'failed' : 'unknown' }];
    });
    if (delivery === 'refused') this.pause();
  }

  #changeFollowUp(id: string, change: (followUp: HarnessQueuedPrompt) => HarnessQueuedPrompt[]): void {
    this.record.change((entry) => {
      const followUps = entry.followUps.flatMap((one) => (one.id === id ? change(one) : one));
      return { ...entry, followUps, queuePaused: followUps.length > 0 && entry.queuePaused === true };
    });
  }
}

/** It was sent, and nobody knows yet whether it arrived. */
export function isUnsettled({ deliveryState }: HarnessQueuedPrompt): boolean {
  return deliveryState === 'pending' || deliveryState === 'unknown' || deliveryState === 'accepted';
}

function isWholeAnswer({ role, state, finishReason }: HarnessMessage): boolean {
  return role === 'assistant' && state === 'complete' && finishReason !== 'tool-calls';
}

function queued(prompt: Prompt, messageId: HarnessMessageId): HarnessQueuedPrompt {
  return { id: crypto.randomUUID() as HarnessQueuedPrompt['id'], prompt, messageId, deliveryState: 'queued' };
}

function withoutSend(entry: HarnessSessionUiEntry): HarnessSessionUiEntry {
  const { ordinarySend: _send, ...rest } = entry;
  return rest;
}

function recall(history: Prompt[], { text }: Prompt): Prompt[] {
  if (text.length > MAX_RECALLED_LENGTH || history.at(-1)?.text === text) return history;
  return [...history, { ...EMPTY_PROMPT, text }].slice(-MAX_HISTORY);
}
