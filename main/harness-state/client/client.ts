import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import type { OpenCodeHarnessAdapter } from '../../harness/adapter.ts';
import { settlesWithin } from '../../support/wait.ts';
import { parseHarnessBootstrap, type HarnessBootstrap } from './bootstrap.ts';
import { deliverableEvent } from './events.ts';

export type EngineRuntime = Pick<
  DesktopOpenCodeRuntime,
  'generation' | 'snapshot' | 'diagnostics' | 'getMainConnection' | 'subscribeStatus'
>;

class StaleHarnessGenerationError extends Error {
  override readonly name = 'StaleHarnessGenerationError';

  constructor() {
    super('The local harness generation changed during bootstrap.');
  }
}

/** After a failure the next start begins at once when it is asked for, or not at all. */
const RETURN_TIMEOUTS_MS: Readonly<Record<string, number>> = { degraded: 2000, starting: 20_000 };

/** Everything that belongs to one run of the engine. */
export interface HarnessConnection {
  readonly bootstrap: HarnessBootstrap;
  readonly facade: OpenCodeHarnessAdapter;
}

interface HarnessClientOptions {
  readonly runtime: EngineRuntime;
  readonly createFacade: (bootstrap: HarnessBootstrap) => OpenCodeHarnessAdapter;
  /** Only valid events, and only those of the connection in force. */
  readonly onEvent: (event: HarnessEvent, connection: HarnessConnection) => void;
  /** Has an engine that failed started at once. */
  readonly bringBackEngine: () => void;
  /** The engine is no longer ready: no more events will come from what ran on it. */
  readonly onEngineLost: () => void;
}

/** Keeps one harness for as long as the engine stays ready, and builds the next as soon as it is ready again. */
export class MainHarnessClient {
  readonly #options: HarnessClientOptions;
  #connection: HarnessConnection | null = null;
  #stopEvents: (() => void) | undefined;
  #stopStatus: (() => void) | undefined;
  #isDisposed = false;

  constructor(options: HarnessClientOptions) {
    this.#options = options;
  }

  /** The connection that stands, without making one. */
  get current(): HarnessConnection | null {
    return this.#connection;
  }

  start(): void {
    this.#stopStatus ??= this.#options.runtime.subscribeStatus(({ phase }) => {
      // The runtime is in the middle of its change and may not be called back yet.
      if (phase === 'ready') return queueMicrotask(() => this.#connectQuietly());
      this.#reset();
      this.#options.onEngineLost();
    });
  }

  /** Throws the runtime's own failure while the engine is not ready. */
  connect(): HarnessConnection {
    if (this.#isDisposed) throw new Error('The main harness connection is disposed.');
    if (this.#connection) return this.#connection;
    const { runtime, createFacade, onEvent } = this.#options;
    const bootstrap = parseHarnessBootstrap(runtime.getMainConnection());
    const connection = { bootstrap, facade: createFacade(bootstrap) };
    this.#stopEvents = connection.facade.subscribe((value) => {
      const event = this.#connection === connection ? deliverableEvent(value) : null;
      if (event) onEvent(event, connection);
    });
    this.#connection = connection;
    return connection;
  }

  /** Resolves when an engine that is on its way back is ready, or is not coming. */
  async whileEngineReturns(): Promise<void> {
    const { runtime, bringBackEngine } = this.#options;
    bringBackEngine();
    for (let patience; !this.#isDisposed && (patience = RETURN_TIMEOUTS_MS[runtime.snapshot.phase]);) {
      const { promise: changed, resolve } = Promise.withResolvers<void>();
      const { phase: before } = runtime.snapshot;
      const stop = runtime.subscribeStatus(({ phase }) => phase !== before && resolve());
      if (!(await settlesWithin(changed, patience).finally(stop))) return;
    }
  }

  /** For work that spans a wait: what it learned of an engine that is gone must not count. */
  assertCurrent(connection: HarnessConnection): void {
    if (this.#connection !== connection) throw new StaleHarnessGenerationError();
  }

  /** Of several calls that met the same rotation, only the first drops the connection. */
  resetAfterRuntimeRotation(stale: HarnessConnection): void {
    if (this.#connection === stale) this.#reset();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#stopStatus?.();
    this.#reset();
  }

  #connectQuietly(): void {
    try {
      this.connect();
    } catch {
      // No member's engine runs, or it is gone again. The next request or status tries anew.
    }
  }

  #reset(): void {
    this.#connection = null;
    this.#stopEvents?.();
    this.#stopEvents = undefined;
  }
}
