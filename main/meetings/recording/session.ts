/*
 * Lines up two streams of numbered chunks by sample count and hands them to their sinks, with
 * silence where audio is absent. Each source has a track, whose status decides whether chunks are
 * taken and which source counts as the call. Loud chunks, pauses and call changes go on to
 * `EndQuestion`, which runs the quiet timers, while the session itself times only the total
 * length. It does not close itself: the owner hears `onAutoStop` and has to call `close`, after
 * which the state is idle and chunks are refused.
 */
import {
  MAX_MEETING_CHUNK_SAMPLES,
  MAX_MEETING_JOIN_OFFSET_SAMPLES,
  type MeetingCaptureChunk,
} from '../../contracts/ipc/meeting-capture.ts';
import { BYTES_PER_SAMPLE, SPEECH_SAMPLE_RATE } from '../../contracts/media/wav.ts';
import {
  MEETING_SOURCES,
  type MeetingRecord,
  type MeetingSource,
  type RecordingState,
} from '../../contracts/meetings/records.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { MeetingAudioSink } from './audio-files.ts';
import { EndQuestion } from './end-question.ts';

/** A chunk at least this loud carries sound. */
const MEETING_SOUND_LEVEL = 0.02;
/**
 * Four hours.
 */
const MEETING_MAX_DURATION_MS = 14_400_000;
const LEVEL_STEPS = 20;
/**
 * Sinks are given views of this one shared block, so they must not write into it.
 */
const SILENCE = new Uint8Array(MAX_MEETING_CHUNK_SAMPLES * BYTES_PER_SAMPLE);

type AutoStopReason = 'silence' | 'call_ended' | 'max_duration';

interface SessionOptions {
  readonly meeting: Pick<MeetingRecord, 'id' | 'eventId' | 'title' | 'startedAt'>;
  readonly sinks: Readonly<Record<MeetingSource, MeetingAudioSink>>;
  readonly now: Clock;
  readonly scheduler: Scheduler;
  readonly onAutoStop: (reason: AutoStopReason) => void;
  readonly onQuiet: (quiet: boolean, stopsAtMs: number | null) => void;
  readonly onChange: () => void;
  readonly onChunksLost: (source: MeetingSource) => void;
}

/**
 * A waiting source turns to recording or missing, and a recording one can be interrupted and
 * restored. `#move` has no way out of missing.
 */
interface Track {
  readonly sink: MeetingAudioSink;
  status: 'recording' | 'waiting' | 'missing' | 'interrupted';
  /**
   * A higher number means that chunks were lost, a lower one is refused.
   */
  nextSequence: number;
  /** Silence included. */
  samples: number;
  level: number;
}

/** One live recording: writes both sources on one timeline, and tells when it should end. */
export class MeetingRecordingSession {
  readonly meetingId: string;
  readonly #options: SessionOptions;
  readonly #tracks: Readonly<Record<MeetingSource, Track>>;
  readonly #question: EndQuestion;
  readonly #cancelLimit: () => void;
  #title: string;
  #phase: 'recording' | 'paused' | 'closed' = 'recording';

  constructor(options: SessionOptions) {
    const { meeting, now, scheduler, sinks } = options;
    this.meetingId = meeting.id;
    this.#options = options;
    this.#title = meeting.title;
    this.#tracks = { you: newTrack(sinks.you), meeting: newTrack(sinks.meeting) };
    this.#question = new EndQuestion(options);
    // Counted from the meeting's start, not from this object's: a recording continued after one
    // hour has three left, and one past the limit is told to stop at once.
    const remainingMs = Date.parse(meeting.startedAt) + MEETING_MAX_DURATION_MS - now();
    this.#cancelLimit = scheduler.schedule(Math.max(0, remainingMs), () =>
      options.onAutoStop('max_duration'),
    );
  }

  get paused(): boolean {
    return this.#phase === 'paused';
  }

  get waiting(): MeetingSource[] {
    return this.#sourcesThatAre('waiting');
  }

  /** The page is about to open a source, for the first time or again. */
  get isOpening(): boolean {
    return this.waiting.length > 0 || this.#sourcesThatAre('interrupted').length > 0;
  }

  get failure(): Error | null {
    // If both sinks have failed, the one for "you" is reported.
    return this.#tracks.you.sink.failure ?? this.#tracks.meeting.sink.failure;
  }

  samples(source: MeetingSource): number {
    return this.#tracks[source].samples;
  }

  state(): RecordingState {
    if (this.#phase === 'closed') return { kind: 'idle' };
    const { you, meeting } = this.#tracks;
    const { eventId, startedAt } = this.#options.meeting;
    // Elapsed time is taken from the longer track, so it follows the audio received, padding
    // included, and not the clock.
    return {
      kind: this.#phase,
      meetingId: this.meetingId,
      eventId,
      missing: this.#sourcesThatAre('missing'),
      waiting: this.waiting,
      title: this.#title,
      startedAt,
      elapsedSeconds: Math.floor(Math.max(you.samples, meeting.samples) / SPEECH_SAMPLE_RATE),
      levels: { you: roundLevel(you.level), meeting: roundLevel(meeting.level) },
    };
  }

  /** False when the chunk is refused. */
  accept({ meetingId, source, sequence, pcm, level }: MeetingCaptureChunk): boolean {
    const track = this.#tracks[source];
    // A waiting source has no place on the timeline until `join` gives its offset. Chunks of an
    // interrupted or missing source are still taken.
    if (this.#phase === 'closed' || meetingId !== this.meetingId || track.status === 'waiting') return false;
    const samples = pcm.byteLength / BYTES_PER_SAMPLE;
    // With 5 expected, number 7 means 2 lost. At 1600 samples in this chunk, 3200 samples of
    // silence go in first, as the lost chunks are taken to be of the same length.
    const lost = sequence - track.nextSequence;
    if (lost < 0) return false;
    if (lost > 0) {
      // Silence stands in for the lost chunks, so that the two sources stay in step.
      const offset = track.samples + lost * samples;
      // Refused before anything changes, so one wild sequence number cannot queue a huge stretch
      // of silence.
      if (offset > MAX_MEETING_JOIN_OFFSET_SAMPLES) return false;
      fillWithSilence(track, offset);
      this.#options.onChunksLost(source);
    }
    track.nextSequence = sequence + 1;
    track.sink.append(pcm);
    track.samples += samples;
    // Audio that arrives during a pause is still written; only the meter shows nothing.
    track.level = this.paused ? 0 : level;
    // This takes the chunk's own level, but a paused question ignores the sound anyway.
    if (level >= MEETING_SOUND_LEVEL) this.#question.heardSound(source === this.#callSource());
    this.#options.onChange();
    return true;
  }

  pause(): void {
    if (this.#phase !== 'recording') return;
    this.#phase = 'paused';
    for (const track of Object.values(this.#tracks)) track.level = 0;
    this.#question.suspend();
    this.#options.onChange();
  }

  resume(): void {
    if (this.#phase !== 'paused') return;
    this.#phase = 'recording';
    // The quiet periods begin again from now, so the pause does not count as silence.
    this.#question.resume();
    this.#options.onChange();
  }

  keepRecording(): void {
    // This also forgets that the call has ended, so the ordinary quiet periods decide again.
    this.#question.startOver();
  }

  callEnded(): void {
    this.#question.callEnded();
  }

  callResumed(): void {
    this.#question.callResumed();
  }

  retitle(title: string): void {
    this.#title = title;
    this.#options.onChange();
  }

  /** How the capture started. */
  setSources(missing: readonly MeetingSource[], waiting: readonly MeetingSource[]): void {
    // Missing is applied last and wins for a source named in both lists.
    for (const source of waiting) this.#tracks[source].status = 'waiting';
    for (const source of missing) this.#tracks[source].status = 'missing';
    this.#options.onChange();
  }

  // These four return false when the source is not in the state that they start from.

  join(source: MeetingSource, offsetSamples: number): boolean {
    // The offset is a position on the timeline, not a length: an empty track joining at 32000 gets
    // 32000 samples of silence, and a track already past it gets none.
    return this.#move(source, 'waiting', 'recording', offsetSamples);
  }

  joinFailed(source: MeetingSource): boolean {
    return this.#move(source, 'waiting', 'missing');
  }

  interrupt(source: MeetingSource): boolean {
    // No silence is written yet, since the length of the gap is known only when `restore` brings
    // the offset.
    return this.#move(source, 'recording', 'interrupted');
  }

  restore(source: MeetingSource, offsetSamples: number): boolean {
    return this.#move(source, 'interrupted', 'recording', offsetSamples);
  }

  /** The source is gone for good. False when that leaves nothing to record. */
  lose(source: MeetingSource): boolean {
    // Unlike the four moves above, this works from any status.
    this.#tracks[source].status = 'missing';
    this.#tracks[source].level = 0;
    this.#options.onChange();
    // A source that is waiting or interrupted may still deliver, so it counts as something to
    // record.
    return this.#sourcesThatAre('missing').length < MEETING_SOURCES.length;
  }

  async flushed(): Promise<void> {
    // Write errors do not surface here; they have to be read from `failure`.
    await Promise.all(Object.values(this.#tracks).map(({ sink }) => sink.flushed()));
  }

  /** Closes both files whatever the other does, then rejects with the first failure. */
  async close(): Promise<void> {
    if (this.#phase === 'closed') return;
    // Set before the first await, so chunks are refused while the sinks close and a second call
    // returns at once without waiting for the first.
    this.#phase = 'closed';
    this.#question.suspend();
    this.#cancelLimit();
    const results = await Promise.allSettled(Object.values(this.#tracks).map(({ sink }) => sink.close()));
    // First in track order, "you" before "meeting", not first in time.
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  }

  #move(source: MeetingSource, from: Track['status'], to: Track['status'], offsetSamples = 0): boolean {
    const track = this.#tracks[source];
    if (this.#phase === 'closed' || track.status !== from) return false;
    fillWithSilence(track, offsetSamples);
    track.status = to;
    track.level = 0;
    this.#options.onChange();
    return true;
  }

  /** Without the computer's audio, the call is heard through the microphone. */
  #callSource(): MeetingSource {
    const { status } = this.#tracks.meeting;
    // An interruption is not enough to switch over: the member's own voice would then pass for the
    // call and could withdraw the question.
    return status === 'missing' || status === 'waiting' ? 'you' : 'meeting';
  }

  #sourcesThatAre(status: Track['status']): MeetingSource[] {
    return MEETING_SOURCES.filter((source) => this.#tracks[source].status === status);
  }
}

function newTrack(sink: MeetingAudioSink): Track {
  // An existing file continues where it ends, half a sample not counted, while chunk numbers start
  // from 0 again.
  const samples = Math.floor(sink.bytes / BYTES_PER_SAMPLE);
  return { sink, status: 'recording', nextSequence: 0, samples, level: 0 };
}

function fillWithSilence(track: Track, offsetSamples: number): void {
  while (track.samples < offsetSamples) {
    // Capped at what `SILENCE` holds: a longer view would be cut short while `samples` grew by the
    // full amount, and the tracks would drift apart.
    const samples = Math.min(MAX_MEETING_CHUNK_SAMPLES, offsetSamples - track.samples);
    track.sink.append(SILENCE.subarray(0, samples * BYTES_PER_SAMPLE));
    track.samples += samples;
  }
}

/** Coarse steps, so that most chunks change nothing that listeners hear. */
function roundLevel(level: number): number {
  // Steps of 0.05: levels 0.51 and 0.52 both give 0.5.
  return Math.round(level * LEVEL_STEPS) / LEVEL_STEPS;
}
