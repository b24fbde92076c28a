/*
 * Sends all transcription through one serial queue, so a live pass and a final pass do not work on
 * the same audio at once. Live passes save complete batches during a recording; the final pass
 * goes on after them, merges the lines, drops echoes and hands the meeting over. Both read the
 * saved batches from the store, which is why work can continue after a restart. A single shutdown
 * signal, raised by disposal or by quitting, cuts passes short and silences the diagnostics.
 */
import type { MeetingSource } from '../../contracts/meetings/records.ts';
import { timestamp } from '../../support/clock.ts';
import { isDiskFull } from '../../support/disk-full.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import { deleteMeetingAudio, readMeetingSources } from '../recording/audio-files.ts';
import type { MeetingRecordingSession } from '../recording/session.ts';
import { isBeingRecorded, sameMeetingScope, toRecord, type Meeting } from '../store/meeting.ts';
import {
  MeetingTranscriptionStalledError,
  transcribeMeetingSources,
  type MeetingTranscriptionOptions,
} from '../transcription/batches.ts';
import { dropEchoLines, mergeTranscriptLines } from '../transcription/lines.ts';
import type { MeetingsServiceOptions } from './options.ts';

/**
 * With 3, two passes may stall; the third is told never to stall and skips what it cannot
 * transcribe.
 */
export const MEETING_TRANSCRIPTION_MAX_STALLS = 3;

type PassOptions = Pick<MeetingTranscriptionOptions, 'completeOnly' | 'neverStall' | 'onBatch'>;

/** Turns recorded audio into saved transcripts, one pass at a time. */
export class TranscriptionQueue {
  readonly #options: MeetingsServiceOptions;
  readonly #onListChange: () => void;
  readonly #jobs = new SerialQueue();
  readonly #queued = new Set<string>();
  readonly #disposal = new AbortController();
  readonly #shutdown: AbortSignal;
  /**
   * The session whose live pass is queued but has not begun.
   */
  #waitingLivePass: MeetingRecordingSession | null = null;

  constructor(options: MeetingsServiceOptions, onListChange: () => void) {
    this.#options = options;
    this.#onListChange = onListChange;
    this.#shutdown = anySignal(this.#disposal.signal, options.quitSignal);
  }

  /** The meetings whose final pass is queued or running, in order. */
  get queued(): ReadonlySet<string> {
    return this.#queued;
  }

  enqueue(meetingId: string): void {
    // An id stays in the set until its pass and hand-over are over, so a second request in that
    // time is dropped.
    if (this.#queued.has(meetingId)) return;
    this.#queued.add(meetingId);
    this.#onListChange();
    void this.#jobs.run(async () => {
      // Caught here so that the id leaves the set even after a crash; otherwise the meeting could
      // not be queued again.
      await this.#finalPass(meetingId).catch(() => this.#record('meeting-transcription-job-crashed'));
      this.#queued.delete(meetingId);
      this.#onListChange();
    });
  }

  /** Transcribes the complete batches of the live recording, so that little is left at its end. */
  transcribeLive(session: MeetingRecordingSession): void {
    // A pass that has not begun will cover this batch too.
    if (this.#waitingLivePass === session) return;
    this.#waitingLivePass = session;
    void this.#jobs.run(async () => {
      // Cleared before the work starts, so a batch recorded during this pass queues a new one. The
      // comparison leaves the mark of a newer session in place.
      if (this.#waitingLivePass === session) this.#waitingLivePass = null;
      await this.#livePass(session).catch((error: unknown) => {
        // A live failure is only recorded and counts no stall, since the final pass tries the
        // batch again.
        const isStall = error instanceof MeetingTranscriptionStalledError;
        this.#record(`meeting-live-transcription-${isStall ? 'stalled' : 'failed'}`);
      });
    });
  }

  /** Ends the running pass without counting a stall. */
  dispose(): Promise<void> {
    // Aborting first lets the running pass end early; `idle` then waits until the jobs are
    // through.
    this.#disposal.abort();
    return this.#jobs.idle();
  }

  async #livePass(session: MeetingRecordingSession): Promise<void> {
    const { availability, store } = this.#options;
    // The recording may have ended while this pass waited, and the rest then belongs to the final
    // pass.
    if (!isBeingRecorded(store.get(session.meetingId))) return;
    // The model is never downloaded during a call.
    if (!(await availability.modelReady().catch(() => false))) return;
    // Has to come before the files are read, so that they hold the audio recorded so far.
    await session.flushed();
    await this.#transcribe(session.meetingId, { completeOnly: true });
  }

  async #finalPass(meetingId: string): Promise<void> {
    const { audioRoot, now, store } = this.#options;
    const meeting = store.get(meetingId);
    // The meeting may have been deleted or settled while it waited in the queue.
    if (meeting?.status !== 'transcribing' || this.#shutdown.aborted) return;
    const sources = await readMeetingSources(audioRoot, meetingId);
    // Also true for an empty list of sources, so a meeting without files fails as 'no_audio' too.
    if (sources.every(({ sampleCount }) => sampleCount === 0)) return this.#fail(meetingId, 'no_audio');
    if (!(await this.#ensureModel())) return this.#record('meeting-transcription-model-unavailable');

    // Two recorded stalls make this the third and last try.
    const isLastTry = meeting.transcriptionStalls + 1 >= MEETING_TRANSCRIPTION_MAX_STALLS;
    try {
      await this.#transcribe(meetingId, {
        neverStall: isLastTry,
        onBatch: ({ outcome }) => {
          if (outcome === 'skipped' || outcome === 'looped')
            this.#record(`meeting-transcription-batch-${outcome}`);
        },
      });
    } catch (error) {
      // A speech program that cannot run, a full disk or a locked database says nothing about the audio.
      const isAudioAtFault = error instanceof MeetingTranscriptionStalledError && error.isAudioAtFault;
      return isAudioAtFault ? this.#stall(meetingId) : this.#record('meeting-transcription-postponed');
    }

    const batches = store.transcriptionBatches(meetingId);
    const heard = mergeTranscriptLines(batches.flatMap(({ lines }) => lines));
    if (batches.some(({ outcome }) => outcome === 'skipped')) {
      if (isLastTry) this.#record('meeting-transcription-stopped-after-stalls');
      // Nothing was heard and batches were skipped: an earlier try counts a stall and keeps the
      // audio, the last one fails the meeting. If words were heard, the meeting is completed in
      // spite of the gaps.
      if (heard.length === 0)
        return isLastTry ? this.#fail(meetingId, 'transcription_failed') : this.#stall(meetingId);
    }
    const lines = dropEchoLines(heard);
    if (lines.length < heard.length) this.#record('meeting-transcript-echo-dropped');
    // The transcript is stored before `#handOver` deletes the audio it came from.
    await this.#handOver(store.completeTranscription(meetingId, lines, timestamp(now)));
  }

  async #ensureModel(): Promise<boolean> {
    const { availability } = this.#options;
    if (await availability.modelReady().catch(() => false)) return true;
    // A quit ends the wait for the download, and the result then counts as not ready.
    return raceSignal(availability.ensureModel(), this.#shutdown).catch(() => false);
  }

  /** Goes on after the saved batches, and saves each new one at once. */
  async #transcribe(meetingId: string, pass: PassOptions): Promise<void> {
    const { audioRoot, now, store, transcriber } = this.#options;
    const saved = store.transcriptionBatches(meetingId);
    // Skipped batches count as bad audio only once the transcriber has managed another one.
    const hasWorked = saved.some(({ lines }) => lines.length > 0);
    // Batches listed here are not transcribed again. If only `you-0` is saved, and as skipped, it
    // gets another try; once `you-1` has brought words, `you-0` counts as finished.
    const finished = (source: MeetingSource) =>
      saved.filter((batch) => batch.source === source && (hasWorked || batch.outcome !== 'skipped'));
    // Stops the whole pass on a full disk, while other errors are left to the batch logic.
    const diskFull = new AbortController();
    await transcribeMeetingSources({
      ...pass,
      meetingId,
      sources: await readMeetingSources(audioRoot, meetingId),
      signal: anySignal(this.#shutdown, diskFull.signal),
      transcriber: {
        transcribe: (request) =>
          transcriber.transcribe(request).catch((error: unknown) => {
            // Otherwise the batch would be skipped for good.
            if (isDiskFull(error)) diskFull.abort(error);
            throw error;
          }),
      },
      progress: { finished, save: (batch) => store.saveTranscriptionBatch(meetingId, batch, timestamp(now)) },
    });
  }

  /** The meeting stays "transcribing" until a retry or the next start. */
  #stall(meetingId: string): void {
    // A pass ended by a quit says nothing about the audio, so it must not use up a try.
    if (this.#shutdown.aborted) return;
    const { now, store } = this.#options;
    this.#record('meeting-transcription-stalled');
    store.recordTranscriptionStall(meetingId, timestamp(now));
  }

  async #fail(meetingId: string, failure: 'no_audio' | 'transcription_failed'): Promise<void> {
    const { audioRoot, now, store } = this.#options;
    // The status changes first; if the deletion then fails, this is only recorded and the meeting
    // stays failed.
    store.transition(meetingId, 'failed', timestamp(now), { failure });
    await deleteMeetingAudio(audioRoot, meetingId).catch(() => this.#record('meeting-audio-delete-failed'));
  }

  async #handOver(meeting: Meeting): Promise<void> {
    const { audioRoot, onTranscribed, scope } = this.#options;
    await deleteMeetingAudio(audioRoot, meeting.id).catch(() => this.#record('meeting-audio-delete-failed'));
    this.#onListChange();
    // After a quit or a change of member no summary is begun here. The transcript is saved by now,
    // so the meeting can still turn up among the pending summaries.
    if (this.#shutdown.aborted) return;
    if (!sameMeetingScope(meeting.scope, scope())) return this.#record('meeting-follow-up-other-scope');
    await raceSignal(onTranscribed(toRecord(meeting)), this.#shutdown).catch(() =>
      this.#record('meeting-on-transcribed-failed'),
    );
  }

  /** What a quit cuts short is no failure. */
  #record(code: string): void {
    if (!this.#shutdown.aborted) this.#options.diagnostics.record(code);
  }
}
