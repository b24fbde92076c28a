/*
 * Records speech from a microphone and has it written down as text. `start` makes a take and opens
 * the microphone, `finish` closes it and sends the take's audio, and a good answer goes to
 * `onText`. The current take is what the methods share: after each wait they compare it with their
 * own and stop if it was dropped or replaced. The state cell tells the views the phase.
 */
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import { pcmToWav, SPEECH_SAMPLE_RATE } from '../../../main/contracts/media/wav.ts';
import { isDenied, openMicrophone, tapAudio, type AudioTap } from '../../capture/microphone.ts';
import { Cell } from '../../data/cell.ts';
import { resultOf } from '../chats/state/relay.ts';

/** Well within what one transcription takes. A dictation that reaches it is written down by itself. */
export const MAX_DICTATION_SECONDS = 600;
const BUSY_RETRY_MS = 250;
/** Whisper writes "[BLANK_AUDIO]" or, as its whole answer, "(music)" where nobody speaks. */
const NON_SPEECH = /\[[^\]]*\]|^\s*\([^()]*\)\s*$/g;

type DictationFault = 'denied' | 'noMicrophone' | 'unavailable' | 'nothingHeard' | 'failed';

export type DictationState =
  | { readonly phase: 'idle'; readonly fault?: DictationFault }
  | { readonly phase: 'starting' | 'needsModel' | 'transcribing' | 'waiting' }
  | { readonly phase: 'listening'; readonly level: number; readonly seconds: number };

interface DictationOptions {
  readonly voice: Pick<DesktopApi['voice'], 'getStatus' | 'getModel' | 'transcribe' | 'cancel'>;
  readonly listen: (onPcm: (pcm: Int16Array, level: number) => void) => Promise<AudioTap>;
  readonly onText: (text: string) => void;
}

/** One press of the microphone button. */
interface Take {
  /**
   * Stays the same through all tries of a take, and names the transcription to cancel.
   */
  readonly requestId: string;
  readonly chunks: Int16Array[];
  /**
   * The sum of the chunk lengths, by which `wavOf` sizes its array.
   */
  samples: number;
  tap?: AudioTap | undefined;
}

/** From the microphone to text. The audio of a failed transcription is kept for another try. */
export class Dictation {
  readonly state = new Cell<DictationState>({ phase: 'idle' });
  readonly #options: DictationOptions;
  #take: Take | null = null;

  constructor(options: DictationOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    const { voice, listen } = this.#options;
    const take: Take = { requestId: crypto.randomUUID(), chunks: [], samples: 0 };
    this.#take = take;
    this.state.set({ phase: 'starting' });
    const [status, model] = await Promise.all([resultOf(voice.getStatus()), resultOf(voice.getModel())]);
    // Ended or started anew in the meantime; the state is no longer this call's to set.
    if (this.#take !== take) return;
    // Comes before the status, so that a model that is not ready gets its own phase instead of the
    // fault 'unavailable'. If the model cannot be asked for, the status decides.
    if (model.ok && model.value.state !== 'ready') return this.state.set({ phase: 'needsModel' });
    if (!status.ok || !status.value.ready) return this.#end('unavailable');
    try {
      take.tap = await listen((pcm, level) => this.#hear(take, pcm, level));
    } catch (error) {
      if (this.#take === take) this.#end(isDenied(error) ? 'denied' : 'noMicrophone');
      return;
    }
    // If the take was dropped while the microphone opened, `#end` found no tap to close, so it is
    // closed here.
    if (this.#take === take) this.state.set({ phase: 'listening', level: 0, seconds: 0 });
    else await closeMicrophone(take);
  }

  /** Stops listening and writes down what was said; after a failure, tries again. */
  async finish(): Promise<void> {
    const take = this.#take;
    if (!take) return;
    // Set before closing, so that `#hear` keeps the last samples without going back to 'listening'
    // or calling `finish` again.
    this.state.set({ phase: 'transcribing' });
    // Has to be done before `wavOf`, or the samples that arrive during closing would be missing.
    await closeMicrophone(take);
    const request = { requestId: take.requestId, pcmWav: wavOf(take) };
    while (this.#take === take) {
      const answer = await resultOf(this.#options.voice.transcribe(request));
      if (this.#take !== take) return;
      if (answer.ok) return this.#deliver(answer.value.text);
      // Leaves the take and its audio in place, unlike `#end`, so that `finish` can be called
      // again.
      if (answer.code !== 'conflict') return this.state.set({ phase: 'idle', fault: 'failed' });
      this.state.set({ phase: 'waiting' });
      await new Promise((resolve) => setTimeout(resolve, BUSY_RETRY_MS));
    }
  }

  discard(): void {
    const { phase } = this.state.get();
    if (this.#take && (phase === 'transcribing' || phase === 'waiting')) {
      // Sent before `#end`, which drops the take and with it the id.
      void resultOf(this.#options.voice.cancel(this.#take.requestId));
    }
    this.#end();
  }

  /** The message box is going away: the microphone closes, and what was said still reaches the draft. */
  leave(): void {
    // While transcribing or waiting there is nothing to do: `finish` runs on and delivers.
    const { phase } = this.state.get();
    if (phase === 'listening') void this.finish();
    else if (phase === 'starting') this.discard();
  }

  #hear(take: Take, pcm: Int16Array, level: number): void {
    // Kept in any phase, as samples can come before 'listening' is set and after it has ended.
    take.chunks.push(pcm);
    take.samples += pcm.length;
    // The last samples arrive while the microphone closes.
    if (this.#take !== take || this.state.get().phase !== 'listening') return;
    const seconds = Math.floor(take.samples / SPEECH_SAMPLE_RATE);
    if (seconds >= MAX_DICTATION_SECONDS) void this.finish();
    else this.state.set({ phase: 'listening', level, seconds });
  }

  #deliver(heard: string): void {
    // 'Hello [BLANK_AUDIO]' becomes 'Hello' and '(soft music)' becomes nothing, but the '(net)' in
    // 'Two bags (net) each' stays, as round brackets count only around the whole answer.
    const text = heard.replace(NON_SPEECH, ' ').replace(/\s+/g, ' ').trim();
    // Ends first, so the state is idle and the take gone when `onText` runs.
    this.#end(text === '' ? 'nothingHeard' : undefined);
    if (text !== '') this.#options.onText(text);
  }

  #end(fault?: DictationFault): void {
    if (this.#take) void closeMicrophone(this.#take);
    this.#take = null;
    this.state.set({ phase: 'idle', ...(fault && { fault }) });
  }
}

export function createDictation(
  options: Omit<DictationOptions, 'listen'>,
  microphoneId: string | null,
): Dictation {
  return new Dictation({
    ...options,
    listen: async (onPcm) => tapAudio(await openMicrophone(microphoneId), onPcm),
  });
}

async function closeMicrophone(take: Take): Promise<void> {
  const { tap } = take;
  // Cleared before the wait, so a second call, as from `#end` after `finish`, does not close the
  // tap twice. A failure to close is ignored, and the audio can still be sent.
  take.tap = undefined;
  await tap?.close().catch(() => undefined);
}

function wavOf({ chunks, samples }: Take): Uint8Array<ArrayBuffer> {
  const pcm = new Int16Array(samples);
  let filled = 0;
  for (const chunk of chunks) {
    // Throws if the chunks hold more than `samples`, so the two must be changed together.
    pcm.set(chunk, filled);
    filled += chunk.length;
  }
  return pcmToWav(new Uint8Array(pcm.buffer));
}
