/*
 * Builds the global `Promise` on top of the interpreter's scheduler, which creates, settles and
 * subscribes to promises. `then`, `catch` and `finally` all lead to `chain`, which makes a new
 * promise and ties it to the outcome of the source. The combinators share `combine`, which
 * subscribes to every item and settles one result. Failures travel in their internal form and are
 * turned into program values by `materialize` only where a handler or a result array is to receive
 * them.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { consume, requireIterable } from '../tasks/iteration.ts';
import { createAggregateError, materialize } from '../values/errors.ts';
import { Throw, typeError } from '../values/failures.ts';
import { type Callable, Fn, type NativeCall, PromiseObj, type Reaction } from '../values/kinds.ts';
import { HIDDEN, type Value } from '../values/object.ts';
import { describeValue, isFunction } from '../values/references.ts';
import { constructor, forNames, isSupportedCallback, native, Prototype, wrapHint } from './framework.ts';

type Combinator = 'all' | 'allSettled' | 'race' | 'any';

/**
 * The executor runs at once, before the promise is returned. If it throws, the error goes to
 * `fail` of the same promise, so `new Promise` itself still returns normally.
 */
function constructPromise(ctx: Interpreter, executor: Value): PromiseObj {
  if (!(executor instanceof Fn)) {
    throw typeError(
      'new Promise(...) expects an executor function (e.g. new Promise((resolve, reject) => { ... })).',
    );
  }
  const promise = ctx.scheduler.create();
  const { resolve, reject, fail } = ctx.scheduler.resolvers(promise);
  try {
    ctx.call(executor, undefined, [resolve, reject]);
  } catch (error) {
    fail(error);
  }
  return promise;
}

/**
 * Settles `result` once enough items have settled. With two items `remaining` climbs from 1 to 3,
 * drops to 2 when the walk ends and reaches 0 with the second outcome. Errors thrown while walking
 * are left to the caller, which rejects the result with them.
 */
function combine(ctx: Interpreter, name: Combinator, source: Value, result: PromiseObj): void {
  const { scheduler, builtins } = ctx;
  const outcomes: Value[] = [];
  // The walk over the source counts as one more, so that nothing is concluded before it has ended.
  let remaining = 1;
  // For 'race' the count reaches 0 only when the source was empty, since its reactions never count
  // down. For 'any' it means that no item succeeded, so the outcomes are the reasons. An empty
  // source gives 'all' an empty array and 'any' an AggregateError without reasons.
  const countDown = () => {
    if (--remaining > 0) return;
    if (name === 'race')
      throw typeError('Promise.race([]) would never settle; provide at least one promise or value.');
    if (name !== 'any') return scheduler.fulfil(result, ctx.array(outcomes));
    scheduler.reject(
      result,
      new Throw(createAggregateError(builtins, outcomes, 'All promises were rejected')),
    );
  };
  // The index fixes each outcome's place, so the array follows the order of the source, not the
  // order of settling.
  const reactionAt = (index: number): Reaction => {
    const keep = (outcome: Value) => {
      outcomes[index] = outcome;
      countDown();
    };
    return {
      onValue(value) {
        if (name === 'race' || name === 'any') scheduler.fulfil(result, value);
        else keep(name === 'all' ? value : ctx.record({ status: 'fulfilled', value }));
      },
      // For 'race' and 'all' the failure is passed on untouched. The other two show it to the
      // program inside an array, so it must become an ordinary value first.
      onFailure(failure) {
        if (name === 'race' || name === 'all') return scheduler.reject(result, failure);
        const reason = materialize(builtins, failure);
        keep(name === 'any' ? reason : ctx.record({ status: 'rejected', reason }));
      },
    };
  };
  const cursor = requireIterable(
    ctx,
    source,
    `Promise.${name} expects a synchronous iterable, received {value}.`,
  );
  consume(ctx, cursor, (item, index) => {
    // The item is counted, and its slot reserved, before the subscription that may later fill it.
    remaining += 1;
    outcomes.push(undefined);
    scheduler.subscribe(item, reactionAt(index));
  });
  countDown();
}

function statics(ctx: Interpreter): Record<string, NativeCall> {
  const { scheduler } = ctx;
  // Takes a failure in internal form, which is why `reject` wraps the program's reason in a
  // `Throw` while `try` passes on what it caught.
  const rejected = (failure: unknown) => {
    const promise = scheduler.create();
    scheduler.reject(promise, failure);
    return promise;
  };
  return {
    ...forNames(['all', 'allSettled', 'race', 'any'], (name): NativeCall => (_self, [source]) => {
      const result = scheduler.create();
      // Once a combinator runs, it reports problems through its promise: a source that can't be
      // iterated, or an empty race, gives a rejected promise and not a throw at the call.
      try {
        combine(ctx, name, source, result);
      } catch (error) {
        scheduler.reject(result, error);
      }
      return result;
    }),
    resolve: (_self, [value]) => scheduler.promiseOf(value),
    reject: (_self, [reason]) => rejected(new Throw(reason)),
    withResolvers() {
      const promise = scheduler.create();
      const { resolve, reject } = scheduler.resolvers(promise);
      return ctx.record({ promise, resolve, reject });
    },
    // A `work` that isn't a function throws at the call. Once it runs, whatever it throws becomes
    // a rejected promise.
    try(_self, [work, ...args]) {
      if (!isFunction(work))
        throw typeError(`Promise.try expects a function, received ${describeValue(work)}.`);
      try {
        return scheduler.promiseOf(ctx.call(work, undefined, args));
      } catch (error) {
        return rejected(error);
      }
    },
  };
}

/**
 * Something that isn't a function counts as no handler, so `then(5)` passes the outcome through. A
 * function that can't serve as a callback is an error, with a hint to wrap it.
 */
function reactionHandler(value: Value, method: string): Callable | undefined {
  if (isSupportedCallback(value)) return value;
  if (isFunction(value)) throw wrapHint(`Promise.prototype.${method}`, 'handler');
  return undefined;
}

interface Handlers {
  readonly onValue?: ((value: Value) => Value) | undefined;
  readonly onFailure?: ((failure: unknown) => Value) | undefined;
}

/** An outcome without a handler passes through as it is, with its kind and location. */
function chain({ scheduler }: Interpreter, source: Value, { onValue, onFailure }: Handlers): PromiseObj {
  const result = scheduler.create();
  // Handlers run inside `resolveWith`, so that what they return or throw decides `result`. Without
  // `onFailure` the failure skips that step and rejects `result` directly.
  scheduler.subscribe(source, {
    onValue: (value) => scheduler.resolveWith(result, () => (onValue ? onValue(value) : value)),
    onFailure: (failure) =>
      onFailure ? scheduler.resolveWith(result, () => onFailure(failure)) : scheduler.reject(result, failure),
  });
  return result;
}

/**
 * Also serves `catch`, which leaves the first handler undefined. The source is marked as observed
 * before the handlers are checked, so the mark stays even if a handler is refused.
 */
function then(ctx: Interpreter, source: PromiseObj, method: string, handlers: readonly Value[]): PromiseObj {
  ctx.scheduler.markObserved(source);
  const onValue = reactionHandler(handlers[0], method);
  const onFailure = reactionHandler(handlers[1], method);
  return chain(ctx, source, {
    onValue: onValue && ((value) => ctx.call(onValue, undefined, [value])),
    onFailure:
      onFailure && ((failure) => ctx.call(onFailure, undefined, [materialize(ctx.builtins, failure)])),
  });
}

/**
 * The cleanup gets no arguments, and its value is dropped: a source fulfilled with 5 and a cleanup
 * returning 9 give 5. If the cleanup fails, its failure replaces the original outcome, because the
 * inner chain has no `onFailure`.
 */
function chainFinally(ctx: Interpreter, source: PromiseObj, handler: Value): PromiseObj {
  ctx.scheduler.markObserved(source);
  const cleanup = reactionHandler(handler, 'finally');
  if (!cleanup) return chain(ctx, source, {});
  const afterCleanup = (onValue: () => Value) => chain(ctx, ctx.call(cleanup, undefined, []), { onValue });
  return chain(ctx, source, {
    onValue: (value) => afterCleanup(() => value),
    onFailure: (failure) =>
      afterCleanup(() => {
        // Thrown in its internal form, not materialized, so the original failure carries on
        // unchanged after the cleanup.
        throw failure;
      }),
  });
}

export function promiseGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'Promise', PromiseObj).methods({
    // oxlint-disable-next-line unicorn/no-thenable -- a row of a table
    then: [2, (self, handlers) => then(ctx, self, 'then', handlers)],
    catch: [1, (self, [handler]) => then(ctx, self, 'catch', [undefined, handler])],
    finally: [1, (self, [handler]) => chainFinally(ctx, self, handler)],
  });
  const made = constructor(ctx, {
    name: 'Promise',
    length: 1,
    construct: ([executor]) => constructPromise(ctx, executor),
  });
  // The statics are plain calls, so they are wrapped here one by one, each with length 1 and
  // hidden from enumeration.
  for (const [name, call] of Object.entries(statics(ctx))) {
    made.define(name, native(ctx, { name, length: 1, call, callback: false }), HIDDEN);
  }
  return made;
}
