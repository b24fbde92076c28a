/*
 * Compares transcribing a meeting through the program's own path with running the bare Whisper
 * program on the same audio. The preparation puts one spoken sentence into each batch and then
 * runs the batching once with a transcriber that only saves what it is given. The plain side reads
 * those saved files, so both sides work on the same cuts. The model is downloaded beforehand and
 * is no part of either time.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { WAV_HEADER_BYTES } from '../main/contracts/media/wav.ts';
import { loadWhisperRuntime } from '../main/engine/artifacts.ts';
import { openLocalVoice } from '../main/voice/testing/local-voice.ts';
import { speak } from '../main/voice/testing/speech.ts';
import { BATCH_SAMPLES, transcribeMeetingSources } from '../main/meetings/transcription/batches.ts';
import type { MeetingBatchTranscriber } from '../main/meetings/transcription/types.ts';
import { createVoiceControllerMeetingTranscriber } from '../main/meetings/transcription/voice-transcriber.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

/** One short sentence in each batch: the less the program has to do, the more our share shows. */
async function prepare(brief: boolean): Promise<Prepared> {
  const { signal } = new AbortController();
  const folder = await mkdtemp(path.join(tmpdir(), 'ostrel-bench-'));
  const { controller, model, artifacts, feed } = await openLocalVoice(folder);
  await model.download();
  const sentence = await readFile(speak('We order forty bags on Monday.', path.join(folder, 'said.wav')));
  const batches = brief ? 1 : 2;
  // Two bytes for each sample; the buffer starts as zeros, so all but the sentences is silence.
  const pcm = Buffer.alloc(batches * BATCH_SAMPLES * 2);
  for (let batch = 0; batch < batches; batch++) {
    // Puts the sentence in the middle of its batch, without the WAV header. For batch 1 the offset
    // is 3 * BATCH_SAMPLES bytes, which is sample 1.5 * BATCH_SAMPLES.
    sentence.copy(pcm, (2 * batch + 1) * BATCH_SAMPLES, WAV_HEADER_BYTES);
  }
  // Start and count are in samples, hence the doubling to bytes.
  const read = async (start: number, count: number) => pcm.subarray(2 * start, 2 * (start + count));
  const sources = [{ source: 'you', sampleCount: pcm.length / 2, read }] as const;
  const transcribeWith = (transcriber: MeetingBatchTranscriber) =>
    transcribeMeetingSources({ meetingId: 'bench', sources, transcriber, signal });

  const files: string[] = [];
  await transcribeWith({
    async transcribe({ requestId, pcmWav }) {
      const file = path.join(folder, `${requestId}.wav`);
      files.push(file);
      await writeFile(file, pcmWav);
      return { segments: [] };
    },
  });
  const program = await loadWhisperRuntime(artifacts, signal);
  const modelPath = await model.use(signal, async (file) => file);
  return {
    async plain() {
      for (const file of files) {
        // Each file is awaited before the next, so the programs do not compete for the processor.
        await promisify(execFile)(program, [
          '--model',
          modelPath,
          '--file',
          file,
          '--output-json',
          '--no-prints',
        ]);
      }
    },
    async ours() {
      const lines = await transcribeWith(createVoiceControllerMeetingTranscriber({ controller }));
      // Every batch holds a sentence, so fewer lines than batches means that one was lost.
      if (lines.length < batches) throw new Error('A batch gave no words.');
    },
    async end() {
      await feed.close();
      await rm(folder, { recursive: true });
    },
  };
}

export const rows: readonly Row[] = [
  { name: 'transcribing a meeting, against the bare program on the same batches', limit: 1.2, prepare },
];
