/*
 * Answers the prompts of one session and reports its progress to the library as messages through
 * the peer. Prompts queue in #waiting, and the promise chain in #work takes them up, one answer at
 * a time, once #start has finished. #converse alternates model steps with tool calls until a step
 * makes no call; #run obtains permission before a tool is run. The context lives in a
 * Conversation, so a subagent gets its own, yet it shares the turn's counters and the product
 * tools with its parent.
 */
import { randomUUID } from 'node:crypto';
import type { PlainRecord } from '../../../main/contracts/values/records.ts';
import { textOf, type Entry, type OfferedTool, type Piece, type Usage } from '../../gateway/exchange.ts';
import { exitWith, type Account } from '../account.ts';
import { isBuiltIn, offerBuiltIn, subagentReport } from '../built-ins.ts';
import { Conversation } from '../conversation.ts';
import { misbehave } from '../misbehaviour.ts';
import {
  answerEntries,
  compact,
  CONTEXT_WINDOW,
  modelStep,
  promptEntries,
  SUBAGENT_OPENING,
} from '../model-step.ts';
import { ProductTools, resultText } from '../product-tools.ts';
import type { RpcPeer } from '../rpc.ts';
import { VendorFailure, type FailureKind } from '../vendor.ts';
import { PermissionSchema, type SessionOptions, type UserMessage } from './options.ts';
import { OWN_NAMES, PRODUCT_PREFIX, runOwnTool, toolUse, type ToolUse } from './tools.ts';

const DOLLARS_PER_TOKEN = 0.000_003;
/**
 * A kind missing here is reported through the result message, without an assistant message that
 * carries an error code.
 */
const ERRORS: Partial<Record<FailureKind, string>> = {
  limit: 'rate_limit',
  'signed-out': 'authentication_failed',
  overloaded: 'overloaded',
  'no-model': 'model_not_found',
};
/** The library stops this program by ending its process. */
const NEVER = new AbortController().signal;

const usageOf = ({ input, output }: Usage) => ({ input_tokens: input, output_tokens: output });

/** One run of the program: it answers prompts until the library says that no more will come. */
export class Session {
  readonly #options: SessionOptions;
  readonly #account: Account;
  readonly #peer: RpcPeer;
  readonly #conversation: Conversation;
  readonly #waiting: UserMessage[] = [];
  /** The UUIDs of the prompts that the next assistant message answers. */
  readonly #answering: string[] = [];
  #productTools: ProductTools | undefined;
  #work: Promise<void>;
  #turn = { steps: 0, input: 0, output: 0 };

  constructor(options: SessionOptions, account: Account, peer: RpcPeer) {
    this.#options = options;
    this.#account = account;
    this.#peer = peer;
    this.#conversation = openConversation(options, account.folder);
    // Prompts may arrive at once; they chain behind this start. If it rejects, the answers after
    // it are skipped and finished() rejects.
    this.#work = this.#start();
  }

  prompt(message: UserMessage): void {
    this.#waiting.push(message);
    // The queue may already be empty here, since one answer takes all waiting prompts. With three
    // prompts queued during the start, the first link answers them together and the other two do
    // nothing.
    this.#work = this.#work.then(() => (this.#waiting.length > 0 ? this.#answer() : undefined));
  }

  finished(): Promise<void> {
    return this.#work;
  }

  async #start(): Promise<void> {
    const server = this.#options.mcpServers.ostrel;
    if (server)
      this.#productTools = await ProductTools.connect(server.url, server.headers, 'claudecode/toolUseId');
    this.#emit({ type: 'system', subtype: 'init', model: this.#options.model });
  }

  async #answer(): Promise<void> {
    this.#turn = { steps: 0, input: 0, output: 0 };
    const prompt = this.#takePrompts();
    try {
      const notices = {
        limit: (reached: boolean) => this.#emitLimit(reached),
        retry: () => this.#emit({ type: 'system', subtype: 'api_retry' }),
      };
      await misbehave(this.#options.tools.length > 0 ? prompt : '', this.#account, notices, NEVER);
      if (prompt === '/compact') await this.#compact();
      else await this.#converse(this.#conversation, null);
      this.#emitResult({ subtype: 'success', is_error: false });
    } catch (error) {
      // An error ends this answer but not the chain, so the next prompt is still served. Spreading
      // reason adds no field when it is false.
      const { message } = error as Error;
      const kind = error instanceof VendorFailure ? error.kind : 'other';
      if (kind === 'limit') this.#emitLimit(true);
      if (ERRORS[kind]) this.#emitAssistant(this.#conversation, null, [], { content: [] }, ERRORS[kind]);
      const reason = kind === 'context-full' && { terminal_reason: 'prompt_too_long' };
      this.#emitResult({ subtype: 'error_during_execution', is_error: true, errors: [message], ...reason });
    }
  }

  /** Returns the text of the last one. */
  #takePrompts(): string {
    let text = '';
    for (const { message, uuid } of this.#waiting.splice(0)) {
      text = message.content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n');
      const files = message.content.flatMap((block): Entry[] =>
        block.type === 'text'
          ? []
          : [{ kind: 'file', mime: block.source.media_type, base64: block.source.data }],
      );
      // This text is a command to the program, not part of the talk, so it stays out of the
      // context that it compacts.
      if (text !== '/compact') this.#conversation.add([...promptEntries(text), ...files]);
      if (uuid) this.#answering.push(uuid);
    }
    return text;
  }

  async #compact(): Promise<void> {
    const uuid = randomUUID();
    // The same UUID goes to compact and to the boundary message, and the compaction counts as a
    // step of the turn.
    this.#count(await compact(this.#conversation, this.#options.model, uuid, NEVER));
    this.#emit({
      type: 'system',
      subtype: 'compact_boundary',
      compact_metadata: { trigger: 'manual' },
      uuid,
    });
  }

  /** Returns the closing text. `parent` is the delegating call of a subagent. */
  async #converse(conversation: Conversation, parent: string | null): Promise<string> {
    const { model, systemPrompt: system } = this.#options;
    // A subagent is not offered Agent, so delegation is offered at one level only.
    const own = this.#options.tools.filter((name) => !parent || name !== 'Agent');
    for (;;) {
      const request = { model, system, entries: conversation.context, tools: await this.#offer(own) };
      const step = await modelStep(request, NEVER, this.#streamTo(parent, own));
      this.#count(step.usage);
      // Charged to the session's conversation even for a subagent, whose own conversation is
      // dropped at the end; the total cost would otherwise miss delegated work.
      this.#conversation.charge(step.usage);
      const content = step.blocks.map((block) => {
        if (block.kind === 'call') return toolUse(block, own);
        return block.kind === 'text'
          ? { type: 'text', text: block.text }
          : { type: 'thinking', thinking: block.text };
      });
      // Sent and stored before the calls run, so a tool's result follows the message that asked
      // for it.
      this.#emitAssistant(conversation, parent, answerEntries(step), { content, usage: usageOf(step.usage) });

      const calls = step.blocks.filter((block) => block.kind === 'call');
      for (const call of calls) await this.#call(conversation, parent, toolUse(call, own));
      if (calls.length === 0) return textOf(step.blocks, 'text');
      // Prompts that came in while the tools ran join this answer before the next step. A subagent
      // leaves them for the main conversation, where they belong.
      if (!parent) this.#takePrompts();
    }
  }

  async #offer(own: readonly string[]): Promise<OfferedTool[]> {
    const builtIns = Object.entries(OWN_NAMES).flatMap(([name, ownName]) =>
      isBuiltIn(name) && own.includes(ownName) ? [offerBuiltIn(name)] : [],
    );
    return [...builtIns, ...((await this.#productTools?.list(NEVER)) ?? [])];
  }

  #streamTo(parent: string | null, own: readonly string[]): (piece: Piece, index: number) => void {
    const send = (event: PlainRecord) => {
      if (this.#options.includePartialMessages)
        this.#emit({ type: 'stream_event', parent_tool_use_id: parent, event });
    };
    send({ type: 'message_start' });
    return (piece, index) => {
      const delta = (fields: PlainRecord) => send({ type: 'content_block_delta', index, delta: fields });
      if (piece.kind === 'text') return delta({ type: 'text_delta', text: piece.text });
      if (piece.kind !== 'call') return delta({ type: 'thinking_delta', thinking: piece.text });
      const use = toolUse(piece, own);
      send({ type: 'content_block_start', index, content_block: { ...use, input: {} } });
      // Pieces hold at most 512 characters: 1200 go out as 512, 512 and 176. The u flag keeps
      // surrogate pairs whole, and the s flag lets the dot match the line separators that JSON
      // leaves unescaped.
      for (const json of JSON.stringify(use.input).match(/.{1,512}/gsu) ?? []) {
        delta({ type: 'input_json_delta', partial_json: json });
      }
      send({ type: 'content_block_stop', index });
    };
  }

  async #call(conversation: Conversation, parent: string | null, use: ToolUse): Promise<void> {
    // A refusal or failure becomes the text of a failed result, so the model learns of it and the
    // turn goes on.
    const { text, failed } = await this.#run(use).catch((error: Error) => ({
      text: error.message,
      failed: true,
    }));
    const uuid = randomUUID();
    // The model gets a subagent's text wrapped as JSON, so "done" becomes
    // {"status":"completed","output":"done"}, while the library gets the bare text.
    const forModel = use.name === 'Agent' && !failed ? subagentReport(text) : text;
    conversation.add([{ kind: 'result', id: use.id, text: forModel }], uuid);
    const result = {
      type: 'tool_result',
      tool_use_id: use.id,
      content: [{ type: 'text', text }],
      is_error: failed,
    };
    this.#emit({
      type: 'user',
      uuid,
      parent_tool_use_id: parent,
      message: { role: 'user', content: [result] },
    });
  }

  async #run({ id, name, input: asked }: ToolUse): Promise<{ text: string; failed: boolean }> {
    // The first word is what counts: "git push" gives git, which is looked up as Bash(git:*). A
    // match is refused before permission is requested.
    const program = name === 'Bash' && /^\s*(\w+)/.exec(String(asked['command']))?.[1];
    if (this.#options.disallowedTools.includes(`Bash(${program}:*)`))
      throw new Error('This command is not allowed.');
    const permission = PermissionSchema.parse(
      await this.#peer.request('permission', { id, name, input: asked }),
    );
    if (permission.behavior === 'deny') throw new Error(permission.message);
    // The tools run with the input that was approved, which hooks or the callback may have changed
    // from what the model asked.
    const input = permission.updatedInput;

    if (name.startsWith(PRODUCT_PREFIX)) {
      if (!this.#productTools) throw new Error(`No such tool: ${name}`);
      const result = await this.#productTools.call(id, name.slice(PRODUCT_PREFIX.length), input, NEVER);
      return { text: resultText(result), failed: result.isError === true };
    }
    if (name !== 'Agent') return { text: await runOwnTool(name, input, NEVER), failed: false };
    // The subagent starts from the opening and its prompt alone, without the parent's context.
    // null is also what openConversation passes for a session that is not to be persisted.
    const delegated = new Conversation(null);
    delegated.add([{ kind: 'user', text: SUBAGENT_OPENING + String(input['prompt']) }]);
    return { text: await this.#converse(delegated, id), failed: false };
  }

  #count({ input, output }: Usage): void {
    const turn = this.#turn;
    this.#turn = { steps: turn.steps + 1, input: turn.input + input, output: turn.output + output };
  }

  /**
   * The first message of the main conversation takes the collected prompt UUIDs and empties the
   * list, so a prompt is credited once; a subagent's message leaves them in place.
   */
  #emitAssistant(
    conversation: Conversation,
    parent: string | null,
    entries: Entry[],
    body: PlainRecord,
    error?: string,
  ) {
    const uuid = randomUUID();
    conversation.add(entries, uuid);
    this.#emit({
      type: 'assistant',
      uuid,
      parent_tool_use_id: parent,
      user_message_uuids: parent ? [] : this.#answering.splice(0),
      message: { id: `msg_${uuid}`, role: 'assistant', model: this.#options.model, ...body },
      error,
    });
  }

  #emitLimit(reached: boolean): void {
    const info = {
      status: reached ? 'rejected' : 'allowed_warning',
      rateLimitType: 'five_hour',
      utilization: reached ? 1 : 0.9,
      resetsAt: Math.round(Date.now() / 1000) + 3600,
    };
    this.#emit({ type: 'rate_limit_event', rate_limit_info: info });
  }

  #emitResult(outcome: PlainRecord): void {
    // Tokens are reported for this turn, but the cost covers the conversation's usage: 1000 tokens
    // in all come to 0.003 dollars.
    const { input, output } = this.#conversation.usage;
    this.#emit({
      type: 'result',
      ...outcome,
      num_turns: this.#turn.steps,
      usage: usageOf(this.#turn),
      total_cost_usd: (input + output) * DOLLARS_PER_TOKEN,
      modelUsage: { [this.#options.model]: { contextWindow: CONTEXT_WINDOW } },
      queued_turn_count: this.#waiting.length,
    });
  }

  #emit(message: PlainRecord): void {
    this.#peer.notify('message', { session_id: this.#conversation.id, ...message });
  }
}

function openConversation(
  { resume, resumeSessionAt, persistSession }: SessionOptions,
  folder: string,
): Conversation {
  if (!resume) return new Conversation(persistSession ? folder : null);
  // A fork needs the resumed conversation first. An unknown session or message UUID ends the
  // program, since exitWith does not return.
  const resumed =
    Conversation.resume(folder, resume) ?? exitWith(`No conversation found with session ID: ${resume}`);
  if (!resumeSessionAt) return resumed;
  return resumed.fork(resumeSessionAt) ?? exitWith(`No message found with the UUID ${resumeSessionAt}`);
}
