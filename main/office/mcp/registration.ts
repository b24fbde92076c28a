import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { EngineInput } from '../../contracts/engine/calls.ts';
import type { EngineClient } from '../../contracts/engine/plugin.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import { anySignal } from '../../support/wait.ts';

/** Long enough for a pivot table over a large sheet, or a batch of steps across applications. */
export const TOOL_CALL_TIMEOUT_MS = 120_000;

export interface EngineFolder {
  readonly client: Pick<EngineClient, 'mcp'>;
  readonly directory: string;
  /** The prefixes of the chat's connector tools. */
  readonly externalPrefixes: readonly string[];
}

/** One of our own MCP servers, as the engine knows it for one chat folder. */
export class McpRegistration {
  readonly #folder: EngineFolder;
  readonly #name: string;
  readonly #starts = new SharedRuns<void>();

  constructor(folder: EngineFolder, name: string) {
    this.#folder = folder;
    this.#name = name;
  }

  /** Callers share one start. Rejects only with a `CapabilityFailure` or with the reason of the caller's signal. */
  async ensure(start: (signal: AbortSignal) => Promise<void>, timeoutMs: number, abort?: AbortSignal) {
    const { externalPrefixes } = this.#folder;
    try {
      if (externalPrefixes.includes(`${this.#name}_`)) throw new CapabilityFailure('connector_unavailable');
      await this.#starts.join(this.#name, (left) => start(anySignal(left, deadlineSignal(timeoutMs))), abort);
    } catch (error) {
      abort?.throwIfAborted();
      throw error instanceof CapabilityFailure ? error : new CapabilityFailure('connector_unavailable');
    }
  }

  async isConnected(signal: AbortSignal): Promise<boolean> {
    const { data } = await this.#folder.client.mcp.status(this.#callOptions(signal));
    return data?.[this.#name]?.status === 'connected';
  }

  /** Takes the place of an earlier registration. */
  async add(config: EngineInput<'mcp.add'>['config'], signal: AbortSignal): Promise<void> {
    await this.#folder.client.mcp.add({ ...this.#callOptions(signal), body: { name: this.#name, config } });
    if (!(await this.isConnected(signal))) throw new Error(`The server "${this.#name}" did not connect.`);
  }

  #callOptions(signal: AbortSignal) {
    return { query: { directory: this.#folder.directory }, signal, throwOnError: true };
  }
}
