/*
 * Gathers what the application needs from a started shell into one options object. Values that are
 * settled by now are copied in, while those that can change during the run, such as the current
 * window and the language, are passed as functions that look them up when called. One group of
 * shared values goes both to the engine runtime and to the application, so that the two work with
 * the same paths, version and host environment.
 */
import { realpathSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { createEngineRuntime } from '../../composition/engine.ts';
import type { ProductionApplicationOptions } from '../../composition/options.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { startupWatchAfterwards } from '../../engine/policy-roots.ts';
import {
  resolveOpenCodeArtifactPlatform,
  resolveOpenCodeDesktopResourcePaths,
} from '../../engine/resources.ts';
import { discoverSidecarHostEnvironment } from '../../engine/supervision.ts';
import { systemClock } from '../../support/clock.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { once } from '../../support/once.ts';
import { presentDesktopSignInFallback } from '../lifecycle/sign-in-fallback.ts';
import { currentNativeCatalog } from '../native-texts/index.ts';
import { meetingOptions } from './meeting-options.ts';
import type { DesktopStart } from './start-context.ts';
import { updateInstallationOptions } from './updates.ts';

/** What the application needs of this computer, the engine runtime among it. */
export function applicationOptions(
  start: DesktopStart,
  presence: ProductionApplicationOptions['presence'],
): ProductionApplicationOptions {
  const { platform, settings, diagnostics, startup, state } = start;
  const { actions, dialogs, host, places, secrets } = platform;
  const { environment, identity, mode, userDataPath } = settings;
  // Callers get nothing back from a report: `void` drops the recorder's result.
  const record: RecordDiagnostic = (request) => void diagnostics.recorder.record(request);
  // Spread into the engine runtime's options and into the result below. Both get the same
  // `hostEnvironment` function, so whatever `once` remembers holds for the two together.
  const shared = {
    appVersion: host.applicationVersion,
    artifactPlatform: resolveOpenCodeArtifactPlatform(host.native.system, host.native.architecture),
    harnessResourcePaths: resolveOpenCodeDesktopResourcePaths({
      packaged: host.packaged,
      resourcesPath: path.dirname(realpathSync.native(places.application)),
      applicationPath: realpathSync.native(places.application),
      userDataPath,
    }),
    userDataPath,
    homePath: settings.homePath,
    hostEnvironment: once(async () => {
      // The login shell would run what an agent's command has left there when the application was killed.
      await startupWatchAfterwards(userDataPath, settings.homePath).resume();
      // Comes after the wait above: if that rejects, nothing is discovered. The start-up signal
      // goes along because the beginning of a shutdown aborts it.
      return discoverSidecarHostEnvironment(process.env, host.system, startup.signal);
    }),
    record,
  };
  // `downloadsPath` is rebuilt under the run's own home. With a platform home of /u/a, downloads
  // in /u/a/Downloads and a run home of /t/home, the relative part is "Downloads" and the result
  // /t/home/Downloads, so a test does not write among the member's files.
  return {
    ...shared,
    harnessRuntime: createEngineRuntime(
      {
        ...shared,
        modelCatalogueUrl: environment['OSTREL_MODEL_CATALOG_URL'],
        applicationId: identity.applicationId,
        accessibilityTrusted: () => platform.permissions.accessibilityTrusted(false),
      },
      startup.signal,
    ),
    platform: host.system,
    nativePlatform: host.native.system,
    readBootId: () => host.bootId(),
    mode,
    environment,
    downloadsPath: path.join(settings.homePath, path.relative(places.home, places.downloads)),
    shellExecutablePath: places.executable,
    faviconService: settings.faviconService,
    allowDevelopmentSignIn: identity.buildFlavor === 'semilocal',
    desktopTarget: identity.buildFlavor === 'release' ? 'release' : 'staging',
    desktopAuthCallbackUrl: identity.authCallbackUrl,
    browserSignInPresentation: {
      openAuthorizationUrl: (address) => actions.openAddress(address),
      presentFallbackLink: (address) => presentDesktopSignInFallback(dialogs, actions, address),
    },
    // Keeps just the fact that a session is stored, not its scope; a scope of null sets the flag
    // back to false.
    onStoredSessionScope: (scope) => (state.hasStoredSession = scope !== null),
    presence,
    taskClock: { now: systemClock, scheduler: systemScheduler },
    secretCipher: secrets,
    fileDialogs: {
      dialog: dialogs,
      // Null until there is a window manager, and also while it has no window.
      getWindow: () => state.windowManager?.currentWindow ?? null,
      text: () => currentNativeCatalog(start.preferences.locale.current, host.languages()).fileDialogs,
    },
    embeddedPages: {
      partitions: platform.partitions,
      window: () => state.windowManager?.currentWindow ?? null,
    },
    openExternalUrl: (address) => actions.openAddress(address),
    meetings: meetingOptions(start),
    systemActions: {
      async openPath(file) {
        // The outcome comes back as a text and not as a rejection. It is turned into an error
        // here, or the caller would take a failed opening for a success.
        const problem = await actions.openFile(file);
        if (problem !== '') throw new Error(problem);
      },
      revealPath: (file) => actions.revealFile(file),
      trashPath: (file) => actions.trashFile(file),
      copyText: (text) => actions.copyText(text),
    },
    updateInstallation: updateInstallationOptions(start),
    startup,
  };
}
