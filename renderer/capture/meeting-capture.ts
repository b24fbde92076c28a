/*
 * Records a meeting from two sources and sends their audio as numbered chunks, with reports on
 * what happens to each source. A command reaches the handler, which keeps at most one current
 * capture; that capture opens both sources at once and tracks each by a status. Only a live track
 * sends, and it goes live right before or after its report, within the same synchronous step, so
 * no audio can slip in between. Sample counts are kept per track, so that a source that joins late
 * or comes back can be placed level with the other.
 */
import type {
  MeetingCaptureChunk,
  MeetingCaptureCommand,
  MeetingCaptureReport,
} from '../../main/contracts/ipc/meeting-capture.ts';
import { MEETING_SOURCES, type MeetingSource } from '../../main/contracts/meetings/records.ts';
import { isDenied, type AudioTap } from './microphone.ts';

/** How long a source that is ready waits for the other, which may be showing a permission prompt. */
export const SECOND_SOURCE_GRACE_MS = 1500;

export type OpenSource = (
  source: MeetingSource,
  microphoneId: string | null,
  events: { readonly onPcm: (pcm: Int16Array, level: number) => void; readonly onEnded: () => void },
) => Promise<AudioTap>;

interface CapturePorts {
  readonly openSource: OpenSource;
  readonly sendChunk: (chunk: MeetingCaptureChunk) => void;
  readonly sendReport: (report: MeetingCaptureReport) => void;
}

type StartCommand = Extract<MeetingCaptureCommand, { kind: 'start' }>;

interface Track {
  /** Audio is sent only while "live", that is after the report that announced the source. */
  status: 'opening' | 'open' | 'live' | 'failed' | 'denied';
  tap: AudioTap | null;
  /**
   * Number of the next chunk. It lives on the track and not on the tap, so it goes on when a
   * device is reopened.
   */
  sequence: number;
  /**
   * Position in samples, not bytes, including the stretch skipped by `#catchUp`.
   */
  samples: number;
}

/** Carries out the runtime's capture commands. */
export function createCaptureHandler(ports: CapturePorts): (command: MeetingCaptureCommand) => void {
  let capture: MeetingCapture | null = null;
  return (command) => {
    if (command.kind === 'start') {
      // Not awaited, so the old capture may report its stop after the new one has begun; the
      // meeting id in each report tells them apart.
      void capture?.stop();
      capture = new MeetingCapture(ports, command);
      return void capture.start();
    }
    // Also drops commands when no capture runs, such as a second stop.
    if (capture?.meetingId !== command.meetingId) return;
    if (command.kind !== 'stop') return capture.setPaused(command.kind === 'pause');
    void capture.stop();
    capture = null;
  };
}

/** Captures the microphone and the computer's audio for one meeting. */
class MeetingCapture {
  readonly meetingId: string;
  readonly #ports: CapturePorts;
  readonly #microphoneId: string | null;
  readonly #tracks = { you: newTrack(), meeting: newTrack() };
  #isPaused = false;
  #isStopped = false;

  constructor(ports: CapturePorts, { meetingId, microphoneId }: StartCommand) {
    this.meetingId = meetingId;
    this.#ports = ports;
    this.#microphoneId = microphoneId;
  }

  async start(): Promise<void> {
    const { meetingId } = this;
    // Both are opened before either is awaited, so one permission prompt does not hold up the
    // other source.
    const opening = { you: this.#open('you'), meeting: this.#open('meeting') };
    const graceOver = Promise.withResolvers<void>();
    // Only a source that opened starts the clock. If one fails while the other still asks for
    // permission, the wait has no limit.
    const startGrace = (isOpen: boolean) => isOpen && setTimeout(graceOver.resolve, SECOND_SOURCE_GRACE_MS);
    // Ends when both have settled or the grace is over. If the microphone opens after 200 ms and
    // the meeting still waits, recording starts at 1700 ms; if both fail, the failure is reported
    // at once.
    await Promise.race([
      Promise.all(Object.values(opening).map((one) => one.then(startGrace))),
      graceOver.promise,
    ]);
    if (this.#isStopped) return;

    const ready = this.#sourcesThatAre('open');
    const denied = this.#sourcesThatAre('denied');
    if (ready.length === 0)
      return this.#ports.sendReport({ kind: 'failed', meetingId, reason: failureOf(denied) });
    const waiting = this.#sourcesThatAre('opening');
    const missing = [...denied, ...this.#sourcesThatAre('failed')];
    this.#ports.sendReport({ kind: 'started', meetingId, missing, denied, waiting });
    // Comes after the report, so no chunk can precede 'started'; what the devices delivered until
    // now was dropped.
    for (const source of ready) this.#tracks[source].status = 'live';
    for (const source of waiting) {
      // A stop also makes this false, which is why the other branch asks for it before it reports
      // a failed join.
      if (await opening[source]) this.#catchUp(source, 'joined');
      else if (!this.#isStopped) {
        const isRefused = this.#tracks[source].status === 'denied';
        this.#ports.sendReport({ kind: 'join_failed', meetingId, source, denied: isRefused });
      }
    }
  }

  setPaused(paused: boolean): void {
    this.#isPaused = paused;
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    // Tracks stay live while their taps close, so the last samples still go out before 'stopped'.
    // A tap that fails to close does not keep the report back.
    await Promise.allSettled(Object.values(this.#tracks).map(async ({ tap }) => tap?.close()));
    this.#ports.sendReport({ kind: 'stopped', meetingId: this.meetingId });
  }

  /** Returns whether the source is open. Never rejects. */
  async #open(source: MeetingSource): Promise<boolean> {
    const track = this.#tracks[source];
    try {
      const tap = await this.#ports.openSource(source, this.#microphoneId, {
        onPcm: (pcm, level) => this.#send(source, pcm, level),
        onEnded: () => void this.#reopen(source),
      });
      // A permission prompt may be answered long after the stop.
      if (this.#isStopped) return await tap.close().then(() => false);
      track.tap = tap;
      track.status = 'open';
      return true;
    } catch (error) {
      track.status = isDenied(error) ? 'denied' : 'failed';
      return false;
    }
  }

  /** The device was unplugged or switched. */
  async #reopen(source: MeetingSource): Promise<void> {
    const { meetingId } = this;
    const track = this.#tracks[source];
    if (this.#isStopped) return;
    this.#ports.sendReport({ kind: 'interrupted', meetingId, source });
    // The status changes only after this, so the old device's remaining samples are sent and
    // counted in the offset.
    await track.tap?.close().catch(() => undefined);
    track.tap = null;
    track.status = 'opening';
    if (await this.#open(source)) this.#catchUp(source, 'restored');
    else if (!this.#isStopped) this.#ports.sendReport({ kind: 'ended', meetingId, source });
  }

  /** The runtime writes silence up to where the other source has got. */
  #catchUp(source: MeetingSource, kind: 'joined' | 'restored'): void {
    const track = this.#tracks[source];
    // With 'you' at 100 and the meeting at 0, a joining meeting starts at 100. The track's own
    // count takes part, so a restored source never goes back.
    track.samples = Math.max(this.#tracks.you.samples, this.#tracks.meeting.samples);
    track.status = 'live';
    this.#ports.sendReport({ kind, meetingId: this.meetingId, source, offsetSamples: track.samples });
  }

  #send(source: MeetingSource, samples: Int16Array, level: number): void {
    const track = this.#tracks[source];
    // Paused audio is not counted either, so a pause leaves no gap in the positions.
    if (track.status !== 'live' || this.#isPaused) return;
    // A view of the same memory, limited to this chunk's part of the buffer: 100 samples are 200
    // bytes.
    const pcm = new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
    track.samples += samples.length;
    this.#ports.sendChunk({ meetingId: this.meetingId, source, sequence: track.sequence++, pcm, level });
  }

  #sourcesThatAre(status: Track['status']): MeetingSource[] {
    return MEETING_SOURCES.filter((source) => this.#tracks[source].status === status);
  }
}

function newTrack(): Track {
  return { status: 'opening', tap: null, sequence: 0, samples: 0 };
}

function failureOf(denied: readonly MeetingSource[]) {
  // The microphone comes first when both were refused, as there is room for one reason only.
  if (denied.includes('you')) return 'microphone_denied';
  return denied.includes('meeting') ? 'system_audio_denied' : 'capture_failed';
}
