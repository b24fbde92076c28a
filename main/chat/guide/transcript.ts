/*
 * Keeps the questions and replies of a conversation in order and turns them into the messages of a
 * snapshot. Replies grow part by part, from whole parts or from deltas, and stay streaming until a
 * final update or the end of the question settles them. Nothing is cut while it is stored; the
 * limits on text length and message count apply only when messages are read out.
 */
import type { HarnessMessage, HarnessMessagePart } from '../../contracts/harness/messages.ts';
import {
  MAX_LEARNING_GUIDE_MESSAGES,
  type LearningGuideSnapshot,
} from '../../contracts/ipc/learning-guide.ts';
import { cutWhole } from '../../contracts/values/text.ts';

const MAX_TEXT = 60_000;

type Message = LearningGuideSnapshot['messages'][number];

interface Entry extends Pick<Message, 'id' | 'role' | 'state'> {
  /** Texts by part id. */
  readonly parts: Map<string, string>;
}

/**
 * Setting a known part id again keeps its place in the Map, so an updated part does not move
 * within the text.
 */
const textOf = ({ parts }: Entry) => [...parts.values()].join('\n\n');
const isBlank = (entry: Entry) => textOf(entry).trim() === '';

/** The questions and replies of one conversation, in their order. */
export class Transcript {
  #entries: Entry[] = [];

  has(id: string): boolean {
    return this.#find(id) !== undefined;
  }

  addQuestion(id: string, text: string): void {
    this.#entries.push({ id, role: 'user', state: 'complete', parts: new Map([[id, text]]) });
  }

  putReply({ id, parts, state }: HarnessMessage): void {
    const known = this.#find(id);
    const reply: Entry = known ?? { id, role: 'assistant', state: 'streaming', parts: new Map() };
    if (!known) this.#entries.push(reply);
    for (const part of parts) this.putPart(id, part);
    // A late update must not revive a reply whose question has ended.
    if (state !== 'streaming') reply.state = state === 'failed' ? 'failed' : 'complete';
  }

  putPart(replyId: string, part: HarnessMessagePart): void {
    if (part.kind === 'text' && !part.synthetic && !part.ignored) {
      // Replaces the whole text of the part, so a full update overrides what the deltas had built
      // up.
      this.#find(replyId)?.parts.set(part.id, part.text);
    }
  }

  append(replyId: string, partId: string, delta: string): void {
    const parts = this.#find(replyId)?.parts;
    // A delta may come before its part has been seen; the text then starts from an empty string.
    parts?.set(partId, (parts.get(partId) ?? '') + delta);
  }

  settleReplies(state: 'complete' | 'failed'): void {
    for (const entry of this.#entries) if (entry.state === 'streaming') entry.state = state;
  }

  /** Removes a question with all that follows it, unless it got any text. Returns whether it did. */
  withdrawUnanswered(questionId: string): boolean {
    const index = this.#entries.findIndex(({ id }) => id === questionId);
    if (index < 0 || !this.#entries.slice(index + 1).every(isBlank)) return false;
    this.#entries = this.#entries.slice(0, index);
    return true;
  }

  messages(running: boolean): Message[] {
    // While a question runs, the newest entry is kept even if blank, so a reply that has begun
    // shows before its first text. Blank entries otherwise drop out unless they failed, and they
    // do so before the slice, so they use up none of the message limit.
    const growing = running ? this.#entries.at(-1) : undefined;
    return this.#entries
      .filter((entry) => !isBlank(entry) || entry.state === 'failed' || entry === growing)
      .slice(-MAX_LEARNING_GUIDE_MESSAGES)
      .map((entry) => ({
        id: entry.id,
        role: entry.role,
        text: cutWhole(textOf(entry), MAX_TEXT),
        state: entry.state,
      }));
  }

  #find(id: string): Entry | undefined {
    return this.#entries.findLast((entry) => entry.id === id);
  }
}
