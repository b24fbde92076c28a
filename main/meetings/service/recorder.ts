import { randomUUID } from 'node:crypto';
import type { MeetingCaptureChunk, MeetingCaptureReport } from '../../contracts/ipc/meeting-capture.ts';
import type { MeetingJoinResult } from '../../contracts/meetings/methods.ts';
import { MeetingRecordingError } from '../../contracts/meetings/recording-error.ts';
import type { MeetingSource, RecordingState } from '../../contracts/meetings/records.ts';
import { timestamp } from '../../support/clock.ts';
import { shareInFlight } from '../../support/serial-queue.ts';
import { settlesWithin } from '../../support/wait.ts';
import { deleteMeetingAudio, MeetingAudioFileWriter } from '../recording/audio-files.ts';
import { MeetingRecordingSession } from '../recording/session.ts';
import type { Meeting } from '../store/meeting.ts';
import type { NewMeeting } from '../store/meetings-store.ts';
import { finishedBatches } from '../transcription/batches.ts';
import type { MeetingPermission, MeetingsServiceOptions } from './options.ts';

export const MEETING_CAPTURE_START_TIMEOUT_MS = 60_000;
export const MEETING_CAPTURE_STOP_TIMEOUT_MS = 10_000;
const PERMISSION_OF = { you: 'microphone_denied', meeting: 'screen_recording_denied' } as const;

export type RecordRequest = Omit<NewMeeting, 'id' | 'startedAt'>;
/** Null when the page could not be reached or gave no answer. */
type StartOutcome = Extract<MeetingCaptureReport, { kind: 'started' | 'failed' }> | null;

interface RecorderEvents {
  onStateChange(): void;
  onListChange(): void;
  /** Another batch of the live recording is complete. */
  onBatchRecorded(session: MeetingRecordingSession): void;
  /** The files are closed and the meeting is "transcribing". */
  onRecorded(meetingId: string): void;
}

/** Runs the one live recording: commands the page's capture, and takes its audio and reports. */
export class MeetingRecorder {
  readonly #options: MeetingsServiceOptions;
  readonly #events: RecorderEvents;
  /** From the record request until the files are closed. */
  #meetingId: string | null = null;
  #session: MeetingRecordingSession | null = null;
  #starting: Promise<unknown> | null = null;
  #settleStart: ((outcome: StartOutcome) => void) | null = null;
  #settleStop: (() => void) | null = null;
  #isDisposed = false;

  /** Resolves once the meeting is queued for transcription. Concurrent callers share one stop. */
  readonly stop = shareInFlight(async () => {
    if (this.#starting) await this.#starting;
    if (this.#session) await this.#finish(this.#session);
  });

  constructor(options: MeetingsServiceOptions, events: RecorderEvents) {
    this.#options = options;
    this.#events = events;
  }

  /** The meeting that is being started, recorded or stopped. */
  get meetingId(): string | null {
    return this.#meetingId;
  }

  get session(): MeetingRecordingSession | null {
    return this.#session;
  }

  get state(): RecordingState {
    return this.#session?.state() ?? { kind: 'idle' };
  }

  get isStartPending(): boolean {
    return this.#starting !== null || this.#session?.isOpening === true;
  }

  /** Only while `meetingId` is null. `link` is opened first, with the recorder already taken. */
  async start(request: RecordRequest, link: string | null): Promise<MeetingJoinResult> {
    const meetingId = randomUUID();
    this.#meetingId = meetingId;
    const starting = this.#start(meetingId, request, link).finally(() => {
      this.#starting = null;
      if (!this.#session) this.#meetingId = null;
    });
    this.#starting = starting.catch(() => undefined);
    return starting;
  }

  setPaused(paused: boolean): void {
    const session = this.#session;
    if (!session || session.paused === paused || this.#starting || this.#settleStop) return;
    const { capture, now, store } = this.#options;
    const { meetingId } = session;
    capture.send({ kind: paused ? 'pause' : 'resume', meetingId });
    if (paused) session.pause();
    else session.resume();
    store.transition(meetingId, paused ? 'paused' : 'recording', timestamp(now));
    this.#events.onListChange();
  }

  acceptChunk(chunk: MeetingCaptureChunk): void {
    const session = this.#session;
    if (!session) return;
    const before = finishedBatches(session.samples(chunk.source));
    if (!session.accept(chunk)) return;
    if (finishedBatches(session.samples(chunk.source)) > before) this.#events.onBatchRecorded(session);
    if (session.failure) this.#breakOff('meeting-audio-write-failed');
  }

  acceptReport(report: MeetingCaptureReport): void {
    const session = this.#session;
    if (session?.meetingId !== report.meetingId) return;
    const { diagnostics, onPermissionNeeded } = this.#options;
    switch (report.kind) {
      case 'started':
        // At once, because the next message may already be about one of these sources.
        if (this.#settleStart) session.setSources(report.missing, report.waiting);
        return this.#settleStart?.(report);
      case 'failed':
        return this.#settleStart?.(report);
      case 'stopped':
        return this.#settleStop?.();
      case 'ended':
        if (!session.lose(report.source))
          return this.#breakOff(`meeting-capture-source-ended-${report.source}`);
        break;
      case 'joined':
        if (!session.join(report.source, report.offsetSamples)) return;
        break;
      case 'interrupted':
        if (!session.interrupt(report.source)) return;
        break;
      case 'restored':
        if (!session.restore(report.source, report.offsetSamples)) return;
        break;
      case 'join_failed':
        if (!session.joinFailed(report.source)) return;
        diagnostics.record(`meeting-recording-without-${report.source}`);
        if (report.denied) onPermissionNeeded(PERMISSION_OF[report.source]);
        return;
    }
    diagnostics.record(`meeting-capture-${report.kind}-${report.source}`);
  }

  /** The page was reloaded or has crashed, so no report of a stop will come. */
  captureLost(): void {
    if (!this.#session) return;
    this.#breakOff('meeting-capture-lost');
    this.#settleStop?.();
  }

  /** A live meeting keeps its status, so that the next start transcribes it. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#settleStart?.(null);
    await this.#starting;
    if (this.#settleStop) {
      this.#settleStop();
      return this.stop().catch(() => undefined);
    }
    const session = this.#session;
    if (!session) return;
    this.#session = null;
    this.#options.capture.send({ kind: 'stop', meetingId: session.meetingId });
    await session.close().catch(() => undefined);
  }

  async #start(id: string, request: RecordRequest, link: string | null): Promise<MeetingJoinResult> {
    const { capture, diagnostics, now, onPermissionNeeded, openExternal, store } = this.#options;
    // Before the link, so that a new window does not cover the call.
    await capture.open();
    if (link !== null) await openExternal(link);
    const startedAt = timestamp(now);
    const meeting = store.create({ ...request, id, startedAt }, startedAt);
    let outcome: StartOutcome = null;
    try {
      this.#session = await this.#openSession(meeting);
      outcome = await this.#awaitCaptureStart(id);
    } catch {
      diagnostics.record('meeting-recording-start-failed');
    }
    if (outcome?.kind !== 'started') return this.#abandon(id, outcome);
    for (const source of outcome.missing) diagnostics.record(`meeting-recording-without-${source}`);
    for (const source of outcome.waiting) diagnostics.record(`meeting-recording-waiting-${source}`);
    for (const source of outcome.denied) onPermissionNeeded(PERMISSION_OF[source]);
    this.#events.onListChange();
    return { meetingId: id };
  }

  async #openSession(meeting: Meeting): Promise<MeetingRecordingSession> {
    const { audioRoot, diagnostics, now, onQuiet, scheduler, openSink } = this.#options;
    const open = (source: MeetingSource) =>
      openSink?.(audioRoot, meeting.id, source) ?? MeetingAudioFileWriter.open(audioRoot, meeting.id, source);
    const you = await open('you');
    const call = await open('meeting').catch(async (error: unknown) => {
      await you.close();
      throw error;
    });
    return new MeetingRecordingSession({
      meeting,
      sinks: { you, meeting: call },
      now,
      scheduler,
      onChange: () => this.#events.onStateChange(),
      onChunksLost: (source) => diagnostics.record(`meeting-capture-chunks-lost-${source}`),
      onAutoStop: (reason) => this.#breakOff(`meeting-recording-auto-stop-${reason}`),
      onQuiet(quiet, stopsAtMs) {
        diagnostics.record(quiet ? 'meeting-quiet-asked' : 'meeting-quiet-ended');
        onQuiet(quiet, stopsAtMs);
      },
    });
  }

  async #awaitCaptureStart(meetingId: string): Promise<StartOutcome> {
    if (this.#isDisposed) return null;
    const { capture, diagnostics, microphoneId, scheduler } = this.#options;
    const { promise, resolve } = Promise.withResolvers<StartOutcome>();
    this.#settleStart = resolve;
    try {
      if (!capture.send({ kind: 'start', meetingId, microphoneId: microphoneId() })) return null;
      if (await settlesWithin(promise, MEETING_CAPTURE_START_TIMEOUT_MS, scheduler)) return await promise;
      diagnostics.record('meeting-capture-start-timed-out');
      return null;
    } finally {
      this.#settleStart = null;
    }
  }

  /** Leaves nothing behind of a recording that did not start. */
  async #abandon(meetingId: string, outcome: StartOutcome): Promise<MeetingJoinResult> {
    const { audioRoot, capture, onPermissionNeeded, store } = this.#options;
    const session = this.#session;
    this.#session = null;
    // The page may still be waiting for a permission, and must not start afterwards.
    if (outcome === null) capture.send({ kind: 'stop', meetingId });
    await session?.close().catch(() => undefined);
    await deleteMeetingAudio(audioRoot, meetingId).catch(() => undefined);
    store.remove(meetingId);
    this.#events.onStateChange();
    // A list that was read during the start holds the meeting.
    this.#events.onListChange();
    if (outcome?.kind !== 'failed' || outcome.reason === 'capture_failed') {
      throw new MeetingRecordingError('capture_failed');
    }
    const unavailable: MeetingPermission =
      outcome.reason === 'microphone_denied' ? 'microphone_denied' : 'screen_recording_denied';
    onPermissionNeeded(unavailable);
    return { unavailable };
  }

  /** The meeting may go on, also when nobody has answered the question whether it is over. */
  #breakOff(code: string): void {
    if (this.#settleStop) return;
    const { diagnostics, onBrokenOff } = this.#options;
    onBrokenOff();
    diagnostics.record(code);
    this.stop().catch(() => diagnostics.record('meeting-recording-stop-failed'));
  }

  async #finish(session: MeetingRecordingSession): Promise<void> {
    const { capture, diagnostics, now, scheduler, store } = this.#options;
    const { meetingId } = session;
    const { promise: stopped, resolve } = Promise.withResolvers<void>();
    this.#settleStop = resolve;
    // The page sends its last chunks before it reports the stop.
    if (capture.send({ kind: 'stop', meetingId })) {
      await settlesWithin(stopped, MEETING_CAPTURE_STOP_TIMEOUT_MS, scheduler);
    }
    this.#session = null;
    for (const source of session.waiting) diagnostics.record(`meeting-recording-stopped-waiting-${source}`);
    const endedAt = timestamp(now);
    await session.close().catch(() => diagnostics.record('meeting-audio-write-failed-transcribing-rest'));
    this.#settleStop = null;
    this.#meetingId = null;
    this.#events.onStateChange();
    try {
      store.transition(meetingId, 'transcribing', endedAt, { endedAt });
      this.#events.onRecorded(meetingId);
    } finally {
      // On a full disk the move fails; the list then offers the meeting for a retry.
      this.#events.onListChange();
    }
  }
}
