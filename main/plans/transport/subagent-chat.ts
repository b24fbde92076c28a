/*
 * Mirrors a delegated agent's reports into a chat of its own. The chat is created in the
 * background while reports already come in, so each report is queued as a step on one promise that
 * holds the child's reply. The steps run in order, and each takes the reply that the one before
 * returned. Once that reply is null, because the chat failed or has ended, later steps do nothing.
 * Parts are announced as they come, but the record is written just at creation and at the end.
 */
import type { EngineToolPart } from '../../contracts/engine/parts.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import {
  emptyRecord,
  withMessages,
  type PlanSessionRecord,
  type StoredMessage,
  type StoredPart,
} from '../records/record.ts';
import type {
  PlanSubagentInfo,
  PlanSubagentSink,
  PlanToolUpdate,
  PlanTurnStatus,
} from '../runners/runner.ts';
import type { PlanContext } from './context.ts';
import {
  endedReply,
  memberMessage,
  newId,
  newToolCallPlace,
  openReply,
  projectPart,
  rawToolPart,
  textPart,
  withPart,
  type ToolCallPlace,
} from './messages.ts';

const MAX_TITLE_LENGTH = 120;
const MAX_PART_ID_LENGTH = 160;

interface Delegation extends PlanSubagentInfo {
  readonly parent: PlanSessionRecord;
  readonly modelId: string;
  readonly signal: AbortSignal;
  readonly onCreated: (sessionId: string) => void;
}

/** Shows a subagent's work in a child chat. Where that cannot be created, the work shows only in its card. */
export class SubagentChat implements PlanSubagentSink {
  readonly #context: PlanContext;
  readonly #calls = new Map<string, ToolCallPlace>();
  /**
   * Filled when a queued step runs, not when the call is reported. Setting a known call again
   * keeps its place, so the tools stay in the order in which they began.
   */
  readonly #tools = new Map<string, EngineToolPart>();
  /** The child's reply after all reports so far; null once it has ended or could not be made. Never rejects. */
  #reply: Promise<StoredMessage | null>;

  constructor(context: PlanContext, delegation: Delegation) {
    this.#context = context;
    this.#reply = this.#create(delegation).catch(() => null);
  }

  get tools(): readonly EngineToolPart[] {
    return [...this.#tools.values()];
  }

  text(blockId: string, text: string): void {
    // The part id comes from the block id, so a block reported twice gets the same part id. Start
    // and end are equal, since the text arrives whole.
    this.#add((_, now) => textPart(cutWhole(`prt_${blockId}`, MAX_PART_ID_LENGTH), text, now, now));
  }

  reasoning(blockId: string, text: string, done: boolean): void {
    if (!done) return;
    // The extra prefix keeps reasoning apart from text with the same block id: block 1 gives
    // prt_r_1 here and prt_1 there.
    const id = cutWhole(`prt_r_${blockId}`, MAX_PART_ID_LENGTH);
    this.#add((_, now) => ({ type: 'reasoning', id, text, startedAtMs: now, completedAtMs: now }));
  }

  tool(update: PlanToolUpdate): void {
    this.#add((reply, now) => {
      const place = this.#calls.get(update.callId) ?? newToolCallPlace(reply, now);
      this.#calls.set(update.callId, place);
      const part = rawToolPart(place, update, now);
      this.#tools.set(update.callId, part.raw);
      return part;
    });
  }

  finish(status: PlanTurnStatus): void {
    const context = this.#context;
    this.#next(async (open) => {
      const reply = endedReply(open, status, context.now());
      const { sessionId } = reply;
      // Live until it is written, or a read in between would take the reply for abandoned.
      await context.records.quietUpdate(sessionId, (record) => withMessages(record, [reply]));
      context.liveChildren.delete(sessionId);
      context.emitMessage(reply);
      context.emit({ type: 'session.state', sessionId, state: 'idle' });
      return null;
    });
  }

  /** Ends the chat if its runner has not, and settles when that is written. */
  async close(status: PlanTurnStatus): Promise<void> {
    // Harmless after an earlier finish: the reply is null by then, and the step is skipped.
    this.finish(status);
    await this.#reply;
  }

  async #create(delegation: Delegation): Promise<StoredMessage> {
    const { parent, description, prompt, agent: agentName, modelId, signal } = delegation;
    const { cli, providerId, contextWindow } = parent;
    const context = this.#context;
    const title = cutWhole(description, MAX_TITLE_LENGTH);
    // The chat must exist first, since its id goes into the record, the messages and the events.
    const sessionId = await context.options.createSubagentChat(parent.sessionId, title, signal);
    const now = context.now();
    const parts = [textPart(newId('prt'), prompt, now, now)];
    const request = memberMessage(
      { id: newId('msg'), sessionId, parts, agentName, providerId, modelId },
      now,
    );
    const reply = openReply(request);
    // Marked as live before the record holds an open reply, and unmarked if the record cannot be
    // created.
    context.liveChildren.add(sessionId);
    await context.records
      .create({ ...emptyRecord(sessionId, cli, providerId), contextWindow, messages: [request, reply] })
      .catch((error: unknown) => {
        context.liveChildren.delete(sessionId);
        throw error;
      });
    context.emitTurnStart(request, reply);
    // Told last, when the chat can be opened and has its first messages.
    delegation.onCreated(sessionId);
    return reply;
  }

  #add(make: (reply: StoredMessage, now: number) => StoredPart): void {
    // Taken at the report, not in the step, so a slow creation of the chat does not shift the
    // times of its parts.
    const now = this.#context.now();
    this.#next((reply) => {
      const { sessionId, id: messageId } = reply;
      const part = make(reply, now);
      this.#context.emit({ type: 'message.part.upserted', sessionId, messageId, part: projectPart(part) });
      return withPart(reply, part);
    });
  }

  #next(step: (reply: StoredMessage) => StoredMessage | Promise<null>): void {
    this.#reply = this.#reply.then(async (reply) => {
      try {
        // A null reply passes through without running the step.
        return reply && (await step(reply));
      } catch (error) {
        // The failed step is reported and its change lost, but the reply from before it is kept,
        // so one bad report does not stop the ones after it.
        this.#context.options.onUsageError(error);
        return reply;
      }
    });
  }
}
