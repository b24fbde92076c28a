/*
 * Sorts the failures of task execution by what a caller can do next. `relayFailure` turns a coded
 * answer of the relay into an error whose class says whether the prompt was refused, or into one
 * that keeps its code. The predicates below read such codes, and those of cloud errors, to tell a
 * refusal that lasts from one that may pass. The closing helpers build product errors for the code
 * 'unavailable', with or without the flag for a retry.
 */
import { CloudSupabaseError, type CloudErrorCode } from '../../cloud/errors.ts';
import type { IpcErrorCode } from '../../contracts/ipc/envelope.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';

export class TaskAgentRuntimePending extends Error {
  override readonly name = 'TaskAgentRuntimePending';

  constructor() {
    super('Task execution is waiting for the current local runtime and data.');
  }
}

export class TaskAgentRecoveryPending extends Error {
  override readonly name = 'TaskAgentRecoveryPending';

  constructor() {
    super('Task recovery history is still being read.');
  }
}

export class TaskAgentPreparationPending extends Error {
  override readonly name = 'TaskAgentPreparationPending';

  constructor(options: ErrorOptions) {
    super('Task launch preparation is still running.', options);
  }
}

/** The engine certainly did not take the prompt. */
export class PromptNotAdmittedError extends Error {
  /**
   * Typed as string rather than as its literal, so that `EngineReloadPendingError` can override it
   * with another name.
   */
  override readonly name: string = 'PromptNotAdmittedError';
}

/** It has not loaded the task's model or connector yet. */
export class EngineReloadPendingError extends PromptNotAdmittedError {
  override readonly name = 'EngineReloadPendingError';
}

export class TaskAgentRelayError extends Error {
  override readonly name = 'TaskAgentRelayError';
  readonly code: IpcErrorCode;

  constructor(code: IpcErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * 'model-not-ready' gives an `EngineReloadPendingError`, which is a `PromptNotAdmittedError` too,
 * so code that tells them apart must test for the subclass first. 'engine-locked' gives the parent
 * class. 'not-found' stays a `TaskAgentRelayError` with its code, which is where
 * `isLastingChatRefusal` looks for it.
 */
export function relayFailure({ code, message }: { code: IpcErrorCode; message: string }): Error {
  if (code === 'connector-not-ready' || code === 'model-not-ready' || code === 'skill-not-ready')
    return new EngineReloadPendingError(message);
  return NOT_ADMITTED.has(code)
    ? new PromptNotAdmittedError(message)
    : new TaskAgentRelayError(code, message);
}

const NOT_ADMITTED: ReadonlySet<IpcErrorCode> = new Set([
  'prompt-not-admitted',
  'engine-locked',
  'plan-unavailable',
  'project-folder-missing',
]);

const LASTING_CHAT_REFUSALS: ReadonlySet<IpcErrorCode> = new Set([
  'not-found',
  'not-authorized',
  'invalid-request',
]);

/** Every other refusal of the relay may be a hiccup of the engine or the network. */
export function isLastingChatRefusal(error: unknown): error is TaskAgentRelayError {
  return error instanceof TaskAgentRelayError && LASTING_CHAT_REFUSALS.has(error.code);
}

export function hasCloudCode(error: unknown, ...codes: readonly CloudErrorCode[]): boolean {
  return error instanceof CloudSupabaseError && codes.includes(error.code);
}

/**
 * A cloud call that outlasts the deadline of `TaskRunContext.briefly` is turned into
 * 'unavailable', so it counts here as well.
 */
export function isCloudUnavailable(error: unknown): boolean {
  return hasCloudCode(error, 'unavailable', 'rate_limited');
}

/** Sending the same request again would change nothing. */
export function isLastingCloudRefusal(error: unknown): boolean {
  // An error that is no `CloudSupabaseError`, or whose code is in neither list, makes this and
  // `isCloudUnavailable` both false.
  return hasCloudCode(
    error,
    'stale_revision',
    'permission_denied',
    'not_found',
    'failed_precondition',
    'invalid_argument',
  );
}

export function unavailable(message: string): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', message);
}

export function unavailableForNow(message: string): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', message, true);
}

export function shuttingDown(): ProductBoundaryError {
  return unavailable('The desktop is shutting down.');
}
