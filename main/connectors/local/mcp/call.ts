/*
 * Carries out one tool call as a complete MCP session over either transport. The arguments and the
 * login are prepared first, then a channel is opened and a conversation put on top of it. The
 * order is fixed: `initialize`, the agreed version, the `initialized` notification, the tool call,
 * and any resources that the caller's `materialize` asks for. Results of the tool and of resources
 * are searched for the login's secrets before anyone else sees them. The channel is closed however
 * the session ends.
 */
import { isPlainRecord, type PlainRecord } from '../../../contracts/values/records.ts';
import { ApiConnectorError } from '../../api/errors.ts';
import { apiAuthenticationHeaders, reflectsSecret, type ApiAuthentication } from '../../api/login.ts';
import type { ConnectorSend } from '../../api/send.ts';
import { legacySseChannel, streamableChannel } from './channels.ts';
import { HANDSHAKE_MAX_BYTES, McpConversation } from './messages.ts';

export const LOCAL_MCP_PROTOCOL_VERSION = '2025-11-25';
/**
 * A server may answer with an older version than the one proposed. An answer outside this list
 * ends the call.
 */
const NEGOTIABLE_VERSIONS = ['2024-11-05', '2025-03-26', '2025-06-18', LOCAL_MCP_PROTOCOL_VERSION];

export interface LocalMcpEndpoint {
  readonly url: URL;
  readonly transport: 'streamable_http' | 'legacy_sse';
}

/** Turns a tool result into the call's answer. It can read resources while the session is open. */
export type MaterializeResult = (
  result: PlainRecord,
  readResource: (uri: string) => Promise<PlainRecord>,
) => Promise<PlainRecord>;

interface LocalMcpCall {
  readonly endpoint: LocalMcpEndpoint;
  readonly send: ConnectorSend;
  readonly authentication: ApiAuthentication;
  readonly toolName: string;
  readonly arguments?: unknown;
  readonly maximumResultBytes: number;
  readonly signal: AbortSignal;
  readonly onHandshake?: () => void;
  readonly materialize?: MaterializeResult | undefined;
}

/** One tool call as one short MCP session. */
export async function callLocalMcpTool(call: LocalMcpCall): Promise<PlainRecord> {
  const { arguments: values = {}, endpoint, maximumResultBytes, send, signal } = call;
  if (!isPlainRecord(values)) throw new ApiConnectorError('invalid_arguments');
  const { headers: loginHeaders, secrets } = apiAuthenticationHeaders(call.authentication);
  // Results often hold JSON as text, in which a quote or backslash of a secret is escaped.
  const guarded = secrets.flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)]);
  signal.throwIfAborted();
  const options = { url: endpoint.url, send, loginHeaders, signal };
  // A legacy channel needs the result limit now, because one stream carries every answer. If
  // opening fails there is no channel to close, so this stands before the `try`.
  const channel =
    endpoint.transport === 'legacy_sse'
      ? await legacySseChannel(options, maximumResultBytes)
      : streamableChannel(options);
  const conversation = new McpConversation(channel);
  const read = async (method: string, params: PlainRecord) => {
    const result = await conversation.request(method, params, maximumResultBytes);
    if (reflectsSecret(result, guarded)) throw new ApiConnectorError('credential_in_response');
    return result;
  };

  try {
    const { capabilities, protocolVersion } = await conversation.request(
      'initialize',
      {
        protocolVersion: LOCAL_MCP_PROTOCOL_VERSION,
        capabilities: {},
        clientInfo: { name: 'Ostrel', version: '1' },
      },
      HANDSHAKE_MAX_BYTES,
    );
    const version = NEGOTIABLE_VERSIONS.find((known) => known === protocolVersion);
    if (version === undefined || !isPlainRecord(capabilities))
      throw new ApiConnectorError('unexpected_response');
    // Must come before the notification, so that it and all later messages carry the agreed
    // version.
    channel.negotiated(version);
    await conversation.notify('notifications/initialized');
    call.onHandshake?.();

    const result = await read('tools/call', { name: call.toolName, arguments: values });
    if (!Array.isArray(result['content'])) throw new ApiConnectorError('unexpected_response');
    // The `await` keeps the channel open while `materialize` reads resources. Returning the bare
    // promise would run `finally` first and close the session under it.
    return await (call.materialize?.(result, (uri) => read('resources/read', { uri })) ?? result);
  } finally {
    channel.close();
  }
}
