/*
 * Builds the `String` global that scripts see and fills its prototype. A call of a prototype
 * method from the table goes through a `Call`, which turns the receiver into a string at once and
 * converts an argument only when the method asks for it. The order in which a method reads its
 * arguments is therefore the order in which their conversions run. The text work itself is done by
 * host string methods, with script values translated on the way in and out. Operations that could
 * produce a very large string or array check its size against the shared limits.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { arrayLikeLength, toPrimitive, toPrimitiveString } from '../values/conversions.ts';
import { invalidData, rangeError, typeError } from '../values/failures.ts';
import type { Callable } from '../values/kinds.ts';
import { boundedString, checkArrayLength, checkStringLength } from '../values/limits.ts';
import {
  coerceToNumber,
  coerceToString,
  HIDDEN,
  hostCursor,
  isNullish,
  IteratorSymbol,
  Obj,
  type Value,
} from '../values/object.ts';
import { isFunction, isOpaque } from '../values/references.ts';
import { RegExpObj } from '../values/wrappers.ts';
import {
  constructor,
  forNames,
  isSupportedCallback,
  iteratorOver,
  type Members,
  methods,
  native,
  wrapHint,
} from './framework.ts';
import { matchToValue, toHostRegex } from './regexp.ts';

/** One call of a method: its receiver as a string, and its arguments converted when they are asked for. */
class Call {
  /**
   * Converted in the constructor, so the receiver's conversion comes before that of any argument.
   */
  readonly text: string;
  readonly args: readonly Value[];
  readonly name: string;
  readonly #ctx: Interpreter;

  constructor(ctx: Interpreter, name: string, self: Value, args: readonly Value[]) {
    this.text = toPrimitiveString(ctx, receiver(self, name));
    this.args = args;
    this.name = name;
    this.#ctx = ctx;
  }

  string(index: number): string {
    return coerceToString(this.#data(index, 'string'));
  }

  number(index: number): number {
    return coerceToNumber(this.#data(index, 'number'));
  }

  /**
   * An explicit `undefined` counts as absent, so the host method applies its own default. `null`
   * counts as given and is converted.
   */
  optionalString(index: number): string | undefined {
    return this.args[index] === undefined ? undefined : this.string(index);
  }

  optionalNumber(index: number): number | undefined {
    return this.args[index] === undefined ? undefined : this.number(index);
  }

  /** The first argument, where either kind is taken. */
  pattern(): RegExp | string {
    // A `RegExpObj` hands over the host expression it holds, not a copy. Any other value is
    // converted to a string and matched literally.
    const [pattern] = this.args;
    return pattern instanceof RegExpObj ? pattern.data : this.string(0);
  }

  /**
   * Unlike `pattern()`, this compiles a value that is not a `RegExpObj` into an expression. The
   * value is made primitive first, with the string hint.
   */
  regex(flags = ''): RegExp {
    const [pattern] = this.args;
    return toHostRegex(
      pattern instanceof RegExpObj ? pattern : toPrimitive(this.#ctx, pattern, 'string'),
      this.name,
      flags,
    );
  }

  /**
   * The conversion to a primitive comes before the opaque check, so the check judges the value
   * that would really be used. Indexes start at 0, but the message counts arguments from 1.
   */
  #data(index: number, hint: 'string' | 'number'): Value {
    const value = toPrimitive(this.#ctx, this.args[index], hint);
    if (isOpaque(value))
      throw invalidData(`String.${this.name} expects argument ${index + 1} to be a data value.`);
    return value;
  }
}

/**
 * Checked before the receiver is converted, so that a call on null or undefined fails with an
 * error that names the method.
 */
function receiver(self: Value, name: string): Value {
  if (isNullish(self)) throw typeError(`String.prototype.${name} called on null or undefined.`);
  return self;
}

/**
 * The host would refuse a non-global expression here as well, but this message shows the corrected
 * literal: for `/a/i` it suggests `/a/ig`.
 */
function requireGlobal({ global, source, flags }: RegExp, name: string, alternative: string): void {
  if (global) return;
  throw typeError(
    `String.${name} requires a regular expression with the global (g) flag: write /${source}/${flags}g, or use ${alternative}.`,
  );
}

/** Finds all matches before the callback runs, which may use the same expression. */
function replaceWithCallback(
  ctx: Interpreter,
  { text, name }: Call,
  pattern: RegExp | string,
  callback: Callable,
): string {
  const matches: { readonly start: number; readonly end: number; readonly args: Value[] }[] = [];
  // This pass of the host method only collects matches, and its result is dropped. `name` is
  // `replace` or `replaceAll`, which decides whether a string pattern matches once or everywhere;
  // the cast merely gives both one signature.
  text[name as 'replace'](pattern, (...found: (string | number | undefined | Record<string, string>)[]) => {
    // The only object the host passes is the record of named groups, which must become a script
    // object before the callback sees it.
    const args = found.map((part) => (typeof part === 'object' ? ctx.record(part) : part));
    // The host passes the match, its captures, the offset and the whole text. Captures are strings
    // or undefined, so the first number is the offset. For `/a(b)/` on `xab` the arguments are
    // `ab`, `b`, 1, `xab`, which gives start 1 and end 3.
    const start = args.find((part) => typeof part === 'number') ?? 0;
    matches.push({ start, end: start + (args[0] as string).length, args });
    return '';
  });
  let result = '';
  let position = 0;
  // Copies the text between matches and puts the callback's results in their places. With the
  // match 1 to 3 of `xab` and a callback that returns `-`, this adds `x` and `-`, then the empty
  // rest after position 3.
  for (const { start, end, args } of matches) {
    result += text.slice(position, start) + coerceToString(ctx.call(callback, undefined, args));
    position = end;
  }
  return result + text.slice(position);
}

function replace(ctx: Interpreter, call: Call): string {
  const { name, text } = call;
  const [, replacement] = call.args;
  const pattern = call.pattern();
  // A function of a kind that cannot serve as a callback is refused here; otherwise it would fall
  // through to `call.string(1)` as if it were replacement text.
  if (isFunction(replacement) && !isSupportedCallback(replacement))
    throw wrapHint(`String.${name}`, 'replacer', 'match');
  // A string pattern needs no flag, as the host's `replaceAll` already replaces each occurrence of
  // it.
  if (name === 'replaceAll' && pattern instanceof RegExp) {
    requireGlobal(pattern, name, 'String.replace to replace only the first match');
  }
  if (isSupportedCallback(replacement)) return replaceWithCallback(ctx, call, pattern, replacement);
  // A replacement string goes to the host unchanged, so its `$` patterns such as `$1` and `$&`
  // work.
  return text[name as 'replace'](pattern, call.string(1));
}

function split(ctx: Interpreter, call: Call): Value {
  // The limit is converted before the separator.
  const limit = call.optionalNumber(1);
  // Without a separator the result is the whole text as one piece, and `pattern()` must not run
  // because it would convert `undefined` to a string. `>>> 0` makes the limit an unsigned integer
  // as the host does: 0 leaves no pieces, while -1 becomes 4294967295 and keeps the one piece.
  const pieces =
    call.args[0] === undefined
      ? [call.text].slice(0, (limit ?? 1) >>> 0)
      : call.text.split(call.pattern(), limit);
  checkArrayLength(pieces.length);
  return ctx.array(pieces);
}

function match(ctx: Interpreter, call: Call): Value {
  const regex = call.regex();
  // Without the global flag the script gets one detailed match, or whatever `matchToValue` makes
  // of null. With the flag it gets only the matched texts.
  if (!regex.global) return matchToValue(ctx, regex.exec(call.text));
  const texts = call.text.match(regex);
  // No match gives null rather than an empty array, so `&&` passes the null through.
  return texts && ctx.array([...texts]);
}

function matchAll(ctx: Interpreter, call: Call): Value {
  const regex = call.regex('g');
  requireGlobal(regex, 'matchAll', 'String.match for a single match');
  const results: Value[] = [];
  // `push` returns the new length, so the limit is checked after each match and an excess stops
  // the search early.
  for (const found of call.text.matchAll(regex)) checkArrayLength(results.push(matchToValue(ctx, found)));
  return ctx.array(results);
}

function normalize(call: Call): string {
  const form = call.optionalString(0) ?? 'NFC';
  // Form names are case-sensitive: `NFKC` passes and `nfc` does not.
  if (/^NFK?[CD]$/.test(form)) return call.text.normalize(form);
  throw rangeError(
    `String.normalize expects the form "NFC", "NFD", "NFKC", or "NFKD" (got ${JSON.stringify(form)}).`,
  );
}

function repeat(call: Call): string {
  const count = call.number(0);
  if (!Number.isFinite(count) || count < 0)
    throw rangeError('String.repeat expects a finite non-negative count.');
  // Checked before the host allocates anything. The host drops a fraction of the count too, so
  // `ab` with a count of 2.9 is checked as 4 characters and gives `abab`.
  checkStringLength(call.text.length * Math.trunc(count));
  return call.text.repeat(count);
}

/**
 * `length` is the arity that the script function reports. It is not enforced when the function is
 * called.
 */
type Method = readonly [length: number, run: (call: Call) => Value];

function prototypeMethods(ctx: Interpreter): Record<string, Method> {
  return {
    ...forNames(
      [
        'toString',
        'valueOf',
        'toLowerCase',
        'toUpperCase',
        'trim',
        'trimStart',
        'trimEnd',
        'trimLeft',
        'trimRight',
      ],
      (name): Method => [0, ({ text }) => text[name]()],
    ),
    toLocaleLowerCase: [0, ({ text }) => text.toLowerCase()],
    toLocaleUpperCase: [0, ({ text }) => text.toUpperCase()],
    isWellFormed: [0, ({ text }) => text.isWellFormed()],
    toWellFormed: [0, ({ text }) => text.toWellFormed()],
    localeCompare: [1, (call) => call.text.localeCompare(call.string(0))],
    normalize: [0, normalize],
    split: [2, (call) => split(ctx, call)],
    ...forNames(['slice', 'substring', 'substr'], (name): Method => [
      2,
      (call) => call.text[name](call.number(0), call.optionalNumber(1)),
    ]),
    ...forNames(['includes', 'startsWith', 'endsWith'], (name): Method => [
      1,
      (call) => {
        // Refused before any conversion, as an expression turned into a string would be searched
        // for as literal text.
        if (call.args[0] instanceof RegExpObj) {
          throw typeError(
            `String.${name} cannot take a regular expression; use regex.test(string) or String.search instead.`,
          );
        }
        // An absent position must reach the host as `undefined`: for `endsWith` that means the end
        // of the text, whereas NaN would count as 0 and nearly always give false.
        return call.text[name](call.string(0), call.optionalNumber(1));
      },
    ]),
    ...forNames(['indexOf', 'lastIndexOf'], (name): Method => [
      1,
      (call) => call.text[name](call.string(0), call.optionalNumber(1)),
    ]),
    ...forNames(['replace', 'replaceAll'], (): Method => [2, (call) => replace(ctx, call)]),
    match: [1, (call) => match(ctx, call)],
    matchAll: [1, (call) => matchAll(ctx, call)],
    search: [1, (call) => call.text.search(call.regex())],
    repeat: [1, repeat],
    ...forNames(['padStart', 'padEnd'], (name): Method => [
      1,
      (call) => {
        const length = call.number(0);
        const filler = call.optionalString(1);
        // The target length is checked before the host builds the padded string, and both
        // arguments have been converted by then.
        checkStringLength(length);
        return call.text[name](length, filler);
      },
    ]),
    ...forNames(['charAt', 'at', 'charCodeAt', 'codePointAt'], (name): Method => [
      1,
      (call) => call.text[name](call.number(0)),
    ]),
    concat: [
      1,
      (call) =>
        call.args.reduce<string>((text, _, index) => boundedString(text + call.string(index)), call.text),
    ],
  };
}

function raw(ctx: Interpreter, args: readonly Value[]): string {
  const [template] = args;
  const pieces = template instanceof Obj ? template.get('raw') : undefined;
  if (!(pieces instanceof Obj)) throw typeError('String.raw expects a template object with a raw array.');
  let text = '';
  for (let index = 0, count = arrayLikeLength(pieces); index < count; index += 1) {
    // `args[0]` is the template, so `args[index]` is the substitution that stands before piece
    // `index`. Pieces `a` and `b` with the substitution 5 grow as `a`, `a5`, `a5b`. Missing
    // substitutions add nothing and surplus ones are ignored.
    if (index > 0 && index < args.length) text += toPrimitiveString(ctx, args[index]);
    text = boundedString(text + toPrimitiveString(ctx, pieces.get(String(index))));
  }
  return text;
}

export function stringGlobal(ctx: Interpreter): Value {
  const prototype = ctx.builtins.String;
  for (const [name, [length, run]] of Object.entries(prototypeMethods(ctx))) {
    // The table key is both the property name and the `name` in `Call`, which `replace` uses to
    // choose the host method.
    methods(ctx, prototype, { [name]: [length, (self, args) => run(new Call(ctx, name, self, args))] });
  }
  const name = '[Symbol.iterator]';
  const codePoints = (self: Value) => iteratorOver(ctx, hostCursor(coerceToString(receiver(self, name))));
  prototype.define(IteratorSymbol, native(ctx, { name, call: codePoints }), HIDDEN);

  const statics: Members = forNames(['fromCharCode', 'fromCodePoint'], (member) => [
    1,
    (_self, codes) => String[member](...codes.map(coerceToNumber)),
  ]);
  const made = constructor(ctx, {
    name: 'String',
    length: 1,
    // The argument count tells `String()`, which is empty, from `String(undefined)`, which
    // converts its argument.
    call: (_self, args) => (args.length === 0 ? '' : toPrimitiveString(ctx, args[0])),
  });
  return methods(ctx, made, { ...statics, raw: [1, (_self, args) => raw(ctx, args)] });
}
