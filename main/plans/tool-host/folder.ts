/*
 * Runs the plugin for one chat folder by calling its hooks in the order a model step needs.
 * Listing and calling both first replay the chat's history through the message hook, which yields
 * the tool mask, and then combine that mask with the native permission rules. A call next passes
 * the before hook, runs in the plugin or on an MCP server, and passes the after hook. The agent's
 * own tools take only the two hooks, since they run elsewhere. Hooks and registry are shared by
 * the folder's chats, so chat state travels in as session id and history.
 */
import process from 'node:process';
import { z } from 'zod';
import type { Hooks, ToolHookResult } from '../../contracts/engine/plugin.ts';
import type { ToolAttachment, ToolDefinition, ToolResult } from '../../contracts/engine/tool.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { sdkNativeMcpConnector } from '../../support/mcp/client.ts';
import { NativeMcpRegistry } from '../../support/mcp/registry.ts';
import { once } from '../../support/once.ts';
import { raceSignal } from '../../support/wait.ts';
import { planEngineClient, type PlanHistorySource } from './engine-client.ts';
import type { PlanToolGeneration } from './generation.ts';
import { PLAN_AGENT, PLAN_MODEL, syntheticHistory, type PlanHistory } from './history.ts';
import { nativeAskAllowed, nativePermission } from './native-rules.ts';

export interface ListedTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: PlainRecord;
}

interface BuiltInCall {
  readonly sessionId: string;
  readonly callId: string;
  readonly tool: string;
  readonly args: PlainRecord;
}

/**
 * The history comes with the call because the offer is worked out again for each call, not
 * remembered from the last listing.
 */
interface FolderCall extends BuiltInCall {
  readonly messageId: string;
  readonly history: PlanHistory;
}

export interface ToolOutcome {
  /** In the form of an MCP result. */
  readonly result: PlainRecord;
  readonly title: string;
  readonly metadata: PlainRecord;
}

/** The trusted plugin, run in this process for one chat folder and driven as the engine would drive it. */
export class PlanPluginFolder {
  readonly generation: PlanToolGeneration;
  readonly #directory: string;
  readonly #registry: NativeMcpRegistry;
  readonly #listeners = new ListenerSet<void>();
  /**
   * Stays empty until the plugin has started. The hooks are called with optional chaining, so one
   * that the plugin lacks is skipped.
   */
  #hooks: Hooks = {};

  /**
   * Private because the hooks arrive asynchronously: open() is the way to get a folder with its
   * plugin started.
   */
  private constructor(generation: PlanToolGeneration, directory: string) {
    this.generation = generation;
    this.#directory = directory;
    this.#registry = new NativeMcpRegistry({
      configurations: generation.mcp,
      connector: sdkNativeMcpConnector,
      directory,
      environment: generation.toolEnvironment,
      onChange: () => this.#listeners.notify(),
    });
  }

  static async open(
    generation: PlanToolGeneration,
    directory: string,
    planHistory: PlanHistorySource,
  ): Promise<PlanPluginFolder> {
    const { server } = await import('../../plugin/server.ts');
    const folder = new PlanPluginFolder(generation, directory);
    // The client shares the folder's registry, so a server that the plugin adds or connects also
    // shows up in listTools.
    const client = planEngineClient({ generation, directory, registry: folder.#registry, planHistory });
    // The later spread wins, so the generation's Python variables replace those of the same name
    // in this process.
    const environment = { ...process.env, ...generation.pythonEnvironment };
    // The outside agents bring their own subagents, and the transport converts attachments.
    const {
      subagentScope: _subagents,
      media: _media,
      ...options
    } = structuredClone(generation.pluginOptions);
    try {
      folder.#hooks = await server({ client, directory, worktree: directory, environment }, options);
    } catch (error) {
      // The hooks are still empty here, so this closes the registry, which would otherwise outlive
      // the failed start.
      await folder.dispose();
      throw error;
    }
    return folder;
  }

  onToolsChanged(listener: () => void): () => void {
    return this.#listeners.add(listener);
  }

  /** What the engine would offer this chat's next model step. */
  async listTools(sessionId: string, history: PlanHistory, signal: AbortSignal): Promise<ListedTool[]> {
    const isOffered = await this.#offerOf(sessionId, history, signal);
    // Plugin tools go in first and keep their name: a server tool with the same name is skipped
    // below.
    const tools = new Map<string, ListedTool>();
    for (const [name, { description, args }] of Object.entries(this.#hooks.tool ?? {})) {
      if (!isOffered(name)) continue;
      // The input side of the schema is what a caller must send, so a field with a default stays
      // optional. Types without a JSON Schema form become unrestricted instead of throwing.
      const { $schema: _dialect, ...jsonSchema } = z.toJSONSchema(z.object(args), {
        io: 'input',
        unrepresentable: 'any',
      });
      // The hook changes this object in place, so the description and schema must be read from it
      // afterwards.
      const definition = { description, jsonSchema };
      await this.#hooks['tool.definition']?.({ toolID: name }, definition);
      tools.set(name, { name, description: definition.description, inputSchema: definition.jsonSchema });
    }
    for (const { runtimeName: name, tool } of this.#registry.tools()) {
      if (!isOffered(name) || tools.has(name)) continue;
      const description = typeof tool['description'] === 'string' ? tool['description'] : tool.name;
      // The type is a default: a server schema that names its own type overrides it, and a tool
      // without a schema still gets an object schema.
      tools.set(name, {
        name,
        description,
        inputSchema: { type: 'object', ...fieldsOf(tool['inputSchema']) },
      });
    }
    return [...tools.values()];
  }

  async callTool(call: FolderCall, signal: AbortSignal): Promise<ToolOutcome> {
    const { tool, sessionId, callId } = call;
    // The chat's mask or the rules may have changed since the agent listed its tools, so a listed
    // name is not enough to run it.
    const isOffered = await this.#offerOf(sessionId, call.history, signal);
    // A map of own entries keeps a name such as "constructor" from finding an inherited property
    // of the hooks object.
    const own = new Map(Object.entries(this.#hooks.tool ?? {})).get(tool);
    if (!isOffered(tool) || !(own || this.#registry.has(tool))) {
      throw new Error(
        `Tool ${tool} is not available in this chat now. Use search_capabilities and load_capabilities to load it.`,
      );
    }
    const args = await raceSignal(this.#admit(call), signal);
    const after = (result: ToolHookResult) =>
      this.#hooks['tool.execute.after']?.({ tool, sessionID: sessionId, callID: callId, args }, result);

    if (own) {
      // The approved arguments replace the requested ones. Attachments are set aside, so the after
      // hook sees the result without them.
      const { attachments = [], ...result } = await this.#execute(own, { ...call, args }, signal);
      await after(result);
      // Built after the hook has run, so that its changes to the output reach the agent.
      const content = [{ type: 'text', text: result.output }, ...attachments.flatMap(imageContent)];
      return { result: { content }, title: result.title ?? '', metadata: result.metadata ?? {} };
    }
    // As in the engine, the hooks see a server's result whole: they save its files and annotate its content.
    const served: ToolHookResult = { ...(await this.#registry.call(tool, args, signal)) };
    await after(served);
    // Title, output and metadata are fields for the hooks, not part of the MCP result; only the
    // metadata is handed on, separately.
    const { title: _title, output: _output, metadata, ...result } = served;
    return { result, title: '', metadata: fieldsOf(metadata) };
  }

  /** Returns the arguments that the policy approved, which it may have redirected. */
  async authorizeBuiltIn(call: BuiltInCall): Promise<PlainRecord> {
    const { tool, sessionId: sessionID, callId: callID } = call;
    // The policy leaves a continued search to the plugin's own search tools; the agent's would run unjudged.
    if ('continuation' in call.args) throw new Error('Invalid tool arguments.');
    // Gives the after hook arguments to receive even when the policy refuses and #admit throws.
    let args = structuredClone(call.args);
    try {
      args = await this.#admit(call);
      // The copy is made before the finally block runs, so the after hook cannot alter the
      // approved arguments that the caller gets.
      return structuredClone(args);
    } finally {
      try {
        // Releases what the hooks keep for the call.
        await this.#hooks['tool.execute.after']?.(
          { tool, sessionID, callID, args },
          { title: '', output: '', metadata: {} },
        );
      } catch {
        // The decision stands.
      }
    }
  }

  async prepareMessage(sessionID: string, messageID: string, text: string): Promise<void> {
    const part = { id: `${messageID}_text`, sessionID, messageID, type: 'text', text } as const;
    await this.#hooks['chat.message']?.({ sessionID }, { parts: [part] });
  }

  async systemPromptSections(sessionID: string, history: PlanHistory): Promise<string> {
    // Called for its effect, with the mask ignored: the plugin derives the chat's state from this
    // history before it writes the sections.
    await this.#toolMask(sessionID, history);
    const system: string[] = [];
    await this.#hooks['experimental.chat.system.transform']?.({ sessionID, model: PLAN_MODEL }, { system });
    return system.join('\n');
  }

  async shellEnvironment(sessionID: string, path: string | undefined): Promise<Record<string, string>> {
    const output = { env: path === undefined ? {} : { PATH: path } };
    await this.#hooks['shell.env']?.({ sessionID }, output);
    return output.env;
  }

  /** The words that start an allowed command. */
  async commandLauncher(sessionID: string, callID: string): Promise<readonly string[]> {
    const output = { launcher: [] as readonly string[] };
    // The agents of plans keep long results themselves.
    await this.#hooks['shell.start']?.({ sessionID, callID, savedOutputs: [] }, output);
    return output.launcher;
  }

  /** Follows every launcher. Returns what the agent has to know beside the command's output. */
  async commandEnded(sessionID: string, callID: string): Promise<string> {
    const output = { note: '' };
    await this.#hooks['shell.end']?.({ sessionID, callID }, output);
    return output.note;
  }

  /** Withdraws the chat's approval cards and other waits, as the engine's event at the end of a turn does. */
  async endTurn(sessionID: string): Promise<void> {
    const properties = { sessionID, status: { type: 'idle' } } as const;
    await this.#hooks.event?.({ event: { type: 'session.status', properties } });
  }

  readonly dispose = once(async () => {
    // Cleared first, so that closing the registry no longer reaches the listeners. The registry
    // closes even if the plugin's own dispose fails.
    this.#listeners.clear();
    try {
      await this.#hooks.dispose?.();
    } finally {
      await this.#registry.close();
    }
  });

  async #offerOf(
    sessionId: string,
    history: PlanHistory,
    signal: AbortSignal,
  ): Promise<(tool: string) => boolean> {
    // Must precede any read of the registry's tools, as callers look them up right after this
    // returns.
    await this.#registry.ensureEnabled(signal);
    const mask = await this.#toolMask(sessionId, history);
    // Both sources can only take a tool away. A name that neither mentions is offered, and a
    // native rule of "ask" does not hide it; only false in the mask or "deny" does.
    return (tool) => mask[tool] !== false && nativePermission(this.generation.permission, tool) !== 'deny';
  }

  async #toolMask(sessionId: string, history: PlanHistory): Promise<Readonly<Record<string, boolean>>> {
    // The hook edits these messages in place and leaves the mask on the last user message. A chat
    // with no turns still yields one user message, so there is one to carry it.
    const messages = syntheticHistory(sessionId, history);
    await this.#hooks['experimental.chat.messages.transform']?.({}, { messages });
    return messages.map(({ info }) => info).findLast((info) => info.role === 'user')?.tools ?? {};
  }

  async #admit({ tool, sessionId, callId, args }: BuiltInCall): Promise<Record<string, unknown>> {
    // The hook may edit or replace the arguments; the copy keeps the caller's object as it was.
    const output = { args: structuredClone(args) };
    await this.#hooks['tool.execute.before']?.({ tool, sessionID: sessionId, callID: callId }, output);
    return output.args;
  }

  async #execute(definition: ToolDefinition, call: FolderCall, abort: AbortSignal): Promise<ToolResult> {
    const live: Record<string, unknown> = {};
    const returned = await definition.execute(call.args, {
      sessionID: call.sessionId,
      messageID: call.messageId,
      callID: call.callId,
      agent: PLAN_AGENT,
      directory: this.#directory,
      abort,
      metadata: ({ metadata }) => void Object.assign(live, metadata),
      // Decided at once from the native rules, with no prompt to the user: the tool either goes on
      // or fails with this message.
      ask: async (request) => {
        if (nativeAskAllowed(this.generation.permission, request)) return;
        throw new Error(
          `Ostrel's policy does not allow ${request.permission} in this chat, so nothing ran. Do not retry it; tell the user an administrator controls this setting.`,
        );
      },
    });
    const result = typeof returned === 'string' ? { output: returned } : returned;
    // Metadata reported while the tool ran is the base, and the final result wins for a key that
    // both set.
    return { ...result, metadata: { ...live, ...result.metadata } };
  }
}

export function mcpText({ content }: PlainRecord): string {
  return itemsOf(content)
    .map(fieldsOf)
    .flatMap(({ type, text }) => (type === 'text' ? [text] : []))
    .join('\n');
}

function imageContent({ url }: ToolAttachment): PlainRecord[] {
  // For "data:image/png;base64,AAAA" the prefix is the first 22 characters, the type is image/png
  // and the data is AAAA. A URL that does not match, such as a PDF or one with a further parameter
  // before "base64", yields no content.
  const [prefix, mimeType] = /^data:(image\/[^;,]+);base64,/.exec(url) ?? [];
  return prefix ? [{ type: 'image', mimeType, data: url.slice(prefix.length) }] : [];
}
