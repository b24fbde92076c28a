/*
 * Makes the calls of a script and holds what its code and the built-ins share: prototypes,
 * scheduler, tools, log and clock. `call` tells three callees apart: a program function runs
 * between `enter` and `leave`, a native goes through `callNative`, and a tool reference starts a
 * task and hands back a promise. Two separate depth counters turn endless recursion into a
 * RangeError, and `tick` counts down to the clock read that ends an overdue run with an
 * Interruption. Code that calls `enter` itself must pair it with `leave` on every way out.
 */
import type { Node } from 'acorn';
import type { ToolProxy } from '../catalogue/proxy.ts';
import { Scheduler, type Task } from '../tasks/scheduler.ts';
import { type Converted, fromJson, toBoundary } from '../values/boundary.ts';
import { Interruption, locate, rangeError, typeError } from '../values/failures.ts';
import { Arr, Fn, Native, type PromiseObj } from '../values/kinds.ts';
import { Obj, Shape, ToolReference, type Value } from '../values/object.ts';
import { type Builtins, createBuiltins } from '../values/prototypes.ts';
import type { Log } from './output.ts';

const MAX_CALL_DEPTH = 10_000;
/** Built-ins can call each other for ever without a function of the program between them. */
const MAX_NATIVE_DEPTH = 5 * MAX_CALL_DEPTH;
/** Timers cannot fire while a program runs, so it reads the clock itself after so many turns, calls or jobs. */
const STEPS_BETWEEN_CLOCK_READS = 1_024;

const stackOverflow = (node: Node | undefined) => rangeError('Maximum call stack size exceeded', node);

/** What the code and the built-ins of one run share. */
export class Interpreter {
  readonly builtins: Builtins = createBuiltins();
  readonly emptyShape = new Shape([]);
  readonly scheduler = new Scheduler(this);
  readonly tools: ToolProxy;
  readonly log: Log;
  /** The built-in call in progress. */
  site: Node | undefined;
  /**
   * Iterator results share this one shape, so `iteratorResult` has to list its values in the same
   * order as these keys.
   */
  readonly #resultShape = new Shape(['value', 'done']);
  readonly #deadline: number;
  #steps = STEPS_BETWEEN_CLOCK_READS;
  #depth = 0;
  #nativeDepth = 0;

  constructor(tools: ToolProxy, log: Log, timeoutMs = Infinity) {
    this.tools = tools;
    this.log = log;
    // With the default of Infinity the deadline is Infinity too, and the clock check never ends
    // the run.
    this.#deadline = performance.now() + timeoutMs;
  }

  get remainingMs(): number {
    return this.#deadline - performance.now();
  }

  tick(): void {
    // The count starts at 1,024, so the first 1,023 ticks only decrement and the next one reads
    // the clock.
    if (--this.#steps <= 0) this.checkClock();
  }

  checkClock(): void {
    // Throwing before the count is reset leaves it at or below zero when a tick got here, so a run
    // that goes on regardless is interrupted again at its next tick.
    if (this.remainingMs <= 0) throw new Interruption();
    this.#steps = STEPS_BETWEEN_CLOCK_READS;
  }

  /** Counts one more activation of program code, until `leave`. */
  enter(node?: Node): void {
    this.tick();
    // The check comes before the increment: a refused activation is not counted and must not be
    // followed by `leave`. That is why `call` enters outside its `try`.
    if (this.#depth >= MAX_CALL_DEPTH) throw stackOverflow(node);
    this.#depth += 1;
  }

  leave(): void {
    this.#depth -= 1;
  }

  /** The one way to call anything. */
  call(callee: Value, self: Value, args: readonly Value[], node?: Node): Value {
    if (callee instanceof Fn) {
      this.enter(node);
      try {
        return callee.body(callee, self, args);
      } finally {
        this.leave();
      }
    }
    // A native that calls another native without giving a node reports the place of the built-in
    // call already in progress.
    if (callee instanceof Native) return this.callNative(callee.call, self, args, node ?? this.site);
    if (!(callee instanceof ToolReference)) throw typeError('The called value is not a function.', node);
    if (callee.path.length === 0) throw typeError('The tools root is not callable.', node);
    return this.#callTool(callee.path, args);
  }

  callNative(work: Native['call'], self: Value, args: readonly Value[], node: Node | undefined): Value {
    this.tick();
    if (this.#nativeDepth >= MAX_NATIVE_DEPTH) throw stackOverflow(node);
    // Native calls nest, so the outer site is put back in `finally`, also after a failure.
    // Otherwise later errors of the outer built-in would point at the inner call.
    const outer = this.site;
    this.site = node;
    this.#nativeDepth += 1;
    try {
      return work(self, args) as Value;
    } catch (error) {
      throw locate(error, node);
    } finally {
      this.site = outer;
      this.#nativeDepth -= 1;
    }
  }

  array(items: Value[]): Arr {
    return new Arr(this.builtins.Array, items);
  }

  object(proto: Obj | null = this.builtins.Object): Obj {
    return new Obj(proto, this.emptyShape, []);
  }

  record(fields: Readonly<Record<string, Value>>): Obj {
    const object = this.object();
    for (const [key, value] of Object.entries(fields)) object.define(key, value);
    return object;
  }

  iteratorResult(value: Value, done: boolean): Obj {
    return new Obj(this.builtins.Object, this.#resultShape, [value, done]);
  }

  /**
   * Returns the promise before the tool has answered. Arguments that cannot be converted reject
   * this promise instead of throwing at the call. An outcome that is itself a Promise is followed,
   * and its data is converted only when it arrives.
   */
  #callTool(path: readonly string[], args: readonly Value[]): PromiseObj {
    const { scheduler } = this;
    const promise = scheduler.create();
    const convert = (data: Converted) => fromJson(this, data);
    scheduler.drive(this.#startTool(path, args), {
      onValue(outcome) {
        if (outcome instanceof Promise) scheduler.follow(promise, outcome, convert);
        else scheduler.fulfil(promise, convert(outcome));
      },
      onFailure: (failure) => scheduler.reject(promise, failure),
    });
    return promise;
  }

  /**
   * Converts the arguments one after another, and each conversion may suspend the task. The tool
   * starts only when all of them have crossed.
   */
  *#startTool(path: readonly string[], args: readonly Value[]): Task<Converted | Promise<Converted>> {
    const inputs: Converted[] = [];
    for (const argument of args) inputs.push(yield* toBoundary(this, argument));
    return this.tools.execute(path, inputs);
  }
}
