// What passes between the engine and a plugin. A plugin module exports `server`.
import type { PluginToolName } from '../agents/tool-names.ts';
import type { EngineAnswer, EngineCallName, EngineInput } from './calls.ts';
import type { EngineEvent } from './events.ts';
import type { EngineMessage, EngineModel, EnginePart, EngineProvider, EngineUserMessage } from './parts.ts';
import type { ToolDefinition } from './tool.ts';

export interface ClientOptions {
  /** Defaults to the folder of the plugin instance. */
  readonly query?: { readonly directory?: string; readonly limit?: number };
  readonly signal?: AbortSignal | undefined;
  /** Rejects with the refusal instead of returning it in `error`. */
  readonly throwOnError?: boolean;
}

export interface ClientAnswer<Data> {
  readonly data?: Data;
  readonly error?: Error;
  readonly response: { readonly status: number };
}

type ClientCall<Name extends EngineCallName, Request = unknown> = (
  request: Request & ClientOptions,
) => Promise<ClientAnswer<EngineAnswer<Name>>>;
type OfSession = { readonly path: { readonly id: string } };

export interface EngineClient {
  readonly session: {
    readonly get: ClientCall<'session.get', OfSession>;
    readonly messages: ClientCall<'session.messages', OfSession>;
    readonly message: ClientCall<
      'session.message',
      { readonly path: { readonly id: string; readonly messageID: string } }
    >;
    readonly create: ClientCall<'session.create', { readonly body: EngineInput<'session.create'> }>;
    readonly prompt: ClientCall<
      'session.prompt',
      OfSession & { readonly body: Omit<EngineInput<'session.prompt'>, 'sessionID'> }
    >;
    readonly abort: ClientCall<'session.abort', OfSession>;
  };
  readonly app: { readonly agents: ClientCall<'app.agents'> };
  readonly mcp: {
    readonly status: ClientCall<'mcp.status'>;
    readonly connect: ClientCall<'mcp.connect', { readonly path: { readonly name: string } }>;
    readonly add: ClientCall<'mcp.add', { readonly body: EngineInput<'mcp.add'> }>;
  };
  /** Replaces a stored part. Absent where the host keeps no parts of this form. */
  readonly part?: { readonly update: ClientCall<'part.update', { readonly body: EnginePart }> };
}

export interface PluginInput {
  readonly client: EngineClient;
  readonly directory: string;
  readonly worktree: string;
  readonly environment?: Readonly<Record<string, string | undefined>>;
}

export interface ToolCallInput {
  readonly tool: string;
  readonly sessionID: string;
  readonly callID: string;
}

/** A tool's result as "tool.execute.after" sees it. An MCP tool's has `content` and `isError` instead of `output`. */
export interface ToolHookResult {
  title?: string;
  output?: string;
  metadata?: Record<string, unknown>;
  content?: unknown[];
  isError?: boolean | undefined;
  [field: string]: unknown;
}

interface ModelCallInput {
  readonly sessionID: string;
  readonly agent: string;
  readonly message: EngineUserMessage;
  readonly model: EngineModel;
}

/** Each hook changes its second argument in place. One that throws fails the step it belongs to. */
export interface HookArguments {
  /**
   * `args` is the very object that is executed, unless a hook replaces it. The chat keeps what the model sent.
   * `files` are the real paths that were judged: a file tool of the engine opens no others.
   */
  'tool.execute.before': [
    input: ToolCallInput,
    output: { args: Record<string, unknown>; files?: readonly string[] },
  ];
  'tool.execute.after': [
    input: ToolCallInput & { readonly args: Record<string, unknown> },
    output: ToolHookResult,
  ];
  'tool.definition': [
    input: { readonly toolID: string },
    output: { description: string; jsonSchema: Record<string, unknown> },
  ];
  'chat.headers': [input: ModelCallInput, output: { headers: Record<string, string> }];
  'chat.params': [input: ModelCallInput, output: { maxOutputTokens: number | undefined }];
  'chat.message': [input: { readonly sessionID: string }, output: { parts: EnginePart[] }];
  'shell.env': [
    input: { readonly sessionID?: string; readonly callID?: string },
    output: { env: Record<string, string> },
  ];
  /**
   * The launcher's words stand before the shell's own, and keep the command to its places. Of the saved tool outputs it
   * may read those that its chat was told of.
   */
  'shell.start': [
    input: { readonly sessionID: string; readonly callID: string; readonly savedOutputs: readonly string[] },
    output: { launcher: readonly string[] },
  ];
  /** Follows every "shell.start". The note is for the model, and stands behind what the command has printed. */
  'shell.end': [input: { readonly sessionID: string; readonly callID: string }, output: { note: string }];
  'experimental.chat.system.transform': [
    input: { readonly sessionID?: string; readonly model: EngineModel },
    output: { system: string[] },
  ];
  /** Gets a copy; nothing that it changes is stored. */
  'experimental.chat.messages.transform': [
    input: Record<string, never>,
    output: { messages: EngineMessage[] },
  ];
}

export type Hooks<ToolName extends string = PluginToolName> = {
  [Name in keyof HookArguments]?: (...parameters: HookArguments[Name]) => Promise<void> | void;
} & {
  event?: (input: { readonly event: EngineEvent }) => Promise<void> | void;
  dispose?: () => Promise<void> | void;
  tool?: Partial<Record<ToolName, ToolDefinition>>;
  provider?: {
    readonly id: string;
    /** Gets the provider with the models of the public catalogue; the configuration is laid over its answer. */
    models(provider: EngineProvider): Promise<Record<string, EngineModel>>;
  };
};

export type Plugin = (input: PluginInput, options: unknown) => Promise<Hooks<string>>;

/** Introduces the file that holds the whole of a cut tool output. */
export const SAVED_OUTPUT_POINTER = 'Full output saved to: ';

export const TITLE_PROMPT_OPENING = 'You are a title generator. You output ONLY a thread title.';

export const COMPACTION_SUMMARY_HEADINGS = [
  '## Objective',
  '## Important Details',
  '## Work State',
  '## Next Move',
  '## Relevant Files',
] as const;
