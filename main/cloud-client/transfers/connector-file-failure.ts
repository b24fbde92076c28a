/**
 * Describes why a tool call could not send files, in a form an agent can act on. Each failure
 * joins a fixed code, a message saying what happened and a recovery text saying what to do next.
 * The fileProblem builders create failures about one file, and connectorFileFailureResult turns a
 * failure into a tool result.
 */
type ConnectorFileFailureCode =
  | 'invalid_folder'
  | 'folder_not_found'
  | 'file_sending_unavailable'
  | 'file_not_found'
  | 'file_not_allowed'
  | 'invalid_file_source'
  | 'too_many_files'
  | 'file_too_large'
  | 'file_upload_failed'
  | 'file_changed_during_upload';

/** Why a tool call could not take its files along. An agent reads the message, and what to do next. */
export class ConnectorFileFailure extends Error {
  override readonly name = 'ConnectorFileFailure';
  readonly code: ConnectorFileFailureCode;
  readonly recovery: string;

  constructor(code: ConnectorFileFailureCode, message: string, recovery: string, cause?: unknown) {
    // Passing undefined rather than an object with an undefined cause keeps the error from getting
    // an empty cause property of its own.
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    this.recovery = recovery;
  }
}

/** The failure as the tool's own result. */
export function connectorFileFailureResult({ code, message, recovery }: ConnectorFileFailure) {
  // The cause is left out, so the underlying error does not reach the agent.
  return { isError: true, content: [], error: { code, message, recovery } } as const;
}

/**
 * Adds the closing sentence itself, so the advice must be a complete sentence: "Send a regular
 * file." becomes "Send a regular file. Nothing was sent."
 */
const notAllowed = (message: string, advice: string, cause?: unknown) =>
  new ConnectorFileFailure('file_not_allowed', message, `${advice} Nothing was sent.`, cause);

/** Failures of a single file. `shown` is its path or name as a JSON text, so that nothing in it reads as a sentence. */
export const fileProblem = {
  missing: (shown: string, cause: unknown) =>
    new ConnectorFileFailure(
      'file_not_found',
      `${shown} does not exist.`,
      "Check the path, for example by listing its folder, and retry with the file's exact absolute path. Nothing was sent.",
      cause,
    ),
  // The cause is optional, so a link can be reported from a plain finding as well as from a caught
  // error.
  link: (shown: string, cause?: unknown) =>
    notAllowed(`${shown} is a link.`, "Send the file it points to by that file's own path.", cause),
  folder: (shown: string) =>
    notAllowed(`${shown} is a folder.`, "Name each file to send; folders can't be sent."),
  noFile: (shown: string) => notAllowed(`${shown} is not a regular file.`, 'Send a regular file.'),
  otherChat: (shown: string) =>
    notAllowed(
      `${shown} belongs to another chat's temporary files.`,
      'Send a file from this chat, the project folder or another ordinary folder.',
    ),
  unreadable: (shown: string, cause: unknown) =>
    notAllowed(
      `Ostrel can't read ${shown}.`,
      "Check that the file exists and that this computer's account may open it.",
      cause,
    ),
  // The recovery points to the "name" argument, since the file itself may be fine and just lack a
  // name to send it under.
  noName: (shown: string) =>
    new ConnectorFileFailure(
      'invalid_file_source',
      `${shown} has no usable file name.`,
      'Give it one with "name", for example "Report.pdf". Nothing was sent.',
    ),
  // The advice comes from the caller, while code and message stay the same for each failed upload.
  notUploaded: (shown: string, advice: string, cause?: unknown) =>
    new ConnectorFileFailure(
      'file_upload_failed',
      `${shown} could not be uploaded.`,
      `${advice} Nothing was sent.`,
      cause,
    ),
  // Has a code of its own, apart from a failed upload, because here waiting for the file to settle
  // is the remedy.
  changed: (shown: string, cause?: unknown) =>
    new ConnectorFileFailure(
      'file_changed_during_upload',
      `${shown} changed while Ostrel was sending it.`,
      'Wait until the file is saved and no longer changing, then retry. Nothing was sent.',
      cause,
    ),
};
