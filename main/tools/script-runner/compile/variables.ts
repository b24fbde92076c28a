/*
 * Turns reads, assignments and first values of variables into closures that run later against an
 * environment. A name is looked up once, at compile time, and becomes a number of hops outwards
 * and a slot, so the closure does no search by name. A slot that still holds UNSET belongs to a
 * variable before its initialization, and reads and assignments throw on it.
 */
import type { Identifier, Node } from 'acorn';
import { referenceError, typeError } from '../values/failures.ts';
import type { Env } from '../values/kinds.ts';
import type { Value } from '../values/object.ts';
import { type Compiler, type Eval, raising } from './compiler.ts';
import { UNSET } from './scope.ts';

const unknownName = (name: string, node: Node) => referenceError(`Unknown identifier '${name}'.`, node);
const tooEarly = (name: string, node: Node) =>
  referenceError(`Cannot access '${name}' before initialization.`, node);

/**
 * Reads and writes both come through here, so either kind of use marks the binding when it stands
 * before `readyAt` in the source: a use at 12 marks a binding that is ready at 20.
 */
function resolve(c: Compiler, name: string, node: Node) {
  const found = c.scope.resolve(name);
  if (found && node.start < found.binding.readyAt) found.binding.usedEarly = true;
  return found;
}

/**
 * Slot 0 of an environment links to the one around it, so two hops give `env[0][0]`.
 */
function outerEnv(env: Env, hops: number): Env {
  let outer = env;
  for (let hop = 0; hop < hops; hop += 1) outer = outer[0] as Env;
  return outer;
}

export const isBound = (c: Compiler, name: string): boolean => c.globals.has(name) || !!c.scope.resolve(name);

export function readVariable(c: Compiler, name: string, node: Node): Eval {
  const found = resolve(c, name, node);
  if (!found) {
    // Globals come second, so a local name hides a global one. The value is fixed at compile time,
    // while an unknown name throws only when the read is reached.
    const value = c.globals.get(name);
    return c.globals.has(name) ? () => value : raising(() => unknownName(name, node));
  }
  const { hops } = found;
  const { slot } = found.binding;
  if (hops === 0) {
    return (env) => {
      const value = env[slot];
      if (typeof value === 'symbol' && value === UNSET) throw tooEarly(name, node);
      return value as Value;
    };
  }
  return (env) => {
    const value = outerEnv(env, hops)[slot];
    if (typeof value === 'symbol' && value === UNSET) throw tooEarly(name, node);
    return value as Value;
  };
}

/** Gives the value that it wrote. */
export function writeVariable(c: Compiler, node: Identifier, source: Eval): Eval {
  const { name } = node;
  const found = resolve(c, name, node);
  // Constants, globals and unknown names share this path. The source runs first for its effects,
  // then the read gets to throw for an unknown or uninitialized name, and what is left is a
  // constant.
  if (!found?.binding.mutable) {
    const read = readVariable(c, name, node);
    return (env) => {
      source(env);
      read(env);
      throw typeError(`Cannot assign to constant '${name}'.`, node);
    };
  }
  const { hops } = found;
  const { slot } = found.binding;
  return (env) => {
    // The right side runs before the check for UNSET, so its effects happen even when the
    // assignment then throws.
    const value = source(env);
    const holder = hops === 0 ? env : outerEnv(env, hops);
    const current = holder[slot];
    if (typeof current === 'symbol' && current === UNSET) throw tooEarly(name, node);
    holder[slot] = value;
    return value;
  };
}

/** Gives a name of the innermost scope its first value. */
export function initializeVariable(c: Compiler, name: string, source: Eval): Eval {
  const { slot } = c.scope.declare(name, true);
  // There is no check for UNSET here, because this write is the one that ends that state.
  return (env) => (env[slot] = source(env));
}
