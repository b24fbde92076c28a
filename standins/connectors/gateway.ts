/*
 * Answers MCP requests for the hosted connectors. A POST passes the bearer capability, the route,
 * the message's shape, policy and connection, in that order, before its method runs. An initialize
 * request opens a session, and later requests must send that session's id and protocol version.
 * Sessions sit in a bounded map in memory. Refusals are thrown as HTTP errors, while an unknown
 * method, tool or resource is answered inside a JSON-RPC message.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { parseJson } from '../../main/contracts/values/json.ts';
import { BoundedMap } from '../../main/contracts/values/recent-map.ts';
import type { PlainRecord } from '../../main/contracts/values/records.ts';
import { bearerOf, emptyReply, jsonReply, type Call, type Reply } from '../backend/http/calls.ts';
import { Refusal } from '../backend/http/errors.ts';
import type { RowStore } from '../backend/store/rows.ts';
import type { GatewayCapabilities, Member } from '../gateway/capabilities.ts';
import { permissionsOf } from './catalogue.ts';
import { Connections } from './connections.ts';
import { connectorId, toolId, type ConnectorCall, type HostedConnector } from './connector.ts';
import type { Drives } from './drives/drives.ts';
import { HOSTED_CONNECTORS } from './hosted/index.ts';

export const CONNECTOR_GATEWAY_PATH = '/functions/v1/mcp-gateway/mcp/';

const LATEST_VERSION = '2025-11-25';
const VERSIONS: readonly unknown[] = ['2024-11-05', '2025-03-26', '2025-06-18', LATEST_VERSION];
const MAX_SESSIONS = 1000;
/** Small, so that every client has to follow the cursor. */
const TOOLS_PER_PAGE = 2;

/**
 * Strict, so a batch array, or a client's response with its result field, fails to parse and ends
 * as a 400. A message without an id is a notification.
 */
const messageSchema = z.strictObject({
  jsonrpc: z.literal('2.0'),
  id: z.union([z.string(), z.number()]).optional(),
  method: z.string(),
  params: z.record(z.string(), z.unknown()).default({}),
});
type Message = z.infer<typeof messageSchema>;
type Outcome = { readonly result: object } | { readonly error: PlainRecord };

/**
 * The version is one of VERSIONS, fixed at initialize; its type is unknown because it may come
 * straight from the client's params.
 */
interface Session {
  readonly owner: string;
  readonly version: unknown;
}

const refusal = (status: number, code: string) =>
  new Refusal(status, { error: { code } }, { 'x-ostrel-gateway-request-id': randomUUID() });
const rpcError = (code: number, message: string): Outcome => ({ error: { code, message } });

/** MCP over streamable HTTP, with one route for each hosted connector. */
export class ConnectorGateway {
  readonly #store: RowStore;
  readonly #drives: Drives;
  readonly #capabilities: GatewayCapabilities;
  readonly #sessions = new BoundedMap<string, Session>(MAX_SESSIONS);

  constructor(store: RowStore, capabilities: GatewayCapabilities, drives: Drives) {
    this.#drives = drives;
    this.#store = store;
    this.#capabilities = capabilities;
  }

  async answer(call: Call): Promise<Reply> {
    const member = this.#capabilities.holder(bearerOf(call), 'mcp');
    if (!member) throw refusal(401, 'invalid_capability');
    const route = call.path.slice(CONNECTOR_GATEWAY_PATH.length);
    const connector = HOSTED_CONNECTORS.find(({ key }) => key === route);
    if (!connector) throw refusal(404, 'route_not_found');
    // The route is part of the owner, so a session opened at one connector is not found at
    // another, even for the same member.
    const owner = `${member.organizationId}/${member.userId}/${route}`;
    // Ending a session comes before policy and connection are checked, so a member can still close
    // it after losing access to the connector.
    if (call.method === 'DELETE') {
      this.#sessions.delete(this.#sessionId(call, owner));
      return emptyReply;
    }
    if (call.method !== 'POST') throw refusal(405, 'method_not_allowed');
    // A failed parse leaves the message undefined, which the next check turns into a 400.
    const message = messageSchema.safeParse(parseJson(call.body.toString('utf8'))).data;
    if (!message || !call.headers.accept?.includes('text/event-stream'))
      throw refusal(400, 'invalid_request');

    // Admission comes before initialize, so no session opens for a denied or unconnected
    // connector. The tool ids are split off here, and tools receive the caller without them.
    const { toolIds, ...caller } = this.#admit(member, connector);
    if (message.method === 'initialize') return this.#initialize(connector, owner, message);
    // Called for its checks alone: it throws unless the session exists, belongs to this owner and
    // has the same version.
    this.#sessionId(call, owner);
    // A notification is accepted without a body, and run() is not reached, whatever its method.
    if (message.id === undefined) return { status: 202 };
    return reply(connector, message, await run(connector, caller, toolIds, message));
  }

  /** Policy and connection are checked for every request: a session holds no right. */
  #admit(
    member: Member,
    connector: HostedConnector,
  ): ConnectorCall & { readonly toolIds: readonly string[] } {
    const store = this.#store;
    const { mcpServerIds, mcpToolIds } = permissionsOf(store, member);
    if (!mcpServerIds.some((id) => id === connectorId(connector)))
      throw refusal(403, 'connector_policy_denied');
    const connections = new Connections(store);
    const connection = connections.find(member, connector);
    // The two 409 codes differ: one means there is no live connection, the other that a connection
    // exists but did not verify.
    if (!connection || connection.status === 'disconnected') throw refusal(409, 'connection_required');
    if (!connections.verify(connection)) throw refusal(409, 'reauthentication_required');
    return {
      member,
      store,
      drives: this.#drives,
      account: connection.external_account_label ?? member.userId,
      toolIds: mcpToolIds,
    };
  }

  #initialize(connector: HostedConnector, owner: string, message: Message): Reply {
    const { protocolVersion: asked } = message.params;
    // An unsupported version gets the latest instead of an error. A client asking for 2025-06-18
    // keeps it, while one asking for 2020-01-01 is answered with 2025-11-25.
    const version = VERSIONS.includes(asked) ? asked : LATEST_VERSION;
    const id = randomUUID();
    this.#sessions.set(id, { owner, version });
    const answer = reply(connector, message, {
      result: {
        protocolVersion: version,
        capabilities: { tools: {}, resources: {} },
        serverInfo: { name: connector.key, version: '1' },
      },
    });
    return { ...answer, headers: { ...answer.headers, 'mcp-session-id': id } };
  }

  #sessionId({ headers }: Call, owner: string): string {
    // A missing header becomes the text "undefined", which matches no session because the ids are
    // UUIDs. An absent, dropped or foreign session therefore gives the same 404.
    const id = String(headers['mcp-session-id']);
    const session = this.#sessions.get(id);
    if (session?.owner !== owner) throw refusal(404, 'invalid_request');
    if (headers['mcp-protocol-version'] !== session.version) throw refusal(400, 'invalid_request');
    return id;
  }
}

async function run(
  connector: HostedConnector,
  caller: ConnectorCall,
  toolIds: readonly string[],
  { method, params }: Message,
): Promise<Outcome> {
  // A remote connector's tools skip the member's tool policy; the others need their id among
  // toolIds.
  const permitted = connector.tools.filter(
    (tool) => connector.remote || toolIds.includes(toolId(connector, tool)),
  );
  switch (method) {
    case 'ping':
      return { result: {} };
    case 'tools/list': {
      // The cursor is the index of the next tool, as text. With five permitted tools the pages
      // start at 0, 2 and 4, and the last has no cursor because 6 is not below 5.
      const start = Number(params['cursor'] ?? 0);
      const end = start + TOOLS_PER_PAGE;
      const tools = permitted
        .slice(start, end)
        .map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
      return { result: { tools, ...(end < permitted.length && { nextCursor: String(end) }) } };
    }
    case 'tools/call': {
      // Searched among all the connector's tools, not just the permitted ones, so that an unknown
      // name gives an RPC error and a barred tool a 403.
      const tool = connector.tools.find(({ name }) => name === params['name']);
      if (!tool) return rpcError(-32602, 'tool_unavailable: there is no such tool');
      if (!permitted.includes(tool)) throw refusal(403, 'connector_tool_policy_denied');
      return { result: await tool.run(caller, params['arguments']) };
    }
    case 'resources/read': {
      const contents = connector.readResource?.(caller, String(params['uri']));
      return contents ? { result: { contents } } : rpcError(-32002, 'Resource not found');
    }
    default:
      return rpcError(-32601, 'Method not found');
  }
}

/**
 * Sends the same JSON-RPC message either as plain JSON or, for a remote connector, as a finished
 * event stream with that one message.
 */
function reply({ remote }: HostedConnector, { id }: Message, outcome: Outcome): Reply {
  const message = { jsonrpc: '2.0', id, ...outcome };
  if (!remote) return jsonReply(message);
  // Since the latest version, a stream opens with an event that has no data.
  const body = `id: 0\ndata:\n\nevent: message\ndata: ${JSON.stringify(message)}\n\n`;
  return { status: 200, headers: { 'content-type': 'text/event-stream' }, body };
}
