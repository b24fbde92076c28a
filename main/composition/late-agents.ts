import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { raceSignal } from '../support/wait.ts';
import type { Agents } from './agents.ts';
import type { ApplicationContext } from './context.ts';

/** The agents are most of the runtime's code and no part of the first screen: they load after it, or at their first use. */
export class LateAgents {
  readonly #context: ApplicationContext;
  readonly #lifetime = new AbortController();
  readonly #loaded = new ListenerSet<Agents>();
  #loading: Promise<Agents> | null = null;
  #current: Agents | null = null;

  constructor(context: ApplicationContext) {
    this.#context = context;
  }

  get current(): Agents | null {
    return this.#current;
  }

  /** A failure leaves the rest of the product usable; the next use tries again. */
  load(): Promise<Agents> {
    this.#loading ??= this.#load().catch(async (error: unknown) => {
      if (this.#lifetime.signal.aborted) throw error;
      const { engine, record } = this.#context;
      const attributes = safeErrorDetails(error);
      record({
        level: 'error',
        component: 'opencode-harness',
        code: 'agents-load-failed',
        attributes,
        coalesce: true,
      });
      await engine.reportCompositionFailure('agents-unavailable');
      this.#loading = null;
      throw error;
    });
    return this.#loading;
  }

  /** Waits for them without being the reason that they load. */
  loaded(): Promise<Agents> {
    const { promise, resolve } = Promise.withResolvers<Agents>();
    if (this.#current) resolve(this.#current);
    else this.#loaded.add(resolve);
    return raceSignal(promise, this.#lifetime.signal);
  }

  /** True when their work ended before the signal; null when they were never loaded. */
  async drain(signal: AbortSignal): Promise<boolean | null> {
    this.#lifetime.abort();
    return this.#current?.drain(signal) ?? null;
  }

  async stop(): Promise<void> {
    this.#lifetime.abort();
    const agents = await this.#loading?.catch(() => null);
    await agents?.stop();
  }

  /** Subscribes now, or as soon as they are loaded. */
  whenLoaded(subscribe: (agents: Agents) => () => void): () => void {
    if (this.#current) return subscribe(this.#current);
    let unsubscribe = this.#loaded.add((agents) => {
      unsubscribe = subscribe(agents);
    });
    return () => unsubscribe();
  }

  async #load(): Promise<Agents> {
    const { signal } = this.#lifetime;
    signal.throwIfAborted();
    const { createAgents } = await import('./agents.ts');
    const agents = await createAgents(this.#context, signal);
    this.#current = agents;
    this.#loaded.notify(agents);
    this.#loaded.clear();
    agents.start();
    return agents;
  }
}
