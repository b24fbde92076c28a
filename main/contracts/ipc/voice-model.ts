/*
 * Checks a status report on the voice model in two steps: a strict record reader tests each field
 * alone, then the exported parser compares the two byte counts.
 */
import { choice, flag, invalid, strictRecord, wholeNumber } from '../values/strict-records.ts';

const STATUS = 'voice model status';
const MAX_MODEL_BYTES = 600 * 1024 * 1024;

const VOICE_MODEL_STATES = [
  'not-downloaded',
  'downloading',
  'verifying',
  'loading',
  'ready',
  'paused',
  'error',
] as const;
const VOICE_MODEL_FAILURES = [
  'none',
  'download',
  'integrity',
  'disk-space',
  'unconfigured',
  'runtime',
] as const;

const readSnapshot = strictRecord(STATUS, {
  /** Grows with every change. */
  revision: wholeNumber(STATUS),
  state: choice(STATUS, VOICE_MODEL_STATES),
  downloadedBytes: wholeNumber(STATUS),
  totalBytes: wholeNumber(STATUS, 1, MAX_MODEL_BYTES),
  failure: choice(STATUS, VOICE_MODEL_FAILURES),
  /** A transcription is using the model now. */
  inUse: flag(STATUS),
});
export type VoiceModelSnapshot = ReturnType<typeof readSnapshot>;

export function parseVoiceModelSnapshot(value: unknown): VoiceModelSnapshot {
  const snapshot = readSnapshot(value);
  // A field reader cannot see its neighbour, so this waits until both are known to be whole
  // numbers. Equal counts pass: 500 of 500 is accepted, 501 of 500 is refused.
  if (snapshot.downloadedBytes > snapshot.totalBytes) throw invalid(STATUS);
  return snapshot;
}
