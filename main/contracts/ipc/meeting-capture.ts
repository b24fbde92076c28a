import { MEETING_SOURCES, type MeetingSource } from '../meetings/records.ts';
import { nullable } from '../values/field-kit.ts';
import { boundedText, choice, flag, invalid, wholeNumber } from '../values/strict-records.ts';
import { absentAs, type Fields } from '../values/record-reader.ts';
import { openRecord } from './open-record.ts';
import { variantReader } from '../values/variant-reader.ts';

// The page captures the sound of a meeting: the main process controls it and receives the audio.

/** Two seconds of sound: 16-bit samples, 16,000 a second. */
export const MAX_MEETING_CHUNK_SAMPLES = 32_000;
/** Four hours of sound. */
export const MAX_MEETING_JOIN_OFFSET_SAMPLES = 230_400_000;

const BYTES_PER_SAMPLE = 2;
const COMMAND = 'meeting capture command';
const CHUNK = 'meeting audio chunk';
const REPORT = 'meeting capture report';

function meetingId(what: string) {
  return { meetingId: boundedText(what, 64, 1, /^[\w-]+$/) };
}

const openRecords = (what: string) => (fields: Fields) => openRecord(what, fields);

const command = meetingId(COMMAND);
export const parseMeetingCaptureCommand = variantReader(
  {
    /** Null names the system's own microphone. */
    start: { ...command, microphoneId: nullable(boundedText(COMMAND, Infinity)) },
    pause: command,
    resume: command,
    stop: command,
  },
  openRecords(COMMAND),
  () => invalid(COMMAND),
);
export type MeetingCaptureCommand = ReturnType<typeof parseMeetingCaptureCommand>;

/** A piece of one source's audio. The pieces of a source are numbered from 0 without a gap. */
export const parseMeetingCaptureChunk = openRecord(CHUNK, {
  ...meetingId(CHUNK),
  source: choice(CHUNK, MEETING_SOURCES),
  sequence: wholeNumber(CHUNK),
  pcm: (value) => {
    const fits =
      value instanceof Uint8Array &&
      value.byteLength > 0 &&
      value.byteLength % BYTES_PER_SAMPLE === 0 &&
      value.byteLength <= MAX_MEETING_CHUNK_SAMPLES * BYTES_PER_SAMPLE;
    if (!fits) throw invalid(CHUNK);
    return value;
  },
  /** How loud it is, from 0 to 1. */
  level: (value) => {
    if (typeof value !== 'number' || !Number.isFinite(value)) throw invalid(CHUNK);
    return Math.min(1, Math.max(0, value));
  },
});
export type MeetingCaptureChunk = ReturnType<typeof parseMeetingCaptureChunk>;

const report = meetingId(REPORT);
const source = { ...report, source: choice(REPORT, MEETING_SOURCES) };
const offsetSamples = wholeNumber(REPORT, 0, MAX_MEETING_JOIN_OFFSET_SAMPLES);
const sources = absentAs<readonly MeetingSource[]>([], (value) => {
  if (!Array.isArray(value) || value.length > MEETING_SOURCES.length) throw invalid(REPORT);
  return [...new Set(value.map(choice(REPORT, MEETING_SOURCES)))];
});
const readReport = variantReader(
  {
    /** `missing` sources are not captured, `denied` ones because the system refuses; `waiting` ones still start. */
    started: { ...report, missing: sources, denied: sources, waiting: sources },
    failed: {
      ...report,
      reason: choice(REPORT, ['microphone_denied', 'system_audio_denied', 'capture_failed']),
    },
    joined: { ...source, offsetSamples },
    join_failed: { ...source, denied: flag(REPORT) },
    interrupted: source,
    restored: { ...source, offsetSamples },
    stopped: report,
    ended: source,
  },
  openRecords(REPORT),
  () => invalid(REPORT),
);
export type MeetingCaptureReport = ReturnType<typeof readReport>;

export function parseMeetingCaptureReport(value: unknown): MeetingCaptureReport {
  const said = readReport(value);
  if (said.kind === 'started') {
    const { missing, denied, waiting } = said;
    const lost = [...missing, ...waiting];
    // One source must record, or there is no recording.
    if (lost.length >= MEETING_SOURCES.length || !denied.every((one) => missing.includes(one))) {
      throw invalid(REPORT);
    }
  }
  return said;
}
