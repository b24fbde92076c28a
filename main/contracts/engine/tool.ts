import { z } from 'zod';
import type { EngineFilePart } from './parts.ts';

export interface PermissionAsk {
  readonly permission: string;
  readonly patterns: string[];
  readonly always: string[];
  readonly metadata: Record<string, unknown>;
}

export interface ToolContext {
  readonly sessionID: string;
  readonly messageID: string;
  readonly callID: string;
  readonly agent: string;
  readonly directory: string;
  readonly abort: AbortSignal;
  /** The real paths that were judged for this call. */
  readonly files?: readonly string[] | undefined;
  /** Resolves when the engine's rules, or the member, allow it; rejects otherwise. */
  ask(request: PermissionAsk): Promise<void>;
  /** Shows progress on the running call. */
  metadata(update: { readonly title?: string; readonly metadata?: Record<string, unknown> }): void;
}

export interface ToolAttachment {
  readonly type: 'file';
  readonly mime: string;
  readonly url: string;
  readonly filename?: string;
  readonly source?: EngineFilePart['source'];
}

export interface ToolResult {
  title?: string;
  output: string;
  metadata?: Record<string, unknown>;
  attachments?: ToolAttachment[];
}

export interface ToolDefinition<Shape extends z.ZodRawShape = z.ZodRawShape> {
  readonly description: string;
  readonly args: Shape;
  /**
   * The engine checks the model's arguments against `args`, but passes them on as the model and the
   * "tool.execute.before" hooks left them: defaults and transforms of the schemas are not applied.
   */
  execute(args: z.input<z.ZodObject<Shape>>, context: ToolContext): Promise<string | ToolResult>;
}

/** Ties the arguments of `execute` to the schemas. */
export function tool<Shape extends z.ZodRawShape>(definition: ToolDefinition<Shape>): ToolDefinition<Shape> {
  return definition;
}
tool.schema = z;
