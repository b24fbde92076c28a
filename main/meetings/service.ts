/*
 * Joins a recorder, a transcription queue and a meeting store behind one object that the rest of
 * the program calls. A request to record passes the availability checks and goes to the recorder,
 * which reports back through callbacks: live batches are transcribed during the recording, and the
 * finished meeting is queued for its final pass. Calls made for the signed-in member read the
 * scope at that moment, so a change of member counts at once. One listener set hears changes of
 * the recording state, the other changes of the stored list. `start` has to run before the first
 * recording, because it sorts out the audio left on disk.
 */
import { scopesEqual } from '../contracts/cloud/local-data.ts';
import type { MeetingCaptureChunk, MeetingCaptureReport } from '../contracts/ipc/meeting-capture.ts';
import { safeMeetingUrl } from '../contracts/meetings/links.ts';
import { MAX_MEETING_TITLE_LENGTH, type MeetingJoinResult } from '../contracts/meetings/methods.ts';
import { MeetingRecordingError } from '../contracts/meetings/recording-error.ts';
import {
  MAX_ATTENDEE_TEXT_LENGTH,
  MAX_MEETING_ATTENDEES,
  type MeetingRecord,
  type MeetingStatus,
  type MeetingUnavailableReason,
  type RecordingState,
} from '../contracts/meetings/records.ts';
import { LONGEST_KEEP_DAYS } from '../contracts/product-api/settings/meeting-settings.ts';
import { ListenerSet, type Listener } from '../contracts/values/listeners.ts';
import { cutWhole } from '../contracts/values/text.ts';
import { timestamp } from '../support/clock.ts';
import { deleteMeetingAudio, lastAudioWrite, listMeetingAudio } from './recording/audio-files.ts';
import type { MeetingEvent, MeetingsServiceOptions } from './service/options.ts';
import { TranscriptionQueue } from './service/queue.ts';
import { MeetingRecorder, type RecordRequest } from './service/recorder.ts';
import {
  ACTIVE_STATUSES,
  isBeingRecorded,
  sameMeetingScope,
  toRecord,
  type Meeting,
  type MeetingScope,
  type MeetingSearch,
  type TranscriptLine,
} from './store/meeting.ts';
import { MAX_STORED_TITLE_LENGTH } from './store/meetings-store.ts';

export { sameMeetingScope, type MeetingScope, type TranscriptLine };

/**
 * Thrown by `writeSummary` when `startSummary` resolves to false. A rejection of `startSummary`
 * passes through as it is.
 */
class MeetingSummaryNotStartedError extends Error {
  override readonly name = 'MeetingSummaryNotStartedError';

  constructor() {
    super('The meeting summary did not start');
  }
}

/** The meetings recorded on this computer. It outlives sign-ins: each member sees only their own. */
export class MeetingsService {
  readonly #options: MeetingsServiceOptions;
  readonly #recorder: MeetingRecorder;
  readonly #queue: TranscriptionQueue;
  readonly #stateListeners = new ListenerSet<RecordingState>();
  readonly #listListeners = new ListenerSet<void>();
  /**
   * The state last announced, as text. It begins as idle, so a plain idle report before the first
   * recording notifies nobody.
   */
  #lastState = JSON.stringify({ kind: 'idle' });

  constructor(options: MeetingsServiceOptions) {
    // Shared by queue and recorder, so list listeners hear of changes from both through one
    // channel.
    const onListChange = () => this.#listListeners.notify();
    this.#options = options;
    this.#queue = new TranscriptionQueue(options, onListChange);
    this.#recorder = new MeetingRecorder(options, {
      onListChange,
      onStateChange: () => this.#emitState(),
      // The recorder reaches the queue only through this callback and the next: live passes while
      // it records, the final pass once the meeting is recorded.
      onBatchRecorded: (session) => this.#queue.transcribeLive(session),
      onRecorded: (meetingId) => this.#queue.enqueue(meetingId),
    });
  }

  /** Queues what the last run left unfinished. Called once, before anything is recorded. */
  async start(): Promise<void> {
    const { audioRoot, diagnostics, store } = this.#options;
    const unfinished = store.listByStatus(ACTIVE_STATUSES);
    for (const meeting of unfinished) {
      // Saved batches mean that the final pass goes on after them and does not begin again.
      if (store.transcriptionBatches(meeting.id).length > 0)
        diagnostics.record('meeting-transcription-resumed');
      // On a disk that is still full the meeting waits for a retry, and the others stay readable.
      await this.#transcribeLeftover(meeting).catch(() => diagnostics.record('meeting-recovery-failed'));
    }
    // The status is read afresh for each folder, because the queue may have finished a meeting
    // since the loop above. A folder without a meeting is deleted, unless the store has lost rows:
    // its owner may then have been among them.
    for (const meetingId of await listMeetingAudio(audioRoot)) {
      const meeting = store.get(meetingId);
      const isNeeded = meeting ? ACTIVE_STATUSES.includes(meeting.status) : store.hasLostRows;
      if (!isNeeded) await this.#deleteAudio(meetingId);
    }
  }

  async dispose(): Promise<void> {
    // Listeners are cleared only after recorder and queue have ended, so changes made while
    // closing still reach them.
    await Promise.all([this.#recorder.dispose(), this.#queue.dispose()]);
    this.#stateListeners.clear();
    this.#listListeners.clear();
  }

  /** Returns how many meetings were deleted. A member's choice reaches only their own. */
  runRetention(): number {
    const { keepDays, now, store } = this.#options;
    const scope = this.#options.scope();
    // Null both when nobody is signed in and when `keepDays` gives no number. The member's own
    // step is then skipped, and only the general limit applies.
    const days = scope && keepDays(scope);
    // The member's shorter limit runs first, so the second call no longer finds those meetings and
    // none is counted twice. With a choice of 30 days, a member's meeting from 40 days ago goes
    // here, while another member's stays until it passes `LONGEST_KEEP_DAYS`.
    const deleted = [
      ...(scope && days !== null ? store.deleteOlderThan(scope, days, now()) : []),
      ...store.deleteOlderThan('every scope', LONGEST_KEEP_DAYS, now()),
    ];
    if (deleted.length > 0) this.#listListeners.notify();
    return deleted.length;
  }

  onStateChange(listener: Listener<RecordingState>): () => void {
    return this.#stateListeners.add(listener);
  }

  /** Stored meetings or the transcription queue have changed. */
  onMeetingsChanged(listener: () => void): () => void {
    return this.#listListeners.add(listener);
  }

  // Recording

  /** One blocked source is no reason: the recording then goes without it. */
  unavailableReason(): MeetingUnavailableReason | null {
    if (this.#recorder.meetingId !== null) return 'already_recording';
    const { availability } = this.#options;
    // A usable microphone is enough, so a computer without system audio can still record.
    if (!isBlocked(availability.microphoneStatus())) return null;
    if (!availability.systemAudioSupported) return 'system_audio_unsupported';
    // Reached only with a blocked microphone. With the screen permission granted the result is
    // null, and the recording runs on the computer's audio alone; with both denied it is
    // 'microphone_denied'.
    return isBlocked(availability.screenRecordingStatus()) ? 'microphone_denied' : null;
  }

  async recordNow(title: string): Promise<MeetingJoinResult> {
    // A title of spaces only is empty after the trim and becomes 'Meeting'.
    const name = cutWhole(title.trim(), MAX_MEETING_TITLE_LENGTH) || 'Meeting';
    return this.#record({ eventId: null, title: name, scheduledEndAt: null, attendees: [] }, null);
  }

  joinAndRecord(eventId: string): Promise<MeetingJoinResult> {
    return this.#recordEvent(eventId, { join: true });
  }

  /** For a meeting that the member has joined already. */
  recordEvent(eventId: string): Promise<MeetingJoinResult> {
    return this.#recordEvent(eventId, { join: false });
  }

  async join(eventId: string): Promise<void> {
    // Opens the link without recording, so neither the availability checks nor a running recording
    // matter here.
    await this.#options.openExternal((await this.#joinableEvent(eventId)).link);
  }

  async pause(): Promise<void> {
    this.#recorder.setPaused(true);
  }

  async resume(): Promise<void> {
    this.#recorder.setPaused(false);
  }

  stop(): Promise<void> {
    return this.#recorder.stop();
  }

  async keepRecording(): Promise<void> {
    // Without a session this does nothing, as do `callEnded` and `callResumed`, so a late message
    // after the end of a recording is harmless.
    this.#recorder.session?.keepRecording();
  }

  callEnded(): void {
    this.#recorder.session?.callEnded();
  }

  callResumed(): void {
    this.#recorder.session?.callResumed();
  }

  showRecording(): void {
    if (this.#recorder.session) this.#options.showRecording();
  }

  currentState(): RecordingState {
    return this.#recorder.state;
  }

  /** While true, the page may capture the computer's audio without a click. */
  captureStartPending(): boolean {
    return this.#recorder.isStartPending;
  }

  captureLost(): void {
    this.#recorder.captureLost();
  }

  acceptChunk(chunk: MeetingCaptureChunk): void {
    this.#recorder.acceptChunk(chunk);
  }

  acceptReport(report: MeetingCaptureReport): void {
    this.#recorder.acceptReport(report);
  }

  // The signed-in member's meetings

  list(limit: number): MeetingRecord[] {
    const scope = this.#options.scope();
    return scope ? this.findMeetings(scope, { limit }) : [];
  }

  rename(meetingId: string, title: string): void {
    const { now, store } = this.#options;
    const scope = this.#options.scope();
    // The store searches within the scope. If it renames nothing, the error leaves before any
    // listener is notified.
    if (!scope || !store.rename(scope, meetingId, title, timestamp(now))) {
      throw new MeetingRecordingError('event_not_found');
    }
    this.#listListeners.notify();
    const { session } = this.#recorder;
    // A meeting can be renamed while it is being recorded, so the running session gets the trimmed
    // title too.
    if (session?.meetingId === meetingId) session.retitle(title.trim());
  }

  async writeSummary(meetingId: string): Promise<void> {
    const meeting = this.#ownMeeting(meetingId);
    // In any other status, such as 'summarizing' or 'summarized', the call ends quietly and starts
    // nothing.
    if (meeting.status !== 'transcribed') return;
    if (!(await this.#options.startSummary(toRecord(meeting)))) throw new MeetingSummaryNotStartedError();
  }

  /** An unfinished meeting that is not among these is stuck until `retryTranscription`. */
  transcribingNow(): string[] {
    const { scope, store } = this.#options;
    const live = this.#recorder.meetingId;
    const ids = [...this.#queue.queued, ...(live === null ? [] : [live])];
    // Queue and recorder work without regard to who is signed in now, so other members' ids are
    // filtered out here.
    return ids.filter((id) => store.getInScope(scope(), id) !== null);
  }

  async retryTranscription(meetingId: string): Promise<void> {
    const meeting = this.#ownMeeting(meetingId);
    // A meeting that is already queued or being recorded is left alone, so asking twice adds no
    // second pass.
    if (!ACTIVE_STATUSES.includes(meeting.status) || this.transcribingNow().includes(meetingId)) return;
    this.#options.diagnostics.record('meeting-transcription-retried');
    await this.#transcribeLeftover(meeting);
  }

  async deleteAll(): Promise<{ deleted: number }> {
    const scope = this.#options.scope();
    const ids = scope ? this.#options.store.deleteAll(scope) : [];
    // The rows go first, and their ids name the audio to delete. Failed deletions are only
    // recorded, so the count returned is that of the rows. Such a folder has no meeting any more,
    // and the next `start` tries it again unless the store has lost rows.
    for (const id of ids) await this.#deleteAudio(id);
    if (ids.length > 0) this.#listListeners.notify();
    return { deleted: ids.length };
  }

  storageSummary(): { meetings: number; bytes: number } {
    const scope = this.#options.scope();
    return scope ? this.#options.store.storageSummary(scope) : { meetings: 0, bytes: 0 };
  }

  /** Transcribed, and no summary was ever begun; oldest first. */
  pendingSummaries(): MeetingRecord[] {
    // `beginSummary` stores the session id together with the new status, so a null id means that
    // no summary was begun.
    return this.#inStatus('transcribed', 'summarizing').filter(
      (meeting) => meeting.summarySessionId === null,
    );
  }

  /** Also those that were written since. */
  begunSummaries(): MeetingRecord[] {
    // 'transcribed' belongs here because `finishSummary` puts a meeting back to it when its
    // summary failed.
    const meetings = this.#inStatus('transcribed', 'summarizing', 'summarized');
    return meetings.filter(({ summarySessionId }) => summarySessionId !== null);
  }

  // For agents and checks, which bring their own scope

  findMeetings(scope: MeetingScope, search: MeetingSearch): MeetingRecord[] {
    return this.#options.store.find(scope, search).map(toRecord);
  }

  meeting(scope: MeetingScope, meetingId: string): MeetingRecord | null {
    const meeting = this.#options.store.getInScope(scope, meetingId);
    return meeting && toRecord(meeting);
  }

  readTranscript(scope: MeetingScope, meetingId: string): TranscriptLine[] | null {
    const { store } = this.#options;
    // `transcript` takes no scope, so the lookup before it is what keeps a caller from reading a
    // meeting outside its own scope. Null means no such meeting in the scope.
    return store.getInScope(scope, meetingId) && store.transcript(meetingId);
  }

  // For the follow-up

  beginSummary(meetingId: string, summarySessionId: string): MeetingRecord {
    const { now, store } = this.#options;
    // Status and session id change in one transition, so the two summary lists above agree on
    // where the meeting belongs.
    const meeting = store.transition(meetingId, 'summarizing', timestamp(now), { summarySessionId });
    this.#listListeners.notify();
    return toRecord(meeting);
  }

  finishSummary(meetingId: string, outcome: 'summarized' | 'failed'): MeetingRecord {
    const { now, store } = this.#options;
    // A failed summary leads back to 'transcribed', the one status from which `writeSummary`
    // starts another.
    const meeting = store.transition(
      meetingId,
      outcome === 'summarized' ? outcome : 'transcribed',
      timestamp(now),
    );
    this.#listListeners.notify();
    return toRecord(meeting);
  }

  async #recordEvent(eventId: string, { join }: { join: boolean }): Promise<MeetingJoinResult> {
    // Spares the calendar lookup when a recording is running. `#record` checks again, because one
    // may have begun during the lookup.
    if (this.#recorder.meetingId !== null) return { unavailable: 'already_recording' };
    const { event, link } = await this.#joinableEvent(eventId);
    // Both kinds of request differ only in the link: null means that the recorder is given nothing
    // to join.
    return this.#record(eventRequest(event), join ? link : null);
  }

  async #joinableEvent(eventId: string): Promise<{ event: MeetingEvent; link: string }> {
    // Taken before the lookup, so that it can be compared with the scope afterwards.
    const scope = this.#options.scope();
    const event = await this.#options.findEvent(eventId);
    // Another member may have come in the meantime.
    if (!event || !scopesEqual(scope, this.#options.scope())) {
      throw new MeetingRecordingError('event_not_found');
    }
    const link = safeMeetingUrl(event.videoUrl);
    if (link === null) throw new MeetingRecordingError('no_video_link');
    return { event, link };
  }

  /** Nothing is awaited between the checks and the start, so of two requests only one passes. */
  async #record(request: Omit<RecordRequest, 'scope'>, link: string | null): Promise<MeetingJoinResult> {
    const { diagnostics, onPermissionNeeded } = this.#options;
    const unavailable = this.unavailableReason();
    // Only this reason asks for the permission; the others are just returned to the caller.
    if (unavailable === 'microphone_denied') onPermissionNeeded(unavailable);
    if (unavailable) return { unavailable };
    const scope = this.#options.scope();
    if (!scope) {
      diagnostics.record('meeting-recording-without-scope');
      throw new MeetingRecordingError('capture_failed');
    }
    return this.#recorder.start({ ...request, scope }, link);
  }

  /** A recording that was cut off ended with its last write, which may be days ago. */
  async #transcribeLeftover({ id, startedAt }: Meeting): Promise<void> {
    const { audioRoot, now, store } = this.#options;
    // No known write counts as 0, which the clamp below turns into the start of the meeting.
    const lastWrite = (await lastAudioWrite(audioRoot, id)) ?? 0;
    // Read again after the await. A meeting that is already 'transcribing' keeps the end it has.
    if (isBeingRecorded(store.get(id))) {
      // Keeps the end between start and now. Started at 10:00, last written at 10:42 and resumed
      // at 12:00, the meeting ends at 10:42; without a write it ends at 10:00, and a file time of
      // 13:00 is cut to 12:00.
      const endedAt = timestamp(() => Math.max(Date.parse(startedAt), Math.min(lastWrite, now())));
      store.transition(id, 'transcribing', timestamp(now), { endedAt });
    }
    // Has to follow the transition, since the final pass ignores a meeting that is not
    // 'transcribing'.
    this.#queue.enqueue(id);
  }

  #inStatus(...statuses: MeetingStatus[]): MeetingRecord[] {
    const { scope, store } = this.#options;
    // The store lists by status across all members, so the scope filter is needed before anything
    // leaves this class.
    return store
      .listByStatus(statuses)
      .filter((meeting) => sameMeetingScope(meeting.scope, scope()))
      .map(toRecord);
  }

  /**
   * Looks the meeting up through the current scope, so callers act only on what belongs to the
   * signed-in member. No match gives 'event_not_found', whatever the cause.
   */
  #ownMeeting(meetingId: string): Meeting {
    const meeting = this.#options.store.getInScope(this.#options.scope(), meetingId);
    if (!meeting) throw new MeetingRecordingError('event_not_found');
    return meeting;
  }

  async #deleteAudio(meetingId: string): Promise<void> {
    const { audioRoot, diagnostics } = this.#options;
    // A failed deletion is recorded and swallowed, so the loops in `start` and `deleteAll` go on
    // to the next meeting.
    await deleteMeetingAudio(audioRoot, meetingId).catch(() =>
      diagnostics.record('meeting-audio-delete-failed'),
    );
  }

  #emitState(): void {
    const state = this.#recorder.state;
    const text = JSON.stringify(state);
    // Compares content, not identity, so an equal state in a new object is not announced twice.
    if (text === this.#lastState) return;
    // Set before the listeners run, so a listener that causes another report is compared with the
    // state it has just received.
    this.#lastState = text;
    this.#stateListeners.notify(state);
  }
}

/**
 * Any other word counts as usable, so a permission that is still undecided does not stop a
 * recording.
 */
function isBlocked(permission: string): boolean {
  return permission === 'denied' || permission === 'restricted';
}

/** A calendar allows longer texts and more guests than a meeting does. */
function eventRequest(event: MeetingEvent): Omit<RecordRequest, 'scope'> {
  // An all-day event gives no scheduled end, since its end says nothing about the call. Guests
  // beyond the limit are dropped from the end of the list, and a guest without a name stays
  // without one.
  return {
    eventId: event.id,
    title: cutWhole(event.title, MAX_STORED_TITLE_LENGTH),
    scheduledEndAt: event.allDay ? null : event.endsAt,
    attendees: event.attendees.slice(0, MAX_MEETING_ATTENDEES).map(({ name, address }) => ({
      name: name && cutWhole(name, MAX_ATTENDEE_TEXT_LENGTH),
      address: cutWhole(address, MAX_ATTENDEE_TEXT_LENGTH),
    })),
  };
}
