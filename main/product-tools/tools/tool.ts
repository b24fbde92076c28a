import { z } from 'zod';
import type { ProductMcpToolName } from '../../contracts/agents/product-tools.ts';
import { IdempotencyKeySchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { MutationReceipt, NextAction } from '../envelope.ts';
import {
  ProductMcpApplicationError,
  ProductMcpAuthorizationBoundaryError,
  ProductMcpOutputBoundaryError,
} from '../errors.ts';
import type { CallScope, ProductToolPorts } from '../ports.ts';
import type { WithKey } from './input-fields.ts';

export interface ToolCall {
  readonly ports: ProductToolPorts;
  readonly organizationId: string;
  /** The member whom the agent works for. */
  readonly actorUserId: string;
  readonly scope: CallScope;
  readonly allowedTools: readonly ProductMcpToolName[];
  /** The hidden token of a "tasks.finish" call. */
  readonly completionContext: unknown;
  readonly signal: AbortSignal;
  /** Wraps the tool's one write. A failure inside is reported as "unknown", a later one as "committed". */
  readonly write: <Saved>(send: () => Promise<Saved>) => Promise<Saved>;
}

export interface ToolResult<Data> {
  readonly data: Data;
  readonly outcome?: string;
  readonly mutation?: MutationReceipt;
  readonly next_action?: NextAction | undefined;
  readonly warnings?: readonly string[];
}

export interface ProductTool {
  readonly description: string;
  /** What agents are offered. */
  readonly agentInput: z.ZodType;
  /** What is validated: for a write, with the key that the engine plugin adds. */
  readonly input: z.ZodType<PlainRecord>;
  readonly output: z.ZodType<PlainRecord>;
  execute(input: PlainRecord, call: ToolCall): Promise<ToolResult<unknown>>;
}

interface Definition<Input extends z.ZodObject, Output extends z.ZodObject, Extra, Result> {
  /** Paragraphs. */
  readonly description: readonly string[];
  readonly input: Input;
  readonly output: Output;
  execute(
    this: void,
    input: z.output<Input> & Extra,
    call: ToolCall,
  ): Promise<ToolResult<z.input<Output>> & Result>;
}

export function readTool<Input extends z.ZodObject, Output extends z.ZodObject>(
  definition: Definition<Input, Output, unknown, { mutation?: never }>,
): ProductTool {
  return toProductTool(definition, definition.input);
}

export function writeTool<Input extends z.ZodObject, Output extends z.ZodObject>(
  definition: Definition<Input, Output, WithKey, { outcome: string; mutation: MutationReceipt }>,
): ProductTool {
  return toProductTool(definition, definition.input.safeExtend({ idempotency_key: IdempotencyKeySchema }));
}

function toProductTool(
  { description, input: agentInput, output, execute }: Definition<z.ZodObject, z.ZodObject, never, unknown>,
  input: z.ZodObject,
): ProductTool {
  return { description: description.join('\n'), agentInput, input, output, execute };
}

export function example(input: object): string {
  return `Example arguments: ${JSON.stringify(input)}`;
}

export const EXAMPLE_RECORD_ID = '70000000-0000-4000-8000-000000000001';

/** Throws unless a port's answer is the record that was asked for, in the call's organization. */
export function assertInScope(holds: boolean): asserts holds {
  if (!holds) throw new ProductMcpAuthorizationBoundaryError();
}

export function assertWithinBounds(holds: boolean): asserts holds {
  if (!holds) throw new ProductMcpOutputBoundaryError();
}

export function found<Value>(value: Value | null | undefined): Value {
  if (value === null || value === undefined) throw new ProductMcpApplicationError('not_found');
  return value;
}
