/*
 * Builds the controller of the tray icon and hands it the shell's services. The updater, the
 * meetings and the language are looked up when a callback runs, so the tray can be made before
 * those parts exist and need not be rebuilt when they change. Starting at login has a controller
 * of its own, which keeps its enrolment in the run's private folder.
 */
import path from 'node:path';
import { windowsInstallEntryPoint } from '../identity/installation.ts';
import { checkForUpdatesFromTray } from '../lifecycle/update-check.ts';
import { currentNativeCatalog } from '../native-texts/index.ts';
import { RuntimeTrayController } from '../tray/controller.ts';
import { FileLoginItemEnrollmentStore, RuntimeLoginItemController } from '../tray/login-item.ts';
import type { DesktopStart } from './start-context.ts';

export function createTray(start: DesktopStart): RuntimeTrayController {
  const { diagnostics, opening, platform, preferences, requestShutdown, state } = start;
  const { dialogs, host, notices, places, theme, tray } = platform;
  return new RuntimeTrayController({
    tray,
    theme,
    platform: host.system,
    packaged: host.packaged,
    applicationPath: places.application,
    resourcesPath: places.resources,
    updatesAvailable: host.packaged,
    loginItem: createLoginItem(start),
    checkForUpdates: () => checkForUpdatesFromTray({ updater: state.updater, dialogs, notices }),
    openWebApp: async () => opening.request(),
    openDiagnostics: async () => {
      // Few members ever open it, so its code loads when they do.
      const { openRuntimeDiagnostics } = await import('./support-window.ts');
      await openRuntimeDiagnostics(start);
    },
    meetings: {
      // While there are no meetings, these three do nothing and still resolve.
      pause: async () => state.meetings?.pause(),
      resume: async () => state.meetings?.resume(),
      stop: async () => state.meetings?.stop(),
      text: () => currentNativeCatalog(preferences.locale.current, host.languages()).meetings.tray,
    },
    // Quitting goes through the shell's shutdown request, so the tray does not end the process by
    // itself.
    requestQuit: () => requestShutdown('app-quit', 0),
    diagnostics: {
      // The tray supplies only the code. Level and component are fixed here, so each of its
      // reports is a warning.
      record: (code) => diagnostics.recorder.record({ level: 'warning', component: 'tray', code }),
    },
  });
}

function createLoginItem({ platform, settings }: DesktopStart): RuntimeLoginItemController {
  const { host, loginItem, places } = platform;
  // `enrollDefault` is false only when both conditions hold: a smoke run on Windows still gets
  // true, as does an ordinary run on macOS.
  return new RuntimeLoginItemController({
    loginItem,
    packaged: host.packaged,
    platform: host.system,
    applicationId: settings.identity.applicationId,
    executablePath: windowsInstallEntryPoint(places.executable, host.system),
    // A smoke run must not leave itself in the login items of whoever runs it.
    enrollDefault: !(settings.smoke && host.system === 'darwin'),
    enrollmentStore: new FileLoginItemEnrollmentStore(
      path.join(settings.userDataPath, 'private', 'login-item-default-v1'),
    ),
  });
}
