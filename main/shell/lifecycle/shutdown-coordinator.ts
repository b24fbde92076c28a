import { deadlineSignal, systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';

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
/** A task is given up when one of its steps takes this long, as on a drive that hangs, so that the others still stop. */
const MAX_STEP_MS = 20_000;
/** Whoever starts the application again waits for little longer. What has not stopped by then gets only a moment. */
const MAX_SHUTDOWN_MS = 35_000;
const LATE_STEP_MS = 200;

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
    const timeIsUp = deadlineSignal(MAX_SHUTDOWN_MS, [], this.#scheduler);
    for (const { name, run } of this.#tasks.toReversed()) {
      const isLate = timeIsUp.aborted;
      const hung = Promise.withResolvers<never>();
      const watch = (step?: string) => {
        const cancelSlow = this.#scheduler.schedule(SLOW_TASK_MS, () =>
          onSlowTask?.({ task: name, ...(step !== undefined && { step }), waitedMs: SLOW_TASK_MS }),
        );
        const cancelHung = this.#scheduler.schedule(isLate ? LATE_STEP_MS : MAX_STEP_MS, () =>
          hung.reject(new DOMException('It did not stop in time.', 'TimeoutError')),
        );
        return () => {
          cancelSlow();
          cancelHung();
        };
      };
      let cancelWatch = watch();
      const enterStep = (step: string) => {
        cancelWatch();
        cancelWatch = watch(step);
      };
      try {
        // Also lets the caller return before the first task starts.
        await Promise.resolve();
        const stopped = Promise.race([run({ reason, enterStep }), hung.promise]);
        await raceSignal(stopped, isLate ? undefined : timeIsUp);
      } catch (error) {
        failures.push({ taskName: name, error });
      } finally {
        cancelWatch();
      }
    }
    return { reason, failures };
  }
}
