/*
 * Turns the recorded audio of a meeting into transcript lines, batch by batch and one source after
 * another. Each batch owns a fixed stretch of audio but is decoded with some overlap on both
 * sides, so that words at a border are heard whole. Results go to `progress`, from which a later
 * pass resumes. Failed batches wait in the shared `Pass` until the speech program has proved that
 * it works; only then are they saved as skipped.
 */
import {
  AUDIO_BATCH_SECONDS,
  AUDIO_OVERLAP_SECONDS,
  BYTES_PER_SAMPLE,
  pcmToWav,
  SPEECH_SAMPLE_RATE,
} from '../../contracts/media/wav.ts';
import type { MeetingSource } from '../../contracts/meetings/records.ts';
import type { MeetingAudioSource } from '../recording/audio-files.ts';
import type { TranscriptionBatch, TranscriptLine } from '../store/meeting.ts';
import { mergeTranscriptLines } from './lines.ts';
import { dropRepetition } from '../../voice/repetition.ts';
import { hasSound, overSound, soundFrames } from '../../voice/sound.ts';
import type { MeetingBatchTranscriber, TranscriptionProgress } from './types.ts';

/**
 * The stretch that a batch owns, without the overlap that is decoded around it.
 */
export const BATCH_SAMPLES = AUDIO_BATCH_SECONDS * SPEECH_SAMPLE_RATE;
const OVERLAP_SAMPLES = AUDIO_OVERLAP_SECONDS * SPEECH_SAMPLE_RATE;
const MEETING_BATCH_ATTEMPTS = 3;
const MEETING_CONSECUTIVE_SKIPS_TO_STALL = 3;

export class MeetingTranscriptionStalledError extends Error {
  override readonly name = 'MeetingTranscriptionStalledError';
  readonly source: MeetingSource;
  readonly batchIndex: number;
  /** False when the speech program has managed nothing, so that the audio may be sound. */
  readonly isAudioAtFault: boolean;

  constructor({ source, index }: TranscriptionBatch, isAudioAtFault: boolean, cause: unknown) {
    super(`Meeting transcription stalled at ${source} batch ${index}`, { cause });
    this.source = source;
    this.batchIndex = index;
    this.isAudioAtFault = isAudioAtFault;
  }
}

export interface MeetingTranscriptionOptions {
  readonly meetingId: string;
  readonly sources: readonly MeetingAudioSource[];
  readonly transcriber: MeetingBatchTranscriber;
  readonly signal: AbortSignal;
  /** The live pass: only batches whose whole window is on disk. */
  readonly completeOnly?: boolean;
  /** The last try: the run goes on to the end, whatever fails on the way. */
  readonly neverStall?: boolean;
  readonly progress?: TranscriptionProgress;
  /**
   * Told of each batch that this pass works through, skipped and silent ones included, but not of
   * those resumed from `progress`.
   */
  readonly onBatch?: (batch: TranscriptionBatch) => void;
}

/** The number of batches whose whole window lies within so many samples. */
export function finishedBatches(samples: number): number {
  // A batch is finished only once the overlap after it is recorded too: exactly one batch of
  // samples gives 0, one batch plus the overlap gives 1.
  return Math.max(0, Math.floor((samples - OVERLAP_SAMPLES) / BATCH_SAMPLES));
}

/** The batches from index 0 up to the first gap. */
function finishedRun(batches: readonly TranscriptionBatch[]): TranscriptionBatch[] {
  // After sorting, a batch stays only if its index equals its place: 0, 1, 3 leaves 0 and 1, and
  // the work goes on from 2.
  return batches.toSorted((a, b) => a.index - b.index).filter(({ index }, place) => index === place);
}

/** What is known of the speech program while a pass runs. */
interface Pass extends MeetingTranscriptionOptions {
  /** Given up only once the program has managed another batch: then the fault lies in their audio. */
  readonly failed: { readonly batch: TranscriptionBatch; readonly failure: unknown }[];
  hasManaged: boolean;
}

export async function transcribeMeetingSources(
  options: MeetingTranscriptionOptions,
): Promise<TranscriptLine[]> {
  // One `Pass` serves all sources, so a success in one also settles the failures of another.
  const pass: Pass = { ...options, failed: [], hasManaged: false };
  const lines: TranscriptLine[][] = [];
  for (const audio of options.sources) lines.push(await transcribeSource(pass, audio));
  const last = pass.failed.at(-1);
  // Failures still listed here had no success after them. A live pass leaves them unsaved, so a
  // later pass can try them again.
  if (last && !options.completeOnly) {
    if (!(await canTranscribe(pass)))
      throw new MeetingTranscriptionStalledError(last.batch, false, last.failure);
    giveUpFailed(pass);
  }
  return mergeTranscriptLines(lines.flat());
}

async function transcribeSource(pass: Pass, audio: MeetingAudioSource): Promise<TranscriptLine[]> {
  const { completeOnly, neverStall, progress, onBatch, signal, failed } = pass;
  const { source, sampleCount } = audio;
  const resumed = finishedRun(progress?.finished(source) ?? []);
  const lines = resumed.flatMap((batch) => batch.lines);
  // The final pass rounds up to take in a last, partly filled batch: audio of 2.1 batches gives 3,
  // where a live pass takes at most 2.
  const count = completeOnly ? finishedBatches(sampleCount) : Math.ceil(sampleCount / BATCH_SAMPLES);
  let failures = 0;

  for (let index = resumed.length; index < count; index++) {
    signal.throwIfAborted();
    const result = await attemptBatch(pass, audio, index);
    // Reading gave no audio, so the source ends here, whatever its sample count says.
    if (result === 'end') break;
    if ('failure' in result) {
      const batch: TranscriptionBatch = { source, index, outcome: 'skipped', lines: [] };
      // The skip is reported but not yet saved. Saving it now would lose the batch for good, even
      // if only the program was at fault.
      failed.push({ batch, failure: result.failure });
      onBatch?.(batch);
      failures += 1;
      // Silent batches don't reset the count, so two failures, a silence and a third failure still
      // stall the run.
      if (neverStall || failures < MEETING_CONSECUTIVE_SKIPS_TO_STALL) continue;
      throw new MeetingTranscriptionStalledError(
        batch,
        !completeOnly && (await canTranscribe(pass)),
        result.failure,
      );
    }
    // Silence is never handed to the program, and so proves nothing.
    if (result.outcome !== 'silent') {
      pass.hasManaged = true;
      failures = 0;
      // Runs before the new result is saved: if 3 and 4 failed and 5 succeeds, they are stored in
      // the order 3, 4, 5, and a sudden end in between leaves no gap before 5.
      giveUpFailed(pass);
    }
    progress?.save(result);
    lines.push(...result.lines);
    onBatch?.(result);
  }
  return lines;
}

function giveUpFailed({ failed, progress }: Pass): void {
  // `splice(0)` empties the list while handing it over, so no batch is given up twice.
  for (const { batch } of failed.splice(0)) progress?.save(batch);
}

/** When all that was left has failed, the program is tried on a batch that it managed in an earlier pass. */
async function canTranscribe(pass: Pass): Promise<boolean> {
  // Once the program has managed something, the loop has nothing to go through and the answer is
  // yes. Otherwise one earlier batch with lines is tried, from the first source that has one.
  // Without such a batch the answer is no.
  for (const audio of pass.hasManaged ? [] : pass.sources) {
    const known = pass.progress?.finished(audio.source).find(({ lines }) => lines.length > 0);
    if (!known) continue;
    const result = await attemptBatch(pass, audio, known.index);
    pass.hasManaged = result !== 'end' && !('failure' in result);
    break;
  }
  return pass.hasManaged;
}

async function attemptBatch(options: MeetingTranscriptionOptions, audio: MeetingAudioSource, index: number) {
  let failure: unknown;
  for (let attempt = 0; attempt < MEETING_BATCH_ATTEMPTS; attempt++) {
    try {
      return await transcribeBatch(options, audio, index, attempt);
    } catch (error) {
      // An abort leaves here as an exception, so it neither counts as a failed attempt nor starts
      // another.
      options.signal.throwIfAborted();
      failure = error;
    }
  }
  return { failure };
}

const seconds = (samples: number) => samples / SPEECH_SAMPLE_RATE;
const roundSeconds = (value: number) => Math.round(value * 100) / 100;

async function transcribeBatch(
  { meetingId, transcriber, signal }: MeetingTranscriptionOptions,
  audio: MeetingAudioSource,
  index: number,
  attempt: number,
): Promise<TranscriptionBatch | 'end'> {
  const { source, sampleCount } = audio;
  // The window reaches one overlap beyond the owned stretch on each side, cut off at the start and
  // end of the recording. Batch 0 therefore has no overlap before it.
  const owned = index * BATCH_SAMPLES;
  const ownedEnd = owned + BATCH_SAMPLES;
  const decodeStart = Math.max(0, owned - OVERLAP_SAMPLES);
  const pcm = await audio.read(decodeStart, Math.min(sampleCount, ownedEnd + OVERLAP_SAMPLES) - decodeStart);
  signal.throwIfAborted();
  if (pcm.byteLength === 0) return 'end';
  const sound = soundFrames(pcm, source);
  if (!hasSound(sound)) return { source, index, outcome: 'silent', lines: [] };

  const requestId = `meeting-${meetingId}-${source}-${index}${attempt > 0 ? `-retry${attempt}` : ''}`;
  const answer = await transcriber.transcribe({ requestId, pcmWav: pcmToWav(pcm), signal });
  signal.throwIfAborted();

  // Measured from the bytes actually read, which may be fewer than were asked for.
  const decodedEnd = seconds(decodeStart + pcm.byteLength / BYTES_PER_SAMPLE);
  const { segments, looped } = dropRepetition(answer.segments);
  const lines = segments.flatMap((segment) => {
    // The program counts from the start of the window, so the window's own start is added to get
    // the time in the recording.
    const from = seconds(decodeStart) + segment.fromMilliseconds / 1000;
    if (from >= decodedEnd || !overSound(sound, segment)) return [];
    // Keeps the end within the decoded audio and never before the start: a segment from 10 seconds
    // with a reported end of 9 ends at 10.
    const end = Math.max(from, Math.min(decodedEnd, seconds(decodeStart) + segment.toMilliseconds / 1000));
    // Two windows hear the overlap; the one that owns a segment's midpoint keeps it.
    const midpoint = (from + end) / 2;
    // With batches of 30 seconds, a segment from 29.5 to 31 has its midpoint at 30.25, so batch 1
    // keeps it and batch 0 drops it. The last batch has no successor and so keeps whatever lies
    // beyond its end.
    if (midpoint < seconds(owned) || (ownedEnd < sampleCount && midpoint >= seconds(ownedEnd))) return [];
    return { source, startSeconds: roundSeconds(from), endSeconds: roundSeconds(end), text: segment.text };
  });
  return { source, index, outcome: looped ? 'looped' : 'transcribed', lines };
}
