import { systemScheduler, type Scheduler } from '../../support/deadline.ts';

interface ShutdownContext {
  readonly reason: string;
  /** A task of several steps names the one that it comes to. */
  readonly enterStep: (name: string) => void;
}

interface ShutdownFailure {
  readonly taskName: string;
  readonly error: unknown;
}

interface ShutdownResult {
  readonly reason: string;
  readonly failures: readonly ShutdownFailure[];
}

interface SlowTask {
  readonly task: string;
  /** Where the task has come to, if it has steps. */
  readonly step?: string;
  readonly waitedMs: number;
}

/** Hears of what has been running for `SLOW_TASK_MS`, since a process that hangs is killed without a result. */
type SlowTaskListener = (slow: SlowTask) => void;

const SLOW_TASK_MS = 6_000;

type ShutdownWork = (context: ShutdownContext) => unknown;

/** Stops the runtime once and in a fixed order: the last to register is the first to stop. */
export class ShutdownCoordinator {
  #tasks: { readonly name: string; readonly run: ShutdownWork }[] = [];
  #result: Promise<ShutdownResult> | undefined;
  readonly #scheduler: Scheduler;

  constructor(scheduler: Scheduler = systemScheduler) {
    this.#scheduler = scheduler;
  }

  register(name: string, run: ShutdownWork): () => void {
    if (this.#result) throw new Error('Cannot register shutdown work after shutdown has started');
    if (name === '') throw new Error('Shutdown task names must not be empty');
    const task = { name, run };
    this.#tasks.push(task);
    return () => {
      this.#tasks = this.#tasks.filter((other) => other !== task);
    };
  }

  shutdown(reason: string, onSlowTask?: SlowTaskListener): Promise<ShutdownResult> {
    this.#result ??= this.#run(reason, onSlowTask);
    return this.#result;
  }

  async #run(reason: string, onSlowTask: SlowTaskListener | undefined): Promise<ShutdownResult> {
    const failures: ShutdownFailure[] = [];
    for (const { name, run } of this.#tasks.toReversed()) {
      const watch = (step?: string) =>
        this.#scheduler.schedule(SLOW_TASK_MS, () =>
          onSlowTask?.({ task: name, ...(step !== undefined && { step }), waitedMs: SLOW_TASK_MS }),
        );
      let cancelWatch = watch();
      const enterStep = (step: string) => {
        cancelWatch();
        cancelWatch = watch(step);
      };
      try {
        // Also lets the caller return before the first task starts.
        await Promise.resolve();
        await run({ reason, enterStep });
      } catch (error) {
        failures.push({ taskName: name, error });
      } finally {
        cancelWatch();
      }
    }
    return { reason, failures };
  }
}
