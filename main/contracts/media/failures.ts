/*
 * Gives each foreseen failure of media preparation a code and a fixed text, and carries it between
 * two ends. Code that fails throws a `MediaPreparationError`; `mediaFailureResult` turns a caught
 * value into a plain record that can be sent, and `mediaHttpFailure` makes an error again where
 * only an HTTP status is known. The message table is the one source of the codes: the type, the
 * schema and the texts all come from it.
 */
import { z } from 'zod';
import { MAX_MEDIA_SOURCE_BYTES } from './types.ts';

/** Each way in which preparing a file for a model fails, with what the member and the agent read about it. */
const MEDIA_FAILURE_MESSAGES = {
  invalid_media_request: 'The request to prepare this file was invalid.',
  invalid_media_encoding: 'The content of this file arrived damaged.',
  invalid_media_response: 'The prepared content of this file could not be read.',
  media_response_too_large: 'The prepared content of this file is too large.',
  media_transport_failed: 'The app could not be reached to prepare this file.',
  media_access_denied: 'This chat may not have this file prepared.',
  media_service_unavailable: 'The app could not prepare this file at the moment. Please try again.',
  media_preparation_failed: 'This file could not be prepared for the model.',
  media_source_not_regular: 'This is not an ordinary file, so it cannot be read.',
  media_source_too_large:
    'This file is larger than 50 MB, the most that can be prepared for a model. Split it into smaller files first.',
  conversion_timeout: 'Converting this file took too long.',
  document_extraction_failed: 'The text of this document could not be read.',
  empty_extraction: 'No text was found in this file.',
  native_video_unavailable: 'The chosen model cannot watch videos.',
  whisper_artifacts_unavailable: 'Speech recognition could not be started on this computer.',
  whisper_model_not_installed: 'Speech recognition is not installed. It can be downloaded in Settings.',
  audio_decode_failed: 'The audio of this file could not be decoded.',
  transcription_failed: 'The speech in this file could not be written down.',
} as const;
export type MediaFailureCode = keyof typeof MEDIA_FAILURE_MESSAGES;

/**
 * `z.enum` wants a tuple with at least one member, while `Object.keys` is typed as `string[]`. The
 * cast is true as long as the table is not empty.
 */
export const MediaFailureCodeSchema = z.enum(
  Object.keys(MEDIA_FAILURE_MESSAGES) as [MediaFailureCode, ...MediaFailureCode[]],
);

/**
 * Any detail may be missing, but a key that is present with the value undefined is refused, as is
 * an unknown key.
 */
export const MediaFailureDetailsSchema = z.strictObject({
  actualBytes: z.int().min(0).exactOptional(),
  limitBytes: z.int().min(1).exactOptional(),
  httpStatus: z.int().min(400).max(599).exactOptional(),
  timeoutMs: z.int().min(1).max(2_147_483_647).exactOptional(),
});
type MediaFailureDetails = z.infer<typeof MediaFailureDetailsSchema>;

/**
 * The text depends on the code alone; what is particular to one case belongs in `details` or
 * `cause`.
 */
export class MediaPreparationError extends Error {
  readonly code: MediaFailureCode;
  readonly details: MediaFailureDetails | undefined;

  constructor(code: MediaFailureCode, options: { details?: MediaFailureDetails; cause?: unknown } = {}) {
    // `Error` creates a `cause` property as soon as its options have that key, even for undefined,
    // so the options are passed on only when the caller gave one.
    super(MEDIA_FAILURE_MESSAGES[code], 'cause' in options ? { cause: options.cause } : undefined);
    this.name = 'MediaPreparationError';
    this.code = code;
    this.details = options.details;
  }
}

type MediaFailureResult = {
  readonly kind: 'error';
  readonly code: MediaFailureCode;
  readonly message: string;
  readonly details?: MediaFailureDetails;
};

/** What the other end learns of any failure; the text of an unforeseen one stays here. */
export function mediaFailureResult(error: unknown): MediaFailureResult {
  // Anything else that was thrown, even a value that is no `Error`, is replaced by the general
  // code, and its message and cause are dropped.
  const failure =
    error instanceof MediaPreparationError ? error : new MediaPreparationError('media_preparation_failed');
  const { code, message, details } = failure;
  // Without details the key is left out altogether, because the result schema refuses `details:
  // undefined`.
  return { kind: 'error', code, message, ...(details && { details }) };
}

/** The failure that a refusal of the media endpoint stands for. */
export function mediaHttpFailure(status: number): MediaPreparationError {
  // A status without a case of its own, such as 404 or 500, counts as the service being
  // unavailable.
  const code =
    status === 413
      ? 'media_source_too_large'
      : status === 401 || status === 403
        ? 'media_access_denied'
        : 'media_service_unavailable';
  // The details schema takes a status from 400 to 599 only. A 302 still becomes an error, but
  // without details, so its result stays valid.
  return new MediaPreparationError(
    code,
    status >= 400 && status <= 599 ? { details: { httpStatus: status } } : {},
  );
}

/**
 * A size equal to the limit passes; one byte more throws, with both numbers in the details.
 */
export function assertMediaSourceSize(actualBytes: number): void {
  if (actualBytes <= MAX_MEDIA_SOURCE_BYTES) return;
  const details = { actualBytes, limitBytes: MAX_MEDIA_SOURCE_BYTES };
  throw new MediaPreparationError('media_source_too_large', { details });
}
