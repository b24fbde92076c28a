/*
 * Checks a JSON-RPC message, authorizes it, and then handles it as a notification or runs its
 * method, with tool calls going to the dispatcher. Failures of a message that has an id become
 * replies that carry this id. Running calls are kept in a map, so that a cancel notification in a
 * later request can abort them, and each entry stays until its reply has gone out.
 */
import { randomUUID } from 'node:crypto';
import { finished } from 'node:stream/promises';
import { z } from 'zod';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import type { LoopbackExchange } from '../../support/loopback-server.ts';
import { raceSignal } from '../../support/wait.ts';
import type { ProductMcpDispatcher } from '../dispatch/dispatcher.ts';
import { ProductMcpTransportError } from '../errors.ts';
import type { CapabilityContext } from './capabilities.ts';
import { jsonRpcError, jsonRpcResult, writeJson, type JsonRpcId } from './replies.ts';
import { mcpToolResult, unconfirmedWrite } from './tool-results.ts';

const MCP_SESSION_HEADER = 'mcp-session-id';
/**
 * 36 characters, as long as the UUIDs that `initialize` hands out; the grouping is not checked.
 */
const MCP_SESSION_PATTERN = /^[0-9a-f-]{36}$/;

const INITIALIZE_RESULT = {
  protocolVersion: '2025-11-25',
  capabilities: { tools: { listChanged: false } },
  serverInfo: { name: 'ostrel-product-mcp', version: '0.0.0' },
};

const INVALID_REQUEST = -32_600;
const INVALID_PARAMS = -32_602;

/**
 * Bars ASCII control characters, and the limit counts UTF-16 units.
 */
const printable = z.string().regex(/^[ -~\u0080-\uffff]{1,128}$/);
const id = z.union([z.int(), printable]);
// Not z.record, which would drop a "__proto__" member that the call context is bound to.
const object = z.custom<PlainRecord>(isPlainRecord);

const MessageSchema = z.strictObject({
  jsonrpc: z.literal('2.0'),
  method: printable,
  id: id.optional(),
  params: object.optional(),
});
type Message = z.infer<typeof MessageSchema>;

const InitializeSchema = z.strictObject({
  protocolVersion: z.string().min(1).max(64),
  capabilities: object,
  clientInfo: z.looseObject({ name: z.string().min(1).max(256), version: z.string().min(1).max(128) }),
  _meta: object.optional(),
});
const ToolCallSchema = z.strictObject({
  name: z.string().min(1).max(128),
  arguments: object.optional(),
  _meta: object.optional(),
});
const CancelSchema = z.strictObject({ requestId: id, reason: z.string().max(512).optional() });

interface StreamRequest extends LoopbackExchange {
  readonly body: unknown;
  /** Throws when the capability is refused or the server is busy. */
  readonly authorize: () => CapabilityContext;
}

/** MCP over streamable HTTP without protocol state: one message for each POST, one JSON body in reply. */
export class StreamEndpoint {
  readonly #dispatcher: ProductMcpDispatcher;
  readonly #calls = new Map<string, AbortController>();

  constructor(dispatcher: ProductMcpDispatcher) {
    this.#dispatcher = dispatcher;
  }

  /** Resolves once the reply was delivered. A call whose signal aborts is still answered. */
  async answer({ request, response, signal, body, authorize }: StreamRequest): Promise<void> {
    const malformed = (why: string) => writeJson(response, 400, jsonRpcError(null, INVALID_REQUEST, why));
    // The header may be missing; sent twice or in another shape it is refused.
    const [session, ...others] = request.headersDistinct[MCP_SESSION_HEADER] ?? [];
    if (session !== undefined && (others.length > 0 || !MCP_SESSION_PATTERN.test(session))) {
      return malformed('The MCP session is invalid.');
    }
    if (!isPlainRecord(body)) return malformed('JSON-RPC batches are not supported.');
    const message = MessageSchema.safeParse(body).data;
    if (!message) return malformed('The JSON-RPC request is invalid.');

    let capability: CapabilityContext;
    try {
      // Comes after parsing, so that a refusal can name the message's id. A notification has none,
      // so its error goes on to the HTTP layer.
      capability = authorize();
    } catch (error) {
      if (message.id === undefined) throw error;
      return writeJson(response, 200, failedReply(message.id, message, error));
    }
    // JSON keeps the number 1 apart from the string "1" and writes a missing session as null. The
    // capability id keeps one client from cancelling another's calls.
    const callKey = (callId: JsonRpcId) => JSON.stringify([capability.capabilityId, session, callId]);

    if (message.id === undefined) {
      const cancel =
        message.method === 'notifications/cancelled' && CancelSchema.safeParse(message.params).data;
      // An id that is unknown or already answered is ignored, and the reply is 202 either way.
      if (cancel) this.#calls.get(callKey(cancel.requestId))?.abort();
      response.writeHead(202, { 'cache-control': 'no-store' }).end();
      return;
    }
    const key = callKey(message.id);
    // A second entry under this key would replace the first call's controller, and the first to
    // end would delete the entry of the other.
    if (this.#calls.has(key)) {
      const inUse = jsonRpcError(message.id, INVALID_REQUEST, 'The JSON-RPC request ID is in use.');
      return writeJson(response, 200, inUse);
    }

    const cancellation = new AbortController();
    const cancelled = AbortSignal.any([signal, cancellation.signal]);
    this.#calls.set(key, cancellation);
    try {
      const { id: callId } = message;
      // The race ends the wait even if the dispatcher is slow to notice the abort, and the catch
      // turns that into a reply.
      const reply = await raceSignal(this.#reply(callId, message, capability, cancelled), cancelled).catch(
        (error: unknown) => failedReply(callId, message, error),
      );
      // Only a successful `initialize` returns the session header, with the id the client sent or
      // a new one. No list of sessions is kept.
      const initialized = message.method === 'initialize' && 'result' in reply;
      writeJson(response, 200, reply, initialized ? { [MCP_SESSION_HEADER]: session ?? randomUUID() } : {});
      // Keeps the id in use, and the server's `close` waiting, until the reply is out. A
      // connection that breaks is no error here.
      await finished(response).catch(() => undefined);
    } finally {
      this.#calls.delete(key);
    }
  }

  async #reply(
    callId: JsonRpcId,
    { method, params }: Message,
    capability: CapabilityContext,
    signal: AbortSignal,
  ) {
    const invalid = (what: string) => jsonRpcError(callId, INVALID_PARAMS, `${what} parameters are invalid.`);
    // Missing params and `{}` both count as none.
    const hasParams = Object.keys(params ?? {}).length > 0;
    switch (method) {
      case 'initialize':
        return InitializeSchema.safeParse(params).success
          ? jsonRpcResult(callId, INITIALIZE_RESULT)
          : invalid('Initialize');
      case 'ping':
        return hasParams ? invalid('Ping') : jsonRpcResult(callId, {});
      case 'tools/list':
        return hasParams
          ? invalid('Tool-list')
          : jsonRpcResult(callId, { tools: this.#dispatcher.listTools(capability) });
      case 'tools/call': {
        const call = ToolCallSchema.safeParse(params).data;
        if (!call) return invalid('Tool-call');
        // A failure envelope still becomes a JSON-RPC result, marked by `isError`.
        const envelope = await this.#dispatcher.dispatch(call.name, call.arguments ?? {}, capability, signal);
        return jsonRpcResult(callId, mcpToolResult(envelope));
      }
      default:
        return jsonRpcError(callId, -32_601, 'The JSON-RPC method is not supported.');
    }
  }
}

function failedReply(callId: JsonRpcId, { method, params }: Message, error: unknown) {
  const call = method === 'tools/call' ? ToolCallSchema.safeParse(params).data : undefined;
  const key = call?.arguments?.['idempotency_key'];
  // A tool call with a UUID key is reported as an unconfirmed write, whatever the error was.
  if (call && isUuid(key)) return jsonRpcResult(callId, mcpToolResult(unconfirmedWrite(call.name, key)));
  // Any other kind of error makes this `false`, which falls to the default.
  switch (error instanceof ProductMcpTransportError && error.code) {
    case 'resource_exhausted':
      return jsonRpcError(callId, -32_001, 'The product tool request exceeded a configured bound.');
    case 'unauthenticated':
      return jsonRpcError(callId, -32_003, 'The local product MCP capability was rejected.');
    default:
      return jsonRpcError(callId, -32_603, 'The product tool request could not be completed.');
  }
}
