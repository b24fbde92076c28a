/*
 * Builds the prototype objects that the values of one run inherit from, all linked to a single
 * root. Most are empty objects directly beneath it; errors form a chain through `Error`, and
 * generators and iterator helpers hang from the iterator prototypes. Each call makes a wholly new
 * set, so nothing is shared between runs.
 */
import { ERROR_TYPES, type ErrorType } from './failures.ts';
import { Arr, Native } from './kinds.ts';
import { HIDDEN, Obj } from './object.ts';

const PLAIN = [
  'String',
  'Number',
  'Boolean',
  'Date',
  'RegExp',
  'Map',
  'Set',
  'WeakMap',
  'WeakSet',
  'URL',
  'URLSearchParams',
  'Headers',
  'Uint8Array',
  'TextEncoder',
  'TextDecoder',
  'Promise',
  'Iterator',
  'AsyncIterator',
] as const;

type Derived = 'Object' | 'Function' | 'Array' | 'IteratorHelper' | 'Generator' | 'AsyncGenerator';
export type Builtins = Readonly<Record<(typeof PLAIN)[number] | ErrorType | Derived, Obj>>;

function byName<Name extends string>(names: readonly Name[], make: (name: Name) => Obj): Record<Name, Obj> {
  return Object.fromEntries(names.map((name) => [name, make(name)])) as Record<Name, Obj>;
}

/**
 * Both properties are hidden, so listing an error's prototype shows neither. The message here is
 * what an error made without one inherits.
 */
function errorPrototype(name: ErrorType, parent: Obj): Obj {
  const prototype = new Obj(parent);
  prototype.define('name', name, HIDDEN);
  prototype.define('message', '', HIDDEN);
  return prototype;
}

/** The prototypes of one run, still without methods. What a program does to them ends with it. */
export function createBuiltins(): Builtins {
  // Parents come first: `root`, then the plain set and `Error`, which the returned entries use as
  // prototypes.
  const root = new Obj(null);
  const plain = byName(PLAIN, () => new Obj(root));
  const error = errorPrototype('Error', root);
  return {
    ...plain,
    ...byName(ERROR_TYPES, (type) => (type === 'Error' ? error : errorPrototype(type, error))),
    Object: root,
    Function: new Native(root, { name: '', call: () => undefined }),
    Array: new Arr(root, []),
    IteratorHelper: new Obj(plain.Iterator),
    Generator: new Obj(plain.Iterator),
    AsyncGenerator: new Obj(plain.AsyncIterator),
  };
}
