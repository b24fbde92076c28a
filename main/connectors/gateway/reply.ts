/*
 * Reads one HTTP response down to the result object of a JSON-RPC request. The body flows through
 * a generator that counts bytes and watches the abort signal. It is then parsed whole, or split
 * into events until the matching reply turns up. Failures found in the reply carry the HTTP
 * status.
 */
import { text } from 'node:stream/consumers';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { serverSentEvents } from '../../support/event-stream.ts';
import { parseExactJson } from '../../support/exact-json.ts';
import { ConnectorDiscoveryFailure, connectorGatewayCode } from './failures.ts';

interface Expected {
  readonly id: number;
  readonly maxBytes: number;
  readonly signal: AbortSignal;
}

/** The result of one JSON-RPC request, whether it comes as JSON or inside an event stream. */
export async function readResult(response: Response, expected: Expected): Promise<PlainRecord> {
  const { status, headers } = response;
  const chunks = boundedChunks(response, expected);
  const reply = headers.get('content-type')?.includes('text/event-stream')
    ? await replyEvent(chunks, expected.id, status)
    : parseExactJson(await text(chunks));
  if (!isPlainRecord(reply)) throw new ConnectorDiscoveryFailure('invalid_rpc', status);
  const { id, error, result } = reply;
  // Tested before the id, so an error reply without a usable id still reports its code.
  if (error) throw new ConnectorDiscoveryFailure(connectorGatewayCode(reply) ?? 'rpc_error', status);
  if (id !== expected.id || !isPlainRecord(result)) {
    throw new ConnectorDiscoveryFailure('invalid_rpc_result', status);
  }
  return result;
}

async function replyEvent(chunks: AsyncIterable<Uint8Array>, id: number, status: number): Promise<unknown> {
  for await (const { data } of serverSentEvents(chunks)) {
    const message = parseExactJson(data);
    // The server numbers its own requests too.
    if (fieldsOf(message)['id'] === id && !('method' in fieldsOf(message))) return message;
  }
  // The stream ended before a complete event held the reply.
  throw new ConnectorDiscoveryFailure('incomplete_stream', status);
}

async function* boundedChunks({ body, status }: Response, { maxBytes, signal }: Expected) {
  if (!body) throw new ConnectorDiscoveryFailure('empty_body', status);
  const reader = body.getReader();
  // Cancelling ends a read that is still waiting, so an abort takes effect even when the server
  // sends nothing more.
  const cancel = () => void reader.cancel().catch(() => undefined);
  signal.addEventListener('abort', cancel);
  try {
    for (let size = 0; ;) {
      signal.throwIfAborted();
      const { done, value } = await reader.read();
      // A cancelled read also reports done, so the signal is checked again. Otherwise an aborted
      // body would pass for a complete one.
      if (done) return signal.throwIfAborted();
      size += value.byteLength;
      if (size > maxBytes) throw new ConnectorDiscoveryFailure('body_too_large', status);
      yield value;
    }
  } finally {
    signal.removeEventListener('abort', cancel);
    // Also runs when the consumer stops early, so the rest of the body is not left open.
    cancel();
  }
}
