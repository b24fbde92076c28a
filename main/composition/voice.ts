/*
 * Starts the local voice model together with its controller and hands back one object that keeps
 * the model installed and shuts both down. The abort signal given at the start also governs the
 * later background installation, whose failure is recorded as a warning.
 */
import { createLocalVoice } from '../voice/local-voice.ts';
import { keepVoiceModelInstalled, voiceModelOrigin } from '../voice/model-manager.ts';
import type { ProductionApplicationOptions } from './options.ts';

export type Voice = Awaited<ReturnType<typeof startVoice>>;

/** Belongs to the computer, not to a member: it outlives sign-outs. */
export async function startVoice(options: ProductionApplicationOptions, signal: AbortSignal) {
  const { artifactPlatform: platform, environment, harnessResourcePaths, record, userDataPath } = options;
  const artifacts = { ...harnessResourcePaths, platform };
  const origin = voiceModelOrigin(environment['OSTREL_UPDATE_FEED_BASE_URL']);
  const { model, controller } = await createLocalVoice({ artifacts, userDataPath, origin, signal });
  return {
    model,
    controller,
    keepModelInstalled: () =>
      keepVoiceModelInstalled({
        model,
        signal,
        onFailure: (attributes) =>
          record({
            level: 'warning',
            component: 'voice-model',
            code: 'voice-model-background-download-failed',
            attributes,
          }),
      }),
    async stop(): Promise<void> {
      // The controller goes first and is awaited, so that the model is still there while the
      // controller shuts down.
      await controller.dispose();
      await model.dispose();
    },
  };
}
