interface ShutdownContext {
  readonly reason: string;
}

interface ShutdownResult {
  readonly reason: string;
  readonly failures: readonly { readonly taskName: string }[];
}

type ShutdownWork = (context: ShutdownContext) => unknown;

/** Stops the runtime once and in a fixed order: the last to register is the first to stop. */
export class ShutdownCoordinator {
  #tasks: { readonly name: string; readonly run: ShutdownWork }[] = [];
  #result: Promise<ShutdownResult> | undefined;

  register(name: string, run: ShutdownWork): () => void {
    if (this.#result) throw new Error('Cannot register shutdown work after shutdown has started');
    if (name === '') throw new Error('Shutdown task names must not be empty');
    const task = { name, run };
    this.#tasks.push(task);
    return () => {
      this.#tasks = this.#tasks.filter((other) => other !== task);
    };
  }

  shutdown(reason: string): Promise<ShutdownResult> {
    this.#result ??= this.#run(reason, this.#tasks.toReversed());
    return this.#result;
  }

  async #run(reason: string, tasks: readonly { name: string; run: ShutdownWork }[]): Promise<ShutdownResult> {
    const failures: { taskName: string }[] = [];
    for (const { name, run } of tasks) {
      try {
        // Also lets the caller return before the first task starts.
        await Promise.resolve();
        await run({ reason });
      } catch {
        failures.push({ taskName: name });
      }
    }
    return { reason, failures };
  }
}
