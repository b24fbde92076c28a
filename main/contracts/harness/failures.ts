import type { ChatErrorName } from '../ipc/error-names.ts';
import { z } from 'zod';
import {
  CONNECTOR_NOT_READY_MESSAGE,
  ENGINE_LOCKED_MESSAGE,
  MODEL_NOT_READY_MESSAGE,
  PLAN_UNAVAILABLE_MESSAGE,
  PLAN_UNSUPPORTED_MESSAGE,
  PROJECT_FOLDER_MISSING_MESSAGE,
  SKILL_NOT_READY_MESSAGE,
} from '../ipc/chat-refusals.ts';
import { OBSTACLE_MESSAGES } from '../product/local-obstacles.ts';

/** Every failure of the harness, with the only text that it ever shows. */
const HARNESS_FAILURES = {
  prompt_not_admitted: 'Your message was not sent. Please try again.',
  cancel_failed: 'The local execution could not be cancelled.',
  conflict: 'The local harness state changed before this operation completed.',
  connector_not_ready: CONNECTOR_NOT_READY_MESSAGE,
  engine_locked: ENGINE_LOCKED_MESSAGE,
  harness_unavailable: 'The local AI harness is unavailable.',
  plan_unavailable: PLAN_UNAVAILABLE_MESSAGE,
  plan_unsupported: PLAN_UNSUPPORTED_MESSAGE,
  invalid_boundary_data: 'The local AI harness returned invalid boundary data.',
  model_not_ready: MODEL_NOT_READY_MESSAGE,
  not_found: 'The requested local harness item was not found.',
  project_folder_missing: PROJECT_FOLDER_MISSING_MESSAGE,
  permission_denied: 'This local harness operation is not permitted.',
  runtime_rotated: 'The governed local runtime configuration changed.',
  runtime_incompatible: 'The installed OpenCode runtime is incompatible with this application.',
  skill_not_ready: SKILL_NOT_READY_MESSAGE,
  storage_full: OBSTACLE_MESSAGES.storage_full,
  session_creation_pending: 'This chat is still being created. Please try again shortly.',
} as const;
export type HarnessErrorCode = keyof typeof HARNESS_FAILURES;

/** A failure of the harness. Its cause goes to the failure observer, never along with it. */
export class OpenCodeHarnessError extends Error {
  readonly #code: HarnessErrorCode;
  readonly #correlationId: string;

  constructor(code: HarnessErrorCode, correlationId: string = crypto.randomUUID()) {
    super(HARNESS_FAILURES[code]);
    this.#code = code;
    this.#correlationId = correlationId;
    // Whoever prints this prints no place in the program.
    this.stack = `${this.name}: ${this.message}`;
  }

  override get name(): string {
    return 'OpenCodeHarnessError' satisfies ChatErrorName;
  }

  get code(): HarnessErrorCode {
    return this.#code;
  }

  /** Finds the failure in the diagnostics. */
  get correlationId(): string {
    return this.#correlationId;
  }
}

type TransportErrorCode =
  | 'conflict'
  | 'invalid_response'
  | 'not_found'
  | 'prompt_not_admitted'
  | 'storage_full'
  | 'unauthorized'
  | 'unavailable';

/** A failure of the transport between harness and engine. */
export class OpenCodeTransportError extends Error {
  readonly code: TransportErrorCode;
  readonly correlationId: string;

  constructor(code: TransportErrorCode, correlationId: string = crypto.randomUUID()) {
    super('OpenCode transport operation failed.');
    this.name = 'OpenCodeTransportError' satisfies ChatErrorName;
    this.code = code;
    this.correlationId = correlationId;
  }
}

/** The run was stopped, but the questions that it left open could not be rejected. */
export class OpenCodeInterruptCleanupError extends OpenCodeTransportError {
  constructor({ code, correlationId }: OpenCodeTransportError) {
    super(code, correlationId);
    this.name = 'OpenCodeInterruptCleanupError';
  }
}

const HARNESS_CODES: Readonly<Record<TransportErrorCode, HarnessErrorCode>> = {
  conflict: 'conflict',
  invalid_response: 'harness_unavailable',
  not_found: 'not_found',
  prompt_not_admitted: 'prompt_not_admitted',
  storage_full: 'storage_full',
  unauthorized: 'permission_denied',
  unavailable: 'harness_unavailable',
};

export function toOpenCodeHarnessError(error: unknown): OpenCodeHarnessError {
  if (error instanceof OpenCodeHarnessError) return error;
  if (error instanceof z.core.$ZodError) return new OpenCodeHarnessError('invalid_boundary_data');
  if (error instanceof OpenCodeTransportError) {
    return new OpenCodeHarnessError(HARNESS_CODES[error.code], error.correlationId);
  }
  return new OpenCodeHarnessError('harness_unavailable');
}

export type FailureObserver = (operation: string, error: unknown) => void;

/** Tells the observer, if there is one, and shields the operation from it. */
export function observeOpenCodeFailure(
  observer: FailureObserver | undefined,
  operation: string,
  error: unknown,
): void {
  try {
    observer?.(operation, error);
  } catch {
    // The observer's own fault.
  }
}
