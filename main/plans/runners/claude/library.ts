// What the runner uses of the vendor's agent library.
import type { PlainRecord } from '../../../contracts/values/records.ts';
import type { PlanEnvironment } from '../runner.ts';

export interface ClaudeUserMessage {
  readonly type: 'user';
  readonly message: { readonly role: 'user'; readonly content: readonly PlainRecord[] };
  readonly parent_tool_use_id: null;
  readonly session_id: '';
  /**
   * When set, it lets a later reply name this message, which is how a turn learns that a steered
   * text was taken up.
   */
  readonly uuid?: string;
}

/**
 * An approval carries the input to run the tool with, which may differ from what the model wrote.
 */
export type PermissionResult =
  | { readonly behavior: 'allow'; readonly updatedInput: PlainRecord }
  | { readonly behavior: 'deny'; readonly message: string };

/**
 * `toolUseID` is what links this request to the hook's request about the same call.
 */
export type CanUseTool = (
  toolName: string,
  input: PlainRecord,
  options: { readonly signal: AbortSignal; readonly toolUseID: string },
) => Promise<PermissionResult>;

/**
 * The id may be undefined, so an implementation needs another source for it, such as the event's
 * own field.
 */
export type ToolHook = (
  input: PlainRecord,
  toolUseId: string | undefined,
  options: { readonly signal: AbortSignal },
) => Promise<PlainRecord>;

export interface ClaudeOptions {
  readonly pathToClaudeCodeExecutable: string;
  readonly cwd: string;
  readonly env: PlanEnvironment;
  readonly systemPrompt: string;
  /**
   * The element type `never` admits only an empty list, so naming a settings source does not
   * compile.
   */
  readonly settingSources: readonly never[];
  readonly title: string;
  readonly tools: readonly string[];
  readonly disallowedTools?: readonly string[];
  readonly permissionMode?: 'default';
  readonly canUseTool: CanUseTool;
  readonly hooks?: { readonly PreToolUse: readonly { readonly hooks: readonly ToolHook[] }[] };
  readonly includePartialMessages?: boolean;
  readonly strictMcpConfig: true;
  readonly mcpServers: Readonly<Record<string, PlainRecord>>;
  /**
   * Belongs to one query; the runner aborts it when the caller's signal aborts.
   */
  readonly abortController: AbortController;
  readonly stderr?: (chunk: string) => void;
  readonly model?: string;
  readonly effort?: string;
  readonly resume?: string;
  readonly resumeSessionAt?: string;
  readonly forkSession?: true;
  readonly maxTurns?: number;
  readonly persistSession?: false;
}

/** Starts the executable and yields its messages until the prompt sequence has ended and is answered. */
export type ClaudeQuery = (request: {
  /**
   * May stay open while the query runs, so that messages can be added to a running turn.
   */
  readonly prompt: AsyncIterable<ClaudeUserMessage>;
  readonly options: ClaudeOptions;
}) => AsyncIterable<unknown>;
