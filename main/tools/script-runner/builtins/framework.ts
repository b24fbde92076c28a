// How built-in functions are made. A table gives each member as [length, implementation].
import type { Interpreter } from '../run/interpreter.ts';
import { typeError } from '../values/failures.ts';
import { Callable, IteratorObj, Native, type NativeCall, type NativeOptions } from '../values/kinds.ts';
import {
  coerceToInteger,
  type Cursor,
  FROZEN,
  HIDDEN,
  IteratorSymbol,
  Obj,
  type Value,
} from '../values/object.ts';
import { describeValue, isFunction } from '../values/references.ts';

type Member<Self> = readonly [length: number, call: NativeCall<Self>];
/** The compiler takes the type of these names from `Object`, not from an index signature. */
type Inherited = Exclude<keyof typeof Object.prototype, 'constructor'>;
export type Members<Self = Value> = Readonly<Record<string, Member<Self>>>;
export type Table<Self = Value> = Members<Self> | (Members<Self> & Readonly<Record<Inherited, Member<Self>>>);
type Kind<Self> = abstract new (...args: never[]) => Self;

export const native = (ctx: Interpreter, options: NativeOptions): Native =>
  new Native(ctx.builtins.Function, options);

export function methods<Target extends Obj>(ctx: Interpreter, target: Target, members: Table): Target {
  for (const [name, [length, call]] of Object.entries(members)) {
    target.define(name, native(ctx, { name, length, call }), HIDDEN);
  }
  return target;
}

/** The same member under several names. */
export function forNames<Name extends string, Member>(
  names: readonly Name[],
  make: (name: Name) => Member,
): Record<string, Member> {
  return Object.fromEntries(names.map((name) => [name, make(name)]));
}

export function constants(target: Obj, values: Readonly<Record<string, Value>>): void {
  for (const [name, value] of Object.entries(values)) target.define(name, value, FROZEN);
}

export function link(made: Native, prototype: Obj): Native {
  made.define('prototype', prototype, FROZEN);
  prototype.define('constructor', made, HIDDEN);
  return made;
}

/** Without `call` it works only with `new`. */
export function constructor(
  ctx: Interpreter,
  options: Omit<NativeOptions, 'name' | 'call'> & {
    readonly name: keyof Interpreter['builtins'];
    call?: NativeCall;
  },
): Native {
  const requiresNew = () => {
    throw typeError(`Constructor ${options.name} requires 'new'.`);
  };
  return link(native(ctx, { call: requiresNew, ...options }), ctx.builtins[options.name]);
}

/** Equips a prototype with members that check their receiver first. */
export class Prototype<Self extends Obj> {
  readonly #ctx: Interpreter;
  readonly #target: Obj;
  readonly #label: string;
  readonly #kind: Kind<Self>;

  constructor(ctx: Interpreter, name: keyof Interpreter['builtins'], kind: Kind<Self>, label: string = name) {
    this.#ctx = ctx;
    this.#target = ctx.builtins[name];
    this.#label = label;
    this.#kind = kind;
  }

  methods(members: Table<Self>): this {
    for (const [name, [length, call]] of Object.entries(members)) {
      methods(this.#ctx, this.#target, {
        [name]: [length, (self, args) => call(this.#receiver(self, name), args)],
      });
    }
    return this;
  }

  accessor(name: string, get: (self: Self) => Value, set?: (self: Self, value: Value) => void): this {
    this.#target.defineAccessor(name, {
      get: (self) => get(this.#receiver(self, name)),
      set: set && ((self, value) => set(this.#receiver(self, name), value)),
    });
    return this;
  }

  /** Makes one of its methods the `Symbol.iterator` member too. */
  iteratesBy(name: string): this {
    this.#target.define(IteratorSymbol, this.#target.getOwn(name), HIDDEN);
    return this;
  }

  #receiver(self: Value, member: string): Self {
    if (self instanceof this.#kind) return self;
    throw typeError(
      `${this.#label}.prototype.${member} called on incompatible receiver ${describeValue(self)}.`,
    );
  }
}

export const isSupportedCallback = (value: Value): value is Callable =>
  value instanceof Callable && !(value instanceof Native && !value.callback);

export function wrapHint(label: string, role: string, parameter = 'value'): Error {
  return typeError(
    `${label} cannot use this callable as a ${role}; wrap it in an arrow function, e.g. (${parameter}) => tools.ns.tool(${parameter}).`,
  );
}

export function requireCallback(value: Value, label: string): Callable {
  if (isSupportedCallback(value)) return value;
  throw isFunction(value) ? wrapHint(label, 'callback') : typeError(`${label} expects a function callback.`);
}

export const optionalInteger = (value: Value): number | undefined =>
  value === undefined ? undefined : coerceToInteger(value);

export const iteratorOver = (ctx: Interpreter, cursor: Cursor): IteratorObj =>
  new IteratorObj(ctx.builtins.Iterator, cursor);
