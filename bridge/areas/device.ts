import { DESKTOP_IPC_CHANNELS as CHANNELS, PLAN_PROVIDERS_IPC } from '../../main/contracts/ipc/channels.ts';
import { parseDevicePermissions } from '../../main/contracts/ipc/device-permissions.ts';
import { parseNull } from '../../main/contracts/ipc/fields.ts';
import type { PlanProvidersRequest } from '../../main/contracts/ipc/plan-providers.ts';
import { parsePlanProvidersView } from '../../main/contracts/ipc/plan-view.ts';
import { parseVoiceModelSnapshot } from '../../main/contracts/ipc/voice-model.ts';
import {
  parseLocalVoiceRuntimeStatus,
  parseLocalVoiceTranscription,
  type parseTranscribeLocalVoiceRequest,
} from '../../main/contracts/ipc/voice.ts';
import type { DesktopCalls, FieldsOf } from '../ipc.ts';

/** What the system allows on this computer. Every method answers how it stands afterwards. */
export function permissionMethods({ ask }: DesktopCalls) {
  const method = (channel: string) => () => ask(channel, parseDevicePermissions);
  return {
    get: method(CHANNELS.permissionsGet),
    openAccessibilitySettings: method(CHANNELS.permissionsOpenAccessibilitySettings),
    openScreenRecordingSettings: method(CHANNELS.permissionsOpenScreenRecordingSettings),
    openSystemAudioSettings: method(CHANNELS.permissionsOpenSystemAudioSettings),
    openMicrophoneSettings: method(CHANNELS.permissionsOpenMicrophoneSettings),
    requestMicrophone: method(CHANNELS.permissionsRequestMicrophone),
    /** Forgets what the member has allowed agents for good. */
    resetAgent: method(CHANNELS.permissionsResetAgent),
  };
}

/** Speech recognition on this computer, and the model that it needs. */
export function voiceMethods({ ask, hear }: DesktopCalls) {
  const model = (channel: string) => () => ask(channel, parseVoiceModelSnapshot);
  return {
    getStatus: () => ask(CHANNELS.voiceGetStatus, parseLocalVoiceRuntimeStatus),
    transcribe: (request: FieldsOf<typeof parseTranscribeLocalVoiceRequest>) =>
      ask(CHANNELS.voiceTranscribe, parseLocalVoiceTranscription, request),
    cancel: (requestId: string) => ask(CHANNELS.voiceCancel, parseNull, { requestId }),
    getModel: model(CHANNELS.voiceModelStatus),
    downloadModel: model(CHANNELS.voiceModelDownload),
    cancelModelDownload: model(CHANNELS.voiceModelCancel),
    removeModel: model(CHANNELS.voiceModelRemove),
    onModelChanged: hear(CHANNELS.voiceModelChanged, parseVoiceModelSnapshot),
  };
}

/** Spreads an omission over the kinds of a union. */
type Unversioned<Request> = Request extends unknown ? Omit<Request, 'schemaVersion'> : never;

/** The vendors' agents that run on the member's own plans. */
export function planMethods({ ask, hear }: DesktopCalls) {
  return {
    request: (request: Unversioned<PlanProvidersRequest>) =>
      ask(PLAN_PROVIDERS_IPC.request, parsePlanProvidersView, request),
    onChanged: hear(PLAN_PROVIDERS_IPC.changed, parsePlanProvidersView),
  };
}
