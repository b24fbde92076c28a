/*
 * Builds the manager of the product window from the shared parts of the start. What stays fixed,
 * such as the bridge script's text and the paths under the user data folder, is worked out once
 * here. What can change while the desktop runs, such as locale, palette, meetings and shutdown,
 * goes in as functions that read the current value when called. Window events go the other way, to
 * the interface health watch, the macOS dock and the diagnostic log.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { DiagnosticAttributes } from '../../contracts/diagnostics/events.ts';
import type { RendererTarget } from '../../ipc/renderer-target.ts';
import { currentNativeCatalog } from '../native-texts/index.ts';
import { PrimaryWindowManager, type WindowPreviewService } from '../window/manager.ts';
import { FileDesktopWindowStateStore } from '../window/placement.ts';
import { resolveRendererBundlePaths } from '../window/preferences.ts';
import type { DesktopStart } from './start-context.ts';

export function createWindowManager(
  { platform, settings, state, diagnostics, preferences }: DesktopStart,
  target: RendererTarget,
  previewService: WindowPreviewService,
): PrimaryWindowManager {
  const { host, life, places } = platform;
  const { userDataPath } = settings;
  const { bridgeScriptPath, rendererRoot } = resolveRendererBundlePaths(places.application);
  return new PrimaryWindowManager({
    platform,
    system: host.system,
    target,
    packaged: host.packaged,
    bridgeScript: readFileSync(bridgeScriptPath, 'utf8'),
    rendererRoot,
    previewService,
    favicons: {
      folder: path.join(userDataPath, 'connector-favicons-v1'),
      endpoint: settings.faviconService,
    },
    closeToTray: true,
    // Meetings are null before they have started and after they stop; the answer is then false.
    allowDisplayCaptureWithoutGesture: () => state.meetings?.captureStartPending() ?? false,
    // An installer may close the window before it asks the application to quit.
    isQuitting: () => state.shutdownStarted || state.updater?.snapshot.phase === 'installing',
    localePreference: () => preferences.locale.current,
    palettePreference: () => preferences.palette.current,
    stoppedPageTexts: () => currentNativeCatalog(preferences.locale.current, host.languages()).stoppedPage,
    windowState: new FileDesktopWindowStateStore(
      path.join(userDataPath, 'private', 'product-window-state-v1.json'),
    ),
    onWindowCreated: ({ page }) => diagnostics.interfaceHealth.attach(page),
    onWindowHidden: () => {
      if (host.system === 'darwin') life.setDockMode('accessory');
    },
    diagnostics: {
      // The level follows from the code's wording unless the caller passes one: a code with
      // "failed" or "gone" anywhere in it is logged as an error, any other as a warning.
      record: (
        code,
        attributes?: DiagnosticAttributes,
        level = /failed|gone/.test(code) ? 'error' : 'warning',
      ) =>
        diagnostics.recorder.record({
          level,
          component: 'product-window',
          code,
          ...(attributes && { attributes }),
        }),
    },
  });
}
