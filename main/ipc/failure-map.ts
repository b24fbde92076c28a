/*
 * Turns any thrown value into a failure envelope that holds a code and a sentence fit for the
 * window. The error's `name` picks a row in a fixed table, and its `code` may pick a more exact
 * answer within that row. Error texts are not passed on, except for the refusal of a too large
 * file, which is cut to the permitted length. Last, a local obstacle such as a full disk replaces
 * the sentence but leaves the code as it was.
 */
import { PICKER_FAILURES } from '../contracts/ipc/attachments.ts';
import type { ArtifactPreviewServiceError } from '../contracts/ipc/artifact-preview.ts';
import type { WindowErrorName } from '../contracts/ipc/error-names.ts';
import { OBSTACLE_MESSAGES } from '../contracts/product/local-obstacles.ts';
import { cutText } from '../contracts/values/text.ts';
import {
  ipcFailure,
  MAX_IPC_MESSAGE_LENGTH,
  type IpcErrorCode,
  type IpcFailure,
} from '../contracts/ipc/envelope.ts';
import type { DesktopOpenCodeRuntimeError } from '../engine/runtime.ts';
import type { DesktopPrivateHarnessApplicationError } from '../harness-state/application.ts';
import type { DesktopNativeResourcePickerError } from '../harness-state/attachments.ts';
import { localObstacle } from '../local-data/runtime.ts';
import type { LocalVoiceControllerError } from '../voice/controller.ts';

export class UntrustedIpcSenderError extends Error {
  /**
   * The table is looked up by this name, so it must match a key of `FAILURES`; `satisfies` makes
   * the compiler check that it is a known window error name.
   */
  override readonly name = 'UntrustedIpcSenderError' satisfies WindowErrorName;

  constructor() {
    super('Desktop IPC sender was not trusted');
  }
}

/** A service answered a product request with a value that breaks the contract. */
export class InvalidProductResponseError extends Error {
  override readonly name = 'InvalidProductResponseError' satisfies WindowErrorName;

  /**
   * Takes `options` so that the original error can travel along as `cause`.
   */
  constructor(options?: ErrorOptions) {
    super('Desktop product response did not satisfy its contract', options);
  }
}

/**
 * The order matters, because answers are spread straight into the arguments of `ipcFailure`.
 */
type Answer = readonly [code: IpcErrorCode, message: string];
interface FailureRow<Code extends string = string> {
  readonly otherwise: Answer;
  /**
   * Codes may be left out here; those without an entry get `otherwise`.
   */
  readonly byCode?: Readonly<Partial<Record<Code, Answer>>>;
}

/** Their code tells more than their name. */
type CodedError =
  | ArtifactPreviewServiceError
  | DesktopNativeResourcePickerError
  | DesktopOpenCodeRuntimeError
  | DesktopPrivateHarnessApplicationError
  | LocalVoiceControllerError;
/**
 * Requires a row for each window error name but the too large file, so a new name does not compile
 * until it has an answer. `byCode` is accepted only for the errors in `CodedError`, and only with
 * codes that the error in question declares.
 */
type FailureRows = {
  readonly [Name in Exclude<WindowErrorName, typeof TOO_LARGE>]: Name extends CodedError['name']
    ? FailureRow<Extract<CodedError, { readonly name: Name }>['code']>
    : Pick<FailureRow, 'otherwise'>;
};

const UNKNOWN: Answer = ['internal-error', 'The desktop operation could not be completed.'];

/** The one message that is not fixed: it names the member's own file and its limit. */
const TOO_LARGE = 'ChatAttachmentTooLargeError' satisfies WindowErrorName;

/** What the window is told of all other errors. */
const FAILURES: FailureRows = {
  DesktopContractError: { otherwise: ['invalid-request', 'The desktop request was invalid.'] },
  UntrustedIpcSenderError: { otherwise: ['not-authorized', 'The desktop request was not authorized.'] },
  InvalidProductResponseError: {
    otherwise: ['invalid-response', 'The product service returned an invalid response.'],
  },
  ProductContractError: { otherwise: ['invalid-request', 'The product request was invalid.'] },
  DesktopPrivateHarnessApplicationError: {
    otherwise: ['not-ready', 'Local chat state is unavailable.'],
    byCode: {
      conflict: ['conflict', 'Local chat state changed.'],
      not_authorized: ['not-authorized', 'Local chat state was not authorized.'],
      not_found: ['not-found', 'Local chat state was not found.'],
    },
  },
  PreviewUnavailableError: { otherwise: ['preview-unavailable', 'Interactive preview is not available.'] },
  ArtifactPreviewServiceError: {
    otherwise: ['preview-unavailable', 'The artifact preview is not available.'],
    byCode: {
      missing: ['not-found', 'The linked file could not be found.'],
      changed: ['conflict', 'The file changed outside the editor.'],
      'open-failed': ['preview-failed', 'The artifact could not be opened in its default application.'],
    },
  },
  DesktopNativeResourcePickerError: {
    otherwise: ['not-ready', PICKER_FAILURES.selection],
    byCode: {
      not_authenticated: ['not-authorized', 'Select an organization before choosing resources.'],
    },
  },
  DesktopNativeDialogError: {
    otherwise: ['not-ready', PICKER_FAILURES.dialog],
  },
  DesktopOpenCodeRuntimeError: {
    otherwise: ['harness-unavailable', 'The local AI harness is unavailable.'],
    byCode: {
      'runtime-incompatible': ['runtime-incompatible', 'The local AI harness is incompatible.'],
    },
  },
  LocalVoiceControllerError: {
    otherwise: ['transcription-failed', 'Local transcription failed.'],
    byCode: {
      busy: ['conflict', 'A local transcription is already running.'],
      unavailable: ['voice-unavailable', 'Local voice input is unavailable.'],
      cancelled: ['cancel-failed', 'Local transcription was cancelled.'],
    },
  },
};

/** Turns whatever a handler threw into the answer for the window; it never fails. */
export function mapIpcFailure(error: unknown): IpcFailure {
  const failure = failureFor(error);
  // Looks at the original error, since the envelope no longer carries its cause.
  const obstacle = localObstacle(error);
  // For example, a `DesktopPrivateHarnessApplicationError` caused by `ENOSPC` keeps `not-ready`
  // but says that there is no space left on the disk.
  return obstacle ? ipcFailure(failure.error.code, OBSTACLE_MESSAGES[obstacle]) : failure;
}

function failureFor(error: unknown): IpcFailure {
  // Anything can be thrown, such as a string, and only an `Error` is asked for its name.
  if (!(error instanceof Error)) return ipcFailure(...UNKNOWN);
  // Has to come before the table lookup: this name has no row and would otherwise end as
  // `UNKNOWN`.
  if (error.name === TOO_LARGE) {
    return ipcFailure('invalid-request', cutText(error.message, MAX_IPC_MESSAGE_LENGTH));
  }
  // An own-property check, because an error named `constructor` would otherwise find the member
  // that every object inherits.
  if (!Object.hasOwn(FAILURES, error.name)) return ipcFailure(...UNKNOWN);
  // The check above makes the cast hold. The wider `FailureRow` type lets `byCode` be read with
  // any string.
  const row: FailureRow = FAILURES[error.name as keyof FailureRows];
  // Kept as `unknown`, since errors from elsewhere may carry a code that is not a string.
  const code: unknown = 'code' in error ? error.code : undefined;
  // With `ArtifactPreviewServiceError`, the code `changed` gives `conflict`, while an unlisted
  // code leaves `answer` undefined and the row's `preview-unavailable` is used. The own-property
  // check keeps a code like `toString` from returning an inherited function.
  const answer =
    typeof code === 'string' && row.byCode && Object.hasOwn(row.byCode, code) ? row.byCode[code] : undefined;
  return ipcFailure(...(answer ?? row.otherwise));
}
