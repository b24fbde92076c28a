export type Outcome =
  | { readonly status: 'success'; readonly value: unknown }
  | { readonly status: 'interrupted' }
  | { readonly status: 'failure'; readonly error: unknown };

interface ToolCall {
  readonly name: string;
  readonly input: unknown;
}

interface ExtensionCall {
  readonly extension: string;
  readonly name: string;
  readonly args: readonly unknown[];
}

/** A hook that throws fails the call that it observes. */
export interface Hooks {
  readonly 'tool.before'?: (call: ToolCall) => void;
  readonly 'tool.after'?: (call: ToolCall, outcome: Outcome) => void;
  readonly 'extension.before'?: (call: ExtensionCall) => void;
  readonly 'extension.after'?: (call: ExtensionCall, outcome: Outcome) => void;
}

/** Continues work that may or may not return a promise, without making it wait. */
export function afterwards<Result>(
  work: () => unknown,
  onValue: (value: unknown) => Result,
  onFailure: (error: unknown) => never,
): Result | Promise<Result> {
  let outcome;
  try {
    outcome = work();
  } catch (error) {
    return onFailure(error);
  }
  return outcome instanceof Promise ? outcome.then(onValue, onFailure) : onValue(outcome);
}

/** Tells the hooks of one run's calls, each outcome once. */
export class Observers {
  readonly #hooks: Hooks;
  readonly #open = new Set<(outcome: Outcome) => void>();

  constructor(hooks: Hooks) {
    this.#hooks = hooks;
  }

  tool(call: ToolCall, run: () => unknown): unknown {
    this.#hooks['tool.before']?.(call);
    return this.#observe(run, (outcome) => this.#hooks['tool.after']?.(call, outcome));
  }

  /** The function has been called by the time that its hooks run. */
  extension(call: ExtensionCall, run: () => unknown): unknown {
    return this.#observe(
      () => {
        try {
          return run();
        } finally {
          this.#hooks['extension.before']?.(call);
        }
      },
      (outcome) => this.#hooks['extension.after']?.(call, outcome),
    );
  }

  /** For the calls that the end of the run has cut off. */
  interrupt(): void {
    for (const report of this.#open) report({ status: 'interrupted' });
    this.#open.clear();
  }

  #observe(run: () => unknown, report: (outcome: Outcome) => void): unknown {
    const end = (outcome: Outcome) => this.#open.delete(report) && report(outcome);
    this.#open.add(report);
    return afterwards(
      run,
      (value) => {
        end({ status: 'success', value });
        return value;
      },
      (error) => {
        end({ status: 'failure', error });
        throw error;
      },
    );
  }
}
