/*
 * Serves a small in-memory stock over MCP, through streamable HTTP and through the older pair of
 * event stream and message posts. A request's path picks the transport, and its session id finds
 * the transport that an earlier request opened. Each new transport gets an MCP server of its own,
 * while the servers of one instance share its stock, so a reservation made in one session shows in
 * the others.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { WAREHOUSE_TOOLS } from './warehouse-tools.ts';

const REPORT_URI = 'warehouse://stock.csv';

const answer = (value: object) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }] });
/**
 * The refusal is an ordinary tool result with an error mark, so the calling model can read the
 * reason.
 */
const refusal = (text: string) => ({ content: [{ type: 'text' as const, text }], isError: true });

/** An MCP server with both HTTP transports: "/mcp", and the older "/sse" with "/messages". */
export class Warehouse {
  /**
   * Lives only as long as the instance, and reserve_stock is what changes it.
   */
  readonly #stock = new Map([
    ['espresso beans', 140],
    ['paper cups', 5200],
    ['oat milk', 36],
  ]);
  readonly #sessions = new Map<string, StreamableHTTPServerTransport>();
  readonly #streams = new Map<string, SSEServerTransport>();

  async answer(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    if (url.pathname === '/sse') {
      const stream = new SSEServerTransport('/messages', response);
      // Stored before connecting, because connecting tells the client where to post, and its first
      // message may follow at once.
      this.#streams.set(stream.sessionId, stream);
      response.once('close', () => this.#streams.delete(stream.sessionId));
      return this.#server().connect(stream);
    }
    if (url.pathname === '/messages') {
      const stream = this.#streams.get(url.searchParams.get('sessionId') ?? '');
      return stream ? stream.handlePostMessage(request, response) : void response.writeHead(404).end();
    }
    const id = request.headers['mcp-session-id'];
    // No header means a new client. An id that is not in the map gets 404 instead of a new
    // session.
    const session = id === undefined ? await this.#newSession() : this.#sessions.get(String(id));
    return session ? session.handleRequest(request, response) : void response.writeHead(404).end();
  }

  async #newSession(): Promise<StreamableHTTPServerTransport> {
    const session: StreamableHTTPServerTransport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The callback names the constant that is still being assigned, which works because it runs
      // only later, when the client initializes.
      onsessioninitialized: (id) => void this.#sessions.set(id, session),
      onsessionclosed: (id) => void this.#sessions.delete(id),
    });
    await this.#server().connect(session as Transport);
    return session;
  }

  /**
   * Made anew for every transport, since an McpServer serves one connection at a time.
   */
  #server(): McpServer {
    const server = new McpServer({ name: 'warehouse', version: '1' });
    const stock = this.#stock;
    // Leaves out the risk, which is no part of a registration. The type parameter keeps each
    // tool's input type, so the handlers get typed arguments.
    const declared = <Shape>({ description, input }: { description: string; input: Shape }) => ({
      description,
      inputSchema: input,
    });
    server.registerTool('stock_level', declared(WAREHOUSE_TOOLS.stock_level), ({ article }) =>
      stock.has(article) ? answer({ article, inStock: stock.get(article) }) : refusal('No such article.'),
    );
    server.registerTool('reserve_stock', declared(WAREHOUSE_TOOLS.reserve_stock), ({ article, count }) => {
      // An unknown article counts as 0 and so is refused. Of 36 oat milk, taking 30 leaves 6;
      // taking 10 more would give -4, so it is refused and 6 stay. Nothing is awaited between
      // reading and setting, so two sessions cannot take the same items.
      const left = (stock.get(article) ?? 0) - count;
      if (left < 0) return refusal('Not enough in stock.');
      stock.set(article, left);
      return answer({ article, inStock: left });
    });
    server.registerTool('stock_report', declared(WAREHOUSE_TOOLS.stock_report), () => ({
      content: [{ type: 'resource_link', uri: REPORT_URI, name: 'stock.csv' }],
    }));
    // Joining turns each map entry into a row, such as "paper cups,5200". The text is made at
    // every read, so it shows the reservations so far.
    server.registerResource('stock', REPORT_URI, {}, () => ({
      contents: [{ uri: REPORT_URI, mimeType: 'text/csv', text: ['article,count', ...stock].join('\r\n') }],
    }));
    return server;
  }
}
