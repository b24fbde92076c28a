/*
 * Implements the two HTTP transports of MCP behind one interface, so that a conversation need not
 * know which it uses. Both post messages through the same function and keep the headers of the
 * session in an object that grows as the server names a session id or a version is agreed. The
 * streamable channel reads the answer from each response. The legacy channel opens an event stream
 * first, learns from it where to post, and then reads all answers from that stream.
 */
import type { PlainRecord } from '../../../contracts/values/records.ts';
import { deadlineSignal } from '../../../support/deadline.ts';
import { discardBody } from '../../../support/response-body.ts';
import { ApiConnectorError } from '../../api/errors.ts';
import {
  decodeUtf8,
  readBoundedBody,
  requestBody,
  statusFailure,
  type ConnectorSend,
} from '../../api/send.ts';
import {
  HANDSHAKE_MAX_BYTES,
  mediaType,
  serverEvents,
  type McpChannel,
  type ServerEvent,
} from './messages.ts';

/**
 * From 1 to 1024 characters without NUL, carriage return or line feed, since the id is sent back
 * as a header value.
 */
const SESSION_ID = /^[^\0\r\n]{1,1024}$/;
const SESSION_CLOSE_TIMEOUT_MS = 2000;
const ENDPOINT_EVENT_LIMIT = 16;

interface ChannelOptions {
  readonly url: URL;
  readonly send: ConnectorSend;
  readonly loginHeaders: Readonly<Record<string, string>>;
  readonly signal: AbortSignal;
}

async function postMessage(
  { url, send, loginHeaders, signal }: ChannelOptions,
  session: Readonly<Record<string, string>>,
  message: PlainRecord,
): Promise<Response> {
  // Later entries win, so the login's headers cannot replace `accept` or `content-type` of the
  // same spelling.
  const headers = {
    ...loginHeaders,
    accept: 'application/json, text/event-stream',
    'content-type': 'application/json',
    'cache-control': 'no-store',
    ...session,
  };
  const response = await send({ url, method: 'POST', headers, body: requestBody(message) }, signal);
  if (!response.ok) throw statusFailure(response);
  return response;
}

function unexpected(response: Response): ApiConnectorError {
  discardBody(response);
  return new ApiConnectorError('unexpected_response');
}

/** Each answer comes in the response to its request, as JSON or as a stream of events. */
export function streamableChannel(options: ChannelOptions): McpChannel {
  const session: Record<string, string> = {};

  async function post(message: PlainRecord): Promise<Response> {
    const response = await postMessage(options, session, message);
    const id = response.headers.get('mcp-session-id');
    if (id === null) return response;
    // The first id is kept for the whole session. Later answers may repeat it or leave it out, but
    // a different one ends the call.
    if (!SESSION_ID.test(id) || (session['mcp-session-id'] ?? id) !== id) throw unexpected(response);
    session['mcp-session-id'] = id;
    return response;
  }

  return {
    post: async (message) => discardBody(await post(message)),
    async *exchange(message, maxBytes) {
      const response = await post(message);
      const type = mediaType(response);
      if (type === 'text/event-stream') {
        for await (const { name, data } of serverEvents(response, maxBytes))
          if (name === 'message') yield data;
      } else if (type === 'application/json') {
        if (!response.body) throw new ApiConnectorError('empty_response');
        yield decodeUtf8(await readBoundedBody(response, maxBytes)) ?? '';
      } else throw unexpected(response);
    },
    negotiated(version) {
      session['mcp-protocol-version'] = version;
    },
    close() {
      if (session['mcp-session-id'] === undefined) return;
      const request = {
        url: options.url,
        method: 'DELETE',
        headers: { ...options.loginHeaders, ...session },
      };
      // Nobody waits for this, and a failure is ignored, because the call's result is already
      // settled. It has a deadline of its own since the call's signal may be aborted by now.
      options.send(request, deadlineSignal(SESSION_CLOSE_TIMEOUT_MS)).then(discardBody, () => undefined);
    },
  };
}

/**
 * Reads up to 16 events and skips those with other names. The address may be relative: `/messages`
 * is taken from the stream's own origin, while `//localhost/` names another host and is denied.
 * Messages carry the login, so they must stay on that origin.
 */
async function messageAddress(events: AsyncIterator<ServerEvent, void>, base: URL): Promise<URL> {
  for (let count = 0; count < ENDPOINT_EVENT_LIMIT; count += 1) {
    const { value: event } = await events.next();
    if (!event) break;
    if (event.name !== 'endpoint') continue;
    const url = URL.parse(event.data, base.href);
    if (url === null) break;
    if (url.origin === base.origin && !url.username && !url.password && !url.hash) return url;
    throw new ApiConnectorError('destination_denied');
  }
  throw new ApiConnectorError('unexpected_response');
}

/** All answers come on one event stream, which first names the address for messages. */
export async function legacySseChannel(options: ChannelOptions, maxResultBytes: number): Promise<McpChannel> {
  const headers = { ...options.loginHeaders, accept: 'text/event-stream', 'cache-control': 'no-store' };
  const stream = await options.send({ url: options.url, method: 'GET', headers }, options.signal);
  if (!stream.ok) throw statusFailure(stream);
  if (mediaType(stream) !== 'text/event-stream') throw unexpected(stream);
  // One budget covers the whole stream, handshake and results together. That is why `exchange`
  // below takes no limit of its own.
  const events = serverEvents(stream, HANDSHAKE_MAX_BYTES + maxResultBytes);
  const close = () => void events.return().catch(() => undefined);
  // The caller has no channel yet and could not close the stream, so it is closed here before the
  // error goes on.
  const url = await messageAddress(events, options.url).catch((error: unknown) => {
    close();
    throw error;
  });

  const session: Record<string, string> = {};
  const post = async (message: PlainRecord) =>
    discardBody(await postMessage({ ...options, url }, session, message));
  return {
    post,
    // The response to the post holds no answer and is discarded. The answer waits on the shared
    // stream, where the reading goes on from the last event taken.
    async *exchange(message) {
      await post(message);
      // Not `for await`: leaving that would close the stream, which the next request needs.
      for (let next = await events.next(); !next.done; next = await events.next()) {
        if (next.value.name === 'message') yield next.value.data;
      }
    },
    negotiated(version) {
      session['mcp-protocol-version'] = version;
    },
    close,
  };
}
