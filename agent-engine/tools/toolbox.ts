/*
 * Gathers the tools for one model request and brings them into one shape, whether built in, from
 * plugins or from MCP servers. `offer` filters them by the prompt's map and the permission rules,
 * then lets the plugins change what the model is told about each. Tools that depend on the chat or
 * its history are made anew each time, while schemas, the writing tools and the record of seen
 * texts live as long as the toolbox.
 */
import { z } from 'zod';
import type { EngineMessage, PermissionRule } from '../../main/contracts/engine/parts.ts';
import type { ToolHookResult } from '../../main/contracts/engine/plugin.ts';
import type { ToolContext, ToolDefinition } from '../../main/contracts/engine/tool.ts';
import { RecentMap } from '../../main/contracts/values/recent-map.ts';
import { fieldsOf } from '../../main/contracts/values/records.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';
import type { Instance } from '../instances/instances.ts';
import type { Interactions } from '../permissions/interactions.ts';
import { isAlwaysDenied } from '../permissions/rules.ts';
import type { Chat } from '../sessions/chat.ts';
import { bashTool } from './bash.ts';
import { questionTool, todoTool } from './conversation.ts';
import { KnownTexts } from './known-texts.ts';
import type { ToolOutputs } from './output.ts';
import type { Commands } from './processes.ts';
import { readTool } from './read.ts';
import { writingTools } from './write.ts';

/**
 * The rules know these three under the one name "edit", but the prompt's map switches each by its
 * own name.
 */
const EDITING_TOOLS: ReadonlySet<string> = new Set(['write', 'edit', 'apply_patch']);
const SELF_ASKING_TOOLS: ReadonlySet<string> = new Set([...EDITING_TOOLS, 'bash', 'read']);
const MAX_REMEMBERED_SCHEMAS = 1_000;

type JsonSchema = Record<string, unknown>;

/**
 * `execute` does not check the arguments by itself; `objection` is there for the caller to ask
 * first.
 */
export interface OfferedTool {
  readonly name: string;
  readonly description: string;
  readonly jsonSchema: JsonSchema;
  /** True when it asks for its permission itself, with the paths or the command as patterns. */
  readonly asksItself: boolean;
  /** What is wrong with the arguments, if anything. */
  readonly objection: (args: unknown) => string | undefined;
  readonly execute: (args: Record<string, unknown>, context: ToolContext) => Promise<ToolHookResult>;
}

export interface ToolRequest {
  readonly chat: Chat;
  readonly instance: Instance;
  readonly rules: readonly PermissionRule[];
  readonly history: readonly EngineMessage[];
  /** The prompt's tool map. */
  readonly mask: Readonly<Record<string, boolean>> | undefined;
}

/** Knows every tool: the engine's own, the plugins' and those of MCP servers. */
export class Toolbox {
  readonly #outputs: ToolOutputs;
  readonly #commands: Commands;
  readonly #interactions: Interactions;
  readonly #webSearch: boolean;
  /**
   * Shared by the reading and the writing tools and kept between requests, so a file read in one
   * step can be written in a later one. It must stand above `#writing`, whose initializer uses it.
   */
  readonly #known = new KnownTexts();
  readonly #writing = writingTools(new SerialQueue(), this.#known);
  /** By tool name. All folders load the same plugins, and writing schemas anew would slow every step. */
  readonly #schemas = new RecentMap<{ readonly checker: z.ZodType; readonly json: JsonSchema }>(
    MAX_REMEMBERED_SCHEMAS,
  );

  constructor(options: {
    outputs: ToolOutputs;
    commands: Commands;
    interactions: Interactions;
    webSearch: boolean;
  }) {
    this.#outputs = options.outputs;
    this.#commands = options.commands;
    this.#interactions = options.interactions;
    this.#webSearch = options.webSearch;
  }

  /** The tools of one model request. */
  async offer(request: ToolRequest): Promise<Map<string, OfferedTool>> {
    const { instance, rules, mask } = request;
    const offered = new Map<string, OfferedTool>();
    // Nothing is offered then, not even the built-in tools.
    if (!instance.plugins.judgesTools) return offered;

    // A tool missing from the map stays offered; only an explicit false removes it.
    const isOffered = (name: string) =>
      mask?.[name] !== false &&
      (name !== 'websearch' || this.#webSearch) &&
      !isAlwaysDenied(rules, EDITING_TOOLS.has(name) ? 'edit' : name);
    // Plugins come last, so a plugin's tool replaces a built-in one of the same name. Names stay
    // reserved here even when their tool is filtered out below, as the MCP tools are compared with
    // this map.
    const definitions = new Map([...this.#builtIn(request), ...instance.plugins.tools()]);
    const tools = [...definitions]
      .filter(([name]) => isOffered(name))
      .map(([name, tool]) => this.#defined(name, tool));
    // A server cannot take the name of another tool, and with it the way the policy judges that one.
    tools.push(...(await mcpTools(instance)).filter(({ name }) => !definitions.has(name) && isOffered(name)));

    for (const tool of tools) {
      const { name, description, jsonSchema } = tool;
      // Names from `definitions` are unique, so this concerns two MCP tools with one name: the
      // first is kept.
      if (offered.has(name)) continue;
      const shown = await instance.plugins.run(
        'tool.definition',
        { toolID: name },
        { description, jsonSchema },
      );
      // What the plugins return replaces the description and the schema shown to the model.
      // `objection` still checks against the schema of the definition.
      offered.set(name, { ...tool, ...shown });
    }
    return offered;
  }

  #builtIn({ chat, instance, history }: ToolRequest): [string, ToolDefinition][] {
    // The outputs named in the history are looked up when bash calls the function, while the shown
    // rules are collected right away.
    return Object.entries({
      bash: bashTool(this.#commands, instance.plugins, () => this.#outputs.namedIn(history)),
      read: readTool(this.#outputs, shownRules(history), this.#known),
      ...this.#writing,
      todowrite: todoTool(chat),
      question: questionTool(this.#interactions),
    });
  }

  #defined(name: string, definition: ToolDefinition): OfferedTool {
    // The name alone is the key, so two definitions with the same name must take the same
    // arguments.
    const schemas = this.#schemas.get(name) ?? schemasOf(definition);
    this.#schemas.touch(name, schemas);
    return {
      name,
      description: definition.description,
      jsonSchema: schemas.json,
      asksItself: SELF_ASKING_TOOLS.has(name),
      objection(args) {
        // Only the error is used. The parsed value is dropped, so a default in a schema would not
        // reach `execute` from here.
        const { error } = schemas.checker.safeParse(args);
        return error && z.prettifyError(error);
      },
      async execute(args, context) {
        const result = await definition.execute(args, context);
        // A bare string becomes the output. Fields that the tool returns win over the empty title
        // and metadata.
        return { title: '', metadata: {}, ...(typeof result === 'string' ? { output: result } : result) };
      },
    };
  }
}

function schemasOf({ args }: ToolDefinition) {
  const checker = z.object(args);
  // Describes what the model has to send, before any defaults apply. A type that JSON Schema
  // cannot express becomes one that accepts anything, where zod would otherwise throw.
  const { $schema: _, ...json } = z.toJSONSchema(checker, { io: 'input', unrepresentable: 'any' });
  return { checker, json };
}

async function mcpTools({ mcp }: Instance): Promise<OfferedTool[]> {
  const registry = await mcp.connected();
  return registry.tools().map(({ runtimeName: name, tool: { description, inputSchema } }) => ({
    name,
    description: typeof description === 'string' ? description : '',
    jsonSchema: { type: 'object', properties: {}, ...fieldsOf(inputSchema) },
    asksItself: false,
    // The server checks its own arguments.
    objection: () => undefined,
    // The empty content is a default for answers that have none. Of the context, only the abort
    // signal reaches the server.
    execute: async (args, { abort }) => ({ content: [], ...(await registry.call(name, args, abort)) }),
  }));
}

/**
 * Taken from the history, so rules whose read is no longer part of it are shown again. Failed or
 * unfinished reads do not count, and attachments carry no rules.
 */
function shownRules(history: readonly EngineMessage[]): Set<string> {
  const reads = history.flatMap(({ parts }) => parts).filter((part) => part.type === 'tool');
  return new Set(
    reads.flatMap(({ tool, state }) =>
      tool === 'read' && state.status === 'completed'
        ? ((state.metadata['rules'] as string[] | undefined) ?? [])
        : [],
    ),
  );
}
