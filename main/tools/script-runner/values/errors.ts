// A failure as the program sees it, and as the result reports it.
import { messageOf } from '../../../contracts/values/errors.ts';
import type { ScriptError } from '../../../scripts/protocol.ts';
import {
  errorTypeOf,
  PendingThrow,
  SUPPORTED_SYNTAX_MESSAGE,
  Throw,
  ToolError,
  ToolRuntimeError,
} from './failures.ts';
import { formatValue } from './format.ts';
import { Arr, ErrorObj, joinNameAndMessage } from './kinds.ts';
import { coerceToString, HIDDEN, type Obj, type Value } from './object.ts';
import type { Builtins } from './prototypes.ts';
import { containsRuntimeReference } from './references.ts';

export interface Diagnostic extends ScriptError {
  readonly suggestions?: readonly string[];
}

/**
 * Just undefined falls back to the default; an empty name or message is handed on as it is.
 */
export function errorToString(error: Obj): string {
  const text = (value: Value, absent: string) => (value === undefined ? absent : coerceToString(value));
  return joinNameAndMessage(text(error.get('name'), 'Error'), text(error.get('message'), ''));
}

export function createAggregateError(builtins: Builtins, errors: Value[], message: string): ErrorObj {
  const error = new ErrorObj(builtins.AggregateError, message);
  error.define('errors', new Arr(builtins.Array, errors), HIDDEN);
  return error;
}

function describeRaised({ kind, type, message, node }: PendingThrow): Diagnostic {
  const start = node?.loc?.start;
  const location = start && { line: start.line, column: start.column + 1 };
  return {
    kind,
    message: `${type}: ${message}${location ? ` (line ${location.line}, col ${location.column})` : ''}`,
    ...(location && { location }),
    ...(kind === 'UnsupportedSyntax' && { suggestions: [SUPPORTED_SYNTAX_MESSAGE] }),
  };
}

function describeThrown(value: Value): Diagnostic {
  // An engine error that the program caught and threw again keeps its first kind, message and
  // position. Changes the program made to the error object do not show in the report.
  if (value instanceof ErrorObj && value.host) return describeRaised(value.host);
  try {
    if (value instanceof ErrorObj) return { kind: 'ExecutionFailure', message: errorToString(value) };
    const shown = containsRuntimeReference(value) ? 'a non-data value' : formatValue(value);
    return { kind: 'ExecutionFailure', message: `Uncaught: ${shown}` };
  } catch (error) {
    // Too deep or too long to be written down.
    return normalizeError(error);
  }
}

/**
 * Throw has an empty message of its own, so it must be handled before `messageOf` is used.
 * Failures without a branch here, such as Interruption, end as an ExecutionFailure.
 */
export function normalizeError(error: unknown): Diagnostic {
  if (error instanceof PendingThrow) return describeRaised(error);
  if (error instanceof Throw) return describeThrown(error.value);
  const message = messageOf(error);
  if (error instanceof ToolError) return { kind: 'ToolFailure', message };
  if (error instanceof ToolRuntimeError) {
    const { kind, suggestions } = error;
    return { kind, message, ...(suggestions.length > 0 && { suggestions }) };
  }
  // Recognises stack exhaustion by the wording of JavaScript engines, such as "Maximum call stack
  // size exceeded". Other platform RangeErrors keep their message.
  if (error instanceof RangeError && /call stack|recursion/i.test(message)) {
    return { kind: 'ExecutionFailure', message: 'Execution exceeded the maximum nesting depth.' };
  }
  // A SyntaxError here is a platform one, such as the parser throws. Those made by `syntaxError`
  // are PendingThrow and were handled above.
  return { kind: error instanceof SyntaxError ? 'ParseError' : 'ExecutionFailure', message };
}

/** What a `catch` clause or a rejection handler receives. */
export function materialize(builtins: Builtins, failure: unknown): Value {
  if (failure instanceof Throw) return failure.value;
  if (!(failure instanceof PendingThrow)) {
    // A name outside ERROR_TYPES, or a failure that is no Error at all, becomes a plain 'Error'.
    const type = errorTypeOf(failure instanceof Error && failure.name);
    return new ErrorObj(builtins[type], normalizeError(failure).message);
  }
  // The object is made once and kept on the failure, so two handlers of one failure receive the
  // identical value. `host` points back for `describeThrown`.
  if (!failure.value) {
    const error = new ErrorObj(builtins[failure.type], failure.message);
    error.host = failure;
    failure.value = error;
  }
  return failure.value;
}
