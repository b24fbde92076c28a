// What the host and its runner process say to each other. The runner loads this, so it imports no library.
import type { JsonValue } from '../contracts/values/json.ts';

export interface ScriptLimits {
  /**
   * The runner's own limit. The host waits a little longer before it kills the process, so the
   * runner normally gets to report the timeout itself.
   */
  readonly timeoutMs: number;
  readonly maxToolCalls?: number;
  readonly maxOutputBytes?: number;
}

export type DiagnosticKind =
  | 'ParseError'
  | 'UnsupportedSyntax'
  | 'UnknownTool'
  | 'InvalidToolInput'
  | 'InvalidToolOutput'
  | 'InvalidDataValue'
  | 'ToolCallLimitExceeded'
  | 'TimeoutExceeded'
  | 'ToolFailure'
  | 'ExecutionFailure'
  | 'Truncated';

export interface ScriptError {
  readonly kind: DiagnosticKind;
  readonly message: string;
  /** Both count from 1. */
  readonly location?: { readonly line: number; readonly column: number };
}

export type ScriptResult = {
  readonly logs?: readonly string[];
  readonly truncated?: true;
  /**
   * Tool names in the order they were called. Calls to globals are not listed.
   */
  readonly toolCalls: readonly string[];
} & (
  | { readonly ok: true; readonly value: JsonValue; readonly warnings?: readonly string[] }
  | { readonly ok: false; readonly error: ScriptError }
);

export interface RunMessage {
  readonly type: 'run';
  readonly code: string;
  /**
   * Only names cross over; the functions stay with the host, which looks them up again for each
   * call.
   */
  readonly tools: readonly string[];
  readonly globals: readonly string[];
  readonly input: JsonValue;
  readonly limits: ScriptLimits;
}

export interface CallMessage {
  readonly type: 'tool_call' | 'global_call';
  /**
   * Comes back in the matching "tool_result", so calls may run side by side and be answered in any
   * order.
   */
  readonly id: number;
  readonly name: string;
  readonly input?: unknown;
}

/**
 * A failure carries only its message, since an Error object would not survive the channel's JSON.
 */
export type CallAnswer =
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly message: string };

export type HostMessage = RunMessage | ({ readonly type: 'tool_result'; readonly id: number } & CallAnswer);
export type RunnerMessage = CallMessage | { readonly type: 'done'; readonly result: ScriptResult };
