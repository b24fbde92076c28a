import { shareInFlight } from '../../support/serial-queue.ts';
import type { ActionsPort, HostSystem, PermissionsPort } from '../../../platform/ports.ts';

interface DevicePermissionsSnapshot {
  readonly schemaVersion: 1;
  readonly platform: HostSystem;
  /** The system's own word, or "unknown". */
  readonly microphone: string;
  /** Nothing tells whether the computer's sound may be recorded, only whether it can be. */
  readonly systemAudio: 'unsupported' | 'unknown';
  readonly accessibility: 'granted' | 'denied' | 'unknown' | 'not-needed';
  readonly screenRecording: string;
}

interface DevicePermissionsOptions {
  readonly platform: HostSystem;
  readonly supportsSystemAudio: boolean;
  readonly permissions: PermissionsPort;
  readonly actions: Pick<ActionsPort, 'openAddress'>;
  /** Forgets what the member has allowed agents for good; absent while there are none. */
  readonly resetAgentPermissions?: () => Promise<void>;
}

const MAC_PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';
const ACCESSIBILITY_PAGE = `${MAC_PRIVACY}Accessibility`;
const SCREEN_RECORDING_PAGE = `${MAC_PRIVACY}ScreenCapture`;
const SYSTEM_AUDIO_PAGES = { darwin: SCREEN_RECORDING_PAGE, win32: 'ms-settings:sound' } as const;
const MICROPHONE_PAGES = {
  darwin: `${MAC_PRIVACY}Microphone`,
  win32: 'ms-settings:privacy-microphone',
} as const;

/** What the system lets the runtime do on this computer, and the way to the settings that change it. */
export function createDevicePermissionsController(options: DevicePermissionsOptions) {
  const { actions, permissions, platform, resetAgentPermissions, supportsSystemAudio } = options;
  const mac = platform === 'darwin';

  const get = (): DevicePermissionsSnapshot => ({
    schemaVersion: 1,
    platform,
    microphone: readStatus(() => permissions.microphone()),
    systemAudio: supportsSystemAudio ? 'unknown' : 'unsupported',
    accessibility: mac
      ? readStatus(() => (permissions.accessibilityTrusted(false) ? 'granted' : 'denied'))
      : 'not-needed',
    screenRecording: mac ? readStatus(() => permissions.screen()) : 'not-needed',
  });
  const openPage = async (address: string) => {
    await actions.openAddress(address);
    return get();
  };
  const askScreenAndOpenPage = shareInFlight(async () => {
    // The system lists the runtime on that page only once it has asked.
    if (get().screenRecording !== 'granted') await permissions.askScreen().catch(() => undefined);
    return openPage(SCREEN_RECORDING_PAGE);
  });
  const askMicrophone = shareInFlight(async () => {
    await permissions.askMicrophone();
    return get();
  });

  return {
    get,
    async openAccessibilitySettings() {
      if (!mac) return get();
      permissions.accessibilityTrusted(true);
      return openPage(ACCESSIBILITY_PAGE);
    },
    async openScreenRecordingSettings() {
      if (!mac) throw new Error('Screen Recording settings are only on macOS.');
      return askScreenAndOpenPage();
    },
    /** The system asks only once; after that the member decides in its settings. */
    async requestMicrophone() {
      return mac && get().microphone === 'not-determined' ? askMicrophone() : get();
    },
    openSystemAudioSettings: () => openPage(SYSTEM_AUDIO_PAGES[platform]),
    openMicrophoneSettings: () => openPage(MICROPHONE_PAGES[platform]),
    async resetAgentPermissions() {
      if (!resetAgentPermissions) throw new Error('Agent permissions are unavailable.');
      await resetAgentPermissions();
      return get();
    },
  };
}

/** The computer's own sound can be recorded on Windows, and on macOS from 14.2 on. */
export function supportsSystemAudio(platform: HostSystem, version: string): boolean {
  if (platform === 'win32') return true;
  const [major = 0, minor = 0] = version.split('.').map((part) => Number.parseInt(part, 10) || 0);
  return major > 14 || (major === 14 && minor >= 2);
}

function readStatus<Status extends string>(read: () => Status): Status | 'unknown' {
  try {
    return read();
  } catch {
    return 'unknown';
  }
}
