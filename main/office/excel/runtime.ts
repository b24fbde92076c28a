import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { EXCEL_SERVER_NAME } from '../../contracts/agents/toolsets.ts';
import { raceSignal } from '../../support/wait.ts';
import { McpRegistration, TOOL_CALL_TIMEOUT_MS, type EngineFolder } from '../mcp/registration.ts';
import { EXCEL_START_TIMEOUT_MS, type ExcelLease, type SharedExcelServers } from './shared-servers.ts';

interface ExcelRuntimeOptions extends EngineFolder {
  readonly servers: SharedExcelServers;
  readonly interpreter: () => Promise<string | undefined>;
  readonly generation: string;
}

/** Keeps the shared Excel server registered with the engine for one chat folder. */
export class ExcelRuntime {
  readonly #options: ExcelRuntimeOptions;
  readonly #registration: McpRegistration;
  #lease: ExcelLease | undefined;
  /** The lease whose server the engine knows. */
  #registered: ExcelLease | undefined;
  #isDisposed = false;

  constructor(options: ExcelRuntimeOptions) {
    this.#options = options;
    this.#registration = new McpRegistration(options, EXCEL_SERVER_NAME);
  }

  ensure(abort?: AbortSignal): Promise<void> {
    return this.#registration.ensure((signal) => this.#start(signal), EXCEL_START_TIMEOUT_MS, abort);
  }

  /** Replaces a server that has exited. */
  async revive(): Promise<void> {
    if (this.#registered && !this.#registered.isAlive()) await this.ensure();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#lease?.release();
  }

  async #start(signal: AbortSignal): Promise<void> {
    if (this.#registered?.isAlive() && (await this.#registration.isConnected(signal))) return;
    const interpreter = await this.#options.interpreter();
    signal.throwIfAborted();
    if (interpreter === undefined) throw new CapabilityFailure('connector_unavailable');
    if (this.#isDisposed) return;
    // The new hold comes first, or a folder that registers again would stop its own server.
    const lease = this.#options.servers.acquire(interpreter, this.#options.generation);
    this.#lease?.release();
    this.#lease = lease;
    const { url, token } = await raceSignal(lease.address, signal);
    if (this.#isDisposed) return;
    const headers = { Authorization: `Bearer ${token}` };
    await this.#registration.add(
      { type: 'remote', url, headers, oauth: false, enabled: true, timeout: TOOL_CALL_TIMEOUT_MS },
      signal,
    );
    this.#registered = lease;
  }
}
