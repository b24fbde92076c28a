/*
 * Describes what a meeting transcription run is given: something that turns one batch of audio
 * into segments, and a store that returns finished batches and takes new ones.
 */
import type { MeetingSource } from '../../contracts/meetings/records.ts';
import type { TranscriptionBatch } from '../store/meeting.ts';
import type { Transcription } from '../../voice/whisper.ts';

export interface MeetingBatchTranscriber {
  transcribe(request: {
    readonly requestId: string;
    readonly pcmWav: Uint8Array;
    readonly signal: AbortSignal;
  }): Promise<Pick<Transcription, 'segments'>>;
}

export interface TranscriptionProgress {
  finished(source: MeetingSource): readonly TranscriptionBatch[];
  save(batch: TranscriptionBatch): void;
}
