/*
 * Manages the MCP servers of one folder on top of a registry. Reading statuses, connecting and
 * adding all wait first for the enabled servers to be connected, which happens once. A connection
 * that fails is logged and does not reject, so callers learn of it from the statuses they get
 * back.
 */
import { EngineRefusal } from '../../main/contracts/engine/calls.ts';
import { ENGINE_VERSION, type McpServerConfig, type McpStatuses } from '../../main/contracts/engine/parts.ts';
import { deadlineSignal } from '../../main/support/deadline.ts';
import { sdkNativeMcpConnector } from '../../main/support/mcp/client.ts';
import { NativeMcpRegistry } from '../../main/support/mcp/registry.ts';
import { once } from '../../main/support/once.ts';
import { logFailure } from '../log.ts';
import { childEnvironment } from '../tools/processes.ts';

/** A chat's first answer waits for it. */
const CONNECT_TIMEOUT_MS = 15_000;

const logConnection = (error: unknown) => logFailure('MCP connection', error);

/** The MCP servers of one folder. A server that cannot be connected is told by its status. */
export class McpServers {
  readonly #registry: NativeMcpRegistry;
  /** Connects the enabled ones when they are first needed. */
  readonly connected = once(async () => {
    // The registry is assigned in the constructor, after this field is set up, so it may be read
    // only when the function runs.
    await this.#registry.ensureEnabled(deadlineSignal(CONNECT_TIMEOUT_MS), logConnection);
    return this.#registry;
  });

  constructor(configured: ReadonlyMap<string, McpServerConfig>, directory: string) {
    const client = { name: 'ostrel-engine', version: ENGINE_VERSION };
    this.#registry = new NativeMcpRegistry({
      configurations: Object.fromEntries(configured),
      connector: (target, signal, options) => sdkNativeMcpConnector(target, signal, { ...options, client }),
      directory,
      environment: childEnvironment(),
    });
  }

  async statuses(): Promise<McpStatuses> {
    return (await this.connected()).status();
  }

  async connect(name: string): Promise<McpStatuses> {
    const registry = await this.connected();
    // Tells a name that is not configured, which is refused, from a server that merely fails to
    // connect.
    if (!Object.hasOwn(registry.status(), name))
      throw new EngineRefusal('NotFoundError', 'No such MCP server is configured.');
    await registry.connect(name, deadlineSignal(CONNECT_TIMEOUT_MS)).catch(logConnection);
    return registry.status();
  }

  async add(name: string, config: McpServerConfig): Promise<McpStatuses> {
    const registry = await this.connected();
    // The deadline starts here, so time spent waiting for the configured servers does not count
    // against the new one.
    await registry.add(name, config, deadlineSignal(CONNECT_TIMEOUT_MS)).catch(logConnection);
    return registry.status();
  }

  close(): Promise<void> {
    // Goes to the registry directly: waiting for `connected` would start the servers just to close
    // them.
    return this.#registry.close();
  }
}
