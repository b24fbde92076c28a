/*
 * Turns one WAV document into timed text by running Whisper as a child process. A request is
 * validated first, then its audio is written to a fresh folder, the process runs there, and its
 * JSON file is read back and checked before use. The folder is removed however the call ends. The
 * abort signal is looked at again after each slow step, so a cancelled request yields no result.
 */
import { lstat, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import path from 'node:path';
import { z } from 'zod';
import { WAV_HEADER_BYTES } from '../contracts/media/wav.ts';
import { parseJson } from '../contracts/values/json.ts';
import { SupervisedProcess, type ProcessExit } from '../support/child-process.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE } from '../support/private-file.ts';
import { raceSignal } from '../support/wait.ts';

/**
 * Bounds what is read into memory from the process's output file.
 */
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
const MAX_PROMPT_LENGTH = 2_000;
/**
 * With 4 processors 3 threads are used, with 16 the limit of 8 applies, and a single processor
 * still gives 1.
 */
const MAX_THREADS = 8;
const ENVIRONMENT = { LANG: 'C.UTF-8', LC_ALL: 'C.UTF-8', PATH: '' };

/**
 * 'invalid-audio' also covers a refused language or prompt, and 'invalid-configuration' comes from
 * the constructor alone.
 */
class TranscriptionError extends Error {
  override readonly name = 'TranscriptionError';
  readonly code: 'invalid-configuration' | 'invalid-audio' | 'process-failed' | 'invalid-output';

  constructor(code: TranscriptionError['code'], message: string) {
    super(message);
    this.code = code;
  }
}

/** Times count from the start of the submitted audio. */
export interface TranscriptionSegment {
  readonly text: string;
  readonly fromMilliseconds: number;
  readonly toMilliseconds: number;
}

/**
 * `text` is the segments' texts joined and trimmed, while the segments keep their own spaces.
 */
export interface Transcription {
  readonly text: string;
  readonly language: string;
  readonly segments: readonly TranscriptionSegment[];
}

export interface TranscriptionRequest {
  readonly pcmWav: Uint8Array;
  readonly language?: string;
  readonly initialPrompt?: string;
  /** False when the text heard so far must not colour what follows. */
  readonly conditionOnPreviousText?: boolean;
  readonly signal: AbortSignal;
}

type WhisperRunner = (request: {
  readonly executablePath: string;
  readonly arguments: readonly string[];
  readonly workingDirectory: string;
  readonly signal: AbortSignal;
}) => Promise<ProcessExit>;

interface TranscriberOptions {
  readonly executablePath: string;
  readonly modelPath: string;
  /** Each call makes and removes a folder of its own in it. */
  readonly privateWorkRoot: string;
  readonly maximumAudioBytes: number;
  readonly runner?: WhisperRunner;
}

/**
 * Offsets must be whole numbers from zero upwards, and a segment may be empty in time but not end
 * before it starts.
 */
const WhisperOutputSchema = z.object({
  result: z.object({ language: z.string() }),
  transcription: z.array(
    z.object({
      text: z.string(),
      offsets: z.object({ from: z.int().min(0), to: z.int() }).refine(({ from, to }) => to >= from),
    }),
  ),
});

/** Leaves one processor to the rest of the computer. */
const transcriberThreads = () => Math.min(MAX_THREADS, Math.max(1, availableParallelism() - 1));

const spawnWhisper: WhisperRunner = async ({ executablePath, workingDirectory: cwd, signal, ...request }) => {
  const running = await SupervisedProcess.start(executablePath, request.arguments, { env: ENVIRONMENT, cwd });
  // Both pipes are drained because a child blocks once an unread pipe is full, and would then
  // never exit.
  running.child.stdout.resume();
  running.child.stderr.resume();
  try {
    return await raceSignal(running.exited, signal);
  } catch (error) {
    // Waits for the stop before passing the error on, so the caller deletes the folder only after
    // that.
    await running.stop();
    throw error;
  }
};

/** The only place that starts Whisper: one process for each WAV document. */
export class LocalWhisperTranscriber {
  readonly #options: TranscriberOptions;

  constructor(options: TranscriberOptions) {
    const { executablePath, modelPath, privateWorkRoot: root } = options;
    if (!path.isAbsolute(executablePath) || !path.isAbsolute(modelPath)) {
      throw new TranscriptionError(
        'invalid-configuration',
        'Whisper executable and model paths must be absolute',
      );
    }
    // A path that is its own parent is the root of the file system, which must not serve as a work
    // folder.
    if (!path.isAbsolute(root) || path.dirname(root) === root) {
      throw new TranscriptionError(
        'invalid-configuration',
        'Whisper work root must be a private absolute directory',
      );
    }
    this.#options = options;
  }

  async transcribe(request: TranscriptionRequest): Promise<Transcription> {
    const {
      executablePath,
      modelPath,
      privateWorkRoot,
      maximumAudioBytes,
      runner = spawnWhisper,
    } = this.#options;
    const { pcmWav, signal } = request;
    signal.throwIfAborted();
    // Audio, language and prompt are checked before anything touches the disk, so a refused
    // request leaves nothing to clean up.
    assertPcmWav(pcmWav, maximumAudioBytes);
    const language = normalizeLanguage(request.language);
    const prompt = normalizePrompt(request.initialPrompt);

    await ensurePrivateFolder(privateWorkRoot);
    // A random suffix gives each call its own folder, so the fixed file names inside cannot
    // collide.
    const folder = await mkdtemp(path.join(privateWorkRoot, 'transcription-'));
    try {
      const input = path.join(folder, 'capture.wav');
      const output = path.join(folder, 'transcription');
      // 'wx' refuses to overwrite an existing file, and the flush has the audio written out before
      // Whisper opens it.
      await writeFile(input, pcmWav, { flag: 'wx', mode: PRIVATE_FILE_MODE, flush: true });
      signal.throwIfAborted();
      // Each word is a separate argument. Empty lists vanish in the flattening, so options that
      // were not asked for leave no trace on the command line.
      const words = [
        ['--model', modelPath],
        ['--file', input],
        ['--output-json', '--output-file', output, '--no-prints'],
        ['--language', language],
        ['--threads', String(transcriberThreads())],
        request.conditionOnPreviousText === false ? ['--max-context', '0'] : [],
        prompt ? ['--prompt', prompt] : [],
      ].flat();
      const exit = await runner({ executablePath, arguments: words, workingDirectory: folder, signal });
      // Comes before the exit code, so a process that ended because of an abort is not reported as
      // 'process-failed'.
      signal.throwIfAborted();
      if (exit.code !== 0)
        throw new TranscriptionError('process-failed', 'Local Whisper transcription failed');
      // Whisper is given the output path without an ending and adds .json itself.
      const transcription = await readWhisperOutput(`${output}.json`);
      signal.throwIfAborted();
      return transcription;
    } finally {
      // Runs after success, failure and abort alike, so the audio does not outlive the call.
      await rm(folder, { recursive: true, force: true });
    }
  }
}

function assertPcmWav(wav: Uint8Array, maxBytes: number): void {
  const tag = (offset: number) => String.fromCharCode(...wav.subarray(offset, offset + 4));
  // The limit counts the header as well as the samples. The tags sit at bytes 0 and 8, with the
  // RIFF size field between them.
  const bounded = wav.byteLength >= WAV_HEADER_BYTES && wav.byteLength <= maxBytes;
  if (bounded && tag(0) === 'RIFF' && tag(8) === 'WAVE') return;
  throw new TranscriptionError('invalid-audio', 'Audio must be a bounded PCM WAV document');
}

function normalizeLanguage(given = 'auto'): string {
  const language = given.trim().toLowerCase();
  // ' DE ' has become 'de' by now and passes. '-m' fails, so a language cannot be read as another
  // option.
  if (/^(?:auto|[a-z]{2,3})$/.test(language)) return language;
  throw new TranscriptionError('invalid-audio', 'Language must be auto or an ISO language code');
}

function normalizePrompt(given = ''): string {
  const prompt = given.trim();
  // An empty prompt is valid, and the caller then leaves the option out. Node refuses arguments
  // that contain NUL, so such a prompt is turned away here with a proper code.
  if (prompt.length <= MAX_PROMPT_LENGTH && !prompt.includes('\0')) return prompt;
  throw new TranscriptionError('invalid-audio', 'Initial prompt exceeds its local bound');
}

async function readWhisperOutput(file: string): Promise<Transcription> {
  const invalid = (problem: string) => new TranscriptionError('invalid-output', `Whisper output ${problem}`);
  // `lstat` does not follow a symbolic link, so a link in place of the output is refused as no
  // regular file.
  const entry = await lstat(file);
  if (!entry.isFile() || entry.size > MAX_OUTPUT_BYTES) throw invalid('is not a bounded regular file');
  const bytes = await readFile(file);
  // Measured again on the bytes actually read, since the file could have grown after the first
  // look.
  if (bytes.byteLength > MAX_OUTPUT_BYTES) throw invalid('exceeds its byte limit');
  const json = parseJson(bytes.toString());
  if (json === undefined) throw invalid('is not valid JSON');
  // `safeParse` does not throw; on a mismatch `data` is undefined.
  const { data } = WhisperOutputSchema.safeParse(json);
  if (!data) throw invalid('has an incompatible shape');
  const segments = data.transcription.map(({ text, offsets }) => ({
    text,
    fromMilliseconds: offsets.from,
    toMilliseconds: offsets.to,
  }));
  // Joined without a separator because the segments bring their own spaces: ' Guten' and ' Tag.'
  // become 'Guten Tag.' after the trim.
  const text = segments.map((segment) => segment.text).join('');
  return { text: text.trim(), language: data.result.language, segments };
}
