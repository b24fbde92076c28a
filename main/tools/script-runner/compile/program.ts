/*
 * Parses a script, compiles it into closures and runs them in a new top-level `Env`. A final
 * expression is first rewritten as a `return`, so `1 + 2` gives 3. `runProgram` is a generator, so
 * the code can pause while it runs.
 */
import { type AnyNode, parse } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { isThenable, type Task } from '../tasks/scheduler.ts';
import type { Value } from '../values/object.ts';
import { Compiler, perform } from './compiler.ts';
import { compileExpression } from './expressions.ts';
import { compileBody, resultOf } from './functions.ts';
import { compileStatement } from './statements.ts';

/** A last statement that is an expression is the program's value. */
function parseProgram(code: string): AnyNode[] {
  const { body } = parse(code, {
    ecmaVersion: 'latest',
    sourceType: 'script',
    allowReturnOutsideFunction: true,
    allowAwaitOutsideFunction: true,
    locations: true,
  });
  const last = body.at(-1);
  if (last?.type !== 'ExpressionStatement') return body;
  return body.with(-1, {
    type: 'ReturnStatement',
    argument: last.expression,
    start: last.start,
    end: last.end,
  });
}

export function* runProgram(ctx: Interpreter, code: string, globals: ReadonlyMap<string, Value>): Task {
  const c = new Compiler(ctx, globals, { expression: compileExpression, statement: compileStatement });
  const program = c.isolate(() => compileBody(c, parseProgram(code)));
  // The `Env` is created only after compiling, because compiling allocates the slots that it has
  // to hold.
  const value = resultOf(yield* perform(program, c.scope.layout.create(null)));
  // A thenable is yielded, and whatever is sent back becomes the result.
  return isThenable(value) ? yield value : value;
}
