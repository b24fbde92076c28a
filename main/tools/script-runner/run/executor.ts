// The engine's entry: one program in, one record out. It knows nothing of processes or messages.
import type { JsonValue } from '../../../contracts/values/json.ts';
import type { ScriptLimits } from '../../../scripts/protocol.ts';
import { createGlobals } from '../builtins/globals.ts';
import { Catalogue } from '../catalogue/catalogue.ts';
import { type Hooks, Observers } from '../catalogue/hooks.ts';
import { ToolProxy } from '../catalogue/proxy.ts';
import type { ToolGroup } from '../catalogue/tools.ts';
import { runProgram } from '../compile/program.ts';
import type { Task } from '../tasks/scheduler.ts';
import { toBoundary } from '../values/boundary.ts';
import { type Diagnostic, normalizeError } from '../values/errors.ts';
import { Interruption } from '../values/failures.ts';
import type { Value } from '../values/object.ts';
import { checkExtensions, type Extension, extensionGlobals } from './extensions.ts';
import { Interpreter } from './interpreter.ts';
import { boundOutput, type Ending, Log, type Output } from './output.ts';

export interface ExecuteOptions {
  readonly code: string;
  readonly tools?: ToolGroup;
  /** An absent limit is no limit. */
  readonly limits?: Partial<ScriptLimits>;
  readonly extensions?: readonly Extension[];
  readonly hooks?: Hooks;
}

export type Execution = Output & { readonly toolCalls: readonly { readonly name: string }[] };

/**
 * Zero is a usable limit for calls and output, but a run needs at least 1 ms. `as const` keeps the
 * names literal, so they can index the limits.
 */
const MINIMUM_LIMITS = [
  ['timeoutMs', 1],
  ['maxToolCalls', 0],
  ['maxOutputBytes', 0],
] as const;

function validateLimits(limits: Partial<ScriptLimits>): void {
  for (const [name, minimum] of MINIMUM_LIMITS) {
    const value = limits[name];
    // An absent limit passes; NaN, fractions and integers beyond the safe range fail along with
    // values that are too small.
    if (value !== undefined && !(Number.isSafeInteger(value) && value >= minimum)) {
      throw new RangeError(`${name} must be a safe integer greater than or equal to ${minimum}.`);
    }
  }
}

/**
 * The result is converted inside the same task as the program, so work that the conversion causes
 * is still driven by the scheduler. A program without a value gives null.
 */
function* main(ctx: Interpreter, code: string, globals: ReadonlyMap<string, Value>): Task<JsonValue> {
  return (yield* toBoundary(ctx, yield* runProgram(ctx, code, globals))) ?? null;
}

/**
 * Makes sense only after the scheduler's run has ended, since it reads what is then unhandled or
 * pending.
 */
function warningsOf({ scheduler, remainingMs }: Interpreter, timeoutMs: number | undefined): Diagnostic[] {
  const warnings = scheduler.unhandledFailures().map((failure) => {
    const diagnostic = normalizeError(failure);
    return {
      ...diagnostic,
      message: `Unhandled rejection from an un-awaited promise: ${diagnostic.message}`,
    };
  });
  // The timeout warning needs both conditions: time has run out and promises are still open. A
  // program that returns at 30 ms under a 20 ms limit with nothing pending gets no such warning.
  if (remainingMs > 0 || !scheduler.hasPendingPromises) return warnings;
  const message = `The program returned, but background work was still running at the ${timeoutMs}ms timeout and was interrupted. Await all started promises.`;
  return [{ kind: 'TimeoutExceeded', message }, ...warnings];
}

/** Rejects, before anything runs, for a limit out of range, a global that is taken, or a bad tool name. */
export async function execute(options: ExecuteOptions): Promise<Execution> {
  const { code, tools = {}, limits = {}, hooks = {} } = options;
  // The checks on options stand outside the `try` and before the test for empty code, so a bad
  // option rejects the promise even when the code is blank.
  const catalogue = new Catalogue(tools);
  validateLimits(limits);
  const extensions = checkExtensions(options.extensions ?? []);
  if (code.trim() === '')
    return { ok: false, error: { kind: 'ParseError', message: 'Code cannot be empty.' }, toolCalls: [] };

  const { timeoutMs, maxToolCalls, maxOutputBytes } = limits;
  const observers = new Observers(hooks);
  // Scheduler, log and list of calls are created for this one run, so two executions share none of
  // them.
  const ctx = new Interpreter(
    new ToolProxy(catalogue, observers, maxToolCalls),
    new Log(maxOutputBytes),
    timeoutMs,
  );
  // Later entries of a Map win, so an extension would replace a built-in of the same name;
  // `checkExtensions` has already refused names from GLOBAL_NAMES.
  const globals = new Map([...createGlobals(ctx), ...extensionGlobals(ctx, extensions, observers)]);
  // Success and failure share this step, so logs and tool calls made before a failure are still
  // reported. It reads both when called, at the end of the run.
  const finish = (ending: Ending) => ({
    ...boundOutput(ending, ctx.log, maxOutputBytes),
    toolCalls: ctx.tools.calls,
  });
  try {
    const value = await ctx.scheduler.run(main(ctx, code, globals));
    return finish({ ok: true, value, warnings: warningsOf(ctx, timeoutMs) });
  } catch (failure) {
    const timeout: Diagnostic = {
      kind: 'TimeoutExceeded',
      message: `Execution timed out after ${timeoutMs}ms.`,
    };
    // An Interruption becomes the timeout record. Other failures are normalized, so a failing
    // program resolves to `ok: false` instead of rejecting.
    return finish({ ok: false, error: failure instanceof Interruption ? timeout : normalizeError(failure) });
  } finally {
    // Runs after the record has been built, on success and failure alike, and closes the calls
    // that are still open: their `after` hooks then see the status `interrupted`.
    observers.interrupt();
  }
}
