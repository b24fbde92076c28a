// Iterator with its helpers, and the methods of generator objects.
import type { Interpreter } from '../run/interpreter.ts';
import { closeAfter, collect, iterate, iterateDirect } from '../tasks/iteration.ts';
import { rangeError, typeError } from '../values/failures.ts';
import { GeneratorObj, IteratorObj } from '../values/kinds.ts';
import {
  AsyncIteratorSymbol,
  coerceToNumber,
  type Cursor,
  DONE,
  HIDDEN,
  IteratorSymbol,
  Obj,
  type Value,
} from '../values/object.ts';
import { describeValue } from '../values/references.ts';
import {
  constructor,
  forNames,
  type Members,
  methods,
  native,
  Prototype,
  requireCallback,
} from './framework.ts';

/** Ends for good at its first failure, and cannot be entered from its own callback. */
class Helper implements Cursor {
  readonly #steps: Cursor;
  /**
   * Once set, neither `next` nor `close` reaches the steps again; both simply answer `DONE`.
   */
  #done = false;
  #running = false;

  constructor(steps: Cursor) {
    this.#steps = steps;
  }

  next(): Value {
    return this.#run(() => this.#steps.next());
  }

  close(): void {
    this.#run(() => {
      // Set before the steps are closed, so code that re-enters the helper during closing gets
      // `DONE` and not the error about a running helper.
      this.#done = true;
      this.#steps.close();
      return DONE;
    });
  }

  /**
   * Every entry goes through here. The finished state is tested before the running state, and the
   * running flag is cleared even when the step throws.
   */
  #run(step: () => Value): Value {
    if (this.#done) return DONE;
    if (this.#running) throw typeError('Iterator helper is already running.');
    this.#running = true;
    // Starting from `DONE` makes a throw count as the end: the assignment below never happens, and
    // the `finally` block sees `DONE` and finishes the helper.
    let value: Value = DONE;
    try {
      return (value = step());
    } finally {
      this.#running = false;
      this.#done ||= value === DONE;
    }
  }
}

/** The iterator that a method was called on, with that call's first argument. */
class Source {
  readonly cursor: Cursor;
  /** Counts the items that a callback has seen. */
  counter = 0;
  readonly #ctx: Interpreter;
  readonly #label: string;
  readonly #argument: Value;

  constructor(ctx: Interpreter, name: string, self: Value, argument: Value) {
    // The iterator is opened as soon as the method is called, before its argument is checked by
    // `count` or `callback`.
    this.cursor = iterateDirect(ctx, self);
    this.#ctx = ctx;
    this.#label = `Iterator.prototype.${name}`;
    this.#argument = argument;
  }

  /**
   * Fractions are cut off, so 2.7 counts as 2 and -0.5 as zero. NaN fails the comparison and is
   * refused like a negative number, while Infinity is allowed.
   */
  count(): number {
    const count = Math.trunc(coerceToNumber(this.#argument));
    if (count >= 0) return count;
    throw rangeError(`${this.#label} expects a non-negative count, received ${count}.`);
  }

  /**
   * The argument is checked at once, while the returned function runs it later. Each run appends
   * the counter after the given arguments, so `map` passes (item, 0), then (item, 1). If the
   * callback throws, the source iterator is closed before the error goes on.
   */
  callback(): (...args: Value[]) => Value {
    const callback = requireCallback(this.#argument, this.#label);
    return (...args) =>
      this.closingOnFailure(() => this.#ctx.call(callback, undefined, [...args, this.counter++]));
  }

  /**
   * Meant for failures that arise outside the source. Its own `next` is called without this
   * wrapper, since an iterator that has itself failed is not closed again.
   */
  closingOnFailure<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      throw closeAfter(this.cursor, error);
    }
  }

  /** The next item that passes, or `DONE`. */
  seek(passes: (item: Value) => unknown): Value {
    // A test that always gives a falsy answer runs the iterator to its end; `reduce` and `forEach`
    // use this by returning `void`.
    for (let item; (item = this.cursor.next()) !== DONE;) if (passes(item)) return item;
    return DONE;
  }

  /** Like `seek`, and closes the iterator once the answer is known. */
  find(passes: (item: Value) => unknown): Value {
    const item = this.seek(passes);
    // A source that ran out has ended by itself, so only an early stop needs closing.
    if (item !== DONE) this.cursor.close();
    return item;
  }
}

/**
 * A value that `iterate` does not accept as an iterable is taken to be an iterator itself. Strings
 * are allowed for `Iterator.from` but not for the results of a `flatMap` callback.
 */
function open(ctx: Interpreter, value: Value, label: string, acceptsString: boolean): Cursor {
  if (!(value instanceof Obj) && !(acceptsString && typeof value === 'string')) {
    throw typeError(`${label} expects an iterable or iterator, received ${describeValue(value)}.`);
  }
  return iterate(ctx, value) ?? iterateDirect(ctx, value);
}

function flatMap(ctx: Interpreter, source: Source): Cursor {
  const map = source.callback();
  let inner: Cursor | undefined;
  return {
    next() {
      for (;;) {
        // Without an inner iterator this gives `DONE` and falls through to the next outer item.
        // The loop is needed because an inner iterator may be empty: mapping 1 to [] and 2 to [2,
        // 2] yields 2, 2.
        const value = source.closingOnFailure(() => (inner ? inner.next() : DONE));
        if (value !== DONE) return value;
        // Forgotten before the source is pulled, so that `close` does not touch an inner iterator
        // that has already ended.
        inner = undefined;
        const item = source.cursor.next();
        if (item === DONE) return DONE;
        const mapped = map(item);
        inner = source.closingOnFailure(() => open(ctx, mapped, 'Iterator.prototype.flatMap', false));
      }
    },
    close() {
      // The inner iterator is closed first. If that fails, the wrapper closes the source and
      // throws, so the next line is not reached.
      source.closingOnFailure(() => inner?.close());
      source.cursor.close();
    },
  };
}

/** Each checks its argument and returns the pull of the helper. */
const PULLS: Record<string, (source: Source) => () => Value> = {
  map(source) {
    const map = source.callback();
    return () => {
      const item = source.cursor.next();
      return item === DONE ? DONE : map(item);
    };
  },
  filter(source) {
    const passes = source.callback();
    return () => source.seek(passes);
  },
  take(source) {
    let remaining = source.count();
    return () => {
      // `take(2)` passes on two items, and its third pull closes the source without reading
      // another item. `take(0)` closes it on the first pull.
      if (remaining-- > 0) return source.cursor.next();
      source.cursor.close();
      return DONE;
    };
  },
  drop(source) {
    let remaining = source.count();
    // With `drop(2)` the count is 2, then 1, then 0 when tested, so the third item is the first to
    // pass. It goes on below zero, so all later items pass too.
    return () => source.seek(() => remaining-- <= 0);
  },
};

function reduce(source: Source, args: readonly Value[]): Value {
  const step = source.callback();
  let sum = args[1];
  if (args.length < 2) {
    sum = source.cursor.next();
    if (sum === DONE)
      throw typeError('Iterator.prototype.reduce of an empty iterator with no initial value.');
    // The first item became the sum, so the callback's counter starts at 1. For 5, 6, 7 the calls
    // are (5, 6, 1) and (11, 7, 2), which for addition gives 18.
    source.counter = 1;
  }
  source.seek((item) => void (sum = step(sum, item)));
  return sum;
}

function helperMethods(ctx: Interpreter): Members {
  const helper = (steps: Cursor) => new IteratorObj(ctx.builtins.IteratorHelper, new Helper(steps));
  const method = (name: string, run: (source: Source, args: readonly Value[]) => Value | void): Members => ({
    [name]: [1, (self, args) => run(new Source(ctx, name, self, args[0]), args)],
  });
  // `pull(source)` runs while the helper is being made, so a bad argument fails at the method
  // call. No item is read from the source until the helper's first `next`.
  const lazy = Object.entries(PULLS).map(([name, pull]) =>
    method(name, (source) => helper({ next: pull(source), close: () => source.cursor.close() })),
  );
  return {
    ...(Object.assign({}, ...lazy) as Members),
    ...method('flatMap', (source) => helper(flatMap(ctx, source))),
    ...method('reduce', reduce),
    toArray: [0, (self) => ctx.array(collect(ctx, iterateDirect(ctx, self)))],
    ...method('forEach', (source) => {
      const visit = source.callback();
      source.seek((item) => void visit(item));
    }),
    ...method('some', (source) => source.find(source.callback()) !== DONE),
    ...method('every', (source) => {
      // Looks for the first item that fails and stops there, so an empty iterator gives true.
      const passes = source.callback();
      return source.find((item) => !passes(item)) === DONE;
    }),
    ...method('find', (source) => {
      const item = source.find(source.callback());
      return item === DONE ? undefined : item;
    }),
  };
}

/**
 * Both generator kinds share one implementation, which passes the method's name and first argument
 * to the generator's `request`. The two symbol members return their receiver, which makes an
 * iterator usable where an iterable is expected.
 */
export function equipGenerators(ctx: Interpreter): void {
  const { builtins } = ctx;
  for (const name of ['Generator', 'AsyncGenerator'] as const) {
    new Prototype(ctx, name, GeneratorObj).methods(
      forNames(['next', 'return', 'throw'], (kind) => [1, (self, args) => self.request(kind, args[0])]),
    );
  }
  const itself = (name: string) => native(ctx, { name, call: (self) => self });
  builtins.Iterator.define(IteratorSymbol, itself('[Symbol.iterator]'), HIDDEN);
  builtins.AsyncIterator.define(AsyncIteratorSymbol, itself('[Symbol.asyncIterator]'), HIDDEN);
}

export function iteratorGlobal(ctx: Interpreter): Value {
  const { builtins } = ctx;
  // Turns the internal `DONE` marker into a result with `done` set and an `undefined` value, so
  // scripts do not see the marker.
  const result = (value: Value) => ctx.iteratorResult(value === DONE ? undefined : value, value === DONE);
  methods(ctx, builtins.Iterator, helperMethods(ctx));
  new Prototype(ctx, 'Iterator', IteratorObj).methods({ next: [0, ({ cursor }) => result(cursor.next())] });
  new Prototype(ctx, 'IteratorHelper', IteratorObj, 'Iterator').methods({
    return: [
      0,
      ({ cursor }) => {
        cursor.close();
        return result(DONE);
      },
    ],
  });
  const construct = () => {
    throw typeError('Iterator is abstract; use Iterator.from(...) or a built-in iterator.');
  };
  // `Iterator.from` returns an object that already inherits from the Iterator prototype unchanged,
  // and wraps anything else it can open.
  return methods(ctx, constructor(ctx, { name: 'Iterator', construct }), {
    from: [
      1,
      (_self, [value]) =>
        value instanceof Obj && value.inheritsFrom(builtins.Iterator)
          ? value
          : new IteratorObj(builtins.IteratorHelper, open(ctx, value, 'Iterator.from', true)),
    ],
  });
}
