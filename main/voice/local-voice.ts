/*
 * Wires the model download, the Whisper process and the controller into one pair of objects. The
 * controller prepares by loading the program, and each request then borrows the model's path from
 * the manager for as long as it runs. The manager in turn uses the same program to prove that a
 * downloaded model works.
 */
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { MAX_LOCAL_VOICE_AUDIO_BYTES } from '../contracts/ipc/limits.ts';
import { BYTES_PER_SAMPLE, pcmToWav, SPEECH_SAMPLE_RATE } from '../contracts/media/wav.ts';
import {
  loadVoiceModel,
  loadWhisperRuntime,
  WHISPER_MODEL_IDENTITY,
  type ArtifactLocation,
  type VoiceModel,
} from '../engine/artifacts.ts';
import type { DownloadFetch } from '../support/managed-download/transfer.ts';
import { LocalVoiceController } from './controller.ts';
import { createVoiceModelManager } from './model-manager.ts';
import { LocalWhisperTranscriber } from './whisper.ts';

/** For a build without a model manifest. Nothing is downloaded for it, and no file can match it. */
const UNPINNED_MODEL: VoiceModel = {
  id: WHISPER_MODEL_IDENTITY.model_id,
  fileName: WHISPER_MODEL_IDENTITY.file_name,
  bytes: 574_041_195,
  sha256: 'unpinned',
};

interface LocalVoiceOptions {
  readonly artifacts: ArtifactLocation;
  readonly userDataPath: string;
  readonly origin: string | undefined;
  readonly signal: AbortSignal;
  readonly fetch?: DownloadFetch;
}

/** The speech model, and the one controller through which dictation and meetings use it. */
export async function createLocalVoice({ artifacts, userDataPath, origin, ...options }: LocalVoiceOptions) {
  const workRoot = path.join(userDataPath, 'voice');
  // Both steps are awaited before anything can transcribe, so the clean-up cannot delete the
  // folder of a running transcription. Either may fail without stopping start-up: a manifest that
  // does not load counts as no pinned model.
  const [pinned] = await Promise.all([
    loadVoiceModel(artifacts).catch(() => null),
    // A crash leaves the audio behind that was being transcribed.
    rm(workRoot, { recursive: true, force: true }).catch(() => undefined),
  ]);
  // Made anew for each use, because the model path is known only inside the probe or `model.use`.
  // Probes and real transcriptions get separate folders.
  const transcriber = (executablePath: string, modelPath: string, folder: string) =>
    new LocalWhisperTranscriber({
      executablePath,
      modelPath,
      privateWorkRoot: path.join(workRoot, folder),
      maximumAudioBytes: MAX_LOCAL_VOICE_AUDIO_BYTES,
    });

  // Without a pinned model the origin is withheld too, so a download ends as 'unconfigured'
  // instead of asking for a placeholder.
  const model = createVoiceModelManager({
    ...options,
    root: path.join(userDataPath, 'voice-models'),
    model: pinned ?? UNPINNED_MODEL,
    origin: pinned ? origin : undefined,
    async probe(modelPath, signal) {
      // One second of silence: the zero bytes of as many samples as one second holds. The probe's
      // text is ignored; finishing without an error is the proof.
      const pcmWav = pcmToWav(new Uint8Array(SPEECH_SAMPLE_RATE * BYTES_PER_SAMPLE));
      const executable = await loadWhisperRuntime(artifacts, signal);
      return transcriber(executable, modelPath, 'probe').transcribe({ pcmWav, language: 'en', signal });
    },
  });
  const controller = new LocalVoiceController({
    shutdownSignal: options.signal,
    modelReady: async () => (await model.status()).state === 'ready',
    async prepare(signal) {
      const executable = await loadWhisperRuntime(artifacts, signal);
      return {
        // The request's own signal goes both to the borrowing of the model and to the process, so
        // a cancel reaches either stage.
        transcribe: (request) =>
          model.use(request.signal, (modelPath) =>
            transcriber(executable, modelPath, 'transcription').transcribe(request),
          ),
      };
    },
  });
  return { model, controller };
}
