/*
 * Wraps host regular expressions for programs: each `RegExpObj` holds a host `RegExp` in `data`,
 * and matching, flags and `lastIndex` are read from that. Patterns are compiled by the host, whose
 * errors are reworded with the received pattern and a hint on escaping. `toHostRegex` turns a
 * program's pattern into a host expression, and `matchToValue` turns a host match back into
 * interpreter values.
 */
import { messageOf } from '../../../contracts/values/errors.ts';
import type { Interpreter } from '../run/interpreter.ts';
import { syntaxError, typeError } from '../values/failures.ts';
import type { Arr } from '../values/kinds.ts';
import { coerceToNumber, coerceToString, type Value } from '../values/object.ts';
import { RegExpObj } from '../values/wrappers.ts';
import { constructor, methods, Prototype } from './framework.ts';

/**
 * Each name becomes an accessor with a getter and no setter, reading the property of the same name
 * from the host expression.
 */
const READ_ONLY = [
  'source',
  'flags',
  'hasIndices',
  'global',
  'ignoreCase',
  'multiline',
  'sticky',
  'unicode',
  'unicodeSets',
  'dotAll',
] as const;

const ESCAPE_HINT = String.raw`To match special characters like ( ) [ ] { } + * ? . literally, escape them with a backslash (e.g. "\\(") or test for them with String.includes instead.`;

const sourceOf = (pattern: Value) => (pattern === undefined ? '' : coerceToString(pattern));
/**
 * Drops the host's opening words, which the new message says already: "Invalid regular expression:
 * /(/: Unterminated group" becomes "/(/: Unterminated group".
 */
const reasonOf = (error: unknown) => messageOf(error).replace(/^Invalid regular expression:\s*/i, '');

function invalidPattern(received: string, source: string, error: unknown): Error {
  return syntaxError(
    `${received} ${JSON.stringify(source)}, which is not a valid regular expression pattern (${reasonOf(error)}). ${ESCAPE_HINT}`,
  );
}

/**
 * An existing expression supplies its source, and also its flags when none are given. An empty
 * string counts as given: /a/gi with '' yields no flags, since `??` replaces only null and
 * undefined. The result has a host expression of its own, so its `lastIndex` starts at 0 whatever
 * the original's was.
 */
export function constructRegExp(ctx: Interpreter, [pattern, given]: readonly Value[]): RegExpObj {
  const source = pattern instanceof RegExpObj ? pattern.data.source : sourceOf(pattern);
  // Null has to be refused here, because the `??` below would otherwise treat it as left out.
  if (given !== undefined && typeof given !== 'string') {
    const type = given === null ? 'null' : typeof given;
    throw syntaxError(`RegExp flags must be a string of flag characters (e.g. "g", "gi"), not ${type}.`);
  }
  const flags = given ?? (pattern instanceof RegExpObj ? pattern.data.flags : '');
  try {
    return new RegExpObj(ctx.builtins.RegExp, new RegExp(source, flags));
  } catch (error) {
    // The reason for a bad pattern quotes the pattern, which may well hold the word "flag".
    if (!/^Invalid flags/i.test(messageOf(error)))
      throw invalidPattern('new RegExp(...) received', source, error);
    throw syntaxError(
      `new RegExp(...) received invalid flags ${JSON.stringify(flags)} (${reasonOf(error)}). Valid flags are d, g, i, m, s, u, v, and y.`,
    );
  }
}

/** A program's own expression is used as it is, so that a String method sees and moves its `lastIndex`. */
export function toHostRegex(pattern: Value, method: string, flags: string): RegExp {
  // The `flags` argument has no effect in this case; it applies only to patterns compiled below.
  if (pattern instanceof RegExpObj) return pattern.data;
  const source = sourceOf(pattern);
  try {
    return new RegExp(source, flags);
  } catch (error) {
    throw invalidPattern(`String.${method} received the string`, source, error);
  }
}

/**
 * Start and end pairs for a match made with the `d` flag. A group that took no part has no bounds
 * and stays undefined, so the positions still line up with the groups.
 */
function indicesToValue(ctx: Interpreter, indices: RegExpIndicesArray): Arr {
  const range = (bounds: readonly number[] | undefined) => bounds && ctx.array([...bounds]);
  const result = ctx.array(Array.from(indices, range));
  const named =
    indices.groups && Object.entries(indices.groups).map(([name, bounds]) => [name, range(bounds)]);
  // Defined even without named groups, then as undefined, whereas `matchToValue` adds `groups`
  // only when the pattern names some.
  result.define('groups', named && ctx.record(Object.fromEntries(named)));
  return result;
}

/**
 * Null stands for no match and is passed on. Otherwise the matched text and the groups become
 * array elements, and the rest named properties of that array: /b(c)/ on 'abc' gives ['bc', 'c']
 * with index 1.
 */
export function matchToValue(ctx: Interpreter, match: RegExpExecArray | null): Arr | null {
  if (!match) return null;
  const result = ctx.array([...match]);
  result.define('index', match.index);
  result.define('input', match.input);
  if (match.groups) result.define('groups', ctx.record(match.groups));
  if (match.indices) result.define('indices', indicesToValue(ctx, match.indices));
  return result;
}

export function regexpGlobal(ctx: Interpreter): Value {
  // `exec` and `test` run on the host expression itself, so with the `g` or `y` flag they start
  // from its `lastIndex` and move it. That is why programs can also write this property.
  const prototype = new Prototype(ctx, 'RegExp', RegExpObj)
    .accessor(
      'lastIndex',
      ({ data }) => data.lastIndex,
      ({ data }, value) => (data.lastIndex = coerceToNumber(value)),
    )
    .methods({
      exec: [1, ({ data }, [text]) => matchToValue(ctx, data.exec(coerceToString(text)))],
      test: [1, ({ data }, [text]) => data.test(coerceToString(text))],
      toString: [0, (self) => self.toString()],
    });
  for (const name of READ_ONLY) prototype.accessor(name, ({ data }) => data[name]);
  // Calling without `new` builds a new object too, even when the argument is already a regular
  // expression.
  const construct = (args: readonly Value[]) => constructRegExp(ctx, args);
  const made = constructor(ctx, {
    name: 'RegExp',
    length: 2,
    construct,
    call: (_self, args) => construct(args),
  });
  return methods(ctx, made, {
    escape: [
      1,
      (_self, [text]) => {
        if (typeof text !== 'string') throw typeError('RegExp.escape expects a string.');
        return (RegExp as unknown as { escape(text: string): string }).escape(text);
      },
    ],
  });
}
