/*
 * Serves a window's device permission channels from one table that pairs each channel with a
 * controller method. The controller type is derived from the same table, so a new row also demands
 * a new method of whoever supplies the controller.
 */
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { parseGetBootstrapRequest } from '../../contracts/ipc/desktop-requests.ts';
import type { WindowChannels } from './channels.ts';

const OPERATIONS = [
  [CHANNELS.permissionsGet, 'get'],
  [CHANNELS.permissionsOpenAccessibilitySettings, 'openAccessibilitySettings'],
  [CHANNELS.permissionsOpenScreenRecordingSettings, 'openScreenRecordingSettings'],
  [CHANNELS.permissionsOpenSystemAudioSettings, 'openSystemAudioSettings'],
  [CHANNELS.permissionsRequestMicrophone, 'requestMicrophone'],
  [CHANNELS.permissionsOpenMicrophoneSettings, 'openMicrophoneSettings'],
  [CHANNELS.permissionsResetAgent, 'resetAgentPermissions'],
] as const;

/** Each operation answers with the permissions as they are after it. */
export type DevicePermissionsController = Readonly<Record<(typeof OPERATIONS)[number][1], () => unknown>>;

export function servePermissions(channels: WindowChannels, controller: DevicePermissionsController): void {
  for (const [channel, operation] of OPERATIONS) {
    // The method is looked up when a request arrives. The parsed request is not handed on, because
    // no operation takes an argument.
    channels.serve(channel, parseGetBootstrapRequest, () => controller[operation]());
  }
}
