/**
 * Wraps each answer of a channel as either a success with a value or a failure with a code and a
 * message, both stamped with the same schema version. Callers tell the two apart by "ok", and
 * parseSchemaVersion in fields.ts refuses any other version number.
 */
export const DESKTOP_IPC_SCHEMA_VERSION = 1;
/** The longest failure message that the window accepts. */
export const MAX_IPC_MESSAGE_LENGTH = 256;

/**
 * Keep the list and its users in step: IpcErrorCode is derived from it, so removing a code breaks
 * the callers that pass it at compile time.
 */
export const IPC_ERROR_CODES = [
  'prompt-not-admitted',
  'connector-not-ready',
  'model-not-ready',
  'skill-not-ready',
  'engine-locked',
  'plan-unavailable',
  'plan-unsupported',
  'project-folder-missing',
  'cancel-failed',
  'conflict',
  'harness-unavailable',
  'invalid-request',
  'invalid-response',
  'not-ready',
  'not-found',
  'not-authorized',
  'preview-unavailable',
  'preview-failed',
  'transcription-failed',
  'voice-unavailable',
  'runtime-incompatible',
  'runtime-rotated',
  'internal-error',
] as const;
export type IpcErrorCode = (typeof IPC_ERROR_CODES)[number];

interface IpcSuccess<Value> {
  readonly schemaVersion: typeof DESKTOP_IPC_SCHEMA_VERSION;
  readonly ok: true;
  readonly value: Value;
}
export interface IpcFailure {
  readonly schemaVersion: typeof DESKTOP_IPC_SCHEMA_VERSION;
  readonly ok: false;
  /** The message is a fixed sentence that a member may read, never the text of a caught error. */
  readonly error: { readonly code: IpcErrorCode; readonly message: string };
}
export type IpcResult<Value> = IpcSuccess<Value> | IpcFailure;

export function ipcSuccess<Value>(value: Value): IpcSuccess<Value> {
  return { schemaVersion: DESKTOP_IPC_SCHEMA_VERSION, ok: true, value };
}

/**
 * Does not measure the message; the caller keeps it within MAX_IPC_MESSAGE_LENGTH.
 */
export function ipcFailure(code: IpcErrorCode, message: string): IpcFailure {
  return { schemaVersion: DESKTOP_IPC_SCHEMA_VERSION, ok: false, error: { code, message } };
}
