// The tree is compiled once, to closures. A closure never suspends: for an `await` or a `yield` the compiler emits a
// step that runs before it and leaves its value in a slot. So only code that holds one pays for a host generator,
// and most constructs are written once, without knowing whether their parts suspend.
import type { AnyNode, Node } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import type { Task } from '../tasks/scheduler.ts';
import type { Env } from '../values/kinds.ts';
import type { Value } from '../values/object.ts';
import { Layout, Scope, UNSET } from './scope.ts';
import { containsFunction } from './syntax.ts';

export type Eval<Result = Value> = (env: Env) => Result;

type Step =
  | { readonly suspends: false; readonly run: Eval<unknown> }
  | { readonly suspends: true; readonly run: Eval<Task<unknown>>; readonly slot: number };

/** A closure with the steps that must run before it. */
export interface Code<Result = Value> {
  readonly steps: readonly Step[];
  readonly run: Eval<Result>;
}

/** A `break` or `continue` on its way out. */
export class Jump {
  readonly continues: boolean;
  readonly label: string | undefined;

  constructor(continues: boolean, label: string | undefined) {
    this.continues = continues;
    this.label = label;
  }
}

export const NORMAL: unique symbol = Symbol('normal');

/** How a statement ended: `NORMAL`, with a jump, or else by returning this value. */
export type Completion = Value | Jump;

export const suspends = (code: Code<unknown>): boolean => code.steps.length > 0;

export function* perform<Result>({ steps, run }: Code<Result>, env: Env): Task<Result> {
  for (const step of steps) {
    if (step.suspends) env[step.slot] = yield* step.run(env);
    else step.run(env);
  }
  return run(env);
}

/** What the language refuses is refused when it is reached, never while compiling. */
export function raising(makeError: () => Error): Eval<never> {
  return () => {
    throw makeError();
  };
}

/** A slot for an intermediate value. */
export interface Temporary<Held> {
  readonly slot: number;
  readonly read: Eval<Held>;
}

/** The constructs refer to each other, so they reach each other through the compiler. */
interface Grammar {
  /** An anonymous function takes the name. */
  readonly expression: (c: Compiler, node: AnyNode, name?: string) => Eval;
  readonly statement: (c: Compiler, node: AnyNode) => Eval<Completion>;
}

export class Compiler {
  readonly ctx: Interpreter;
  readonly globals: ReadonlyMap<string, Value>;
  scope = new Scope(null, new Layout());
  inAsyncGenerator = false;
  readonly #grammar: Grammar;
  #steps: Step[] = [];
  #inLoop = false;

  constructor(ctx: Interpreter, globals: ReadonlyMap<string, Value>, grammar: Grammar) {
    this.ctx = ctx;
    this.globals = globals;
    this.#grammar = grammar;
  }

  expression(node: AnyNode, name?: string): Eval {
    return this.#grammar.expression(this, node, name);
  }

  statement(node: AnyNode): Eval<Completion> {
    return this.#grammar.statement(this, node);
  }

  temporary<Held = Value>(): Temporary<Held> {
    const slot = this.scope.layout.allocate(undefined);
    return { slot, read: (env) => env[slot] as Held };
  }

  /** Emits a step that may suspend, and returns the closure that reads its result. */
  suspend<Result>(run: Eval<Task<Result>>): Eval<Result> {
    const { slot, read } = this.temporary<Result>();
    this.#steps.push({ suspends: true, run, slot });
    return read;
  }

  /** Keeps the steps of a part to itself, for a caller that decides when and whether it runs. */
  isolate<Result>(compile: () => Eval<Result>): Code<Result> {
    const outer = this.#steps;
    const steps: Step[] = (this.#steps = []);
    const run = compile();
    this.#steps = outer;
    return { steps, run };
  }

  /** Emits the steps of an isolated part after all. */
  inline<Result>({ steps, run }: Code<Result>): Eval<Result> {
    for (const step of steps) this.#steps.push(step);
    return run;
  }

  /** Evaluates now, ahead of the steps that follow, and returns the closure that reads the value. */
  hold<Result>(run: Eval<Result>): Eval<Result> {
    const { slot, read } = this.temporary<Result>();
    this.#steps.push({ suspends: false, run: (env) => (env[slot] = run(env)) });
    return read;
  }

  /** Operands that the caller evaluates from left to right: those ahead of one that suspends are held. */
  ordered<Result>(parts: readonly (() => Eval<Result>)[]): Eval<Result>[] {
    const codes = parts.map((part) => this.isolate(part));
    const last = codes.findLastIndex(suspends);
    return codes.map((code, index) => (index < last ? this.hold(this.inline(code)) : this.inline(code)));
  }

  /** `ordered` for two operands, of which the first is compiled already. */
  pair<First, Second>(first: Eval<First>, second: () => Eval<Second>): [Eval<First>, Eval<Second>] {
    const code = this.isolate(second);
    return [suspends(code) ? this.hold(first) : first, this.inline(code)];
  }

  /** Runs the effect, then gives the value of the rest. */
  after<Result>(effect: Eval<unknown>, rest: () => Eval<Result>): Eval<Result> {
    const [first, second] = this.pair(effect, rest);
    return (env) => {
      first(env);
      return second(env);
    };
  }

  effects(parts: readonly (() => Eval<unknown>)[]): Eval<unknown> {
    const runs = this.ordered(parts);
    if (runs.length === 1) return runs[0]!;
    return (env) => {
      for (let index = 0; index < runs.length; index += 1) runs[index]!(env);
    };
  }

  choose<Result>(
    test: Eval<unknown>,
    consequent: () => Eval<Result>,
    alternate: () => Eval<Result>,
  ): Eval<Result> {
    const yes = this.isolate(consequent);
    const no = this.isolate(alternate);
    if (suspends(yes) || suspends(no)) return this.suspend((env) => perform(test(env) ? yes : no, env));
    const { run: ifYes } = yes;
    const { run: ifNo } = no;
    return (env) => (test(env) ? ifYes(env) : ifNo(env));
  }

  /** Compiles code that may run more than once in the same `Env`. */
  repeated<Result>(compile: () => Result): Result {
    const outer = this.#inLoop;
    this.#inLoop = true;
    const result = compile();
    this.#inLoop = outer;
    return result;
  }

  /** Compiles the inside of a function, which has an `Env` of its own. */
  activation<Result>(asyncGenerator: boolean, compile: () => Result): Result {
    const outer = [this.scope, this.inAsyncGenerator, this.#inLoop] as const;
    [this.scope, this.inAsyncGenerator, this.#inLoop] = [
      new Scope(this.scope, new Layout()),
      asyncGenerator,
      false,
    ];
    const result = compile();
    [this.scope, this.inAsyncGenerator, this.#inLoop] = outer;
    return result;
  }

  /**
   * Compiles code in a new scope. Its variables share the `Env` around it, unless a closure could tell one turn of a
   * loop from the next.
   */
  scoped<Result>(node: Node, compile: (hasOwnEnv: boolean) => Eval<Result>): Eval<Result> {
    const outer = this.scope;
    const repeats = this.#inLoop;
    const hasOwnEnv = repeats && containsFunction(node);
    const { layout, bindings } = (this.scope = new Scope(outer, hasOwnEnv ? new Layout() : outer.layout));
    const code = this.isolate(() => compile(hasOwnEnv));
    this.scope = outer;
    if (hasOwnEnv) {
      const { run } = code;
      if (suspends(code)) return this.suspend((env) => perform(code, layout.create(env)));
      return (env) => run(layout.create(env));
    }
    // A use ahead of its declaration must not find the value of the turn before.
    const stale = repeats ? [...bindings.values()].filter(({ usedEarly }) => usedEarly) : [];
    if (stale.length === 0) return this.inline(code);
    return this.after(
      (env) => stale.forEach(({ slot }) => (env[slot] = UNSET)),
      () => this.inline(code),
    );
  }
}
