// Reading, writing and deleting the members of a value.
import type { MemberExpression, Node } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { AWAIT_HINT } from '../values/boundary.ts';
import { primitivePrototype, toPropertyKey } from '../values/conversions.ts';
import { invalidData, locate, typeError, unsupportedSyntax } from '../values/failures.ts';
import { Arr, PromiseObj } from '../values/kinds.ts';
import {
  coerceToString,
  DATA,
  isNullish,
  type Key,
  Obj,
  parseArrayIndex,
  type Shape,
  ToolReference,
  type Value,
} from '../values/object.ts';
import { rejectCircularInsertion } from '../values/references.ts';
import { Bytes } from '../values/wrappers.ts';
import { type Compiler, type Eval, raising } from './compiler.ts';

/** An array index stays a number, for speed. */
type MemberKey = Key | number;

/** Where the failures of a member are located. */
interface Place {
  /**
   * A MemberExpression fits this shape as it stands, so its node is passed directly; a pattern
   * gives one node for both fields.
   */
  readonly object: Node;
  readonly property: Node;
}

/**
 * `key | 0` wraps to 32 signed bits, so 0 to 2147483647 pass, while 1.5, -1, NaN and 2147483648
 * fail and are treated as ordinary property keys.
 */
const isIndex = (key: Value): key is number => typeof key === 'number' && (key | 0) === key && key >= 0;
const isStringPart = (object: Value, key: Key) =>
  typeof object === 'string' && (key === 'length' || parseArrayIndex(key) >= 0);

/**
 * The object is checked before `toPropertyKey` is reached, so a member of null or undefined fails
 * on the object, whatever the key would convert to.
 */
function keyFor(ctx: Interpreter, object: Value, key: Value, place: Place): Key {
  if (isNullish(object)) {
    throw typeError(`Cannot read properties of ${object} (reading '${coerceToString(key)}').`, place.object);
  }
  if (typeof object === 'symbol')
    throw typeError('Cannot access a property on a non-object value.', place.object);
  // This has to look at the raw key: once converted, a number could no longer be told from a
  // string.
  if (object instanceof ToolReference && (typeof key === 'number' || typeof key === 'symbol')) {
    throw typeError('Tool paths must use string property names.', place.property);
  }
  return toPropertyKey(ctx, key, place.property);
}

/**
 * Keys that the promise has go through; only a missing one is taken as a sign of a forgotten
 * `await`.
 */
function rejectUnawaited(object: Value, key: Key, place: Place): void {
  if (object instanceof PromiseObj && !object.has(key)) {
    throw invalidData(`This value is an un-awaited Promise; ${AWAIT_HINT}`, place.object);
  }
}

/**
 * A member of a tool reference is a new reference with a longer path: path ['a'] read at 'b' gives
 * ['a', 'b']. For a primitive the search starts at its prototype, with the primitive itself passed
 * along as the receiver.
 */
function lookUp(ctx: Interpreter, object: Value, key: Key, node: Node): Value {
  if (object instanceof ToolReference) return new ToolReference([...object.path, String(key)]);
  // An index beyond the end is answered here too, so 'abc' read at '5' gives undefined without a
  // look at the prototype.
  if (isStringPart(object, key)) return (object as string)[key as 'length'];
  try {
    return (object instanceof Obj ? object : primitivePrototype(ctx, object))?.get(key, object);
  } catch (error) {
    throw locate(error, node);
  }
}

/** A pattern reads a promise like any other object. */
export function destructuredProperty(ctx: Interpreter, object: Value, key: Value, node: Node): Value {
  return lookUp(ctx, object, keyFor(ctx, object, key, { object: node, property: node }), node);
}

function readMember(ctx: Interpreter, object: Value, rawKey: Value, node: MemberExpression): Value {
  if (isIndex(rawKey)) {
    if (typeof object === 'string') return object[rawKey];
    const item =
      object instanceof Arr
        ? object.items[rawKey]
        : object instanceof Bytes
          ? object.data[rawKey]
          : undefined;
    // Undefined settles nothing here: the index may lie beyond the end or the element may need the
    // full lookup, so such a read goes on below.
    if (item !== undefined) return item;
  }
  // A string key on an `Obj` would come through `keyFor` unchanged, so the call is saved.
  const key =
    typeof rawKey === 'string' && object instanceof Obj ? rawKey : keyFor(ctx, object, rawKey, node);
  const value = lookUp(ctx, object, key, node);
  // Checked only after the lookup gave undefined, so reads that find something do not pay for it.
  if (value === undefined) rejectUnawaited(object, key, node);
  return value;
}

/** Remembers where the last object of this site kept the property. */
export function namedReader(
  ctx: Interpreter,
  name: string,
  node: MemberExpression,
): (object: Value) => Value {
  // Both variables outlive the calls and belong to one place in the source. `shape` starts as
  // undefined, not null, because an object without a shape has null there and must not match. If
  // the first object keeps `x` at position 1, the next one of the same shape is read at
  // `values[1]` without a map lookup. This relies on equal shapes meaning equal positions.
  let shape: Shape | undefined;
  let position = 0;
  return (object) => {
    if (object instanceof Obj) {
      if (object.shape === shape) return object.values[position];
      if (object.shape !== null) {
        const found = object.shape.positions.get(name);
        if (found !== undefined) {
          shape = object.shape;
          position = found;
          return object.values[found];
        }
      } else if (name === 'length' && object instanceof Arr) return object.items.length;
    }
    // Inherited names, primitives, null and undefined end up here, and nothing is remembered for
    // them.
    return readMember(ctx, object, name, node);
  };
}

/**
 * `a.b` gives 'b'; `a['b']` and `a.#b` give undefined.
 */
export function staticName({ computed, property }: MemberExpression): string | undefined {
  return !computed && property.type === 'Identifier' ? property.name : undefined;
}

function compileKey(c: Compiler, node: MemberExpression): Eval {
  const name = staticName(node);
  if (name !== undefined) return () => name;
  return node.computed ? c.expression(node.property) : raising(() => unsupportedSyntax(node.property));
}

export function compileMemberRead(c: Compiler, node: MemberExpression, source: Eval): Eval {
  const { ctx } = c;
  const name = staticName(node);
  if (name !== undefined) {
    const read = namedReader(ctx, name, node);
    return (env) => read(source(env));
  }
  const [object, key] = c.pair(source, () => compileKey(c, node));
  return (env) => readMember(ctx, object(env), key(env), node);
}

/**
 * A number is returned only when the object is an `Arr`; `writeMember` relies on that when it
 * casts its target.
 */
function assignableKey(ctx: Interpreter, object: Value, rawKey: Value, node: MemberExpression): MemberKey {
  if (isIndex(rawKey) && object instanceof Arr) return rawKey;
  const key = keyFor(ctx, object, rawKey, node);
  if (object instanceof Obj) {
    // A promise accepts writes only to keys that it already has, so `promise.x = 1` normally ends
    // in the hint about `await`.
    rejectUnawaited(object, key, node);
    return key;
  }
  if (object instanceof ToolReference || isStringPart(object, key)) {
    throw typeError('Only data fields may be assigned.', node);
  }
  throw typeError(
    `Cannot create property '${String(key)}' on ${typeof object} '${coerceToString(object)}'.`,
    node,
  );
}

function writeMember(target: Obj, key: MemberKey, value: Value, node: Node): void {
  const isElement = typeof key === 'number';
  // Storing the reference that is already there adds no new link, and a primitive cannot close a
  // circle, so both skip the check.
  if (value instanceof Obj && value !== (isElement ? (target as Arr).items[key] : target.getOwn(key))) {
    const label = target instanceof Arr ? 'Array assignment result' : 'Object assignment result';
    rejectCircularInsertion(target, value, label, node);
  }
  // Writing into `items` bypasses `set`, so it is limited to extensible arrays whose elements are
  // marked `DATA`. Any other array takes the slow way, with its index turned into a string.
  if (isElement && target.extensible && (target as Arr).elements === DATA) {
    (target as Arr).items[key] = value;
    return;
  }
  try {
    // A refused write is an error rather than silently ignored. It is thrown without a node
    // because the catch below adds one.
    if (!target.set(isElement ? String(key) : key, value)) {
      throw typeError(`Cannot assign to read only property '${String(key)}'.`);
    }
  } catch (error) {
    throw locate(error, node);
  }
}

/** Something that can be assigned to. `write` gives the value that it wrote. */
export interface Target {
  readonly read: Eval;
  write(source: Eval): Eval;
}

/** Evaluates the object and the key once, then runs what `compile` makes of the member. */
export function compileMemberTarget(
  c: Compiler,
  node: MemberExpression,
  compile: (target: Target) => Eval,
): Eval {
  const { ctx } = c;
  const [object, key] = c.pair(c.expression(node.object), () => compileKey(c, node));
  const { slot: objectSlot } = c.temporary();
  const { slot: keySlot } = c.temporary();
  // Object and key are kept in slots, so `a[i++] += 1` increments `i` once although the member is
  // both read and written. The key is also checked here, so an object that cannot be written to
  // fails before the right-hand side runs.
  return c.after(
    (env) => {
      const target = (env[objectSlot] = object(env));
      env[keySlot] = assignableKey(ctx, target, key(env), node);
    },
    () =>
      compile({
        read: (env) => readMember(ctx, env[objectSlot] as Obj, env[keySlot] as MemberKey, node),
        write: (source) => (env) => {
          const value = source(env);
          writeMember(env[objectSlot] as Obj, env[keySlot] as MemberKey, value, node);
          return value;
        },
      }),
  );
}

export function compileMemberDelete(c: Compiler, node: MemberExpression, source: Eval): Eval {
  const [object, rawKey] = c.pair(source, () => compileKey(c, node));
  return (env) => {
    const target = object(env);
    // The key is evaluated and converted before the kind of target is checked: deleting from null
    // fails in `keyFor`, deleting from a string on the next line.
    const key = keyFor(c.ctx, target, rawKey(env), node);
    if (!(target instanceof Obj)) throw invalidData('Only data fields may be deleted.', node);
    if (!target.remove(key)) throw typeError(`Cannot delete property '${String(key)}'.`, node);
    return true;
  };
}
