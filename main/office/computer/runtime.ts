/*
 * Registers the driver as an MCP server for one chat folder and checks the system's permission
 * before tools are used. ensure() asks for the start command through the request function and
 * registers it again only when the command changed or the connection is gone. checkAccess() is
 * separate and throws only on a definite refusal.
 */
import {
  COMPUTER_ACCESS_FREE_TOOLS,
  COMPUTER_ACCESSIBILITY_OFF,
} from '../../contracts/agents/computer-access.ts';
import { COMPUTER_SERVER_NAME } from '../../contracts/agents/toolsets.ts';
import { ComputerAccessResultSchema, ComputerStartResultSchema } from '../../governance/bridge.ts';
import { McpRegistration, TOOL_CALL_TIMEOUT_MS, type EngineFolder } from '../mcp/registration.ts';

const START_TIMEOUT_MS = 60_000;

type Request = (
  request: { readonly action: 'computer.start' } | { readonly action: 'computer.access' },
  signal?: AbortSignal,
) => Promise<unknown>;

/** Connects one chat folder to the driver, which only the main process starts. */
export class ComputerRuntime {
  readonly #request: Request;
  readonly #registration: McpRegistration;
  #registeredCommand: string | undefined;
  /**
   * Only a positive answer is remembered. After a refusal each call asks again, so a permission
   * granted later takes effect at once.
   */
  #hasAccess = false;

  constructor(folder: EngineFolder, request: Request) {
    this.#request = request;
    this.#registration = new McpRegistration(folder, COMPUTER_SERVER_NAME);
  }

  ensure(abort?: AbortSignal): Promise<void> {
    return this.#registration.ensure((signal) => this.#start(signal), START_TIMEOUT_MS, abort);
  }

  /** Without Accessibility every window would read as empty, and the agent would draw wrong conclusions. */
  async checkAccess(tool: string): Promise<void> {
    if (this.#hasAccess || COMPUTER_ACCESS_FREE_TOOLS.has(tool)) return;
    // A failed request or an unreadable reply leaves access undefined: the tool may go on, and the
    // next call asks again.
    const reply = await this.#request({ action: 'computer.access' }).catch(() => undefined);
    const access = ComputerAccessResultSchema.safeParse(reply).data?.accessibility;
    if (access === 'denied') throw new Error(COMPUTER_ACCESSIBILITY_OFF);
    this.#hasAccess = access === 'granted' || access === 'not-needed';
  }

  async #start(signal: AbortSignal): Promise<void> {
    const driver = ComputerStartResultSchema.parse(await this.#request({ action: 'computer.start' }, signal));
    signal.throwIfAborted();
    // A new daemon listens on a new socket, which its command names.
    const command = JSON.stringify(driver.command);
    // The same command alone is not enough, since the connection may have dropped while the daemon
    // kept running.
    if (command === this.#registeredCommand && (await this.#registration.isConnected(signal))) return;
    await this.#registration.add(
      { type: 'local', ...driver, enabled: true, timeout: TOOL_CALL_TIMEOUT_MS },
      signal,
    );
    // Recorded only after add() succeeds, so a failed registration is tried again next time.
    this.#registeredCommand = command;
  }
}
