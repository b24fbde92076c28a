/*
 * Defines the two paths and the schemas of the JSON protocol, from which the request and response
 * types are inferred. The server parses requests with them, but holds its own replies to the
 * response type at compile time only.
 */
import { z } from 'zod';
import { ProductMcpToolNameSchema } from '../../contracts/agents/product-tools.ts';
import { ToolIconNameSchema } from '../../contracts/chat/tool-display.ts';
import { ProductMcpFailureEnvelopeSchema, ProductMcpSuccessEnvelopeSchema } from '../envelope.ts';
import { TRANSPORT_FAILURES, type ProductMcpTransportErrorCode } from '../errors.ts';

/** The runtime's own JSON protocol. The engine speaks MCP on the other path. */
export const PRODUCT_MCP_LOOPBACK_PATH = '/v1/mcp';
export const PRODUCT_MCP_STREAMABLE_HTTP_PATH = '/v1/mcp/stream';

/**
 * Accepts `application/json; charset=utf-8` in any letter case, but not `application/jsonp`.
 */
export const JSON_CONTENT_TYPE = /^application\/json\s*(?:;|$)/i;

const schemaVersion = z.literal(1);

/**
 * Strict members refuse unknown keys: a `tools/list` that carries a `name` fails to parse.
 */
export const ProductMcpLoopbackRequestSchema = z.discriminatedUnion('operation', [
  z.strictObject({ schemaVersion, operation: z.literal('tools/list') }),
  z.strictObject({
    schemaVersion,
    operation: z.literal('tools/call'),
    name: z.string().min(1).max(128),
    arguments: z.unknown().optional(),
  }),
]);
export type LoopbackRequest = z.infer<typeof ProductMcpLoopbackRequestSchema>;

export const ProductMcpLoopbackToolSchema = z.strictObject({
  name: ProductMcpToolNameSchema,
  icon: ToolIconNameSchema.exactOptional(),
  description: z.string().min(1).max(2048),
  inputSchema: z.looseObject({ type: z.literal('object') }),
  annotations: z.strictObject({ readOnlyHint: z.boolean() }),
});
export type ToolDescriptor = z.infer<typeof ProductMcpLoopbackToolSchema>;

const success = { schemaVersion, ok: z.literal(true) };

/**
 * A plain union, because two members share `ok: true` and the third has no `operation`, so no
 * single key tells all three apart. The `ok` inside `result` is the tool's own and can be false
 * here.
 */
export const ProductMcpLoopbackResponseSchema = z.union([
  z.strictObject({
    ...success,
    operation: z.literal('tools/call'),
    result: z.discriminatedUnion('ok', [ProductMcpSuccessEnvelopeSchema, ProductMcpFailureEnvelopeSchema]),
  }),
  z.strictObject({
    ...success,
    operation: z.literal('tools/list'),
    tools: z.array(ProductMcpLoopbackToolSchema).max(256),
  }),
  z.strictObject({
    schemaVersion,
    ok: z.literal(false),
    error: z.strictObject({
      code: z.enum(Object.keys(TRANSPORT_FAILURES) as ProductMcpTransportErrorCode[]),
      message: z.string().min(1).max(256),
    }),
  }),
]);
export type LoopbackResponse = z.infer<typeof ProductMcpLoopbackResponseSchema>;

/** Throws on invalid UTF-8 instead of replacing it. */
export function parseJsonBytes(bytes: Uint8Array | ArrayBuffer): unknown {
  // The decoder drops a leading byte order mark, which `JSON.parse` would reject.
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
}
