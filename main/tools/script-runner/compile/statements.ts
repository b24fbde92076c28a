/*
 * Compiles each statement into a closure that gives a completion: `NORMAL` to go on, a `Jump` for
 * `break` or `continue`, and anything else as the value of a `return`. `compileStatement` chooses
 * by node type, and nested statements come back to it through the compiler. A statement hands
 * outward each completion that it does not take up itself. `switch` and `try` exist in a plain and
 * a generator form, the second for parts that can suspend, and both have to behave alike.
 */
import type { AnyNode, CatchClause, SwitchStatement, TryStatement, VariableDeclaration } from 'acorn';
import { materialize } from '../values/errors.ts';
import {
  GeneratorReturn,
  Interruption,
  passInterruption,
  Throw,
  unsupportedSyntax,
} from '../values/failures.ts';
import type { Env } from '../values/kinds.ts';
import type { Value } from '../values/object.ts';
import {
  type Compiler,
  type Completion,
  type Eval,
  Jump,
  NORMAL,
  perform,
  raising,
  suspends,
} from './compiler.ts';
import { compileStatements, hoist, isLexical, sequence } from './functions.ts';
import { compileForEach, compileLoop } from './loops.ts';
import { compilePattern, nameOf } from './patterns.ts';
import { patternNames } from './syntax.ts';

const endsNormally: Eval<Completion> = () => NORMAL;

/**
 * Drops the value of the effect; passed on, it would be taken for a returned value.
 */
function completing(effect: Eval<unknown>): Eval<Completion> {
  return (env) => {
    effect(env);
    return NORMAL;
  };
}

/** Takes up the `break` that is meant for this statement. */
function breakable(run: Eval<Completion>, label: string | undefined): Eval<Completion> {
  return (env) => {
    const completion = run(env);
    return completion instanceof Jump && !completion.continues && completion.label === label
      ? NORMAL
      : completion;
  };
}

function compileDeclaration(c: Compiler, node: VariableDeclaration): Eval<Completion> {
  const { kind } = node;
  if (kind.endsWith('using')) return raising(() => unsupportedSyntax(node, kind));
  // `var x;` does nothing when reached, so a value that `x` already has survives. `let x;` must
  // still run, because its slot holds `UNSET` until it is initialized.
  const declarators = node.declarations.filter(({ init }) => init || kind !== 'var');
  const parts = declarators.map(({ id, init }) => () => {
    const source = init ? c.expression(init, nameOf(id)) : () => undefined;
    return compilePattern(c, id, source, kind === 'var' ? 'assign' : 'initialize');
  });
  return completing(c.effects(parts));
}

/** Gives the index of the first case that matches, or of the default, or one beyond the last. */
function compileSelection(c: Compiler, { cases }: SwitchStatement, value: Eval): Eval<number> {
  const fallback = cases.findIndex(({ test }) => !test);
  // The default counts only after every test has failed, wherever it stands. Without one, the
  // index lies beyond the last clause, so none of them runs.
  const otherwise = fallback < 0 ? cases.length : fallback;
  const tests = cases.map(({ test }) => test && c.isolate(() => c.expression(test)));
  if (tests.some((test) => test && suspends(test))) {
    return c.suspend(function* (env) {
      for (const [index, test] of tests.entries())
        if (test && (yield* perform(test, env)) === value(env)) return index;
      return otherwise;
    });
  }
  return (env) => {
    // Tests run in order and stop at the first strict match, so the side effects of later tests do
    // not happen.
    const index = tests.findIndex((test) => test && test.run(env) === value(env));
    return index < 0 ? otherwise : index;
  };
}

/** Reads a slot of the `Env` around a scope. */
function outerSlot(slot: number, hasOwnEnv: boolean): Eval {
  // Slot 0 of an `Env` holds its parent, so a scope with its own `Env` has to go one step up to
  // find the slot.
  return hasOwnEnv ? (env) => (env[0] as Env)[slot] as Value : (env) => env[slot] as Value;
}

function compileSwitch(c: Compiler, node: SwitchStatement): Eval<Completion> {
  // Compiled and run outside the scope of the cases, so it does not see names that they declare.
  const discriminant = c.expression(node.discriminant);
  const { slot } = c.temporary();
  const compileCases = (hasOwnEnv: boolean) => {
    const start = c.temporary<number>();
    const selection = compileSelection(c, node, outerSlot(slot, hasOwnEnv));
    const clauses = node.cases.map(({ consequent }, index) => {
      const body = () =>
        sequence(
          c,
          consequent.map((statement) => c.isolate(() => c.statement(statement))),
        );
      // Every clause from the selected one on may run, which gives the fall-through: with three
      // clauses and a start of 1, clauses 1 and 2 run unless a completion such as a `break` ends
      // the sequence.
      return c.isolate(() =>
        c.choose(
          (env) => start.read(env) <= index,
          body,
          () => endsNormally,
        ),
      );
    });
    return c.after(
      (env) => (env[start.slot] = selection(env)),
      () => sequence(c, clauses),
    );
  };
  const compileBlock = (hasOwnEnv: boolean) => {
    const statements = node.cases.flatMap(({ consequent }) => consequent);
    // All cases share one scope, so their functions are made before any test runs, even those in
    // clauses that are never entered.
    const makeFunctions = hoist(c, statements, node.end);
    return makeFunctions ? c.after(makeFunctions(), () => compileCases(hasOwnEnv)) : compileCases(hasOwnEnv);
  };
  const run = c.after(
    (env) => (env[slot] = discriminant(env)),
    () => c.scoped(node, compileBlock),
  );
  // A plain `break` has the label undefined and ends here; a `continue` passes on to the loop
  // around.
  return breakable(run, undefined);
}

function compileCatch(c: Compiler, node: CatchClause, slot: number): Eval<Completion> {
  const { param, body } = node;
  if (!param) return c.statement(body);
  return c.scoped(node, (hasOwnEnv) => {
    // The names need their slots before the pattern is compiled, since it initializes them and its
    // defaults may mention them.
    for (const name of patternNames(param)) c.scope.declare(name, true, { readyAt: param.end });
    return c.after(compilePattern(c, param, outerSlot(slot, hasOwnEnv), 'initialize'), () =>
      c.statement(body),
    );
  });
}

function compileTryCatch(c: Compiler, { block, handler }: TryStatement): Eval<Completion> {
  if (!handler) return c.statement(block);
  const { slot } = c.temporary();
  const attempt = c.isolate(() => c.statement(block));
  const recovery = c.isolate(() => compileCatch(c, handler, slot));
  const receive = (env: Env, failure: unknown) => {
    // These two are control flow and not errors of the script, so no `catch` clause gets to see
    // them.
    if (failure instanceof Interruption || failure instanceof GeneratorReturn) throw failure;
    // Stored before the recovery runs, because the catch parameter is bound from this slot.
    env[slot] = materialize(c.ctx.builtins, failure);
    return env;
  };
  if (suspends(attempt) || suspends(recovery)) {
    return c.suspend(function* (env) {
      try {
        return yield* perform(attempt, env);
      } catch (error) {
        return yield* perform(recovery, receive(env, error));
      }
    });
  }
  return (env) => {
    try {
      return attempt.run(env);
    } catch (error) {
      return recovery.run(receive(env, error));
    }
  };
}

/** The platform's own `finally` will not do: it would also run for an interruption. */
function compileTry(c: Compiler, node: TryStatement): Eval<Completion> {
  const { finalizer } = node;
  if (!finalizer) return compileTryCatch(c, node);
  // Includes the catch clause, so the cleanup also runs after a failure inside `catch`.
  const attempt = c.isolate(() => compileTryCatch(c, node));
  const cleanup = c.isolate(() => c.statement(finalizer));
  if (suspends(attempt) || suspends(cleanup)) {
    return c.suspend(function* (env) {
      let completion;
      try {
        completion = yield* perform(attempt, env);
      } catch (error) {
        passInterruption(error);
        const replacement = yield* perform(cleanup, env);
        // A cleanup that ends normally lets the error go on; one that returns or jumps replaces
        // it.
        if (replacement === NORMAL) throw error;
        return replacement;
      }
      const replacement = yield* perform(cleanup, env);
      return replacement === NORMAL ? completion : replacement;
    });
  }
  return (env) => {
    let completion;
    try {
      completion = attempt.run(env);
    } catch (error) {
      passInterruption(error);
      const replacement = cleanup.run(env);
      if (replacement === NORMAL) throw error;
      return replacement;
    }
    // Stands outside the `try`, so a failing cleanup is not run a second time. `try { return 1 }
    // finally { return 2 }` gives 2 because the second completion is not `NORMAL`.
    const replacement = cleanup.run(env);
    return replacement === NORMAL ? completion : replacement;
  };
}

export function compileStatement(
  c: Compiler,
  node: AnyNode,
  labels: readonly string[] = [],
): Eval<Completion> {
  switch (node.type) {
    case 'ExpressionStatement':
      return completing(c.expression(node.expression));
    case 'VariableDeclaration':
      return compileDeclaration(c, node);
    case 'ReturnStatement':
      // The returned value is itself the completion, so a bare `return` gives undefined, which
      // differs from `NORMAL`.
      return node.argument ? c.expression(node.argument) : () => undefined;
    case 'BlockStatement': {
      // Only a block that declares something gets a scope of its own.
      const declares = node.body.some((part) => isLexical(part) || part.type === 'FunctionDeclaration');
      return declares
        ? c.scoped(node, () => compileStatements(c, node.body))
        : compileStatements(c, node.body);
    }
    case 'IfStatement':
      return c.choose(
        c.expression(node.test),
        () => c.statement(node.consequent),
        () => (node.alternate ? c.statement(node.alternate) : endsNormally),
      );
    case 'SwitchStatement':
      return compileSwitch(c, node);
    case 'LabeledStatement':
      // The labels are collected on the way in, so for `a: b: for (...)` the loop gets both and
      // can recognize `continue a`. A `break a` is taken up here.
      return breakable(compileStatement(c, node.body, [...labels, node.label.name]), node.label.name);
    case 'WhileStatement':
    case 'DoWhileStatement':
    case 'ForStatement':
      return compileLoop(c, node, labels);
    case 'ForInStatement':
    case 'ForOfStatement':
      return compileForEach(c, node, labels);
    case 'BreakStatement':
    case 'ContinueStatement': {
      // One object serves all runs of the statement, so nothing may change it.
      const jump = new Jump(node.type === 'ContinueStatement', node.label?.name);
      return () => jump;
    }
    case 'ThrowStatement': {
      const value = c.expression(node.argument);
      return (env) => {
        throw new Throw(value(env));
      };
    }
    case 'TryStatement':
      return compileTry(c, node);
    case 'EmptyStatement':
    case 'FunctionDeclaration':
      // Functions are made by the hoisting at the start of their scope, so nothing is left to do
      // where they stand.
      return endsNormally;
    default:
      return raising(() => unsupportedSyntax(node));
  }
}
