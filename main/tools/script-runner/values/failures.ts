// Everything that unwinds a program. None of these is ever handed to one: `materialize` makes what it catches.
import type { Node } from 'acorn';
import type { DiagnosticKind } from '../../../scripts/protocol.ts';
import type { Obj, Value } from './object.ts';

export const ERROR_TYPES = [
  'Error',
  'TypeError',
  'RangeError',
  'SyntaxError',
  'ReferenceError',
  'EvalError',
  'URIError',
  'AggregateError',
] as const;
export type ErrorType = (typeof ERROR_TYPES)[number];

export const errorTypeOf = (name: unknown): ErrorType => ERROR_TYPES.find((type) => type === name) ?? 'Error';

/** Tells the engine's own failures from the exceptions of the platform. */
export abstract class Failure extends Error {}

/** A value that the program threw. */
export class Throw extends Failure {
  readonly value: Value;

  constructor(value: Value) {
    super();
    this.value = value;
  }
}

/** An error that the engine raised. It becomes a program value only when something catches it. */
export class PendingThrow extends Failure {
  readonly type: ErrorType;
  readonly kind: DiagnosticKind;
  node: Node | undefined;
  value: Obj | undefined;

  constructor(type: ErrorType, message: string, node?: Node, kind: DiagnosticKind = 'ExecutionFailure') {
    super(message);
    this.type = type;
    this.kind = kind;
    this.node = node;
  }
}

/** Unwinds a generator that was asked to return: runs `finally` blocks, but no `catch`. */
export class GeneratorReturn extends Failure {
  readonly value: Value;

  constructor(value: Value) {
    super();
    this.value = value;
  }
}

/** The time limit. Runs neither `catch` nor `finally`. */
export class Interruption extends Failure {}

/** A tool's own failure. */
export class ToolError extends Failure {}

/** A call that the catalogue refused. */
export class ToolRuntimeError extends Failure {
  override readonly name = 'ToolRuntimeError';
  readonly kind: DiagnosticKind;
  readonly suggestions: readonly string[];

  constructor(kind: DiagnosticKind, message: string, suggestions: readonly string[] = []) {
    super(message);
    this.kind = kind;
    this.suggestions = suggestions;
  }
}

const failure = (type: ErrorType, kind?: DiagnosticKind) => (message: string, node?: Node) =>
  new PendingThrow(type, message, node, kind);

export const typeError = failure('TypeError');
export const invalidData = failure('TypeError', 'InvalidDataValue');
export const rangeError = failure('RangeError');
export const referenceError = failure('ReferenceError');
export const syntaxError = failure('SyntaxError');
export const uriError = failure('URIError');

export const SUPPORTED_SYNTAX_MESSAGE =
  'This is a restricted JavaScript-like language. Supported: plain and async functions, data literals, destructuring, standard control flow, await and Promise, and built-ins such as Array, Object, Math, JSON, Date, RegExp, Map, Set, and URL. Unsupported: classes, getters/setters, BigInt, and custom Symbols. Use plain functions and data objects instead.';

export function unsupportedSyntax(node: Node, kind: string = node.type): PendingThrow {
  const message = `Syntax '${kind}' is not supported. ${SUPPORTED_SYNTAX_MESSAGE}`;
  return new PendingThrow('SyntaxError', message, node, 'UnsupportedSyntax');
}

/** Gives a failure that has no location yet the one of `node`. */
export function locate(error: unknown, node: Node | undefined): unknown {
  if (error instanceof PendingThrow) error.node ??= node;
  if (error instanceof Failure || !(error instanceof Error)) return error;
  return new PendingThrow(errorTypeOf(error.name), error.message, node);
}

/** The first line of every handler that could swallow a failure. */
export function passInterruption(error: unknown): void {
  if (error instanceof Interruption) throw error;
}
