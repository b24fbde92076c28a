import type { Scheduler } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import { type AdapterErrorCode, NativeDesktopUpdaterAdapterError } from './error.ts';

/** One waiting operation that its caller, its timer or the adapter's disposal can end, each with its own code. */
export class NativeOperationGate implements Disposable {
  readonly #ended = new AbortController();
  readonly #finished = new AbortController();
  readonly #scheduler: Scheduler;
  #cancelTimer: (() => void) | undefined;

  constructor(scheduler: Scheduler, disposed: AbortSignal, caller?: AbortSignal) {
    this.#scheduler = scheduler;
    this.#follow(caller, 'operation_cancelled');
    this.#follow(disposed, 'adapter_disposed');
  }

  /** Its reason is the adapter's error. */
  get signal(): AbortSignal {
    return this.#ended.signal;
  }

  wait<Value>(work: Promise<Value>): Promise<Value> {
    return raceSignal(work, this.signal);
  }

  /** Replaces the running timer. The code is asked for when the time has passed. */
  arm(delayMs: number, code: () => AdapterErrorCode): void {
    this.disarm();
    this.#cancelTimer = this.#scheduler.schedule(delayMs, () => this.#cancel(code()));
  }

  disarm(): void {
    this.#cancelTimer?.();
  }

  [Symbol.dispose](): void {
    this.disarm();
    this.#finished.abort();
  }

  #follow(signal: AbortSignal | undefined, code: AdapterErrorCode): void {
    if (signal?.aborted) this.#cancel(code);
    else signal?.addEventListener('abort', () => this.#cancel(code), { signal: this.#finished.signal });
  }

  #cancel(code: AdapterErrorCode): void {
    this.#ended.abort(new NativeDesktopUpdaterAdapterError(code));
  }
}
