/*
 * Guards a lazily prepared transcriber with a single slot. A transcription claims the slot, waits
 * for the shared preparation, runs under a signal that joins its own lifetime with shutdown, and
 * frees the slot however it ends. Cancelling and disposing reach the running work through that
 * slot. Errors leave as one error class whose code tells busy, cancelled, failed and unavailable
 * apart.
 */
import type { WindowErrorName } from '../contracts/ipc/error-names.ts';
import type { Transcription, TranscriptionRequest } from './whisper.ts';

interface TranscriptionInput extends Omit<TranscriptionRequest, 'signal'> {
  /** Names the transcription for `cancel`. */
  readonly requestId: string;
}

export interface Transcriber {
  transcribe(request: TranscriptionRequest): Promise<Transcription>;
}

const MESSAGES = {
  busy: 'A local transcription is already running',
  cancelled: 'Local transcription was cancelled',
  failed: 'Local transcription failed',
  unavailable: 'Local voice artifacts are unavailable',
} as const;

export class LocalVoiceControllerError extends Error {
  override readonly name = 'LocalVoiceControllerError' satisfies WindowErrorName;
  readonly code: keyof typeof MESSAGES;

  /**
   * The message defaults to the text for the code; shutdown passes its own text while sharing the
   * code 'unavailable'.
   */
  constructor(code: keyof typeof MESSAGES, options?: ErrorOptions, message: string = MESSAGES[code]) {
    super(message, options);
    this.code = code;
  }
}

interface LocalVoiceControllerOptions {
  readonly shutdownSignal: AbortSignal;
  /** Loads what transcribes; called again after a failure. */
  readonly prepare: (signal: AbortSignal) => Promise<Transcriber>;
  /** Whether the speech model is there; without the question it counts as there. */
  readonly modelReady?: () => Promise<boolean>;
}

interface ActiveTranscription {
  readonly requestId: string;
  readonly lifetime: AbortController;
  readonly completion: Promise<void>;
}

/** The one gate to speech recognition on this computer: one transcription at a time, for dictation and meetings alike. */
export class LocalVoiceController {
  readonly #options: LocalVoiceControllerOptions;
  /**
   * Holds the pending or successful preparation, so concurrent callers share one load. A failure
   * sets it back to null.
   */
  #prepared: Promise<Transcriber> | null = null;
  #active: ActiveTranscription | null = null;
  /**
   * Rewritten by each attempt that gets past the shutdown check: a refused one sets it, the next
   * one that starts clears it. It therefore stays true after the running transcription ends.
   */
  #isAwaited = false;
  #disposed = false;

  constructor(options: LocalVoiceControllerOptions) {
    this.#options = options;
  }

  /** Somebody was refused during the latest transcription, and is about to try again. */
  get isAwaited(): boolean {
    return this.#isAwaited;
  }

  async ready(): Promise<boolean> {
    if (this.#ended()) return false;
    try {
      await this.#prepare();
      // Only null or undefined turns into true here, so an answer of false from `modelReady`
      // stands.
      return (await this.#options.modelReady?.()) ?? true;
    } catch {
      return false;
    }
  }

  async transcribe({ requestId, ...input }: TranscriptionInput): Promise<Transcription> {
    if (this.#ended()) {
      throw new LocalVoiceControllerError('unavailable', {}, 'Local voice is shutting down');
    }
    this.#isAwaited = this.#active !== null;
    if (this.#active) throw new LocalVoiceControllerError('busy');
    const lifetime = new AbortController();
    const { promise: completion, resolve: complete } = Promise.withResolvers<void>();
    const active = { requestId, lifetime, completion };
    // No await lies between the busy check and this assignment, so two calls in the same tick
    // cannot both claim the slot.
    this.#active = active;
    const signal = AbortSignal.any([lifetime.signal, this.#options.shutdownSignal]);
    try {
      const transcriber = await this.#prepare();
      // Preparation listens to shutdown alone, so a `cancel` that came while it was pending takes
      // effect here, before the transcriber starts.
      signal.throwIfAborted();
      return await transcriber.transcribe({ ...input, signal });
    } catch (cause) {
      // The signal is checked before the kind of error, so whatever an aborted transcriber throws
      // is reported as 'cancelled'.
      if (signal.aborted) throw new LocalVoiceControllerError('cancelled', { cause });
      if (cause instanceof LocalVoiceControllerError) throw cause;
      throw new LocalVoiceControllerError('failed', { cause });
    } finally {
      // The slot is emptied before `completion` resolves, so whoever waited for it finds the
      // controller free.
      this.#active = null;
      complete();
    }
  }

  cancel(requestId: string): void {
    if (this.#active?.requestId === requestId) this.#active.lifetime.abort();
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    this.#active?.lifetime.abort();
    // `completion` is resolved in a finally block and never rejected, so a failed transcription
    // cannot make disposal fail. With nothing running, this returns at once.
    await this.#active?.completion;
  }

  #ended(): boolean {
    return this.#disposed || this.#options.shutdownSignal.aborted;
  }

  #prepare(): Promise<Transcriber> {
    if (this.#prepared) return this.#prepared;
    // The shutdown signal is passed rather than a caller's, because the result is shared and one
    // cancelled transcription must not spoil it for others. The handler runs asynchronously, after
    // `#prepared` has been assigned, so its comparison sees the stored promise.
    const prepared = this.#options.prepare(this.#options.shutdownSignal).catch((cause: unknown) => {
      // What is mended meanwhile works at the next try.
      if (this.#prepared === prepared) this.#prepared = null;
      throw new LocalVoiceControllerError('unavailable', { cause });
    });
    this.#prepared = prepared;
    return prepared;
  }
}
