/*
 * Serves local speech transcription and the care of its model to a window. The model operations
 * share one handler that performs the step and answers with a fresh snapshot, and later changes
 * are pushed on a channel of their own. A transcription carries a request id, which a cancel
 * request names again.
 */
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { parseGetBootstrapRequest } from '../../contracts/ipc/desktop-requests.ts';
import { DESKTOP_IPC_SCHEMA_VERSION } from '../../contracts/ipc/envelope.ts';
import {
  LOCAL_VOICE_MODEL_ID,
  LOCAL_VOICE_RUNTIME_VERSION,
  parseCancelLocalVoiceRequest,
  parseTranscribeLocalVoiceRequest,
} from '../../contracts/ipc/voice.ts';
import type { LocalVoiceController } from '../../voice/controller.ts';
import type { VoiceModelManager } from '../../voice/model-manager.ts';
import type { WindowChannels } from './channels.ts';

export interface VoiceServices {
  readonly voice: Pick<LocalVoiceController, 'ready' | 'transcribe' | 'cancel'>;
  /**
   * Lists just the methods used here, so a caller can supply a small object instead of the whole
   * manager.
   */
  readonly voiceModel: Pick<
    VoiceModelManager,
    'snapshot' | 'subscribe' | 'status' | 'download' | 'cancel' | 'remove'
  >;
}

const schemaVersion = DESKTOP_IPC_SCHEMA_VERSION;
const MODEL_OPERATIONS = [
  [CHANNELS.voiceModelStatus, 'status'],
  [CHANNELS.voiceModelDownload, 'download'],
  [CHANNELS.voiceModelCancel, 'cancel'],
  [CHANNELS.voiceModelRemove, 'remove'],
] as const;

export function serveVoice(channels: WindowChannels, { voice, voiceModel }: VoiceServices): void {
  for (const [channel, operation] of MODEL_OPERATIONS) {
    channels.serve(channel, parseGetBootstrapRequest, async () => {
      try {
        await voiceModel[operation]();
      } catch (error) {
        // The snapshot itself says why a download stopped.
        const told = operation === 'download' && ['paused', 'error'].includes(voiceModel.snapshot().state);
        // Only a download that leaves the state paused or error is excused. Its failure in any
        // other state is passed on, as is that of status, cancel or remove.
        if (!told) throw error;
      }
      // Read after the operation, so the answer shows the state it left behind.
      return voiceModel.snapshot();
    });
  }
  channels.follow(CHANNELS.voiceModelChanged, (listener) => voiceModel.subscribe(listener));

  channels.serve(CHANNELS.voiceGetStatus, parseGetBootstrapRequest, async () => {
    const ready = await voice.ready();
    // Spreading false adds nothing, so reasonCode is present only while the voice is not ready.
    return {
      schemaVersion,
      modelId: LOCAL_VOICE_MODEL_ID,
      runtimeVersion: LOCAL_VOICE_RUNTIME_VERSION,
      ready,
      ...(!ready && { reasonCode: 'artifacts-unavailable' }),
    };
  });
  channels.serve(CHANNELS.voiceTranscribe, parseTranscribeLocalVoiceRequest, async (request) => {
    const { text, language } = await voice.transcribe(request);
    return { schemaVersion, requestId: request.requestId, text, language };
  });
  channels.serve(CHANNELS.voiceCancel, parseCancelLocalVoiceRequest, ({ requestId }) => {
    voice.cancel(requestId);
    return null;
  });
}
