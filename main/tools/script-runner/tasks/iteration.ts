// Synchronous iteration: the built-in kinds first, the iterator protocol for everything else.
import type { Node } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { GeneratorReturn, passInterruption, typeError } from '../values/failures.ts';
import { IteratorObj, type RequestKind } from '../values/kinds.ts';
import {
  AsyncIteratorSymbol,
  type Cursor,
  DONE,
  hostCursor,
  isNullish,
  IteratorSymbol,
  Obj,
  type Value,
} from '../values/object.ts';
import { describeValue, isFunction } from '../values/references.ts';

function requireMethod(value: Value, context: string, node: Node | undefined): Value {
  if (!isFunction(value)) throw typeError(`${context} must be a function.`, node);
  return value;
}

/** An iterator object of the program. */
export class ProgramIterator implements Cursor {
  readonly asynchronous: boolean;
  readonly #ctx: Interpreter;
  readonly #object: Obj;
  readonly #next: Value;
  readonly #node: Node | undefined;

  constructor(ctx: Interpreter, object: Obj, asynchronous: boolean, node?: Node) {
    this.asynchronous = asynchronous;
    this.#ctx = ctx;
    this.#object = object;
    this.#next = requireMethod(object.get('next'), 'Iterator next', node);
    this.#node = node;
  }

  offers(kind: RequestKind): boolean {
    return kind === 'next' || !isNullish(this.#object.get(kind));
  }

  request(kind: RequestKind, args: readonly Value[]): Value {
    const method =
      kind === 'next' ? this.#next : requireMethod(this.#object.get(kind), `Iterator ${kind}`, this.#node);
    return this.#ctx.call(method, this.#object, args, this.#node);
  }

  requireResult(kind: RequestKind, result: Value): Obj {
    if (!(result instanceof Obj)) throw typeError(`Iterator ${kind}() result must be an object.`, this.#node);
    return result;
  }

  next(): Value {
    const result = this.requireResult('next', this.request('next', []));
    return result.get('done') ? DONE : result.get('value');
  }

  close(): void {
    if (this.offers('return')) this.requireResult('return', this.request('return', []));
  }
}

export function builtinCursor(ctx: Interpreter, value: Value): Cursor | undefined {
  if (typeof value === 'string') return hostCursor(value);
  return value instanceof Obj ? value.iterator(ctx.builtins.Array) : undefined;
}

export function programIterator(
  ctx: Interpreter,
  value: Value,
  allowAsync: boolean,
  node?: Node,
): ProgramIterator | undefined {
  if (!(value instanceof Obj)) return undefined;
  const asyncMethod = allowAsync ? value.get(AsyncIteratorSymbol) : undefined;
  const method = asyncMethod ?? value.get(IteratorSymbol);
  if (isNullish(method)) return undefined;
  const object = ctx.call(requireMethod(method, 'Iterator method', node), value, [], node);
  if (!(object instanceof Obj)) throw typeError('Iterator method result must be an object.', node);
  return new ProgramIterator(ctx, object, !isNullish(asyncMethod), node);
}

/** Undefined for a value that is not iterable. */
export function iterate(ctx: Interpreter, value: Value, node?: Node): Cursor | undefined {
  return builtinCursor(ctx, value) ?? programIterator(ctx, value, false, node);
}

/** Throws a TypeError with the message for a value that is not iterable. "{value}" stands for its description. */
export function requireIterable(ctx: Interpreter, value: Value, message: string, node?: Node): Cursor {
  const cursor = iterate(ctx, value, node);
  if (!cursor) throw typeError(message.replace('{value}', describeValue(value)), node);
  return cursor;
}

/** Drives an iterator by its own `next`, without asking for `Symbol.iterator`. */
export function iterateDirect(ctx: Interpreter, value: Value): Cursor {
  if (value instanceof IteratorObj) return value.cursor;
  if (!(value instanceof Obj))
    throw typeError(`An iterator must be an object, received ${describeValue(value)}.`);
  return new ProgramIterator(ctx, value, false);
}

/** The consumer's failure counts, not the one of closing, unless the consumer was only returning. */
export function prevailing(consumerFailure: unknown, closeFailure: unknown): unknown {
  passInterruption(closeFailure);
  return consumerFailure instanceof GeneratorReturn ? closeFailure : consumerFailure;
}

/** Closes a cursor whose consumer failed, and returns the failure to throw. */
export function closeAfter(cursor: Cursor, failure: unknown): unknown {
  passInterruption(failure);
  try {
    cursor.close();
    return failure;
  } catch (error) {
    return prevailing(failure, error);
  }
}

/** Visits every value, and closes the cursor when a visit fails. */
export function consume(
  ctx: Interpreter,
  cursor: Cursor,
  visit: (value: Value, index: number) => unknown,
): void {
  for (let index = 0, value; (value = cursor.next()) !== DONE; index += 1) {
    ctx.tick();
    try {
      visit(value, index);
    } catch (error) {
      throw closeAfter(cursor, error);
    }
  }
}

export function collect(ctx: Interpreter, cursor: Cursor): Value[] {
  const values: Value[] = [];
  consume(ctx, cursor, (value) => values.push(value));
  return values;
}
