// Destructuring, in declarations, parameters, loop heads and assignments.
import type { AnyNode, ArrayPattern, AssignmentProperty, ObjectPattern, Pattern, Property } from 'acorn';
import { closeAfter, collect, requireIterable } from '../tasks/iteration.ts';
import { enumerableSource, toPropertyKey } from '../values/conversions.ts';
import { typeError } from '../values/failures.ts';
import type { Env } from '../values/kinds.ts';
import {
  type Cursor,
  DONE,
  isNullish,
  type Key,
  type Obj,
  propertyKey,
  type Value,
} from '../values/object.ts';
import { type Compiler, type Eval, perform, raising, suspends } from './compiler.ts';
import { compileMemberTarget, destructuredProperty } from './members.ts';
import { initializeVariable, writeVariable } from './variables.ts';

/** Whether the names get their first value or are assigned to. */
export type Mode = 'initialize' | 'assign';

/** The name that an anonymous function takes from the target that it is bound to. */
export const nameOf = (target: AnyNode): string | undefined =>
  target.type === 'Identifier' ? target.name : undefined;

/**
 * Gives the key as the string that names the property: `{ 0x10: a }` yields '16'. Undefined means
 * that the key has to be evaluated at run time, as for `['a']` or a bigint literal.
 */
export function staticKey({ computed, key }: Property | AssignmentProperty): string | undefined {
  if (computed) return undefined;
  if (key.type === 'Identifier') return key.name;
  return key.type === 'Literal' && key.bigint === undefined ? String(key.value) : undefined;
}

export function compilePropertyKey(c: Compiler, property: Property | AssignmentProperty): Eval<Key> {
  const name = staticKey(property);
  if (name !== undefined) return () => name;
  const key = c.expression(property.key);
  return (env) => toPropertyKey(c.ctx, key(env), property.key);
}

/**
 * `skipped` is matched by set membership, so its keys must already have the form that
 * `enumerableKeys` gives.
 */
export function copyProperties(target: Obj, source: Obj, skipped?: ReadonlySet<Key>): void {
  for (const key of source.enumerableKeys()) if (!skipped?.has(key)) target.set(key, source.getOwn(key));
}

function compileObjectPattern(c: Compiler, node: ObjectPattern, source: Eval, mode: Mode): Eval<unknown> {
  const { ctx } = c;
  const object = c.temporary();
  // Filled while the properties are compiled and read when the rest element runs. The rest comes
  // last, so by then it knows all keys before it: `{ a, ...r }` on `{ a: 1, b: 2 }` leaves `{ b: 2
  // }` for `r`.
  const takenKeys: Eval[] = [];
  const open: Eval<void> = (env) => {
    const value = (env[object.slot] = source(env));
    // This runs before any property is bound, so even the empty pattern `{}` refuses null and
    // undefined.
    if (isNullish(value)) throw typeError(`Cannot destructure ${value} as it is ${value}.`, node);
  };
  const parts = node.properties.map((property) => () => {
    if (property.type === 'RestElement') {
      const others: Eval = (env) => {
        const rest = ctx.object();
        // The keys are evaluated on each run because computed ones can differ. Those come from a
        // slot, so their expressions do not run again.
        const taken = new Set(takenKeys.map((key) => propertyKey(key(env))));
        copyProperties(
          rest,
          enumerableSource(ctx, 'Object destructuring', object.read(env), property),
          taken,
        );
        return rest;
      };
      return compilePattern(c, property.argument, others, mode);
    }
    const name = staticKey(property);
    const bind = (key: Eval) => {
      takenKeys.push(key);
      const value: Eval = (env) => destructuredProperty(ctx, object.read(env), key(env), property);
      return compilePattern(c, property.value, value, mode);
    };
    if (name !== undefined) return bind(() => name);
    const key = compilePropertyKey(c, property);
    // A computed key is used twice, to read the value and to leave it out of the rest, so it is
    // evaluated once and kept.
    const { slot, read } = c.temporary();
    return c.after(
      (env) => (env[slot] = key(env)),
      () => bind(read),
    );
  });
  return c.effects([() => open, ...parts]);
}

/** Remembers that its cursor has ended or failed, after which it is neither stepped nor closed. */
class Elements implements Cursor {
  #cursor: Cursor | undefined;

  constructor(cursor: Cursor) {
    this.#cursor = cursor;
  }

  next(): Value {
    const cursor = this.#cursor;
    // Emptied before the step, so a cursor that throws stays forgotten. It is put back only after
    // giving a value: `[a, b]` on one element gets the value, then `DONE`, and `close` finds
    // nothing to close.
    this.#cursor = undefined;
    const value = cursor ? cursor.next() : DONE;
    if (value !== DONE) this.#cursor = cursor;
    return value;
  }

  close(): void {
    this.#cursor?.close();
  }
}

function compileArrayPattern(c: Compiler, node: ArrayPattern, source: Eval, mode: Mode): Eval<unknown> {
  const { ctx } = c;
  const { slot, read: elements } = c.temporary<Elements>();
  const open = (env: Env) => {
    const cursor = requireIterable(
      ctx,
      source(env),
      'Array destructuring requires a supported iterable value.',
      node,
    );
    return (env[slot] = new Elements(cursor));
  };
  // An ended iterable gives undefined for each further name, which is also what brings in a
  // default: `[a, b = 2]` on `[1]` sets `b` to 2.
  const next: Eval = (env) => {
    const value = elements(env).next();
    return value === DONE ? undefined : value;
  };
  const rest: Eval = (env) => ctx.array(collect(ctx, elements(env)));
  // Compiled apart from the code around it, so that it can be asked whether it suspends and be run
  // inside a `try`.
  const bindings = c.isolate(() =>
    c.effects(
      node.elements.map((element) => () => {
        if (element?.type === 'RestElement') return compilePattern(c, element.argument, rest, mode);
        // A hole still takes a step, so `[, b]` on `[1, 2]` gives 2.
        return element ? compilePattern(c, element, next, mode) : next;
      }),
    ),
  );
  // The two forms differ only in how the bindings run; a change to the closing order belongs in
  // both.
  if (suspends(bindings)) {
    return c.suspend(function* (env) {
      const cursor = open(env);
      try {
        yield* perform(bindings, env);
      } catch (error) {
        throw closeAfter(cursor, error);
      }
      cursor.close();
    });
  }
  return (env) => {
    const cursor = open(env);
    try {
      bindings.run(env);
    } catch (error) {
      throw closeAfter(cursor, error);
    }
    // Closes an iterable that still has values, as when `[a]` takes one from an endless generator.
    // It stands outside the `try`, so a failing close is not followed by a second one through
    // `closeAfter`.
    cursor.close();
  };
}

/** Evaluates the source once, first of all, and binds the pattern to it. */
export function compilePattern(c: Compiler, node: Pattern, source: Eval, mode: Mode): Eval<unknown> {
  switch (node.type) {
    case 'Identifier':
      return mode === 'assign' ? writeVariable(c, node, source) : initializeVariable(c, node.name, source);
    case 'ObjectPattern':
      return compileObjectPattern(c, node, source, mode);
    case 'ArrayPattern':
      return compileArrayPattern(c, node, source, mode);
    case 'AssignmentPattern': {
      const { slot, read } = c.temporary();
      // Only undefined brings in the default, null does not. The value waits in a slot, so the
      // test and the binding share one evaluation of the source.
      const value = c.choose(
        (env) => (env[slot] = source(env)) === undefined,
        () => c.expression(node.right, nameOf(node.left)),
        () => read,
      );
      return compilePattern(c, node.left, value, mode);
    }
    case 'MemberExpression': {
      const { slot, read } = c.temporary();
      // The value is read before the object and key of the target: `({ x: a[f()] } = v)` reads
      // `v.x` and then calls `f`.
      return c.after(
        (env) => (env[slot] = source(env)),
        () => compileMemberTarget(c, node, (target) => target.write(read)),
      );
    }
    default:
      return raising(() => typeError(`Unsupported assignment pattern '${node.type}'.`, node));
  }
}
