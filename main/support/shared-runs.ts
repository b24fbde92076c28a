import { raceSignal } from './wait.ts';

interface Run<Value> {
  readonly result: Promise<Value>;
  readonly controller: AbortController;
  callers: number;
}

/** One run for each key, shared by all who ask meanwhile. Each caller leaves on its own signal; the last one aborts the run. */
export class SharedRuns<Value, Key = string> {
  readonly #runs = new Map<Key, Run<Value>>();

  has(key: Key): boolean {
    return this.#runs.has(key);
  }

  async join(key: Key, start: (signal: AbortSignal) => Promise<Value>, signal?: AbortSignal): Promise<Value> {
    signal?.throwIfAborted();
    const run = this.#runs.get(key) ?? this.#start(key, start);
    run.callers += 1;
    try {
      return await raceSignal(run.result, signal);
    } finally {
      run.callers -= 1;
      if (run.callers === 0 && this.#forget(key, run)) run.controller.abort(signal?.reason);
    }
  }

  /** Aborts every run; whoever asks afterwards starts a new one. */
  abortAll(reason?: unknown): void {
    const runs = [...this.#runs.values()];
    this.#runs.clear();
    for (const { controller } of runs) controller.abort(reason);
  }

  #start(key: Key, start: (signal: AbortSignal) => Promise<Value>): Run<Value> {
    const controller = new AbortController();
    const run = { result: start(controller.signal), controller, callers: 0 };
    const forget = () => this.#forget(key, run);
    run.result.then(forget, forget);
    this.#runs.set(key, run);
    return run;
  }

  #forget(key: Key, run: Run<Value>): boolean {
    return this.#runs.get(key) === run && this.#runs.delete(key);
  }
}
