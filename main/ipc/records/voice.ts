/*
 * Parses the requests to transcribe a recording and to cancel a transcription. Both read
 * `requestId` with the same parser, so an id accepted by one is accepted by the other.
 */
import { optional } from './contract.ts';
import { DesktopContractError, desktopRequest, parseOpaqueId, parseVoiceLanguage } from './fields.ts';
import { MAX_LOCAL_VOICE_AUDIO_BYTES, MIN_LOCAL_VOICE_AUDIO_BYTES } from './limits.ts';

/** Copies the recording, so that the sender cannot change it while it is read. */
function parsePcmWav(value: unknown): Uint8Array<ArrayBuffer> {
  if (!(value instanceof Uint8Array)) {
    throw new DesktopContractError('Local voice audio must be a byte array');
  }
  // Both bounds are inclusive, and they are checked before the copy so that an oversized recording
  // is not duplicated first.
  if (value.byteLength < MIN_LOCAL_VOICE_AUDIO_BYTES || value.byteLength > MAX_LOCAL_VOICE_AUDIO_BYTES) {
    throw new DesktopContractError('Local voice audio exceeds its byte bound');
  }
  // The copy has an `ArrayBuffer` of its own, even when the input is a view into a larger or
  // shared buffer.
  return new Uint8Array(value);
}

export const parseTranscribeLocalVoiceRequest = desktopRequest({
  pcmWav: parsePcmWav,
  language: optional(parseVoiceLanguage),
  requestId: parseOpaqueId,
});
export type TranscribeLocalVoiceRequest = ReturnType<typeof parseTranscribeLocalVoiceRequest>;

export const parseCancelLocalVoiceRequest = desktopRequest({ requestId: parseOpaqueId });
