/*
 * Collects what one agent turn produces and reports progress to the sink as messages arrive. The
 * constructor queues the first prompt, steering adds more, and `read` sorts each message by type:
 * content goes to the content reader, while session, model, usage and failures update the fields
 * here. Results decide when the queue closes, which lets the query finish. `end` comes after the
 * last message and builds the turn's result from that state.
 */
import { randomUUID } from 'node:crypto';
import { fieldsOf, itemsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { planFailureCode } from '../../text/failure-codes.ts';
import { combineUsage, scalar, wholeNumber } from '../fields.ts';
import { EMPTY_USAGE, type PlanTurnInput, type PlanTurnResult, type PlanUsage } from '../runner.ts';
import { ClaudeContent } from './content.ts';
import { PromptQueue, userMessage } from './prompt-queue.ts';
import {
  assistantFailureCode,
  claudeLimitStatus,
  claudeUsage,
  MAX_MODEL_LENGTH,
  resultFailureCode,
  resultUsage,
} from './reports.ts';

/** One turn: its input queue, and what the agent's messages add up to. */
export class ClaudeTurn {
  readonly queue = new PromptQueue();
  readonly #input: PlanTurnInput;
  readonly #content: ClaudeContent;
  /** From the UUID of each steered message that is not answered yet to its id in the chat. */
  readonly #steered = new Map<string, string>();
  /**
   * Begins as the resumed session's id, so a turn that fails before the agent's `init` message
   * still returns it.
   */
  #vendorSessionId: string | null;
  #model: string | null = null;
  #turns = 0;
  #usage = EMPTY_USAGE;
  /**
   * Usage of the latest main-agent message that reported any, not a sum like `#usage`.
   */
  #context: PlanUsage | null = null;
  #contextWindow: number | null = null;
  #costTotal: number | null = null;
  #failureCode: string | null = null;
  #hasResult = false;

  constructor(input: PlanTurnInput) {
    this.#input = input;
    this.#content = new ClaudeContent(input.sink);
    this.#vendorSessionId = input.resumeSessionId;
    this.queue.push(userMessage(input.text, input.images, input.documents));
  }

  steer(text: string, messageId: string): boolean {
    const uuid = randomUUID();
    // The id is recorded only after the queue has accepted the message; a refused one would
    // otherwise wait for an answer that cannot come.
    if (!this.queue.push(userMessage(text, [], [], uuid))) return false;
    this.#steered.set(uuid, messageId);
    return true;
  }

  read(message: PlainRecord): void {
    const parent = scalar(message['parent_tool_use_id']);
    const body = fieldsOf(message['message']);
    switch (message['type']) {
      case 'system':
        return this.#readSystem(message);
      case 'rate_limit_event': {
        const status = claudeLimitStatus(fieldsOf(message['rate_limit_info']));
        if (status) this.#input.sink.limit(status);
        return;
      }
      case 'stream_event':
        return this.#content.streamEvent(parent, fieldsOf(message['event']));
      case 'assistant':
        // A parent id marks a subagent's message. It must not change the turn's model, context or
        // checkpoint, so only its content is passed on.
        if (!parent) this.#readAssistant(message, body);
        return this.#content.assistantMessage(parent, body);
      case 'user':
        if (!parent) this.#checkpoint(message);
        return this.#content.toolResults(parent, body);
      case 'result':
        return this.#readResult(message);
    }
  }

  /** The first failure wins. */
  fail(text: string): void {
    this.#failureCode ??= planFailureCode(text);
  }

  end(): PlanTurnResult {
    // Cancellation outranks any failure: the status is then `cancelled` and the failure code null.
    const cancelled = this.#input.signal.aborted;
    this.queue.close();
    this.#content.finishSubagents(cancelled ? 'cancelled' : 'failed');
    // An agent that left without any result has not finished its reply.
    const failureCode = cancelled ? null : (this.#failureCode ?? (this.#hasResult ? null : 'tool_error'));
    // The agent's cost may include what was counted before this turn. A total of 0.50 with a
    // baseline of 0.30 gives 0.20, and a total below the baseline gives 0.
    const costTotal = this.#costTotal;
    return {
      status: cancelled ? 'cancelled' : failureCode ? 'failed' : 'completed',
      failureCode,
      vendorSessionId: this.#vendorSessionId,
      model: this.#model,
      turns: this.#turns,
      usage: this.#usage,
      costUsd: costTotal === null ? null : Math.max(0, costTotal - (this.#input.costBaseline ?? 0)),
      costTotal,
      contextWindow: this.#contextWindow,
      context: this.#context,
    };
  }

  #readSystem(message: PlainRecord): void {
    const { sink } = this.#input;
    const { subtype } = message;
    if (subtype === 'api_retry') sink.retrying();
    // Only automatic compactions are reported.
    if (subtype === 'compact_boundary' && fieldsOf(message['compact_metadata'])['trigger'] === 'auto')
      sink.compacted();
    const sessionId = scalar(message['session_id']);
    if (subtype !== 'init' || !sessionId) return;
    const model = scalar(message['model']) || null;
    this.#vendorSessionId = sessionId;
    this.#model = model ?? this.#model;
    sink.session(sessionId, model);
  }

  #readAssistant(message: PlainRecord, body: PlainRecord): void {
    // The ids may come as a list, as a single field or both. Deleting each one when found keeps a
    // repeated id from being reported twice.
    for (const uuid of [...itemsOf(message['user_message_uuids']), message['user_message_uuid']]) {
      const messageId = this.#steered.get(scalar(uuid));
      if (messageId === undefined) continue;
      this.#steered.delete(scalar(uuid));
      this.#input.sink.steered(messageId);
    }
    this.#checkpoint(message);
    const { model } = body;
    if (typeof model === 'string' && model) this.#model = cutWhole(model, MAX_MODEL_LENGTH);
    const usage = fieldsOf(body['usage']);
    if (Object.keys(usage).length > 0) this.#context = claudeUsage(usage);
    this.#failureCode ??= assistantFailureCode(message['error']);
  }

  #checkpoint({ uuid }: PlainRecord): void {
    // A steered message that is still waiting for its answer is not offered as a checkpoint.
    if (typeof uuid === 'string' && !this.#steered.has(uuid)) this.#input.sink.checkpoint(uuid);
  }

  #readResult(result: PlainRecord): void {
    this.#hasResult = true;
    const failureCode = resultFailureCode(result);
    // Without a queued count, each result answers one message. With a count, the queue closes only
    // at 0 and when no steered message is waiting, or when the request failed. At 0 with one
    // steered message waiting and no failure, it stays open.
    const queued = result['queued_turn_count'];
    if (typeof queued !== 'number') this.queue.answered();
    // A failed request may have swallowed a steered message, whose answer would then never come.
    else if (queued === 0 && (this.#steered.size === 0 || failureCode)) this.queue.close();

    const { turns, usage, costUsd } = resultUsage(result);
    // Turns and tokens are summed over the results, but the cost is a running total that replaces
    // the last one: 0.10 followed by 0.25 leaves 0.25.
    this.#turns += turns;
    this.#usage = combineUsage(this.#usage, usage, (sum, added) => sum + added);
    this.#costTotal = costUsd ?? this.#costTotal;
    // Looked up under the model known so far; if there is no entry, the earlier window stays.
    const { contextWindow } = fieldsOf(fieldsOf(result['modelUsage'])[this.#model ?? '']);
    this.#contextWindow = wholeNumber(contextWindow) ?? this.#contextWindow;
    this.#failureCode ??= failureCode;
  }
}
