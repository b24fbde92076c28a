/*
 * Passes a script's computer-use calls to a local MCP server that runs as its own process. A call
 * first checks that the script is still running and that the system grants access, then starts or
 * joins the one connection, and converts the tool's result for the script. After close, every
 * further call is refused.
 */
import { homedir } from 'node:os';
import {
  COMPUTER_ACCESS_FREE_TOOLS,
  COMPUTER_ACCESSIBILITY_OFF,
} from '../../contracts/agents/computer-access.ts';
import { COMPUTER_SERVER_NAME } from '../../contracts/agents/toolsets.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { McpConnection } from '../../support/mcp/client.ts';
import { computerScriptValue } from './values.ts';

const COMPUTER_CALL_TIMEOUT_MS = 120_000;

interface ComputerOptions {
  start(signal: AbortSignal): Promise<{
    readonly command: readonly string[];
    readonly environment: Readonly<Record<string, string>>;
  }>;
  /** "granted", "denied", "not-needed" or "unknown". */
  accessibility(): string;
}

/** The computer-use driver of one script: started by the first call, and ended with the script. */
export class ScriptComputer {
  readonly #options: ComputerOptions;
  /**
   * Holds the promise rather than the connection, so calls made during the start wait for the same
   * driver.
   */
  #connection: Promise<McpConnection> | null = null;
  #isClosed = false;
  #hasAccess = false;

  constructor(options: ComputerOptions) {
    this.#options = options;
  }

  async call(tool: string, input: PlainRecord, signal: AbortSignal): Promise<unknown> {
    if (this.#isClosed) throw new Error('The script has ended.');
    if (!this.#hasAccess && !COMPUTER_ACCESS_FREE_TOOLS.has(`${COMPUTER_SERVER_NAME}_${tool}`)) {
      const access = this.#options.accessibility();
      if (access === 'denied') throw new Error(COMPUTER_ACCESSIBILITY_OFF);
      // An unknown state lets this call through but is asked again next time. Any other state is
      // remembered until the script ends.
      this.#hasAccess = access !== 'unknown';
    }
    // A failed start is forgotten, so that the next call can try again.
    this.#connection ??= this.#connect(signal).catch((error: unknown) => {
      this.#connection = null;
      throw error;
    });
    const connection = await this.#connection;
    // The call may have been cancelled while it waited for the driver.
    signal.throwIfAborted();
    return computerScriptValue(await connection.callTool(tool, input, signal));
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    // Waits for a start still under way, so its process is closed too. Errors of the start or of
    // closing are dropped.
    await this.#connection?.then((connection) => connection.close()).catch(() => undefined);
  }

  async #connect(signal: AbortSignal): Promise<McpConnection> {
    const driver = await this.#options.start(signal);
    const [command, ...args] = driver.command;
    if (command === undefined) throw new Error('Computer use is unavailable.');
    const { sdkNativeMcpConnector } = await import('../../support/mcp/client.ts');
    const place = { cwd: homedir(), env: driver.environment, timeout: COMPUTER_CALL_TIMEOUT_MS };
    return sdkNativeMcpConnector({ type: 'local', command, args, ...place }, signal, {});
  }
}
