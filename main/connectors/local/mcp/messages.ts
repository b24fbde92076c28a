/*
 * Speaks JSON-RPC over a channel and turns response bodies into checked events. Bytes pass a limit
 * on size and a check of their encoding, then become events and then messages. A conversation
 * sends a request, reads messages until the one with its id arrives, and answers what the server
 * asks in between. Failures become connector errors with a fixed code, so a server's own wording
 * goes no further.
 */
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../../contracts/values/records.ts';
import { serverSentEvents } from '../../../support/event-stream.ts';
import { parseVerbatimJson } from '../../../support/exact-json.ts';
import { ApiConnectorError } from '../../api/errors.ts';

export const HANDSHAKE_MAX_BYTES = 1024 * 1024;
/**
 * Limits what a size in bytes does not: 4097 events of `data:` and a blank line take less than 29
 * KB.
 */
const EVENT_LIMIT = 4096;
const SERVER_REQUEST_LIMIT = 64;
const JSON_RPC_INVALID_PARAMS = -32_602;
const JSON_RPC_METHOD_NOT_FOUND = -32_601;

/** One of MCP's two HTTP transports, for the length of one call. */
export interface McpChannel {
  /** Sends a message that expects no answer. */
  post(message: PlainRecord): Promise<void>;
  /** Sends a request, and yields the JSON texts that the server sends from then on. */
  exchange(message: PlainRecord, maxBytes: number): AsyncIterable<string>;
  negotiated(version: string): void;
  close(): void;
}

/**
 * Drops parameters and case, so `Application/JSON; charset=utf-8` gives `application/json`. A
 * missing header gives an empty string, which matches no type.
 */
export function mediaType({ headers }: Response): string {
  return (headers.get('content-type') ?? '').replace(/;.*/, '').trim().toLowerCase();
}

export interface ServerEvent {
  readonly name: string;
  readonly data: string;
}

async function* checkedChunks({ body }: Response, maxBytes: number): AsyncGenerator<Uint8Array> {
  const strict = new TextDecoder('utf-8', { fatal: true });
  let size = 0;
  for await (const chunk of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.byteLength;
    if (size > maxBytes) throw new ApiConnectorError('response_too_large');
    try {
      // The decoded text is thrown away; only the check counts. `stream` lets a character be split
      // between two chunks without being taken for an error.
      strict.decode(chunk, { stream: true });
    } catch {
      throw new ApiConnectorError('invalid_json');
    }
    yield chunk;
  }
}

/** Ending the iteration cancels the response's body. */
export async function* serverEvents(response: Response, maxBytes: number): AsyncGenerator<ServerEvent, void> {
  let count = 0;
  for await (const { event, data } of serverSentEvents(checkedChunks(response, maxBytes))) {
    count += 1;
    if (count > EVENT_LIMIT) throw new ApiConnectorError('response_too_large');
    yield { name: event || 'message', data };
  }
}

function messagesOf(text: string): PlainRecord[] {
  let value: unknown;
  try {
    value = parseVerbatimJson(text);
  } catch {
    throw new ApiConnectorError('invalid_json');
  }
  // A text may hold one message or a batch. Entries that are not marked as JSON-RPC 2.0 are
  // dropped without an error.
  return (Array.isArray(value) ? value : [value]).map(fieldsOf).filter(({ jsonrpc }) => jsonrpc === '2.0');
}

/** The server's own error message is never passed on. */
function resultOf({ error, result }: PlainRecord): PlainRecord {
  // Only an error without a result is the server's refusal. Both together, neither, or a result
  // that is no record break the protocol.
  if (error !== undefined && result === undefined) {
    const isRefusedArguments = fieldsOf(error)['code'] === JSON_RPC_INVALID_PARAMS;
    throw new ApiConnectorError(isRefusedArguments ? 'invalid_arguments' : 'provider_request_failed');
  }
  if (error !== undefined || !isPlainRecord(result)) throw new ApiConnectorError('unexpected_response');
  return result;
}

/** JSON-RPC over a channel: one request at a time, answering the server's own requests meanwhile. */
export class McpConversation {
  readonly #channel: McpChannel;
  #lastId = 0;
  /**
   * Counts over the whole conversation, not for each request, so a server cannot start afresh with
   * the next one.
   */
  #serverRequests = 0;

  constructor(channel: McpChannel) {
    this.#channel = channel;
  }

  notify(method: string): Promise<void> {
    return this.#channel.post({ jsonrpc: '2.0', method });
  }

  async request(method: string, params: PlainRecord, maxBytes: number): Promise<PlainRecord> {
    const id = ++this.#lastId;
    for await (const text of this.#channel.exchange({ jsonrpc: '2.0', id, method, params }, maxBytes)) {
      let response: PlainRecord | undefined;
      for (const message of messagesOf(text)) {
        // Anything with a `method` comes from the server's side, even if its id equals ours. The
        // whole batch is worked through before the result is returned, so a ping that stands
        // beside the answer still gets its reply.
        if (typeof message['method'] === 'string') await this.#answer(message);
        else if (message['id'] === id) response ??= message;
      }
      if (response) return resultOf(response);
    }
    // The stream ended without an answer to this id.
    throw new ApiConnectorError('unexpected_response');
  }

  async #answer({ id, method }: PlainRecord): Promise<void> {
    // Without an id it is a notification, which gets no reply.
    if (id !== null && typeof id !== 'string' && typeof id !== 'number') return;
    this.#serverRequests += 1;
    // Checked before the reply is posted: the 65th request ends the call, with 64 replies sent.
    if (this.#serverRequests > SERVER_REQUEST_LIMIT) throw new ApiConnectorError('unexpected_response');
    const outcome =
      method === 'ping'
        ? { result: {} }
        : { error: { code: JSON_RPC_METHOD_NOT_FOUND, message: 'Method not found' } };
    await this.#channel.post({ jsonrpc: '2.0', id, ...outcome }).catch((error: unknown) => {
      // The tool is running by now. Reported as a refused login, it would be called a second time.
      const isLoginRefused = error instanceof ApiConnectorError && error.code === 'authentication_required';
      throw isLoginRefused ? new ApiConnectorError('provider_request_failed') : error;
    });
  }
}
