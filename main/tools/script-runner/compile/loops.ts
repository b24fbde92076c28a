/*
 * Compiles loops to closures that return a completion. `compileLoop` handles the loops with a test
 * and `compileForEach` those that draw items from a cursor. After each turn the completion of the
 * body decides: `goesOn` starts the next turn, otherwise `exitOf` turns the loop's own `break`
 * into `NORMAL` and lets a return or an outer jump pass. Both kinds have a plain version and a
 * task version for parts that suspend, and the two must behave alike. Each turn calls `ctx.tick()`
 * before its body.
 */
import type { DoWhileStatement, ForInStatement, ForOfStatement, ForStatement, WhileStatement } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { closeAwaited, nextAwaited } from '../tasks/async-iteration.ts';
import { builtinCursor, closeAfter, prevailing, programIterator } from '../tasks/iteration.ts';
import type { Task } from '../tasks/scheduler.ts';
import { enumerableSource } from '../values/conversions.ts';
import { invalidData, passInterruption, unsupportedSyntax } from '../values/failures.ts';
import { type Cursor, DONE, hostCursor, isNullish, ToolReference, type Value } from '../values/object.ts';
import { describeValue } from '../values/references.ts';
import {
  type Code,
  type Compiler,
  type Completion,
  type Eval,
  Jump,
  NORMAL,
  perform,
  raising,
  suspends,
} from './compiler.ts';
import { declareLexical, isLexical } from './functions.ts';
import { compilePattern } from './patterns.ts';
import { Scope } from './scope.ts';

type Labels = readonly string[];

/**
 * A jump without a label belongs to the innermost loop. With `continue outer` the inner loop does
 * not find the label among its own and ends with the jump as its completion; the loop labelled
 * `outer` then recognizes it and goes on.
 */
const isOwnJump = (completion: Completion, labels: Labels): completion is Jump =>
  completion instanceof Jump && (completion.label === undefined || labels.includes(completion.label));

const goesOn = (completion: Completion, labels: Labels) =>
  (typeof completion === 'symbol' && completion === NORMAL) ||
  (isOwnJump(completion, labels) && completion.continues);

/** The completion of a loop whose body does not let it go on. */
const exitOf = (completion: Completion, labels: Labels) =>
  isOwnJump(completion, labels) ? NORMAL : completion;

interface Loop {
  readonly test: Code;
  readonly body: Code<Completion>;
  readonly update: Code;
  readonly testsFirst: boolean;
  /** Each turn gets a copy of the variables, because a closure may keep those of the turn before. */
  readonly copiesEnv: boolean;
}

function runLoop(
  c: Compiler,
  { test, body, update, testsFirst, copiesEnv }: Loop,
  labels: Labels,
): Eval<Completion> {
  const { ctx } = c;
  if (suspends(test) || suspends(body) || suspends(update)) {
    return c.suspend(function* (first) {
      // The first turn works on a copy too, so a closure made by the initializer keeps the
      // variables as that left them.
      let env = copiesEnv ? first.slice() : first;
      if (testsFirst && !(yield* perform(test, env))) return NORMAL;
      do {
        ctx.tick();
        const completion = yield* perform(body, env);
        if (!goesOn(completion, labels)) return exitOf(completion, labels);
        // The copy is made after the body and before the update. In `for (let i = 0; i < 3; i++)
        // list.push(() => i)` the first closure keeps the `Env` with 0 while the update raises `i`
        // to 1 in the copy, so the closures give 0, 1, 2. Copying after the update would give 1,
        // 2, 3.
        if (copiesEnv) env = env.slice();
        if (suspends(update)) yield* perform(update, env);
        else update.run(env);
      } while (suspends(test) ? yield* perform(test, env) : test.run(env));
      return NORMAL;
    });
  }
  const [runTest, runBody, runUpdate] = [test.run, body.run, update.run];
  return (first) => {
    let env = copiesEnv ? first.slice() : first;
    if (testsFirst && !runTest(env)) return NORMAL;
    do {
      ctx.tick();
      const completion = runBody(env);
      if (!goesOn(completion, labels)) return exitOf(completion, labels);
      if (copiesEnv) env = env.slice();
      runUpdate(env);
    } while (runTest(env));
    return NORMAL;
  };
}

export function compileLoop(
  c: Compiler,
  node: ForStatement | WhileStatement | DoWhileStatement,
  labels: Labels,
): Eval<Completion> {
  const { init, update } = node.type === 'ForStatement' ? node : {};
  const turns = (copiesEnv: boolean) => {
    // `repeated` tells scopes inside these parts that they run many times in one `Env`, so a block
    // that contains a function gets a new `Env` each time.
    const loop = c.repeated(() => ({
      test: c.isolate(() => (node.test ? c.expression(node.test) : () => true)),
      body: c.isolate(() => c.statement(node.body)),
      update: c.isolate(() => (update ? c.expression(update) : () => undefined)),
    }));
    return runLoop(c, { ...loop, testsFirst: node.type !== 'DoWhileStatement', copiesEnv }, labels);
  };
  if (!init) return turns(false);
  // A `var` or a plain expression creates no variable per turn, so it runs once ahead of the loop
  // and nothing is copied.
  if (!isLexical(init)) {
    return c.after(init.type === 'VariableDeclaration' ? c.statement(init) : c.expression(init), () =>
      turns(false),
    );
  }
  // Marked as repeated even though the initializer runs once, because `scoped` gives an own `Env`
  // only to repeated code that contains a function. Only then are turns copied: copying a shared
  // `Env` would lose what the body assigns to the variables around the loop.
  return c.repeated(() =>
    c.scoped(node, (hasOwnEnv) => {
      declareLexical(c, init);
      return c.after(c.statement(init), () => turns(hasOwnEnv));
    }),
  );
}

function keysOf(ctx: Interpreter, value: Value, node: ForInStatement): Cursor {
  if (value instanceof ToolReference) return hostCursor(ctx.tools.keys(value.path));
  // Null and undefined have no keys, so `for...in` over them runs no turn.
  return hostCursor(isNullish(value) ? [] : enumerableSource(ctx, 'for...in', value, node).keys());
}

function valuesOf(ctx: Interpreter, value: Value, node: ForOfStatement): Cursor {
  const cursor = builtinCursor(ctx, value) ?? programIterator(ctx, value, node.await, node);
  if (cursor) return cursor;
  const statement = node.await ? 'for await...of' : 'for...of';
  throw invalidData(`${statement} requires an iterable value, received ${describeValue(value)}.`, node);
}

/** The loop's own names exist while its source is evaluated, but cannot be read yet. */
function compileSource(c: Compiler, { left, right }: ForInStatement | ForOfStatement): Eval {
  if (!isLexical(left)) return c.expression(right);
  const outer = c.scope;
  // This scope serves the source alone. In `for (const x of x)` the second `x` means the loop's
  // own name and not an outer one. `compileTurn` declares the names anew for the body.
  c.scope = new Scope(outer, outer.layout);
  declareLexical(c, left);
  const source = c.expression(right);
  c.scope = outer;
  return source;
}

/** One turn: binds the item that the loop has put into the slot, and runs the body. */
function compileTurn(c: Compiler, node: ForInStatement | ForOfStatement, slot: number): Eval<Completion> {
  const { left } = node;
  const pattern = left.type === 'VariableDeclaration' ? left.declarations[0]!.id : left;
  const body = () => c.statement(node.body);
  const item: Eval = (env) => env[slot] as Value;
  if (!isLexical(left)) return c.after(compilePattern(c, pattern, item, 'assign'), body);
  return c.scoped(node, (hasOwnEnv) => {
    declareLexical(c, left);
    // The loop writes the item into the surrounding `Env`. If the turn has its own, the slot
    // number is valid only in its parent, which stands at index 0.
    const source: Eval = hasOwnEnv ? (env) => item(env[0] as typeof env) : item;
    return c.after(compilePattern(c, pattern, source, 'initialize'), body);
  });
}

function* closeCursor(cursor: Cursor, awaits: boolean): Task<void> {
  if (awaits) yield* closeAwaited(cursor);
  else cursor.close();
}

export function compileForEach(
  c: Compiler,
  node: ForInStatement | ForOfStatement,
  labels: Labels,
): Eval<Completion> {
  const { ctx } = c;
  const { left } = node;
  if (left.type === 'VariableDeclaration' && left.kind.endsWith('using')) {
    return raising(() => unsupportedSyntax(left, left.kind));
  }
  // Compiled outside `repeated`, since the source is evaluated once, when the cursor is opened.
  const source = compileSource(c, node);
  const open: Eval<Cursor> = (env) =>
    node.type === 'ForInStatement' ? keysOf(ctx, source(env), node) : valuesOf(ctx, source(env), node);
  const { slot } = c.temporary();
  const turn = c.repeated(() => c.isolate(() => compileTurn(c, node, slot)));
  // `for await` suspends for each item even if its body never does, so it needs the task version
  // regardless.
  const awaits = node.type === 'ForOfStatement' && node.await;

  if (awaits || suspends(turn)) {
    return c.suspend(function* (env) {
      const cursor = open(env);
      // Fetching the item stands outside the `try`: when the cursor itself fails, it is not
      // closed. One that has run out is not closed either.
      while ((env[slot] = awaits ? yield* nextAwaited(cursor) : cursor.next()) !== DONE) {
        ctx.tick();
        let completion;
        try {
          completion = yield* perform(turn, env);
        } catch (error) {
          // Comes before the closing, so an error that it throws on leaves the loop with the
          // cursor untouched.
          passInterruption(error);
          try {
            yield* closeCursor(cursor, awaits);
          } catch (closeFailure) {
            // Closing has failed as well, and `prevailing` picks what to throw from the two
            // errors.
            throw prevailing(error, closeFailure);
          }
          throw error;
        }
        if (goesOn(completion, labels)) continue;
        yield* closeCursor(cursor, awaits);
        return exitOf(completion, labels);
      }
      return NORMAL;
    });
  }
  const { run } = turn;
  return (env) => {
    const cursor = open(env);
    while ((env[slot] = cursor.next()) !== DONE) {
      ctx.tick();
      let completion;
      try {
        completion = run(env);
      } catch (error) {
        throw closeAfter(cursor, error);
      }
      if (goesOn(completion, labels)) continue;
      // Leaving early closes the cursor before the completion is passed on. For a `break` in the
      // second turn over [1, 2, 3], the 3 is never fetched and the loop ends with `NORMAL`.
      cursor.close();
      return exitOf(completion, labels);
    }
    return NORMAL;
  };
}
