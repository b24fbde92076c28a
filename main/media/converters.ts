/*
 * Converts files by writing them to a private temporary folder and starting a worker process on
 * them. A public method enters a named stage, which adds a deadline and an error code; inside it
 * the bytes are written out, the worker runs, and its JSON answer is checked against a schema
 * before anyone uses it. Recordings nest the other way round: one copy of the input and one use of
 * the voice model span many short stages, one for each decoded or transcribed batch. The temporary
 * folder is removed whether the work succeeds or fails.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { MediaPreparationError, type MediaFailureCode } from '../contracts/media/failures.ts';
import {
  ChatPictureSchema,
  MAX_MEDIA_WIRE_BYTES,
  MediaExtractionSchema,
  type ChatPicture,
  type MediaExtraction,
} from '../contracts/media/requests.ts';
import type { MediaMime } from '../contracts/media/types.ts';
import { MAX_AUDIO_BATCH_BYTES } from '../contracts/media/wav.ts';
import {
  loadMediaWorkers,
  loadWhisperRuntime,
  type ArtifactLocation,
  type MediaWorkers,
} from '../engine/artifacts.ts';
import { runProcess, WITHOUT_DEBUGGER } from '../support/child-process.ts';
import { systemScheduler, type Scheduler } from '../support/deadline.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE } from '../support/private-file.ts';
import { readSteadyFile } from '../support/steady-file.ts';
import { bareEnvironment } from '../support/windows-root.ts';
import { VoiceModelUnavailableError, type VoiceModelManager } from '../voice/model-manager.ts';
import { LocalWhisperTranscriber } from '../voice/whisper.ts';
import { transcribeAudioBatches, type AudioPageOptions, type TranscriptPage } from './audio-pages.ts';

/**
 * The code is what a caller sees when the stage's work fails for a reason of its own. A passed
 * deadline gives `conversion_timeout` instead, whatever the stage.
 */
const STAGES = {
  pageCount: { code: 'document_extraction_failed', timeoutMs: 30_000 },
  extraction: { code: 'document_extraction_failed', timeoutMs: 120_000 },
  runtime: { code: 'whisper_artifacts_unavailable', timeoutMs: 120_000 },
  decoding: { code: 'audio_decode_failed', timeoutMs: 65_000 },
  transcription: { code: 'transcription_failed', timeoutMs: 120_000 },
} as const satisfies Record<string, { code: MediaFailureCode; timeoutMs: number }>;

/** Where it is not the subtype. */
const EXTENSIONS: Partial<Record<MediaMime, string>> = {
  'image/jpeg': 'jpg',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
  'video/quicktime': 'mov',
};

/**
 * An answer of 0 pages is a failed count, not an empty document.
 */
const PageCountSchema = z.object({ totalPages: z.int().min(1) });

interface ConverterOptions {
  readonly model: Pick<VoiceModelManager, 'use'>;
  readonly artifacts: ArtifactLocation;
  /** Holds one temporary folder for each running conversion, and nothing else. */
  readonly root: string;
  /** Runs the worker scripts. */
  readonly executablePath: string;
  readonly scheduler?: Scheduler;
}

/** Turns documents, pictures and recordings into text. Their parsers run in child processes, under deadlines. */
export class MediaConverters {
  readonly #options: ConverterOptions;
  /** A crash leaves copies of the member's files behind. */
  readonly #swept: Promise<void>;
  /**
   * Loaded by the first worker run and then kept. A failed load leaves it undefined, so the next
   * run tries again.
   */
  #workers: MediaWorkers | undefined;

  constructor(options: ConverterOptions) {
    this.#options = options;
    // The whole root goes, so two instances must not share one: the second would delete the inputs
    // of the first. A failed sweep is ignored, which also means that waiting for it cannot reject.
    this.#swept = rm(options.root, { recursive: true, force: true }).catch(() => undefined);
  }

  pdfPageCount(bytes: Uint8Array, caller: AbortSignal): Promise<number> {
    return this.#stage('pageCount', caller, async (signal) => {
      // Parsing happens inside the stage, so an answer of the wrong shape fails with the stage's
      // code just like a crashed worker.
      const answer = await this.#parse(bytes, 'application/pdf', ['page-count'], signal);
      return PageCountSchema.parse(answer).totalPages;
    });
  }

  extract(
    bytes: Uint8Array,
    mime: MediaMime,
    caller: AbortSignal,
    { pdfImages = false } = {},
  ): Promise<MediaExtraction> {
    // Other types drop the wish for page images silently. With no mode word the worker does its
    // plain extraction.
    const mode = pdfImages && mime === 'application/pdf' ? ['pdf-images'] : [];
    return this.#stage('extraction', caller, async (signal) =>
      MediaExtractionSchema.parse(await this.#parse(bytes, mime, mode, signal)),
    );
  }

  /** The picture at a size that a chat takes. */
  chatPicture(bytes: Uint8Array, mime: MediaMime, caller: AbortSignal): Promise<ChatPicture> {
    return this.#stage('extraction', caller, async (signal) =>
      ChatPictureSchema.parse(await this.#parse(bytes, mime, ['chat-picture'], signal)),
    );
  }

  /** Has no deadline of its own: it lasts as long as the recording needs. */
  async transcribe(
    bytes: Uint8Array,
    mime: MediaMime,
    caller: AbortSignal,
    page: AudioPageOptions = {},
  ): Promise<TranscriptPage> {
    const { model, artifacts } = this.#options;
    // Runs inside the callbacks of `model.use` and `#withInput`, because the input copy is gone as
    // soon as they end. Every batch is decoded from that one copy.
    const run = async (modelPath: string, input: string, folder: string) => {
      const executablePath = await this.#stage('runtime', caller, (signal) =>
        loadWhisperRuntime(artifacts, signal),
      );
      page.onProgress?.();
      const whisper = new LocalWhisperTranscriber({
        executablePath,
        modelPath,
        privateWorkRoot: folder,
        maximumAudioBytes: MAX_AUDIO_BATCH_BYTES,
      });
      return transcribeAudioBatches({
        ...page,
        signal: caller,
        // A stage for each window, so a long recording gets a new 65 seconds for each decoding and
        // a new 120 for each transcription, while one stuck batch still ends the whole.
        decode: (...window) =>
          this.#stage('decoding', caller, (signal) => this.#decode(input, window, signal)),
        transcribe: (pcmWav) =>
          this.#stage('transcription', caller, (signal) => whisper.transcribe({ pcmWav, signal })),
      });
    };
    try {
      return await model.use(caller, (modelPath) =>
        this.#withInput(bytes, mime, (input, folder) => run(modelPath, input, folder)),
      );
    } catch (cause) {
      // Only a missing model is translated here. Failures of the stages already carry their code,
      // and the caller's own abort reason must reach it unchanged.
      if (!(cause instanceof VoiceModelUnavailableError)) throw cause;
      throw new MediaPreparationError('whisper_model_not_installed', { cause });
    }
  }

  /**
   * Gives `work` one signal for both the caller's abort and the deadline, and turns its other
   * failures into the stage's code.
   */
  async #stage<Value>(
    name: keyof typeof STAGES,
    caller: AbortSignal,
    work: (signal: AbortSignal) => Promise<Value>,
  ): Promise<Value> {
    // Before the timer is set, so a caller that has already given up starts nothing.
    caller.throwIfAborted();
    const { code, timeoutMs } = STAGES[name];
    const deadline = new AbortController();
    // The abort reason is the finished error, so `throwIfAborted` below throws exactly this one
    // when the deadline comes first.
    const disarm = (this.#options.scheduler ?? systemScheduler).schedule(timeoutMs, () =>
      deadline.abort(new MediaPreparationError('conversion_timeout', { details: { timeoutMs } })),
    );
    const signal = AbortSignal.any([caller, deadline.signal]);
    try {
      const value = await work(signal);
      // Work that ignored the signal and finished late is still thrown away.
      signal.throwIfAborted();
      return value;
    } catch (cause) {
      // Has to come before the stage's code. A worker stopped at its deadline also fails by
      // itself, and without this line a timeout would be reported as, say,
      // `document_extraction_failed`.
      signal.throwIfAborted();
      throw new MediaPreparationError(code, { cause });
    } finally {
      disarm();
    }
  }

  async #withInput<Value>(
    bytes: Uint8Array,
    mime: MediaMime,
    work: (input: string, folder: string) => Promise<Value>,
  ): Promise<Value> {
    const { root } = this.#options;
    // Without this wait the sweep could delete the folder that is about to be made.
    await this.#swept;
    await ensurePrivateFolder(root);
    const folder = await mkdtemp(path.join(root, 'convert-'));
    try {
      // `image/png` gives `input.png` from its subtype, while `audio/mpeg` gives `input.mp3` from
      // the table.
      const input = path.join(folder, `input.${EXTENSIONS[mime] ?? mime.split('/')[1]}`);
      await writeFile(input, bytes, { flag: 'wx', mode: PRIVATE_FILE_MODE });
      return await work(input, folder);
    } finally {
      // Awaited, so the copy is gone before the caller hears of the result. It also takes whatever
      // the worker wrote beside the input.
      await rm(folder, { recursive: true, force: true });
    }
  }

  /**
   * The answer stays `unknown`: each caller must put it through its own schema.
   */
  #parse(bytes: Uint8Array, mime: MediaMime, mode: readonly string[], signal: AbortSignal): Promise<unknown> {
    return this.#withInput(bytes, mime, async (input, folder) => {
      const output = await this.#runWorker('parser', [input, folder, ...mode], signal);
      return JSON.parse(output.toString()) as unknown;
    });
  }

  /**
   * Every window of a recording uses the same `batch.wav`, so decodings of one input must follow
   * one another and never overlap.
   */
  async #decode(input: string, window: readonly number[], signal: AbortSignal): Promise<Uint8Array> {
    const output = path.join(path.dirname(input), 'batch.wav');
    try {
      await this.#runWorker('audioDecoder', [input, output, ...window.map(String)], signal);
      const wav = await readSteadyFile(output, MAX_AUDIO_BATCH_BYTES, signal);
      if (!wav) throw new Error('Decoded audio batch exceeds its bound');
      return wav;
    } finally {
      // Clears the way for the next window. `force` covers a worker that failed before it wrote
      // anything.
      await rm(output, { force: true });
    }
  }

  async #runWorker(
    worker: keyof MediaWorkers,
    words: readonly string[],
    signal: AbortSignal,
  ): Promise<Buffer> {
    const { artifacts, executablePath } = this.#options;
    this.#workers ??= await loadMediaWorkers(artifacts, signal);
    // `WITHOUT_DEBUGGER` stands before the script, which makes it an option of the executable and
    // not a word for the worker.
    const { code, stopped, stdout } = await runProcess(
      executablePath,
      [WITHOUT_DEBUGGER, this.#workers[worker], ...words],
      {
        env: bareEnvironment(),
        // The stage's deadline comes with the signal.
        timeoutMs: Infinity,
        signal,
        maxOutputBytes: MAX_MEDIA_WIRE_BYTES,
      },
    );
    // Its error output may quote the file, so it stays out of the log.
    if (stopped || code !== 0) throw new Error(`The media worker failed (${stopped ?? `exit ${code}`})`);
    return stdout;
  }
}
