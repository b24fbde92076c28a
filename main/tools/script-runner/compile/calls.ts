// Calls, `new`, and the chains of members and calls that `?.` can cut short.
import type {
  AnyNode,
  CallExpression,
  Expression,
  NewExpression,
  SpreadElement,
  TaggedTemplateExpression,
  UnaryExpression,
} from 'acorn';
import { once } from '../../../support/once.ts';
import type { Interpreter } from '../run/interpreter.ts';
import { collect, requireIterable } from '../tasks/iteration.ts';
import { typeError } from '../values/failures.ts';
import { Callable, Fn, Native } from '../values/kinds.ts';
import { FROZEN, isNullish, ToolReference, type Value } from '../values/object.ts';
import { type Code, type Compiler, type Eval, raising, suspends } from './compiler.ts';
import { compileMemberDelete, compileMemberRead, namedReader, staticName } from './members.ts';
import { calleeDescription } from './syntax.ts';

/** The elements of an array literal or the arguments of a call, as a new list. */
export function compileList(
  c: Compiler,
  nodes: readonly (Expression | SpreadElement | null)[],
  spreadRefusal = 'Spread arguments require a synchronous iterable.',
): Eval<Value[]> {
  const { ctx } = c;
  // Each element is a thunk, so that c.ordered controls when it is compiled. A hole in an array
  // literal compiles to undefined.
  const parts = c.ordered<Value | Value[]>(
    nodes.map((node) => () => {
      if (node?.type !== 'SpreadElement') return node ? c.expression(node) : () => undefined;
      const source = c.expression(node.argument);
      return (env) => collect(ctx, requireIterable(ctx, source(env), spreadRefusal, node));
    }),
  );
  // Without spreads and holes no part needs flattening, and the simpler listOf is enough.
  if (nodes.every((node) => node && node.type !== 'SpreadElement')) return listOf(parts as Eval[]);
  return (env) => {
    const list: Value[] = [];
    parts.forEach((part, index) => {
      const value = part(env);
      // A host array marks a spread part, whose items are added singly. A hole just raises the
      // length: [1, , 2] ends with length 3 and no element at index 1.
      if (Array.isArray(value)) for (const item of value) list.push(item);
      else if (nodes[index]) list.push(value);
      else list.length += 1;
    });
    return list;
  };
}

/**
 * Up to four parts get a closure of their own, which spares the common short lists the callback of
 * map. Parts run from left to right in every case.
 */
export function listOf(parts: readonly Eval[]): Eval<Value[]> {
  const [first, second, third, fourth, fifth] = parts;
  if (!first) return () => [];
  if (!second) return (env) => [first(env)];
  if (!third) return (env) => [first(env), second(env)];
  if (!fourth) return (env) => [first(env), second(env), third(env)];
  if (!fifth) return (env) => [first(env), second(env), third(env), fourth(env)];
  return (env) => parts.map((part) => part(env));
}

function dispatch(
  ctx: Interpreter,
  callee: Value,
  self: Value,
  args: Value[],
  node: AnyNode,
  calleeNode: AnyNode,
) {
  if (callee instanceof Callable) return ctx.call(callee, self, args, node);
  if (callee instanceof ToolReference) return ctx.call(callee, self, args, calleeNode);
  throw typeError(`${calleeDescription(calleeNode)} is not a function.`, calleeNode);
}

/** Compiles what follows in a chain, given the value so far. */
type Rest = (value: Eval) => Eval;

/** Each link is handed the rest of its chain, so that an optional one can skip all of it. */
class Chain {
  readonly #c: Compiler;
  /**
   * The value of a chain that stops early: undefined for reads and calls, true for delete.
   */
  readonly #whenCut: Value;

  constructor(c: Compiler, whenCut: Value) {
    this.#c = c;
    this.#whenCut = whenCut;
  }

  /**
   * Walks from the outermost node inwards while rest grows outwards. In a?.b.c the read of c is
   * wrapped first, so the guard on a encloses the reads of both b and c and can skip them
   * together.
   */
  link(node: AnyNode, rest: Rest): Eval {
    const c = this.#c;
    if (node.type === 'MemberExpression') {
      return this.guarded(node.object, node.optional, (object) => rest(compileMemberRead(c, node, object)));
    }
    if (node.type !== 'CallExpression') return rest(c.expression(node));
    // Isolated so that call can ask whether the arguments suspend before it chooses how to keep
    // the receiver.
    const args = c.isolate(() => compileList(c, node.arguments));
    return this.call(node, node.callee, args, rest);
  }

  guarded(node: AnyNode, optional: boolean, rest: Rest): Eval {
    return this.link(node, (value) => this.#guard(value, optional, rest));
  }

  call(
    node: CallExpression | TaggedTemplateExpression,
    callee: AnyNode,
    args: Code<Value[]>,
    rest: Rest,
  ): Eval {
    const c = this.#c;
    const { ctx } = c;
    const optional = node.type === 'CallExpression' && node.optional;
    // Without a slot the callee is a plain expression and gets undefined as its receiver.
    const invoke = (source: Eval, selfSlot?: number) => {
      const [target, list] = c.pair(source, () => c.inline(args));
      if (selfSlot === undefined)
        return rest((env) => dispatch(ctx, target(env), undefined, list(env), node, callee));
      return rest((env) => dispatch(ctx, target(env), env[selfSlot] as Value, list(env), node, callee));
    };
    if (callee.type !== 'MemberExpression') return this.guarded(callee, optional, invoke);

    // callee.optional guards the object, as in a?.b(), while optional guards the method found on
    // it, as in a.b?.().
    return this.guarded(callee.object, callee.optional, (object) => {
      const name = staticName(callee);
      // With a fixed name and arguments that cannot suspend, the receiver fits in a local variable
      // and needs no slot. The method is read before the arguments run, since dispatch's own
      // arguments are evaluated in order.
      if (name !== undefined && !optional && !suspends(args)) {
        const read = namedReader(ctx, name, callee);
        const { run: list } = args;
        return rest((env) => {
          const self = object(env);
          return dispatch(ctx, read(self), self, list(env), node, callee);
        });
      }
      const { slot } = c.temporary();
      // The object is evaluated once and its value stored, serving both the member read and the
      // later receiver. Evaluating it again would repeat its side effects.
      const method = compileMemberRead(c, callee, (env) => (env[slot] = object(env)));
      return this.#guard(method, optional, (present) => invoke(present, slot));
    });
  }

  #guard(value: Eval, optional: boolean, rest: Rest): Eval {
    if (!optional) return rest(value);
    const whenCut = this.#whenCut;
    const { slot, read } = this.#c.temporary();
    // The test stores the value that rest then reads, so it is computed once. Only null and
    // undefined cut the chain; 0 and the empty string go on.
    return this.#c.choose(
      (env) => isNullish((env[slot] = value(env))),
      () => () => whenCut,
      () => rest(read),
    );
  }
}

export const compileChain = (c: Compiler, node: AnyNode): Eval =>
  new Chain(c, undefined).link(node, (value) => value);

export function compileDelete(c: Compiler, node: UnaryExpression): Eval {
  // Unwrapping the chain puts the deletion itself inside it, so delete a?.b skips the deletion and
  // gives true when a is nullish.
  const operand = node.argument.type === 'ChainExpression' ? node.argument.expression : node.argument;
  if (operand.type === 'Identifier')
    return raising(() => typeError('Only data fields may be deleted.', operand));
  // Any other operand is still evaluated for its effects, and the result is true as in JavaScript.
  if (operand.type !== 'MemberExpression') return c.after(c.expression(node.argument), () => () => true);
  return new Chain(c, true).guarded(operand.object, operand.optional, (object) =>
    compileMemberDelete(c, operand, object),
  );
}

export function compileTaggedTemplate(c: Compiler, node: TaggedTemplateExpression): Eval {
  const { quasis, expressions } = node.quasi;
  // One strings array serves every evaluation of this template, as JavaScript requires, so a tag
  // may use it as a cache key.
  const strings = once(() => {
    // The cooked text is null for an invalid escape, which a tagged template may contain; the
    // program must see undefined there.
    const cooked = c.ctx.array(quasis.map(({ value }) => value.cooked ?? undefined));
    cooked.define('raw', c.ctx.array(quasis.map(({ value }) => value.raw)), FROZEN);
    return cooked;
  });
  const args = c.isolate<Value[]>(() => {
    const substitutions = compileList(c, expressions);
    return (env) => [strings(), ...substitutions(env)];
  });
  // Going through call gives a member tag such as a.b its object as the receiver.
  return new Chain(c, undefined).call(node, node.tag, args, (value) => value);
}

function constructorOf(callee: Value, node: NewExpression): NonNullable<Native['construct']> {
  // Natives with a construct function are the only callees that pass. The later branches exist to
  // give each kind of refusal its own advice.
  if (callee instanceof Native && callee.construct) return callee.construct;
  const name = calleeDescription(node.callee);
  if (callee instanceof Fn) {
    throw typeError(
      `${name} cannot be constructed: user-defined constructors and classes are not supported. Call it as a function that returns a plain object instead.`,
      node,
    );
  }
  if (callee instanceof Native) {
    throw typeError(`new ${name}(...) is not supported; call ${name}(...) without new instead.`, node);
  }
  throw typeError(`${name} is not a constructor.`, node);
}

export function compileNew(c: Compiler, node: NewExpression): Eval {
  const callee = c.expression(node.callee);
  const [constructor, list] = c.pair(
    (env) => constructorOf(callee(env), node),
    () => compileList(c, node.arguments),
  );
  return (env) => {
    // Taken before the list is built, so a callee that cannot be constructed throws before the
    // arguments are collected here.
    const construct = constructor(env);
    // Wrapped as a native function so that construction goes through callNative with the node of
    // the new expression; the receiver is unused.
    return c.ctx.callNative((_self, args) => construct(args), undefined, list(env), node);
  };
}
