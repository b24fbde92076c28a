// The promises of one run and the queue of their jobs, in the order of the language standard.
import type { Node } from 'acorn';
import { locate, passInterruption, rangeError, Throw, typeError } from '../values/failures.ts';
import { Native, PromiseObj, type Reaction } from '../values/kinds.ts';
import { Obj, type Value } from '../values/object.ts';
import type { Builtins } from '../values/prototypes.ts';
import { isFunction } from '../values/references.ts';

const MAX_PENDING_PROMISES = 10_000;
/** A program that polls in a loop of awaits must still get the answers of its tools. */
const JOBS_BETWEEN_EVENTS = 4_096;

/** What a generator of the program hands to its caller. */
export class Yielded {
  readonly value: Value;

  constructor(value: Value) {
    this.value = value;
  }
}

/** Work that can suspend. To yield a value is to await it; a failure comes back as an exception. */
export type Task<Result = Value> = Generator<Value | Yielded, Result, Value>;

/** Of all calls to either, only the first counts. */
interface Resolvers {
  readonly resolve: Native;
  readonly reject: Native;
  readonly fail: (failure: unknown) => void;
}

/** What the scheduler uses of its run. */
interface Context {
  readonly builtins: Builtins;
  readonly site: Node | undefined;
  readonly remainingMs: number;
  tick(): void;
  checkClock(): void;
  call(callee: Value, self: Value, args: readonly Value[]): Value;
}

export class Scheduler {
  readonly #ctx: Context;
  readonly #unhandled = new Set<PromiseObj>();
  #jobs: (() => void)[] = [];
  #wake: (() => void) | undefined;
  #created = 0;
  #pending = 0;

  constructor(ctx: Context) {
    this.#ctx = ctx;
  }

  get hasPendingPromises(): boolean {
    return this.#pending > 0;
  }

  /** The failures of rejected promises that nobody looked at, oldest promise first. */
  unhandledFailures(): unknown[] {
    return [...this.#unhandled].sort((left, right) => left.id - right.id).map(({ failure }) => failure);
  }

  requireRoom(): void {
    if (this.#pending >= MAX_PENDING_PROMISES) {
      throw rangeError(
        `Too many pending promises (limit ${MAX_PENDING_PROMISES}); await promises before creating more.`,
      );
    }
  }

  create(): PromiseObj {
    this.requireRoom();
    this.#pending += 1;
    return new PromiseObj(this.#ctx.builtins.Promise, this.#created++, this.#ctx.site);
  }

  fulfil(promise: PromiseObj, value: Value): void {
    if (promise.state !== 'pending') return;
    promise.value = value;
    this.#settle(promise, 'fulfilled');
  }

  /** Throws an interruption on, so that no caller can turn it into a rejection. */
  reject(promise: PromiseObj, failure: unknown): void {
    passInterruption(failure);
    if (promise.state !== 'pending') return;
    promise.failure = promise.site ? locate(failure, promise.site) : failure;
    if (promise.reactions.length === 0) this.#unhandled.add(promise);
    this.#settle(promise, 'rejected');
  }

  /** The resolution procedure: follows promises and thenables. */
  resolve(promise: PromiseObj, value: Value): void {
    if (value === promise) {
      this.reject(promise, typeError('Chaining cycle detected: a promise cannot resolve with itself.'));
    } else if (value instanceof PromiseObj) {
      this.markObserved(value);
      this.#enqueue(() => this.subscribe(value, this.settling(promise)));
    } else if (value instanceof Obj && isThenable(value)) {
      const then = value.get('then');
      this.#enqueue(() => {
        const { resolve, reject, fail } = this.resolvers(promise);
        try {
          this.#ctx.call(then, value, [resolve, reject]);
        } catch (error) {
          fail(error);
        }
      });
    } else this.fulfil(promise, value);
  }

  /** Resolves the promise with what the work returns, or rejects it with what the work throws. */
  resolveWith(promise: PromiseObj, work: () => Value): void {
    try {
      this.resolve(promise, work());
    } catch (error) {
      this.reject(promise, error);
    }
  }

  /** The reaction that passes an outcome on to this promise. */
  settling(promise: PromiseObj): Reaction {
    return {
      onValue: (value) => this.resolve(promise, value),
      onFailure: (failure) => this.reject(promise, failure),
    };
  }

  resolvers(promise: PromiseObj): Resolvers {
    let decided = false;
    const fail = (failure: unknown) => {
      passInterruption(failure);
      if (!decided) this.reject(promise, failure);
      decided = true;
    };
    const resolve = (value: Value) => {
      if (!decided) this.resolve(promise, value);
      decided = true;
    };
    const native = (name: string, settle: (value: Value) => void) =>
      new Native(this.#ctx.builtins.Function, {
        name,
        length: 1,
        call: (_self, [value]) => settle(value),
      });
    return {
      resolve: native('resolve', resolve),
      reject: native('reject', (reason) => fail(new Throw(reason))),
      fail,
    };
  }

  promiseOf(value: Value): PromiseObj {
    if (value instanceof PromiseObj) return value;
    const promise = this.create();
    this.resolve(promise, value);
    return promise;
  }

  markObserved(promise: PromiseObj): void {
    if (promise.state === 'rejected') this.#unhandled.delete(promise);
  }

  /** Runs the reaction in a job of its own, once the value is there. */
  subscribe(value: Value, reaction: Reaction): void {
    if (!isThenable(value)) return this.#enqueue(() => reaction.onValue(value));
    const promise = this.promiseOf(value);
    this.markObserved(promise);
    if (promise.state === 'pending') promise.reactions.push(reaction);
    else this.#react(promise, reaction);
  }

  /** Runs the task at once up to its first wait. `onYield` gets the reaction that resumes a generator's body. */
  drive<Result>(
    task: Task<Result>,
    end: { readonly onValue: (result: Result) => void; readonly onFailure: Reaction['onFailure'] },
    onYield?: (value: Value, resume: Reaction) => void,
  ): void {
    const advance = (failed: boolean, input: unknown): void => {
      let step;
      try {
        step = failed ? task.throw(input) : task.next(input as Value);
      } catch (error) {
        passInterruption(error);
        return end.onFailure(error);
      }
      if (step.done) return end.onValue(step.value);
      if (step.value instanceof Yielded) return onYield?.(step.value.value, resume);
      try {
        this.subscribe(step.value, resume);
      } catch (error) {
        advance(true, error);
      }
    };
    const resume: Reaction = {
      onValue: (value) => advance(false, value),
      onFailure: (failure) => advance(true, failure),
    };
    advance(false, undefined);
  }

  /** Settles the promise when work of the host has ended. Its outcome is converted in a job. */
  follow<Result>(
    promise: PromiseObj,
    work: Promise<Result>,
    convert: (result: Result) => Value,
    convertFailure: (error: unknown) => unknown = (error) => error,
  ): void {
    const later = (outcome: () => Value) => {
      this.#enqueue(() => {
        try {
          this.fulfil(promise, outcome());
        } catch (error) {
          this.reject(promise, error);
        }
      });
      this.#wake?.();
    };
    work.then(
      (result) => later(() => convert(result)),
      (error: unknown) =>
        later(() => {
          throw convertFailure(error);
        }),
    );
  }

  /** Runs jobs until the main task has ended; what is left then never runs. Rejects with its failure. */
  async run<Result>(main: Task<Result>): Promise<Result> {
    let outcome: { readonly value: Result } | { readonly failure: unknown } | undefined;
    this.drive(main, {
      onValue: (value) => (outcome = { value }),
      onFailure: (failure) => (outcome = { failure }),
    });
    for (let count = 0; !outcome;) {
      if (this.#jobs.length === 0) await this.#idle();
      const jobs = this.#jobs;
      this.#jobs = [];
      for (const job of jobs) {
        if (outcome) break;
        if (++count % JOBS_BETWEEN_EVENTS === 0) await new Promise(setImmediate);
        this.#ctx.tick();
        job();
      }
    }
    if ('failure' in outcome) throw outcome.failure;
    return outcome.value;
  }

  async #idle(): Promise<void> {
    const remainingMs = Math.max(0, this.#ctx.remainingMs);
    let timer: NodeJS.Timeout | undefined;
    await new Promise<void>((resolve) => {
      this.#wake = resolve;
      // Longer delays overflow the timer.
      if (remainingMs < Infinity) timer = setTimeout(resolve, Math.min(Math.ceil(remainingMs), 2 ** 30));
    });
    clearTimeout(timer);
    this.#ctx.checkClock();
  }

  #enqueue(job: () => void): void {
    this.#jobs.push(job);
  }

  #settle(promise: PromiseObj, state: 'fulfilled' | 'rejected'): void {
    promise.state = state;
    this.#pending -= 1;
    for (const reaction of promise.reactions.splice(0)) this.#react(promise, reaction);
  }

  #react({ state, value, failure }: PromiseObj, { onValue, onFailure }: Reaction): void {
    this.#enqueue(state === 'fulfilled' ? () => onValue(value) : () => onFailure(failure));
  }
}

export const isThenable = (value: Value): boolean =>
  value instanceof PromiseObj || (value instanceof Obj && isFunction(value.get('then')));
