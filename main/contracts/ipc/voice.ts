/*
 * Defines the messages of local transcription: the request with its recording, the cancellation,
 * the runtime status and the resulting text. Request, cancellation and result each carry a request
 * id read by the same parser, so they can be matched. The status is accepted for one exact model
 * and runtime version.
 */
import { optional } from '../values/record-reader.ts';
import {
  DesktopContractError,
  desktopRequest,
  parseFlag,
  parseOpaqueId,
  parsePossiblyEmptyBoundedString,
  parseVoiceLanguage,
} from './fields.ts';
import { MAX_LOCAL_VOICE_AUDIO_BYTES, MIN_LOCAL_VOICE_AUDIO_BYTES } from './limits.ts';
import { parseReasonCode } from './moments.ts';

export const LOCAL_VOICE_MODEL_ID = 'whisper-large-v3-turbo-q5_0';
export const LOCAL_VOICE_RUNTIME_VERSION = 'whisper.cpp v1.8.6';

/** Copies the recording, so that the sender cannot change it while it is read. */
function parsePcmWav(value: unknown): Uint8Array<ArrayBuffer> {
  if (!(value instanceof Uint8Array)) {
    throw new DesktopContractError('Local voice audio must be a byte array');
  }
  // Measured before the copy, so an oversized recording costs no second allocation. A length equal
  // to either limit passes.
  if (value.byteLength < MIN_LOCAL_VOICE_AUDIO_BYTES || value.byteLength > MAX_LOCAL_VOICE_AUDIO_BYTES) {
    throw new DesktopContractError('Local voice audio exceeds its byte bound');
  }
  // Building from a typed array copies its elements into a new buffer, even when the input is a
  // view on part of a larger one.
  return new Uint8Array(value);
}

export const parseTranscribeLocalVoiceRequest = desktopRequest({
  pcmWav: parsePcmWav,
  language: optional(parseVoiceLanguage),
  requestId: parseOpaqueId,
});
export type TranscribeLocalVoiceRequest = ReturnType<typeof parseTranscribeLocalVoiceRequest>;

export const parseCancelLocalVoiceRequest = desktopRequest({ requestId: parseOpaqueId });

const MAX_TRANSCRIPT_LENGTH = 512 * 1024;

/**
 * Makes a field reader that accepts a single text. The const type parameter keeps the literal
 * type, so a parsed status carries the exact model and version in its type.
 */
function exactly<const Text extends string>(expected: Text) {
  return (value: unknown): Text => {
    if (value !== expected) throw new DesktopContractError('Local voice runtime status is incompatible');
    return expected;
  };
}

export const parseLocalVoiceRuntimeStatus = desktopRequest({
  modelId: exactly(LOCAL_VOICE_MODEL_ID),
  runtimeVersion: exactly(LOCAL_VOICE_RUNTIME_VERSION),
  ready: parseFlag,
  reasonCode: optional(parseReasonCode),
});
export type LocalVoiceRuntimeStatus = ReturnType<typeof parseLocalVoiceRuntimeStatus>;

export const parseLocalVoiceTranscription = desktopRequest({
  requestId: parseOpaqueId,
  text: (value) => parsePossiblyEmptyBoundedString(value, 'transcription text', MAX_TRANSCRIPT_LENGTH),
  language: parseVoiceLanguage,
});
export type LocalVoiceTranscription = ReturnType<typeof parseLocalVoiceTranscription>;
