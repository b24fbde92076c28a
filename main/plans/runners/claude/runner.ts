/*
 * Runs prompts through the agent library's query operation and turns its message stream into
 * results. A full turn is registered under its session id, is fed each message and produces the
 * final result; while it is registered, steering can reach its queue. Titles and compactions send
 * one prompt without tools and read until the result. They all go through one generator, which
 * applies isolated defaults, links cancellation and closes the prompt queue when the stream ends.
 */
import { pathToFileURL } from 'node:url';
import { fieldsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { MAX_TITLE_SOURCE_LENGTH, PLAN_TITLE_PROMPT, planTitle } from '../../text/title.ts';
import { appendStderr, failureText } from '../fields.ts';
import type {
  PlanCallInput,
  PlanCompactInput,
  PlanCompactResult,
  PlanTitleInput,
  PlanTurnInput,
  PlanTurnResult,
  PlanTurnRunner,
} from '../runner.ts';
import { textBlocks } from './content.ts';
import type { ClaudeOptions, ClaudeQuery } from './library.ts';
import { claudePermissions } from './permissions.ts';
import { PromptQueue, userMessage } from './prompt-queue.ts';
import { resultFailureCode, resultUsage } from './reports.ts';
import { ClaudeTurn } from './turn.ts';

const CLAUDE_CODE_TOOLS = ['Read', 'Write', 'Edit', 'Bash', 'TodoWrite', 'AskUserQuestion', 'Agent'];
/** For a chat without the product's tools, which otherwise replace these. */
const CLAUDE_CODE_FALLBACK_TOOLS = ['Glob', 'Grep', 'WebSearch', 'WebFetch'];
/**
 * Each program becomes a prefix rule, so `sudo` turns into `Bash(sudo:*)`.
 */
const CLAUDE_CODE_REFUSED_COMMANDS =
  'sudo su doas shutdown reboot halt poweroff diskutil mkfs fdisk dd diskpart bcdedit format nvram csrutil'
    .split(' ')
    .map((program) => `Bash(${program}:*)`);
const CLAUDE_SESSION_TITLE = 'Ostrel';
const CLAUDE_EFFORTS = new Set(['low', 'medium', 'high', 'max']);

/**
 * `canUseTool` stays required, so no call can be started without something that answers permission
 * requests.
 */
type CallOptions = Pick<ClaudeOptions, 'systemPrompt' | 'canUseTool'> & Partial<ClaudeOptions>;

export class ClaudePlanRunner implements PlanTurnRunner {
  readonly cli = 'claude-code';
  readonly #query: ClaudeQuery;
  readonly #turns = new Map<string, ClaudeTurn>();

  constructor(query: ClaudeQuery) {
    this.#query = query;
  }

  /** `library` is the path of the module that exports the query operation. */
  static async load(library: string): Promise<ClaudePlanRunner> {
    // `import()` would read the drive letter of an absolute Windows path as a URL scheme, so the
    // path becomes a file URL first.
    const { query } = (await import(pathToFileURL(library).href)) as { query: ClaudeQuery };
    return new ClaudePlanRunner(query);
  }

  async run(input: PlanTurnInput): Promise<PlanTurnResult> {
    const turn = new ClaudeTurn(input);
    // Registered before the first await, so a steered message can join the queue as soon as the
    // turn has begun.
    this.#turns.set(input.sessionId, turn);
    let stderr = '';
    try {
      const options = {
        ...turnOptions(input),
        stderr: (chunk: string) => void (stderr = appendStderr(stderr, chunk)),
      };
      // The loop ends when the query does, which in turn depends on the queue: `turn.read` closes
      // it once the results show that nothing is left to answer.
      for await (const message of this.#messages(input, turn.queue, options)) turn.read(message);
    } catch (error) {
      // A failure does not reject `run`; it becomes part of the turn's result. The error output is
      // added because the failure code is derived from this text.
      turn.fail(`${failureText(error)} ${stderr}`);
    }
    // A later run of the same session may have replaced the entry. Deleting it unchecked would cut
    // that run off from steering.
    if (this.#turns.get(input.sessionId) === turn) this.#turns.delete(input.sessionId);
    return turn.end();
  }

  async steer(sessionId: string, text: string, messageId: string): Promise<boolean> {
    return this.#turns.get(sessionId)?.steer(text, messageId) ?? false;
  }

  async compact(input: PlanCompactInput): Promise<PlanCompactResult> {
    const { systemPrompt, vendorSessionId: resume, model } = input;
    let checkpoint: string | null = null;
    const options = { systemPrompt, resume, ...(model && { model }) };
    // Each message with a string `uuid` overwrites the checkpoint, so the last one before the
    // stream ends remains. It is returned even when the compaction did not complete.
    const completed = await this.#askOnce(input, '/compact', options, ({ uuid }) => {
      if (typeof uuid === 'string') checkpoint = uuid;
    });
    return { completed, checkpoint };
  }

  async title(input: PlanTitleInput): Promise<string | null> {
    const options = {
      systemPrompt: PLAN_TITLE_PROMPT,
      maxTurns: 1,
      persistSession: false,
      model: input.model ?? 'haiku',
    } as const;
    let reply = '';
    const completed = await this.#askOnce(
      input,
      cutWhole(input.text, MAX_TITLE_SOURCE_LENGTH),
      options,
      (message) => {
        // Messages with a parent id come from subagents and do not belong in the title.
        if (message['type'] !== 'assistant' || message['parent_tool_use_id']) return;
        reply += textBlocks(fieldsOf(message['message'])['content']).join('');
      },
    );
    // The reply of a failed call is the agent's error text, not a title.
    return completed ? planTitle(reply) : null;
  }

  /** One prompt without tools. Returns whether it succeeded; `read` gets every message but the result. */
  async #askOnce(
    input: PlanTitleInput | PlanCompactInput,
    text: string,
    options: Omit<CallOptions, 'canUseTool'>,
    read: (message: PlainRecord) => void,
  ): Promise<boolean> {
    const queue = new PromptQueue();
    queue.push(userMessage(text));
    const canUseTool = async () => ({ behavior: 'deny', message: 'No tools.' }) as const;
    let completed = false;
    try {
      for await (const message of this.#messages(input, queue, { ...options, canUseTool })) {
        if (message['type'] !== 'result') {
          read(message);
          continue;
        }
        // The result answers the only message in the queue, so `answered` closes the queue and the
        // query can end.
        completed = resultFailureCode(message) === null;
        input.onUsage(resultUsage(message));
        queue.answered();
      }
    } catch {
      // An error after a successful result also counts as failure, since `completed` is ignored
      // here.
      return false;
    }
    return completed && !input.signal.aborted;
  }

  async *#messages(
    { binary, workingDirectory, environment, signal }: PlanCallInput & { readonly signal: AbortSignal },
    prompt: PromptQueue,
    options: CallOptions,
  ): AsyncGenerator<PlainRecord> {
    // An abort that has already happened fires no event for the listener below, so it has to be
    // checked before the query starts.
    signal.throwIfAborted();
    const abortController = new AbortController();
    const abort = () => abortController.abort();
    signal.addEventListener('abort', abort);
    const isolated = {
      pathToClaudeCodeExecutable: binary,
      cwd: workingDirectory,
      env: environment,
      // The member's own settings files and MCP servers would bypass the organization's policy.
      settingSources: [],
      strictMcpConfig: true,
      title: CLAUDE_SESSION_TITLE,
      tools: [],
      mcpServers: {},
      abortController,
    } as const;
    try {
      // The caller's options come last and replace the defaults, which is how a turn gets its
      // tools and MCP servers in place of the empty ones.
      for await (const message of this.#query({ prompt, options: { ...isolated, ...options } })) {
        yield fieldsOf(message);
      }
    } finally {
      // Runs as well when the consumer stops early or throws. Without it, the caller's signal
      // would keep a listener for each finished query.
      signal.removeEventListener('abort', abort);
      prompt.close();
    }
  }
}

function turnOptions(input: PlanTurnInput): CallOptions {
  // Optional values are spread in conditionally, so an absent one leaves its key out. `resumeAt`
  // counts only together with a session id, and then the session is forked. An effort outside the
  // known set is dropped without an error.
  const { systemPrompt, tools, model, effort, resumeSessionId, resumeAt } = input;
  const { hook, canUseTool } = claudePermissions(input.sink);
  return {
    systemPrompt,
    // The tool host's own shell tool streams its output.
    tools: tools
      ? CLAUDE_CODE_TOOLS.filter((name) => name !== 'Bash')
      : [...CLAUDE_CODE_TOOLS, ...CLAUDE_CODE_FALLBACK_TOOLS],
    disallowedTools: CLAUDE_CODE_REFUSED_COMMANDS,
    permissionMode: 'default',
    canUseTool,
    hooks: { PreToolUse: [{ hooks: [hook] }] },
    includePartialMessages: true,
    ...(tools && {
      mcpServers: {
        ostrel: { type: 'http', url: tools.url, headers: { Authorization: `Bearer ${tools.bearerToken}` } },
      },
    }),
    ...(model && { model }),
    ...(effort && CLAUDE_EFFORTS.has(effort) && { effort }),
    ...(resumeSessionId && { resume: resumeSessionId }),
    ...(resumeSessionId && resumeAt && { resumeSessionAt: resumeAt, forkSession: true }),
  };
}
