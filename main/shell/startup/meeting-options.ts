/*
 * Gives the meetings part its access to the shell: the page that records, the language, the tray
 * and the device permissions. Window, texts and permission states are read at each call, while
 * support for system audio is settled once, from the system and its version.
 */
import type { MeetingsShell } from '../../composition/options.ts';
import { resolveLocale } from '../../contracts/desktop/locales.ts';
import { settlesWithin } from '../../support/wait.ts';
import { createDevicePermissionsController, supportsSystemAudio } from '../member/device-permissions.ts';
import { currentNativeCatalog } from '../native-texts/index.ts';
import { resolveRendererBundlePaths } from '../window/preferences.ts';
import type { DesktopStart } from './start-context.ts';

/**
 * Half a minute, the longest that `openPage` waits for the page to mount.
 */
const PAGE_TIMEOUT_MS = 30_000;

export function meetingOptions({
  diagnostics,
  opening,
  platform,
  preferences,
  startup,
  state,
}: DesktopStart): MeetingsShell {
  const { actions, host, places } = platform;
  const systemAudioSupported = supportsSystemAudio(host.system, host.version);
  const device = createDevicePermissionsController({
    platform: host.system,
    supportsSystemAudio: systemAudioSupported,
    permissions: platform.permissions,
    actions,
  });
  return {
    desktop: platform,
    page: () => state.windowManager?.currentWindow?.page ?? null,
    async openPage() {
      // A start at login has no window yet. A hidden one records, and stays hidden.
      if (!state.windowManager?.currentWindow) opening.request();
      // Asked for after the request, so the wait covers the opening just begun and then the
      // mounting of its page. The result of the timed wait is not used, so `openPage` can end
      // without a mounted page.
      const mounted = opening.settled().then(() => state.windowManager?.mounted);
      await settlesWithin(mounted, PAGE_TIMEOUT_MS);
    },
    bridgeScriptPath: resolveRendererBundlePaths(places.application).meetingReminderBridgeScriptPath,
    locale: () =>
      resolveLocale({ storedLocale: preferences.locale.current, browserLocales: host.languages() }),
    text: () => currentNativeCatalog(preferences.locale.current, host.languages()).meetings.reminder,
    setTrayRecording: (recording) => state.tray?.setRecordingState(recording),
    permissions: {
      systemAudioSupported,
      microphoneStatus: () => device.get().microphone,
      screenRecordingStatus: () => device.get().screenRecording,
    },
    onPermissionNeeded(reason) {
      const isMicrophone = reason === 'microphone_denied';
      // Outside macOS only a refused microphone leads to the settings; other reasons end here.
      if (!isMicrophone && host.system !== 'darwin') return;
      // Not awaited, so a failure has to be caught here: it becomes a warning instead of an
      // unhandled rejection.
      (isMicrophone ? device.openMicrophoneSettings() : device.openScreenRecordingSettings()).catch(() => {
        const code = 'meeting-permission-settings-open-failed';
        diagnostics.recorder.record({ level: 'warning', component: 'meetings', code });
      });
    },
    quitSignal: startup.signal,
  };
}
