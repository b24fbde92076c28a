// Functions, and the hoisting of declarations to their scopes.
import type { AnyNode, Function as FunctionNode, Node, Pattern, VariableDeclaration } from 'acorn';
import { asyncGenerator, plainGenerator } from '../tasks/generators.ts';
import type { Task } from '../tasks/scheduler.ts';
import { Arguments, type Env, Fn, type FunctionBody, GeneratorObj } from '../values/kinds.ts';
import { HIDDEN, Obj, type Value } from '../values/object.ts';
import {
  type Code,
  type Compiler,
  type Completion,
  type Eval,
  NORMAL,
  perform,
  suspends,
} from './compiler.ts';
import { compilePattern } from './patterns.ts';
import { Scope } from './scope.ts';
import { patternNames, varNames } from './syntax.ts';
import { initializeVariable } from './variables.ts';

export const isLexical = (
  node: AnyNode | null | undefined,
): node is VariableDeclaration & { kind: 'let' | 'const' } =>
  node?.type === 'VariableDeclaration' && (node.kind === 'let' || node.kind === 'const');

/** Where control can jump past the declaration, `readyAt` must lie beyond all uses. */
export function declareLexical(
  c: Compiler,
  { kind, declarations }: VariableDeclaration,
  readyAt?: number,
): void {
  // Without `readyAt` a name is ready from the end of its own declarator, not of the whole
  // statement: in `let a = 1, b = a` the use of `a` lies beyond the end of `a = 1`, while in `let
  // a = a` it does not.
  for (const { id, end } of declarations) {
    for (const name of patternNames(id)) c.scope.declare(name, kind === 'let', { readyAt: readyAt ?? end });
  }
}

/** Declares what stands directly in the list. Returns the compiler of the code that makes its functions. */
export function hoist(
  c: Compiler,
  list: readonly AnyNode[],
  readyAt?: number,
): (() => Eval<unknown>) | undefined {
  // All names of the list are declared before any of its functions is compiled, so that the
  // functions can refer to each other and to variables declared further down. That is why
  // compiling them is left to the returned closure.
  for (const node of list) if (isLexical(node)) declareLexical(c, node, readyAt);
  const functions = list.flatMap((node) =>
    node.type === 'FunctionDeclaration' && node.id ? [{ name: node.id.name, node }] : [],
  );
  for (const { name } of functions) c.scope.declare(name, true);
  if (functions.length === 0) return undefined;
  return () =>
    c.effects(
      functions.map(
        ({ name, node }) =>
          () =>
            initializeVariable(c, name, compileFunction(c, node, name)),
      ),
    );
}

/** Runs the statements until one does not end normally. */
export function sequence(c: Compiler, codes: readonly Code<Completion>[]): Eval<Completion> {
  const [first, second] = codes;
  if (!first) return () => NORMAL;
  // A single statement needs no check of its completion, so its steps can join those of the code
  // around it.
  if (!second) return c.inline(first);
  // The steps of a later statement must not run once an earlier one has returned or jumped. So if
  // one statement suspends, the whole list becomes a single step that performs the statements one
  // by one and stops at the first completion other than `NORMAL`.
  if (codes.some(suspends)) {
    return c.suspend(function* (env) {
      for (const code of codes) {
        const completion = suspends(code) ? yield* perform(code, env) : code.run(env);
        if (completion !== NORMAL) return completion;
      }
      return NORMAL;
    });
  }
  const runs = codes.map(({ run }) => run);
  return (env) => {
    for (let index = 0; index < runs.length; index += 1) {
      const completion = runs[index]!(env);
      if (typeof completion !== 'symbol' || completion !== NORMAL) return completion;
    }
    return NORMAL;
  };
}

/** Compiles a list of statements in the current scope. */
export function compileStatements(c: Compiler, list: readonly AnyNode[]): Eval<Completion> {
  const makeFunctions = hoist(c, list);
  const body = () =>
    sequence(
      c,
      list.map((node) => c.isolate(() => c.statement(node))),
    );
  // The functions are made before the first statement runs, so a call may stand ahead of the
  // declaration.
  return makeFunctions ? c.after(makeFunctions(), body) : body();
}

/** The body of a function or of the program. A `var` that is named like a parameter starts with its value. */
export function compileBody(c: Compiler, list: readonly AnyNode[]): Eval<Completion> {
  // The body gets a scope of its own in the same `Env`. In `function f(a) { var a; return a; }`
  // the two names have different slots, and `f(1)` gives 1 because the value is copied over first.
  // The new scope stays in `c.scope` on return; for a function, `activation` puts the outer one
  // back.
  const parameters = c.scope;
  c.scope = new Scope(parameters, parameters.layout);
  const copies = [...new Set(list.flatMap(varNames))].flatMap((name) => {
    const { slot } = c.scope.declare(name, true, { isVar: true });
    const parameter = parameters.own(name);
    return parameter ? [{ from: parameter.slot, to: slot }] : [];
  });
  if (copies.length === 0) return compileStatements(c, list);
  return c.after(
    (env) => copies.forEach(({ from, to }) => (env[to] = env[from])),
    () => compileStatements(c, list),
  );
}

/**
 * The stages of a call, in the order `enter`, `bind`, `body`. The kinds of function differ in
 * which of them run at the call and which inside a task.
 */
interface Activation {
  /** Makes the `Env` of a call. Runs no program code. */
  readonly enter: (callee: Fn, self: Value, args: readonly Value[]) => Env;
  /** Binds the parameters where one is more than a name. */
  readonly bind: Eval<unknown> | undefined;
  readonly body: Code<Completion>;
}

function compileParameters(
  c: Compiler,
  params: readonly Pattern[],
  args: Eval<readonly Value[]>,
): Eval<unknown> {
  return c.effects(
    params.map((param, index) => () => {
      if (param.type !== 'RestElement')
        return compilePattern(c, param, (env) => args(env)[index], 'initialize');
      // For `(a, ...rest)` called with 1, 2, 3 the index is 1, so `rest` becomes [2, 3].
      return compilePattern(c, param.argument, (env) => c.ctx.array(args(env).slice(index)), 'initialize');
    }),
  );
}

function compileActivation(c: Compiler, node: FunctionNode): Activation {
  const { builtins } = c.ctx;
  const outermost = c.scope;
  const { layout } = outermost;
  const ownName = node.type === 'FunctionExpression' ? node.id?.name : undefined;
  if (ownName !== undefined) outermost.offer(ownName, false);

  const parameters = (c.scope = new Scope(outermost, layout));
  const names = node.params.flatMap(patternNames);
  // An arrow offers neither `this` nor `arguments`, so both names resolve to the function around
  // it. A parameter called `arguments` takes precedence over the built-in one.
  const isArrow = node.type === 'ArrowFunctionExpression';
  const hasArguments = !isArrow && !names.includes('arguments');
  if (!isArrow) parameters.offer('this', false);
  if (hasArguments) parameters.offer('arguments', true);
  const slots = names.map((name) => parameters.declare(name, true).slot);

  // Plain names are filled straight from the arguments by `enter`. If one parameter is a pattern,
  // a default or a rest, the whole argument list is parked in a slot and `bind` takes it apart.
  const list = node.params.every(({ type }) => type === 'Identifier')
    ? undefined
    : c.temporary<readonly Value[]>();
  // Only the closure is kept and steps would be lost, which holds because the language allows no
  // `await` or `yield` in parameters.
  const bind = list && c.isolate(() => compileParameters(c, node.params, list.read)).run;
  const body = c.isolate(() =>
    node.body.type === 'BlockStatement' ? compileBody(c, node.body.body) : c.expression(node.body),
  );

  // Looked up only now, after parameters and body are compiled: what has no binding by then is
  // left out of `enter`, so no `Arguments` object is made for it.
  const selfSlot = parameters.bindings.get('this')?.slot;
  const argumentsSlot = hasArguments ? parameters.bindings.get('arguments')?.slot : undefined;
  const calleeSlot = ownName === undefined ? undefined : outermost.bindings.get(ownName)?.slot;
  const enter: Activation['enter'] = (callee, self, args) => {
    const env = layout.create(callee.env);
    if (list) env[list.slot] = args;
    else for (let index = 0; index < slots.length; index += 1) env[slots[index]!] = args[index];
    if (selfSlot !== undefined) env[selfSlot] = self;
    if (argumentsSlot !== undefined) env[argumentsSlot] = new Arguments(builtins.Object, args);
    if (calleeSlot !== undefined) env[calleeSlot] = callee;
    return env;
  };
  return { enter, bind, body };
}

/**
 * Running off the end gives undefined. An arrow without a block has its expression's value as
 * completion, which passes through unchanged.
 */
export const resultOf = (completion: Completion): Value =>
  typeof completion === 'symbol' && completion === NORMAL ? undefined : (completion as Value);

function plainBody({ enter, bind, body: { run } }: Activation): FunctionBody {
  return (callee, self, args) => {
    const env = enter(callee, self, args);
    bind?.(env);
    return resultOf(run(env));
  };
}

function asyncBody({ ctx: { scheduler } }: Compiler, { enter, bind, body }: Activation): FunctionBody {
  function* run(env: Env): Task {
    // Binding happens inside the task, so a default value that throws becomes a failure of the
    // task and not of the call.
    bind?.(env);
    return resultOf(yield* perform(body, env));
  }
  return (callee, self, args) => {
    const promise = scheduler.create();
    scheduler.drive(run(enter(callee, self, args)), scheduler.settling(promise));
    return promise;
  };
}

function generatorBody(
  { ctx }: Compiler,
  { enter, bind, body }: Activation,
  isAsync: boolean,
  base: Obj,
): FunctionBody {
  function* run(env: Env): Task {
    const result = resultOf(yield* perform(body, env));
    // An async generator awaits what it returns, by yielding it to the driver as `await` does. For
    // undefined there is nothing to wait for.
    return isAsync && result !== undefined ? yield result : result;
  }
  return (callee, self, args) => {
    const env = enter(callee, self, args);
    // Parameters are bound at the call, so a throwing default fails there. The body has not
    // started yet: `run(env)` only creates the host generator.
    bind?.(env);
    const prototype = callee.get('prototype');
    const request = (isAsync ? asyncGenerator : plainGenerator)(ctx, run(env));
    return new GeneratorObj(prototype instanceof Obj ? prototype : base, request);
  };
}

export const isAnonymousFunction = (node: Node): boolean =>
  node.type === 'ArrowFunctionExpression' ||
  (node.type === 'FunctionExpression' && !(node as FunctionNode).id);

/** `name` is a closure where it comes from a computed key. */
export function compileFunction(c: Compiler, node: FunctionNode, name: string | Eval<string>): Eval {
  const { builtins } = c.ctx;
  const activation = c.activation(node.async && node.generator, () => compileActivation(c, node));
  // `length` counts the parameters ahead of the first default or rest: `(a, b = 1, c)` gives 1,
  // `(a, { b })` gives 2.
  const optional = node.params.findIndex(
    ({ type }) => type === 'AssignmentPattern' || type === 'RestElement',
  );
  const length = optional < 0 ? node.params.length : optional;
  const base = node.async ? builtins.AsyncGenerator : builtins.Generator;
  const body = node.generator
    ? generatorBody(c, activation, node.async, base)
    : node.async
      ? asyncBody(c, activation)
      : plainBody(activation);
  // The body is compiled once, and each evaluation wraps it in a new `Fn` with the current `Env`,
  // which `enter` later passes on as the parent of the call's own.
  return (env) => {
    const made = new Fn(builtins.Function, typeof name === 'string' ? name : name(env), length, body, env);
    // Each generator function gets its own prototype object, which `generatorBody` reads again at
    // every call and replaces with `base` if it is no longer an object.
    if (node.generator) made.define('prototype', new Obj(base), HIDDEN);
    return made;
  };
}
