import path from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { McpError, ToolListChangedNotificationSchema, type Tool } from '@modelcontextprotocol/sdk/types.js';
import { EngineRefusal } from '../../main/contracts/engine/calls.ts';
import { ENGINE_VERSION, type McpServerConfig, type McpStatuses } from '../../main/contracts/engine/parts.ts';
import type { ToolHookResult } from '../../main/contracts/engine/plugin.ts';
import { mcpCallFailure } from '../../main/support/mcp-call-failure.ts';
import { shareInFlight } from '../../main/support/serial-queue.ts';
import { logFailure } from '../log.ts';
import { childEnvironment } from '../tools/processes.ts';

const CONNECT_TIMEOUT_MS = 10_000;
const DEFAULT_CALL_TIMEOUT_MS = 60_000;
const MAX_TOOL_PAGES = 100;

/** One configured server and its connection. */
export class McpServer {
  readonly name: string;
  readonly #config: McpServerConfig;
  readonly #directory: string;
  #status: McpStatuses[string]['status'] = 'disabled';
  #client: Client | undefined;
  #tools: readonly Tool[] = [];
  #closed = false;

  constructor(name: string, config: McpServerConfig, directory: string) {
    this.name = name;
    this.#config = config;
    this.#directory = directory;
  }

  get status(): McpStatuses[string]['status'] {
    return this.#status;
  }

  get tools(): readonly Tool[] {
    return this.#tools;
  }

  get instructions(): string | undefined {
    return this.#client?.getInstructions();
  }

  /** Never rejects: the status tells the outcome. */
  readonly connect = shareInFlight(async () => {
    if (this.#status === 'connected') return;
    await this.#disconnect();
    if (this.#closed) return;
    const client = new Client({ name: 'ostrel-engine', version: ENGINE_VERSION });
    this.#client = client;
    try {
      await client.connect(this.#transport(), { timeout: CONNECT_TIMEOUT_MS });
      await this.#listTools(client);
      client.setNotificationHandler(ToolListChangedNotificationSchema, () => this.#listTools(client));
      client.onclose = () => this.#lose(client);
      this.#status = 'connected';
    } catch (error) {
      logFailure('MCP connection', error);
      this.#status = error instanceof StreamableHTTPError && error.code === 401 ? 'needs_auth' : 'failed';
      await this.#disconnect();
    }
  });

  async call(name: string, args: Record<string, unknown>, turn: AbortSignal): Promise<ToolHookResult> {
    const client = this.#client;
    if (!client) throw new Error('The server of this tool is not connected. Nothing was done.');
    // The client never removes its listener, and would cancel calls that have long been answered.
    const call = new AbortController();
    const abort = () => call.abort(turn.reason);
    turn.addEventListener('abort', abort);
    try {
      return await client.callTool({ name, arguments: args }, undefined, {
        signal: call.signal,
        timeout: this.#config.timeout ?? DEFAULT_CALL_TIMEOUT_MS,
        resetTimeoutOnProgress: true,
        onprogress: () => undefined,
      });
    } catch (error) {
      // 404 is a session that the server has forgotten; other refusals concern this call only.
      const refused =
        error instanceof McpError || (error instanceof StreamableHTTPError && error.code !== 404);
      if (!refused && !turn.aborted) this.#lose(client);
      throw turn.aborted ? error : mcpCallFailure(error);
    } finally {
      turn.removeEventListener('abort', abort);
    }
  }

  close(): Promise<void> {
    this.#closed = true;
    return this.#disconnect();
  }

  #lose(client: Client): void {
    if (this.#client === client) this.#status = 'failed';
  }

  async #disconnect(): Promise<void> {
    const client = this.#client;
    this.#client = undefined;
    this.#tools = [];
    await client?.close().catch((error: unknown) => logFailure('MCP close', error));
  }

  async #listTools(client: Client): Promise<void> {
    if (!client.getServerCapabilities()?.tools) return;
    const tools: Tool[] = [];
    let cursor: string | undefined;
    for (let pages = 0; pages < MAX_TOOL_PAGES; pages += 1) {
      const page = await client.listTools(cursor === undefined ? {} : { cursor }, {
        timeout: CONNECT_TIMEOUT_MS,
      });
      tools.push(...page.tools);
      cursor = page.nextCursor;
      if (cursor === undefined) break;
    }
    if (this.#client === client) this.#tools = tools;
  }

  #transport(): Transport {
    const config = this.#config;
    if (config.type === 'remote') {
      const requestInit: RequestInit = { headers: config.headers ?? {}, redirect: 'error' };
      return new StreamableHTTPClientTransport(new URL(config.url), { requestInit }) as Transport;
    }
    const [command = '', ...args] = config.command;
    return new StdioClientTransport({
      command,
      args,
      cwd: path.resolve(this.#directory, config.cwd ?? '.'),
      env: childEnvironment(config.environment),
      stderr: 'ignore',
    });
  }
}

/** The MCP servers of one folder. The enabled ones are connected when they are first needed. */
export class McpServers {
  readonly #directory: string;
  readonly #configured: ReadonlyMap<string, McpServerConfig>;
  readonly #servers = new Map<string, McpServer>();
  #started: Promise<unknown> | undefined;

  constructor(configured: ReadonlyMap<string, McpServerConfig>, directory: string) {
    this.#configured = configured;
    this.#directory = directory;
  }

  async all(): Promise<McpServer[]> {
    this.#started ??= Promise.all([...this.#configured].map(([name, config]) => this.#put(name, config)));
    await this.#started;
    return [...this.#servers.values()];
  }

  async statuses(): Promise<McpStatuses> {
    return Object.fromEntries((await this.all()).map(({ name, status }) => [name, { status }]));
  }

  async connect(name: string): Promise<McpStatuses> {
    const server = (await this.all()).find((server) => server.name === name);
    if (!server) throw new EngineRefusal('NotFoundError', 'No such MCP server is configured.');
    await server.connect();
    return this.statuses();
  }

  async add(name: string, config: McpServerConfig): Promise<McpStatuses> {
    await this.all();
    await this.#put(name, config);
    return this.statuses();
  }

  async close(): Promise<void> {
    await Promise.all([...this.#servers.values()].map((server) => server.close()));
  }

  async #put(name: string, config: McpServerConfig): Promise<void> {
    const replaced = this.#servers.get(name);
    const server = new McpServer(name, config, this.#directory);
    this.#servers.set(name, server);
    await replaced?.close();
    if (config.enabled !== false) await server.connect();
  }
}
