/*
 * Keeps one entry for each configured MCP server and opens, lists, calls and closes its
 * connection. `connect` runs `#open` through `#openings`, so callers that come at the same time
 * share one opening. A successful opening sets status, connection and tools together; later the
 * connection's callbacks may change them, but only while the entry still holds that connection.
 * `call` looks a tool up by its runtime name and connects again first if the entry is not
 * connected. Entries that are replaced or closed leave the map, which tells a late opening to
 * close what it has opened.
 */
import path from 'node:path';
import { openCodeMcpToolName } from '../../contracts/agents/engine-names.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { SharedRuns } from '../shared-runs.ts';
import {
  McpSessionLostError,
  NativeMcpAuthenticationError,
  type McpConnection,
  type McpTarget,
  type McpTool,
  type NativeMcpConnector,
} from './client.ts';
import { mcpConfig, type McpConfig } from './config.ts';

interface Entry {
  readonly name: string;
  readonly config: McpConfig | null;
  /**
   * `failed` is also where an enabled server starts, before anything has been tried.
   */
  status: 'connected' | 'failed' | 'disabled' | 'needs_auth';
  /**
   * After a broken call this still holds the old connection while the status is `failed`. The next
   * opening closes it.
   */
  connection: McpConnection | null;
  tools: readonly McpTool[];
}

interface RegistryOptions {
  /** By server name, as in the engine's configuration. */
  readonly configurations: PlainRecord;
  readonly connector: NativeMcpConnector;
  readonly onChange?: () => void;
  /** Where local servers run, and with which variables. */
  readonly directory: string;
  readonly environment: Readonly<Record<string, string>>;
}

/** The MCP servers of one chat folder, and their tools under the engine's names. */
export class NativeMcpRegistry {
  readonly #options: RegistryOptions;
  readonly #entries = new Map<string, Entry>();
  readonly #openings = new SharedRuns<void, Entry>();
  readonly #lifetime = new AbortController();

  constructor(options: RegistryOptions) {
    this.#options = options;
    for (const [name, value] of Object.entries(options.configurations)) {
      const config = mcpConfig(value);
      // A missing `enabled` counts as true. Entries that could not be parsed are `disabled`, like
      // those that are switched off.
      const status = config && config.enabled !== false ? 'failed' : 'disabled';
      this.#entries.set(name, { name, config, status, connection: null, tools: [] });
    }
  }

  status(): Record<string, Pick<Entry, 'status'>> {
    return Object.fromEntries([...this.#entries].map(([name, { status }]) => [name, { status }]));
  }

  /** Never rejects for a server that cannot be connected; `onFailure` learns why. */
  async ensureEnabled(signal: AbortSignal, onFailure?: (error: unknown) => void): Promise<void> {
    const enabled = [...this.#entries.values()].filter(({ config }) => config && config.enabled !== false);
    await Promise.all(
      enabled.map(({ name }) => this.connect(name, signal).catch(onFailure ?? (() => undefined))),
    );
  }

  /** Resolves also when the server wants authentication; `status` tells. */
  async connect(name: string, signal: AbortSignal): Promise<void> {
    const entry = this.#entries.get(name);
    if (!entry) throw new Error(`MCP server ${name} is not configured.`);
    const { config, status } = entry;
    if (!config) entry.status = 'failed';
    else if (status !== 'connected') {
      // The key is the entry and not its name, so a server added again under the same name does
      // not join the opening of its predecessor. `enabled` is not consulted: an explicit `connect`
      // also opens a disabled server.
      await this.#openings.join(entry, (opening) => this.#open(entry, config, opening), signal);
    }
  }

  async add(name: string, value: unknown, signal: AbortSignal): Promise<void> {
    const config = mcpConfig(value);
    if (!config) throw new Error('This MCP server configuration is not supported.');
    // After `close` nothing would end a newly added server, so none is accepted.
    this.#lifetime.signal.throwIfAborted();
    const replaced = this.#entries.get(name);
    // The new entry takes the name before the old one is disconnected. An opening of the old entry
    // that ends in the meantime then sees that it was replaced. If connecting fails below, the new
    // entry stays and can be tried again.
    this.#entries.set(name, { name, config, status: 'failed', connection: null, tools: [] });
    if (replaced) await disconnect(replaced);
    if (config.enabled !== false) await this.connect(name, signal);
  }

  tools(): { readonly runtimeName: string; readonly server: string; readonly tool: McpTool }[] {
    return [...this.#entries.values()].flatMap(({ name, tools }) =>
      tools.map((tool) => ({ runtimeName: openCodeMcpToolName(name, tool.name), server: name, tool })),
    );
  }

  has(runtimeName: string): boolean {
    return this.tools().some((offered) => offered.runtimeName === runtimeName);
  }

  instructions(): { readonly server: string; readonly text: string }[] {
    return [...this.#entries.values()].flatMap(({ name, connection }) =>
      connection?.instructions ? [{ server: name, text: connection.instructions }] : [],
    );
  }

  async call(runtimeName: string, input: PlainRecord, signal: AbortSignal): Promise<PlainRecord> {
    const found = this.tools().find((offered) => offered.runtimeName === runtimeName);
    const entry = found && this.#entries.get(found.server);
    if (!entry) throw unavailable(runtimeName);
    const attempt = async () => {
      // The connection broke at an earlier call.
      if (entry.status !== 'connected')
        await this.connect(entry.name, signal).catch((cause: unknown) => {
          // A caller who aborted gets the original error, not a message that the tool is
          // unavailable.
          throw signal.aborted ? cause : unavailable(runtimeName, cause);
        });
      // `connect` also resolves when the server wants authentication, and then there is no
      // connection.
      if (!entry.connection) throw unavailable(runtimeName);
      return entry.connection.callTool(found.tool.name, input, signal);
    };
    try {
      return await attempt();
    } catch (error) {
      // Only a lost session is repeated, because the server has not run that call. After another
      // failure the tool may have run. `onBroken` has set the status to `failed` by now, so the
      // second attempt connects first; if that one fails too, its error goes to the caller.
      if (!(error instanceof McpSessionLostError)) throw error;
    }
    // Servers end a session that was idle for long.
    return attempt();
  }

  async close(): Promise<void> {
    this.#lifetime.abort(new Error('Plan tool folder closed'));
    this.#openings.abortAll(this.#lifetime.signal.reason);
    const entries = [...this.#entries.values()];
    // Emptied before the connections are closed, so an opening that still succeeds finds its entry
    // gone and closes its own connection.
    this.#entries.clear();
    await Promise.all(entries.map(disconnect));
  }

  async #open(entry: Entry, config: McpConfig, signal: AbortSignal): Promise<void> {
    // Stays on the entry during the opening, and a failure below resets the entry only if it is
    // still there.
    const broken = entry.connection;
    let connection: McpConnection | undefined;
    // False during the opening: the entry holds null or the old connection, while `connection` is
    // undefined or new. Callbacks therefore take effect only after the assignment below.
    const isInUse = () => entry.connection === connection;
    try {
      connection = await this.#options.connector(this.#targetOf(config), signal, {
        onToolsChanged: () => {
          if (isInUse()) this.#refresh(entry).catch(() => undefined);
        },
        onBroken: () => {
          if (isInUse()) entry.status = 'failed';
        },
        onClosed: () => {
          if (isInUse()) this.#lost(entry);
        },
      });
      const tools = await connection.listTools(signal);
      // The listing may have finished just as the opening was aborted. This sends it to the
      // cleanup below.
      signal.throwIfAborted();
      if (this.#entries.get(entry.name) !== entry) return await connection.close();
      Object.assign(entry, { status: 'connected', connection, tools });
    } catch (error) {
      const needsAuth = error instanceof NativeMcpAuthenticationError;
      // An opening that everybody left may end after the next one has succeeded.
      if (entry.connection === broken)
        Object.assign(entry, { status: needsAuth ? 'needs_auth' : 'failed', connection: null, tools: [] });
      // If the listing failed, the server is already running and has to be stopped here, as no
      // entry refers to it.
      await connection?.close().catch(() => undefined);
      if (needsAuth) return;
      throw error;
    } finally {
      // Not awaited, so that a slow end of the old connection does not delay the callers of the
      // new one.
      void broken?.close().catch(() => undefined);
    }
    this.#options.onChange?.();
  }

  async #refresh(entry: Entry): Promise<void> {
    const { connection } = entry;
    const tools = await connection?.listTools(this.#lifetime.signal);
    // Another connection may have taken over during the listing, and its tools must not be
    // overwritten with an older list.
    if (!tools || entry.connection !== connection) return;
    entry.tools = tools;
    this.#options.onChange?.();
  }

  /** The server ended by itself. The next `connect` starts it anew. */
  #lost(entry: Entry): void {
    Object.assign(entry, { status: 'failed', connection: null, tools: [] });
    this.#options.onChange?.();
  }

  #targetOf(config: McpConfig): McpTarget {
    if (config.type === 'remote') return config;
    const { directory, environment } = this.#options;
    const [command, ...args] = config.command;
    // A relative `cwd` starts at the registry's directory: `tools` under `/work` gives
    // `/work/tools`. An absolute one is used as it is.
    const cwd = path.resolve(directory, config.cwd ?? '.');
    const env = { ...environment, ...config.environment };
    return { type: 'local', command, args, cwd, env, timeout: config.timeout };
  }
}

function unavailable(runtimeName: string, cause?: unknown): Error {
  return new Error(`Tool ${runtimeName} is not available. Load it with load_capabilities first.`, { cause });
}

async function disconnect(entry: Entry): Promise<void> {
  const { connection } = entry;
  // Detached before closing, so that `onClosed` no longer finds the connection in use and does not
  // report an intended end as a lost server.
  Object.assign(entry, { connection: null, tools: [] });
  await connection?.close().catch(() => undefined);
}
