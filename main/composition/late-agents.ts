import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { systemScheduler, type Scheduler } from '../support/deadline.ts';
import { backoffDelay, raceSignal } from '../support/wait.ts';
import type { Agents } from './agents.ts';
import type { ApplicationContext } from './context.ts';

const FIRST_RETRY_MS = 2_000;
const MAX_RETRY_MS = 300_000;

/** The agents are most of the runtime's code and no part of the first screen: they load after it, or at their first use. */
export class LateAgents {
  readonly #context: ApplicationContext;
  readonly #scheduler: Scheduler;
  readonly #lifetime = new AbortController();
  readonly #loaded = new ListenerSet<Agents>();
  #loading: Promise<Agents> | null = null;
  #current: Agents | null = null;
  #failures = 0;
  #cancelRetry: (() => void) | undefined;

  constructor(context: ApplicationContext, scheduler: Scheduler = systemScheduler) {
    this.#context = context;
    this.#scheduler = scheduler;
  }

  get current(): Agents | null {
    return this.#current;
  }

  /** A failure leaves the rest of the product usable; it is retried at the next use or after a back-off. */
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
      // Agents that failed while starting are partly running, and a second set must not join them.
      if (!this.#current) this.#allowRetry();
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

  /** Ends a load under way and refuses later ones. Returns the agents that were built, for the caller to stop. */
  async stopLoading(): Promise<Agents | null> {
    this.#lifetime.abort();
    await this.#loading?.catch(() => undefined);
    this.#cancelRetry?.();
    return this.#current;
  }

  /** Subscribes now, or as soon as they are loaded. */
  whenLoaded(subscribe: (agents: Agents) => () => void): () => void {
    if (this.#current) return subscribe(this.#current);
    let unsubscribe = this.#loaded.add((agents) => {
      unsubscribe = subscribe(agents);
    });
    return () => unsubscribe();
  }

  /** Tasks, automations and reminders need the agents even when nobody uses the window. */
  #allowRetry(): void {
    this.#loading = null;
    this.#cancelRetry?.();
    const delay = backoffDelay(++this.#failures, FIRST_RETRY_MS, MAX_RETRY_MS);
    this.#cancelRetry = this.#scheduler.schedule(delay, () => void this.load().catch(() => undefined));
  }

  async #load(): Promise<Agents> {
    const { signal } = this.#lifetime;
    signal.throwIfAborted();
    const { createAgents } = await import('./agents.ts');
    const agents = await createAgents(this.#context, signal);
    this.#current = agents;
    signal.throwIfAborted();
    this.#loaded.notify(agents);
    this.#loaded.clear();
    agents.start();
    return agents;
  }
}
