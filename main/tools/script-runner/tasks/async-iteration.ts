// Iteration that suspends: `for await` and `yield*`. A synchronous source passes the job boundaries that the
// standard's wrapper around it would.
import type { Node } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { GeneratorReturn, passInterruption, Throw, typeError } from '../values/failures.ts';
import type { RequestKind } from '../values/kinds.ts';
import { type Cursor, DONE, type Value } from '../values/object.ts';
import { builtinCursor, closeAfter, ProgramIterator, programIterator } from './iteration.ts';
import { type Task, Yielded } from './scheduler.ts';

const NO_THROW_METHOD = 'The delegated iterator does not provide a throw() method.';

/** Ends in a later job, whether the work fails or not. */
function* inLaterJob<Result>(work: Task<Result>): Task<Result> {
  // The bare `yield undefined` after the work is the extra job. It is passed on failure as well,
  // so an error surfaces no earlier than a result would.
  let result;
  try {
    result = yield* work;
  } catch (error) {
    passInterruption(error);
    yield undefined;
    throw error;
  }
  yield undefined;
  return result;
}

interface Step {
  readonly done: boolean;
  readonly value: Value;
}

/**
 * One step of a synchronous iterator whose value is awaited. `done` is read before the value, and
 * before the wait.
 */
function* awaitedSyncStep(source: ProgramIterator, kind: RequestKind, args: readonly Value[]): Task<Step> {
  const result = source.requireResult(kind, source.request(kind, args));
  const done = Boolean(result.get('done'));
  try {
    return { done, value: yield result.get('value') };
  } catch (error) {
    // A value that rejects closes the source, since the loop will not ask it again. A source that
    // is finished, or was just asked to return, is not closed a second time.
    throw done || kind === 'return' ? error : closeAfter(source, error);
  }
}

function* request(
  source: ProgramIterator,
  kind: RequestKind,
  args: readonly Value[],
  awaits: boolean,
): Task<Step> {
  // With an asynchronous source the result object is awaited and its value is passed on as it is.
  // With a synchronous source it is the value that is awaited, and one more job follows.
  if (awaits && !source.asynchronous) return yield* inLaterJob(awaitedSyncStep(source, kind, args));
  const answer = source.request(kind, args);
  const result = source.requireResult(kind, awaits ? yield answer : answer);
  return { done: Boolean(result.get('done')), value: result.get('value') };
}

function* awaitedBuiltinStep(cursor: Cursor): Task {
  const value = cursor.next();
  // The end also waits once, on undefined, so it takes as many jobs as a value does. DONE is only
  // a marker and is not handed to the scheduler.
  const awaited = yield value === DONE ? undefined : value;
  return value === DONE ? DONE : awaited;
}

/** The next value, or `DONE`. */
export function* nextAwaited(cursor: Cursor): Task {
  if (!(cursor instanceof ProgramIterator)) return yield* inLaterJob(awaitedBuiltinStep(cursor));
  const { done, value } = yield* request(cursor, 'next', [], true);
  return done ? DONE : value;
}

export function* closeAwaited(cursor: Cursor): Task<void> {
  if (!(cursor instanceof ProgramIterator)) {
    cursor.close();
    yield undefined;
  } else if (cursor.offers('return')) yield* request(cursor, 'return', [], true);
  else if (!cursor.asynchronous) yield undefined;
}

/** Hands the value to the generator's caller and returns what the next request brings. */
export function* suspendGenerator(value: Value, asynchronous: boolean): Task {
  try {
    return yield new Yielded(value);
  } catch (error) {
    // In an asynchronous generator the value of a return request is awaited before the return
    // takes effect at the `yield`. If that wait fails, its error is thrown there instead.
    throw asynchronous && error instanceof GeneratorReturn ? new GeneratorReturn(yield error.value) : error;
  }
}

/**
 * The values brought by `next` are dropped, because a built-in cursor takes no input. When it runs
 * out, `yield*` evaluates to undefined.
 */
function* delegateToBuiltin(cursor: Cursor, asynchronous: boolean, node: Node): Task {
  for (;;) {
    const value = asynchronous ? yield* nextAwaited(cursor) : cursor.next();
    if (value === DONE) return undefined;
    try {
      yield* suspendGenerator(value, asynchronous);
    } catch (error) {
      // Both requests close the cursor. A return then carries on outward, while a throw becomes a
      // TypeError, as the cursor has no way to receive it.
      if (error instanceof GeneratorReturn || error instanceof Throw) cursor.close();
      throw error instanceof Throw ? typeError(NO_THROW_METHOD, node) : error;
    }
  }
}

export function* delegateYield(ctx: Interpreter, iterable: Value, asynchronous: boolean, node: Node): Task {
  const cursor = builtinCursor(ctx, iterable);
  if (cursor) return yield* delegateToBuiltin(cursor, asynchronous, node);
  const source = programIterator(ctx, iterable, asynchronous, node);
  if (!source) throw typeError('yield* requires a compatible iterable value.', node);

  // `kind` and `input` hold the request to forward next. The first is a `next` with undefined, and
  // later ones come from whoever drives the outer generator.
  let kind: RequestKind = 'next';
  let input: Value;
  for (;;) {
    if (!source.offers(kind)) {
      // A source without `return` does not stop the outer generator from returning. A missing
      // `throw` is an error, and the source gets a chance to close first.
      if (kind === 'return') throw new GeneratorReturn(input);
      if (asynchronous) yield* closeAwaited(source);
      else source.close();
      throw typeError(NO_THROW_METHOD, node);
    }
    const step: Step = yield* request(source, kind, [input], asynchronous);
    // A source that finishes on a return request makes the outer generator return as well.
    // Finishing on `next` or `throw` only ends `yield*`, with this value as its result.
    if (step.done && kind === 'return') throw new GeneratorReturn(step.value);
    if (step.done) return step.value;
    try {
      input = yield* suspendGenerator(step.value, asynchronous);
      kind = 'next';
    } catch (error) {
      // Only the two request signals are forwarded to the source. Other failures leave at once.
      if (!(error instanceof GeneratorReturn || error instanceof Throw)) throw error;
      input = error.value;
      kind = error instanceof Throw ? 'throw' : 'return';
    }
  }
}
