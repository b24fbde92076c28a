/*
 * Turns the messages of a Claude session into calls on the turn's sink. A tool call may show first
 * as a draft from the stream, is then recorded once its whole message arrives, and is closed when
 * a result with its id comes in. A task call at the top level opens a subagent, and messages that
 * name that call as their parent go there; with an unknown parent they are dropped. The subagents
 * still open at the end are closed by finishSubagents.
 */
import { fieldsOf, recordsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { MAX_ERROR_LENGTH, readTodo, scalar } from '../fields.ts';
import type {
  PlanOutputSink,
  PlanSubagentSink,
  PlanToolUpdate,
  PlanTurnSink,
  PlanTurnStatus,
} from '../runner.ts';
import { ToolDrafts } from './drafts.ts';
import { engineInput, openCodeToolName, QUESTION_TOOL } from './tool-names.ts';

const CUT_OFF = 'The connection broke off while this call was written.';

type ToolCall = Pick<PlanToolUpdate, 'callId' | 'tool' | 'input'>;

/** Reports the text, reasoning and tool calls of one turn. `parent` is the delegating call, or "" at the top level. */
export class ClaudeContent {
  readonly #sink: PlanTurnSink;
  readonly #drafts = new ToolDrafts();
  /** The calls whose cards show while the model still writes them, by id. */
  readonly #unwritten = new Map<string, ToolCall & { readonly parent: string }>();
  /**
   * Calls that arrived whole, by id. A result carries only the id, so the tool and input for its
   * card come from here.
   */
  readonly #calls = new Map<string, ToolCall>();
  /**
   * Open subagents by the id of their task call, kept until its result arrives or the turn closes
   * them.
   */
  readonly #subagents = new Map<string, PlanSubagentSink>();

  constructor(sink: PlanTurnSink) {
    this.#sink = sink;
  }

  streamEvent(parent: string, event: PlainRecord): void {
    const target = this.#targetOf(parent);
    // A request that broke off is made again, and its calls get other ids.
    if (event['type'] === 'message_start') {
      // Removing entries from a Map while walking it is allowed. The parent is split off because
      // it is not part of a tool update.
      for (const { parent: own, ...call } of this.#unwritten.values()) {
        // Each subagent makes requests of its own, so a new one must not fail the drafts of
        // another.
        if (own !== parent) continue;
        this.#unwritten.delete(call.callId);
        target?.tool({ ...call, status: 'failed', error: CUT_OFF });
      }
    }
    const draft = target && this.#drafts.read(parent, event);
    if (draft) {
      const { callId, tool, input } = draft;
      this.#unwritten.set(callId, { callId, tool, input, parent });
      target.tool(draft);
    }
    // Text and reasoning are streamed at the top level only. Those of a subagent are reported from
    // its whole messages.
    if (parent || event['type'] !== 'content_block_delta') return;
    const blockId = `block-${scalar(event['index'], '0')}`;
    const { type, text, thinking } = fieldsOf(event['delta']);
    if (type === 'text_delta') this.#sink.textDelta(blockId, scalar(text));
    if (type === 'thinking_delta') this.#sink.reasoning(blockId, scalar(thinking), false);
  }

  assistantMessage(parent: string, message: PlainRecord): void {
    const target = this.#targetOf(parent);
    if (!target) return;
    for (const [position, block] of recordsOf(message['content']).entries()) {
      // The position keeps the blocks of one message apart: the second block of message "m"
      // becomes "m-1".
      const blockId = `${scalar(message['id'], 'message')}-${position}`;
      const { type, id: callId } = block;
      if (type === 'text') target.text(blockId, scalar(block['text']));
      if (type === 'thinking') target.reasoning(blockId, scalar(block['thinking']), true);
      if (type !== 'tool_use' || typeof callId !== 'string') continue;
      // The call is written in full now, so a later message_start must not mark it as broken off.
      this.#unwritten.delete(callId);
      const tool = openCodeToolName(scalar(block['name'], 'tool'));
      // A question gets no running card here. As it is not recorded either, toolResults skips its
      // result.
      if (tool === QUESTION_TOOL) continue;
      const input = engineInput(tool, fieldsOf(block['input']));
      this.#calls.set(callId, { callId, tool, input });
      if (!parent && tool === 'todowrite') {
        this.#sink.todos(recordsOf(input['todos']).map(({ content, status }) => readTodo(content, status)));
      }
      target.tool({ callId, tool, status: 'running', input });
      // The same call can turn up again while its subagent is open, and must not open a second
      // one.
      if (!parent && tool === 'task' && !this.#subagents.has(callId)) this.#openSubagent(callId, input);
    }
  }

  toolResults(parent: string, message: PlainRecord): void {
    for (const block of recordsOf(message['content'])) {
      // A result whose call was never recorded is skipped, as there is no card to finish.
      const call = block['type'] === 'tool_result' && this.#calls.get(scalar(block['tool_use_id']));
      if (!call) continue;
      const failed = block['is_error'] === true;
      this.#targetOf(parent)?.tool(finishedCall(call, outputOf(block['content']), failed));
      // Only a result at the top level ends a subagent. One inside it belongs to a tool that the
      // subagent used.
      if (parent) continue;
      this.#subagents.get(call.callId)?.finish(failed ? 'failed' : 'completed');
      this.#subagents.delete(call.callId);
    }
  }

  finishSubagents(status: PlanTurnStatus): void {
    for (const subagent of this.#subagents.values()) subagent.finish(status);
    // Cleared so that no subagent is finished twice.
    this.#subagents.clear();
  }

  #openSubagent(callId: string, input: PlainRecord): void {
    const info = {
      description: scalar(input['description'], 'Delegated work'),
      prompt: scalar(input['prompt']),
      agent: scalar(input['subagent_type'], 'general-purpose'),
    };
    this.#subagents.set(callId, this.#sink.subagent(callId, info));
  }

  #targetOf(parent: string): PlanOutputSink | undefined {
    return parent ? this.#subagents.get(parent) : this.#sink;
  }
}

export function textBlocks(content: unknown): string[] {
  return recordsOf(content).flatMap(({ type, text }) => (type === 'text' ? [scalar(text)] : []));
}

function outputOf(content: unknown): string {
  return typeof content === 'string' ? content : textBlocks(content).join('\n');
}

/**
 * A command always counts as completed and shows its outcome as an exit code: output with "Exit
 * code 2" gives 2, and without a number it is 1 for a failed call and 0 otherwise. For other tools
 * a failure keeps the whole output, and only the error text is cut to its limit.
 */
function finishedCall(call: ToolCall, output: string, failed: boolean): PlanToolUpdate {
  if (call.tool === 'bash') {
    const exit = Number(/exit code (\d+)/i.exec(output)?.[1] ?? (failed ? 1 : 0));
    return { ...call, status: 'completed', output, metadata: { exit, output } };
  }
  return failed
    ? { ...call, status: 'failed', output, error: cutWhole(output, MAX_ERROR_LENGTH) }
    : { ...call, status: 'completed', output };
}
