// Functions of the host that a program may call as globals.
import { native } from '../builtins/framework.ts';
import { GLOBAL_NAMES } from '../builtins/globals.ts';
import type { Observers } from '../catalogue/hooks.ts';
import { Throw } from '../values/failures.ts';
import type { Value } from '../values/object.ts';
import { fromHost, type HostFunction, toHost } from './host-values.ts';
import type { Interpreter } from './interpreter.ts';

export interface Extension {
  readonly name: string;
  readonly globals: Readonly<Record<string, HostFunction>>;
}

/** Returns copies, which later changes to the caller's records do not reach. */
export function checkExtensions(extensions: readonly Extension[]): Extension[] {
  // One set serves all extensions, so a name is refused both when it is built in and when an
  // earlier extension has claimed it.
  const taken = new Set(GLOBAL_NAMES);
  return extensions.map(({ name, globals }) => {
    for (const [global, host] of Object.entries(globals)) {
      const subject = `Extension "${name}" global "${global}"`;
      if (typeof host !== 'function') throw new TypeError(`${subject} must be a function.`);
      if (taken.has(global)) throw new TypeError(`${subject} is already defined.`);
      taken.add(global);
    }
    return { name, globals: { ...globals } };
  });
}

/**
 * `invoke` lets a caller put something around the call, while name and length still come from
 * `host`. Functions inside a result or an error are wrapped by the same route, labelled with their
 * path, but without `invoke`, so hooks do not see calls to them.
 */
function wrap(ctx: Interpreter, host: HostFunction, label: string, invoke: HostFunction = host): Value {
  const convert = (value: unknown) => fromHost(ctx, (inner, name) => wrap(ctx, inner, name), value, label);
  const thrown = (error: unknown) => new Throw(convert(error));
  return native(ctx, {
    name: host.name,
    length: host.length,
    call(_self, args) {
      // Stands outside the `try`, so a refused argument keeps its own error and is not taken for
      // one thrown by the host. Positions count from 1.
      const hostArgs = args.map((argument, index) => toHost(argument, `Argument ${index + 1} to ${label}`));
      // Before the call: one whose promise is refused must not take effect.
      ctx.scheduler.requireRoom();
      let result;
      try {
        result = invoke(...hostArgs);
      } catch (error) {
        throw thrown(error);
      }
      // Other results, including objects that merely have a `then`, are converted at once.
      if (!(result instanceof Promise)) return convert(result);
      const promise = ctx.scheduler.create();
      // The program gets a promise of its own scheduler. It settles with the converted result or,
      // on rejection, with the same kind of Throw as a direct exception.
      ctx.scheduler.follow(promise, result, convert, thrown);
      return promise;
    },
  });
}

export function extensionGlobals(
  ctx: Interpreter,
  extensions: readonly Extension[],
  observers: Observers,
): [name: string, value: Value][] {
  // The observer wraps the host call after the arguments were converted, so hooks receive the
  // host's copies and hear nothing of a call refused before that point.
  return extensions.flatMap(({ name: extension, globals }) =>
    Object.entries(globals).map(([name, host]): [string, Value] => [
      name,
      wrap(ctx, host, name, (...args) => observers.extension({ extension, name, args }, () => host(...args))),
    ]),
  );
}
