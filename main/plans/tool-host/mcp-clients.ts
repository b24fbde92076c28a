import { randomUUID } from 'node:crypto';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { parseJson } from '../../contracts/values/json.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { singleHeader } from '../../support/bearer.ts';
import { readRequestBody, type LoopbackExchange } from '../../support/loopback-server.ts';
import type { ListedTool } from './folder.ts';

const MAX_CLIENTS = 16;
/** The transport's own reader stops at 4 MiB, less than a script or a file's content may take. */
const MAX_BODY_BYTES = 32 * 1024 * 1024;
/** Where the agents put their own id of a call, which ties its card to the host's events. */
const CALL_ID_FIELDS = ['claudecode/toolUseId', 'toolUseId', 'callId', 'codex/callId'];

interface ServedTools {
  list(signal: AbortSignal): Promise<ListedTool[]>;
  /** Returns an MCP result, also for a failure. */
  call(callId: string, tool: string, args: PlainRecord, signal: AbortSignal): Promise<PlainRecord>;
}

/** The MCP sessions that one turn's agent has open. */
export class McpClients {
  readonly #tools: ServedTools;
  /** Includes those that are still initializing, so that the limit holds for a burst too. */
  readonly #servers = new Map<StreamableHTTPServerTransport, Server>();
  #closed = false;

  constructor(tools: ServedTools) {
    this.#tools = tools;
  }

  async handle({ request, response }: LoopbackExchange): Promise<void> {
    const refuse = (status: number) => void response.writeHead(status).end();
    let body: unknown;
    if (request.method === 'POST') {
      const bytes = await readRequestBody(request, MAX_BODY_BYTES);
      if (!bytes) return refuse(413);
      // Null makes the transport answer with its own protocol error.
      body = parseJson(bytes.toString()) ?? null;
    }
    const id = singleHeader(request, 'mcp-session-id');
    if (id !== undefined) {
      const known = [...this.#servers.keys()].find(({ sessionId }) => sessionId === id);
      return known ? known.handleRequest(request, response, body) : refuse(404);
    }
    if (request.method !== 'POST') return refuse(400);
    if (this.#closed) return refuse(401);
    if (this.#servers.size >= MAX_CLIENTS) return refuse(429);

    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: randomUUID });
    const server = this.#createServer();
    this.#servers.set(transport, server);
    Object.assign(server, { onclose: () => this.#servers.delete(transport) });
    try {
      await server.connect(transport as Transport);
      await transport.handleRequest(request, response, body);
    } finally {
      if (transport.sessionId === undefined) await server.close();
    }
  }

  async notifyToolsChanged(): Promise<void> {
    await Promise.allSettled([...this.#servers.values()].map((server) => server.sendToolListChanged()));
  }

  async close(): Promise<void> {
    this.#closed = true;
    await Promise.allSettled([...this.#servers.values()].map((server) => server.close()));
  }

  #createServer(): Server {
    const server = new Server(
      { name: 'ostrel', version: '1.0.0' },
      { capabilities: { tools: { listChanged: true } } },
    );
    server.setRequestHandler(ListToolsRequestSchema, async (_request, { signal }) => ({
      tools: await this.#tools.list(signal),
    }));
    server.setRequestHandler(CallToolRequestSchema, ({ params }, { signal }) =>
      this.#tools.call(cliCallId(params['_meta'] ?? {}), params.name, params.arguments ?? {}, signal),
    );
    return server;
  }
}

function cliCallId(meta: PlainRecord): string {
  const given = CALL_ID_FIELDS.map((field) => meta[field]).find(
    (value): value is string => typeof value === 'string' && /^[\w-]{1,160}$/.test(value),
  );
  return given ?? `call_plan_${randomUUID().replaceAll('-', '')}`;
}
