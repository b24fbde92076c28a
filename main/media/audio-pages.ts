import {
  AUDIO_BATCH_SECONDS,
  AUDIO_OVERLAP_SECONDS,
  BYTES_PER_SAMPLE,
  SPEECH_SAMPLE_RATE,
  WAV_HEADER_BYTES,
} from '../contracts/media/wav.ts';
import { dropRepetition } from '../voice/repetition.ts';
import { hasSound, soundFrames } from '../voice/sound.ts';
import type { Transcription } from '../voice/whisper.ts';

/** About half an hour of speech. A page ends with the batch that passes it. */
export const TRANSCRIPT_PAGE_LENGTH = 24_000;

export interface TranscriptPage {
  readonly text: string;
  readonly truncated: boolean;
  readonly nextStartSeconds?: number;
}

export interface AudioPageOptions {
  readonly startSeconds?: number | undefined;
  readonly onProgress?: (() => void) | undefined;
}

interface AudioBatchWork extends AudioPageOptions {
  /** Returns a WAV document, shorter than asked for at the end of the recording. */
  readonly decode: (startSeconds: number, durationSeconds: number) => Promise<Uint8Array>;
  readonly transcribe: (pcmWav: Uint8Array) => Promise<Pick<Transcription, 'segments'>>;
  readonly signal: AbortSignal;
}

/** One page of a recording's transcript. Only one window is in memory at a time. */
export async function transcribeAudioBatches(work: AudioBatchWork): Promise<TranscriptPage> {
  let text = '';
  for (let owned = work.startSeconds ?? 0; ; owned += AUDIO_BATCH_SECONDS) {
    work.signal.throwIfAborted();
    const start = Math.max(0, owned - AUDIO_OVERLAP_SECONDS);
    const ownedEnd = owned + AUDIO_BATCH_SECONDS;
    const wav = await work.decode(start, ownedEnd + AUDIO_OVERLAP_SECONDS - start);
    const pcm = wav.subarray(WAV_HEADER_BYTES);
    const isLast = start + pcm.byteLength / BYTES_PER_SAMPLE / SPEECH_SAMPLE_RATE <= ownedEnd;
    // The model invents text on silence. Either measure will do: a recording may be quiet, or loud throughout.
    const audible = hasSound(soundFrames(pcm, 'meeting')) || hasSound(soundFrames(pcm, 'you'));
    const heard = audible ? (await work.transcribe(wav)).segments : [];
    for (const segment of dropRepetition(heard).segments) {
      const midpoint = start + (segment.fromMilliseconds + segment.toMilliseconds) / 2000;
      if (midpoint >= owned && (isLast || midpoint < ownedEnd)) text += `${segment.text}\n`;
    }
    work.onProgress?.();
    if (isLast) return { text: text.trimEnd(), truncated: false };
    if (text.length >= TRANSCRIPT_PAGE_LENGTH) {
      return { text: text.trimEnd(), truncated: true, nextStartSeconds: ownedEnd };
    }
  }
}
