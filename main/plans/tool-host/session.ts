/*
 * Gives one chat's agent its tools over MCP and judges the agent's built-in calls by the folder's
 * policy. Work that needs the plugin goes through `#withFolder`, which holds a lease on the folder
 * of the current generation and stops with the caller's signal or the session's end. Tool calls
 * arrive through the MCP clients, run in the folder or in the session's shell, and return as MCP
 * results, while listeners get the title and metadata. Events that may alter the tool list lead to
 * a comparison with the names last announced.
 */
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { wordSet } from '../../contracts/values/text.ts';
import { createSecret } from '../../support/bearer.ts';
import { once } from '../../support/once.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import { failureText } from '../runners/fields.ts';
import type { PlanAuthorizeDecision } from '../runners/runner.ts';
import type { FolderLease, FolderPool } from './folder-pool.ts';
import { mcpText, type ListedTool, type PlanPluginFolder, type ToolOutcome } from './folder.ts';
import { confinesCommands, policyRoots, type PlanToolGeneration } from './generation.ts';
import type { RecordedCall } from './history.ts';
import { McpClients } from './mcp-clients.ts';
import { planRefusalReason, type PlanToolRefusal } from './refusals.ts';
import { runShellTool, SHELL_TOOL, shellTool } from './shell-tool.ts';
import {
  PlanToolHostError,
  type PlanBuiltInCall,
  type PlanPolicyRoots,
  type PlanSessionShell,
  type PlanShellEnvironment,
  type PlanToolEvent,
  type PlanToolSession,
  type PlanToolSessionRequest,
} from './types.ts';

/**
 * Other names are refused before the folder is asked.
 */
const BUILT_IN_TOOLS = wordSet('bash read write edit apply_patch glob grep webfetch websearch todowrite');
/** The plugin derives a chat's state from the past calls of these. */
const HISTORY_TOOLS = new Set(['load_capabilities', 'advisor']);
const MAX_HISTORY_CALLS = 256;
const TOOL_FAILED = 'The tool failed.';
const OWN_COMMAND_TOOL = "Commands run in Ostrel here, not in the plan's own tool.";

interface SessionOptions extends PlanToolSessionRequest {
  readonly url: string;
  readonly folders: FolderPool;
  /** Throws when no generation of the chat's organization is ready. */
  readonly generation: () => PlanToolGeneration;
  readonly refusals: ListenerSet<PlanToolRefusal>;
  readonly onClosed: () => void;
}

export class HostedToolSession implements PlanToolSession {
  readonly url: string;
  readonly bearerToken = createSecret();
  readonly policyRoots: PlanPolicyRoots;
  readonly confinesCommands: boolean;
  /**
   * The callbacks run only on a request, so they may use fields that are set further down.
   */
  readonly clients = new McpClients({
    list: (signal) => this.#advertiseTools(signal),
    call: (callId, tool, args, signal) => this.#answerCall(callId, tool, args, signal),
  });
  readonly #options: SessionOptions;
  readonly #lifetime = new AbortController();
  readonly #results = new ListenerSet<PlanToolEvent>();
  readonly #progress = new ListenerSet<PlanToolEvent>();
  /**
   * The folder gets this same object with its calls, so it sees the turns and calls recorded up to
   * then.
   */
  readonly #history = { turns: 0, calls: [] as RecordedCall[] };
  #messageId: string;
  #shell: PlanSessionShell | undefined;
  #lease: FolderLease | undefined;
  /** The tool names last announced to the agent. */
  #advertised: string | undefined;

  constructor(options: SessionOptions) {
    this.#options = options;
    this.url = options.url;
    // Read once: the roots and the confinement stay those of this generation, even after `#moveTo`
    // takes a folder of another.
    const { pluginOptions } = options.generation();
    this.policyRoots = policyRoots(pluginOptions);
    this.confinesCommands = confinesCommands(pluginOptions);
    // Stands in until the first `beginTurn`, so that earlier calls carry a message id too.
    this.#messageId = `msg_plan_${options.sessionId}`;
  }

  /** Resolves once the plugin runs for the chat's folder. */
  async ready(signal: AbortSignal): Promise<void> {
    // The work is empty; what counts is the wait for the folder inside `#withFolder`.
    await this.#withFolder(signal, async () => undefined);
  }

  systemPromptSections(signal: AbortSignal): Promise<string> {
    return this.#withFolder(signal, (folder) =>
      folder.systemPromptSections(this.#options.sessionId, this.#history),
    );
  }

  prepareMessage(
    { messageId, text }: { messageId: string; text: string },
    signal: AbortSignal,
  ): Promise<void> {
    return this.#withFolder(signal, (folder) =>
      folder.prepareMessage(this.#options.sessionId, messageId, text),
    );
  }

  shellEnvironment(path: string | undefined, signal: AbortSignal): Promise<PlanShellEnvironment> {
    return this.#withFolder(signal, async (folder) => {
      const environment = await folder.shellEnvironment(this.#options.sessionId, path);
      const roots = (variable: string) => {
        const root = folder.generation.pythonEnvironment[variable];
        // No root is granted if the folder returned no variables or the generation does not set
        // this one.
        return root && Object.keys(environment).length > 0 ? [root] : [];
      };
      return {
        environment,
        readableRoots: roots('OSTREL_PYTHON_BASE'),
        writableRoots: roots('OSTREL_PYTHON_STATE'),
      };
    });
  }

  async authorizeBuiltInTool(call: PlanBuiltInCall, signal: AbortSignal): Promise<PlanAuthorizeDecision> {
    // With a session shell, the agent's own "bash" is refused without asking the folder. The
    // hosted "bash" does not pass here, since `#runShell` calls `#judge` directly.
    if (!this.#shell || call.toolName !== SHELL_TOOL) return this.#judge(call, signal);
    const { callId, toolName: tool } = call;
    // Reported here because `#judge`, which reports the other refusals, is skipped.
    this.#options.refusals.notify({ callId, tool, reason: 'tool_blocked' });
    return { allowed: false, message: OWN_COMMAND_TOOL };
  }

  useShell(shell: PlanSessionShell): void {
    this.#shell = shell;
    // The shell may add a tool to the list, which an agent that has already listed its tools must
    // learn.
    this.#checkTools();
  }

  onToolResult(listener: Listener<PlanToolEvent>): () => void {
    return this.#results.add(listener);
  }

  onToolProgress(listener: Listener<PlanToolEvent>): () => void {
    return this.#progress.add(listener);
  }

  beginTurn({ messageId }: { messageId: string }): void {
    this.#history.turns += 1;
    this.#messageId = messageId;
  }

  /**
   * The order matters: the token stops working first, so no new request gets in, then the abort
   * ends running work. The lease goes last, because `endTurn` still needs the folder.
   */
  readonly close = once(async () => {
    this.#options.onClosed();
    this.#lifetime.abort(new PlanToolHostError('closed'));
    this.#results.clear();
    this.#progress.clear();
    await this.clients.close();
    // No newer lease can follow, since `#withFolder` throws after the abort before it takes one.
    const lease = this.#lease;
    // Another chat may keep the folder alive, and with it this chat's open approval cards.
    await lease?.folder.then((folder) => folder.endTurn(this.#options.sessionId)).catch(() => undefined);
    await lease?.release();
  });

  /** Asks for the folder anew each time, so that the session follows a new engine generation. */
  async #withFolder<Result>(
    signal: AbortSignal,
    work: (folder: PlanPluginFolder, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const until = anySignal(signal, this.#lifetime.signal);
    // A call that is already cancelled takes no lease.
    until.throwIfAborted();
    const generation = this.#options.generation();
    // Nothing is awaited between this check and the new lease being stored, so simultaneous calls
    // after a change of generation share one move.
    const lease = this.#lease?.generationId === generation.id ? this.#lease : this.#moveTo(generation);
    // Both the start of the folder and the work itself are raced, so neither holds up a cancelled
    // caller.
    return raceSignal(work(await raceSignal(lease.folder, until), until), until);
  }

  #moveTo(generation: PlanToolGeneration): FolderLease {
    const previous = this.#lease;
    const lease = this.#options.folders.acquire(generation, this.#options.directory);
    // Stored before the folder has started, so that calls in the meantime wait for the same one.
    this.#lease = lease;
    // Released only after the new lease is taken.
    void previous?.release();
    lease.folder.then(
      (folder) => {
        // The session may have closed while the folder was starting.
        if (this.#lifetime.signal.aborted) return;
        const unsubscribe = folder.onToolsChanged(() => this.#checkTools());
        // The folder may outlive this session, so the subscription has to end with it.
        this.#lifetime.signal.addEventListener('abort', unsubscribe);
        this.#checkTools();
      },
      () => {
        // Lets the next call try again, but leaves a newer lease alone if one has replaced this
        // one meanwhile.
        if (this.#lease === lease) this.#lease = undefined;
      },
    );
    return lease;
  }

  async #listTools(signal: AbortSignal): Promise<ListedTool[]> {
    const tools = await this.#withFolder(signal, (folder, until) =>
      folder.listTools(this.#options.sessionId, this.#history, until),
    );
    // Added only if the folder lists no tool of that name, so that the name stays unique.
    return this.#shell && !tools.some(({ name }) => name === SHELL_TOOL)
      ? [...tools, shellTool(this.#shell)]
      : tools;
  }

  /**
   * Only a listing for the agent records the names; `#checkTools` calls `#listTools` directly to
   * have something to compare with them.
   */
  async #advertiseTools(signal: AbortSignal): Promise<ListedTool[]> {
    const tools = await this.#listTools(signal);
    this.#advertised = namesOf(tools);
    return tools;
  }

  /** Tells the agent when its tool list is out of date. */
  #checkTools(): void {
    // An agent that has not listed the tools yet has no list to be out of date.
    if (this.#advertised === undefined) return;
    this.#listTools(this.#lifetime.signal)
      .then(async (tools) => {
        if (namesOf(tools) === this.#advertised) return;
        // Set before the notice goes out, so that a further check does not announce the same
        // change again.
        this.#advertised = namesOf(tools);
        await this.clients.notifyToolsChanged();
      })
      .catch(() => undefined);
  }

  async #answerCall(
    callId: string,
    tool: string,
    args: PlainRecord,
    signal: AbortSignal,
  ): Promise<PlainRecord> {
    // Read once, so that the run and the check in `finally` agree even if `useShell` is called
    // meanwhile.
    const shell = tool === SHELL_TOOL ? this.#shell : undefined;
    try {
      const { result, title, metadata } = await (shell
        ? this.#runShell(callId, shell, args, signal)
        : this.#callTool(callId, tool, args, signal));
      // Listeners hear only of calls that returned an outcome; a thrown failure reaches the agent
      // alone.
      this.#results.notify({ callId, tool, title, metadata });
      return {
        ...result,
        _meta: { ...fieldsOf(result['_meta']), 'ostrel/title': title, 'ostrel/metadata': metadata },
      };
    } catch (error) {
      // A failure becomes an ordinary MCP result marked as an error, so that the agent can read
      // the reason.
      return { content: [{ type: 'text', text: failureText(error) || TOOL_FAILED }], isError: true };
    } finally {
      // A folder tool may change the list, for instance through the history that `listTools` gets.
      // A shell command records no history.
      if (!shell) this.#checkTools();
    }
  }

  async #callTool(
    callId: string,
    tool: string,
    args: PlainRecord,
    signal: AbortSignal,
  ): Promise<ToolOutcome> {
    const history = this.#history;
    // Taken before the call runs, so a call begun in turn 3 is recorded under 3 even if turn 4
    // starts meanwhile. Before the first turn it is 1.
    const turn = Math.max(1, history.turns);
    const call = {
      sessionId: this.#options.sessionId,
      messageId: this.#messageId,
      callId,
      tool,
      args,
      history,
    };
    const outcome = await this.#withFolder(signal, (folder, until) => folder.callTool(call, until));
    if (HISTORY_TOOLS.has(tool) && outcome.result['isError'] !== true) {
      history.calls.push({ turn, tool, input: args, output: mcpText(outcome.result) });
      // The 257th entry pushes out the oldest.
      if (history.calls.length > MAX_HISTORY_CALLS) history.calls.shift();
    }
    return outcome;
  }

  async #judge(
    { callId, toolName, input }: PlanBuiltInCall,
    signal: AbortSignal,
  ): Promise<PlanAuthorizeDecision> {
    const { sessionId, directory, refusals } = this.#options;
    try {
      // Thrown into the catch below, so that it is reported like a refusal by the folder. The
      // table in refusals.ts matches this text to give "tool_blocked", so the two must change
      // together.
      if (!BUILT_IN_TOOLS.has(toolName)) throw new Error('Ostrel policy blocks this tool.');
      if (!isPlainRecord(input)) throw new Error('Invalid tool arguments.');
      const grant = toolName === 'apply_patch' ? requestedGrant(input, directory) : undefined;
      const call = grant ? { tool: 'write', args: grant } : { tool: toolName, args: input };
      const updatedInput = await this.#withFolder(signal, (folder) =>
        folder.authorizeBuiltIn({ sessionId, callId, ...call }),
      );
      // For a grant the folder judged a write made up here, so its updated input does not fit the
      // agent's call and is left out.
      return grant ? { allowed: true } : { allowed: true, updatedInput };
    } catch (error) {
      refusals.notify({ callId, tool: toolName, reason: planRefusalReason(error, signal) });
      return { allowed: false, message: failureText(error) || TOOL_FAILED };
    }
  }

  async #runShell(
    callId: string,
    shell: PlanSessionShell,
    input: PlainRecord,
    signal: AbortSignal,
  ): Promise<ToolOutcome> {
    const call = { callId, toolName: SHELL_TOOL, input, messageId: this.#messageId };
    const { allowed, message, updatedInput } = await this.#judge(call, signal);
    // `#judge` returns a refusal instead of throwing it; thrown here, it becomes the error result
    // in `#answerCall`.
    if (!allowed) throw new Error(message);
    const { sessionId, directory } = this.#options;
    // Takes the folder out of `#withFolder`, so that the start and the end of the command reach
    // the same one even if the session moves to another meanwhile.
    const folder = await this.#withFolder(signal, async (current) => current);
    return runShellTool({
      shell,
      onStart: () => folder.commandLauncher(sessionId, callId),
      onEnd: () => folder.commandEnded(sessionId, callId),
      directory,
      args: { ...input, ...updatedInput },
      signal: anySignal(signal, this.#lifetime.signal),
      onProgress: (progress) => this.#progress.notify({ callId, tool: SHELL_TOOL, ...progress }),
    });
  }
}

/** A patch call without a patch asks for write access under a root, and is judged as a write there. */
function requestedGrant(
  { patchText, patch, grantRoot }: PlainRecord,
  directory: string,
): PlainRecord | undefined {
  // With the directory "/work", an input without patch or root is judged as a write to "/work";
  // with the root "/work/src", as a write to that. An input with a patch text gives undefined and
  // is judged as it stands.
  if (typeof patchText === 'string' || typeof patch === 'string') return undefined;
  return { filePath: typeof grantRoot === 'string' && grantRoot ? grantRoot : directory, content: '' };
}

/**
 * Sorted, so that "read, bash" and "bash, read" compare as equal. Only names count: a changed
 * description alone is not announced.
 */
function namesOf(tools: readonly ListedTool[]): string {
  return tools
    .map(({ name }) => name)
    .toSorted()
    .join('\n');
}
