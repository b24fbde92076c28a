/** Speech recognition on this computer. */
export type { LocalVoiceController } from './voice/controller.ts';
export { createLocalVoice } from './voice/local-voice.ts';
export {
  keepVoiceModelInstalled,
  voiceModelOrigin,
  voiceModelPath,
  type VoiceModelManager,
} from './voice/model-manager.ts';
