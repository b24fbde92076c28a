/*
 * Sets up the process in one synchronous pass and then lets startDesktop run on by itself. A
 * process that does not get the instance lock leaves before preferences, logs or handlers are
 * made. The one that stays creates a single ProcessState and hands it to link handling, window
 * opening, shutdown and the start, so they see each other's progress through it. The callbacks
 * made early refer to constants declared further down, which makes the order of the statements
 * matter.
 */
import process from 'node:process';
import { parseSignupCallback } from '../../cloud/sign-in.ts';
import type { Platform } from '../../../platform/ports.ts';
import { DesktopLinks, type LinkReceiver } from '../lifecycle/deep-links.ts';
import { installLifecycleHandlers } from '../lifecycle/handlers.ts';
import { registerRuntimeProtocolClient } from '../lifecycle/protocol-client.ts';
import { createRequestShutdown, endFailedStart, registerShutdownTasks } from '../lifecycle/shutdown.ts';
import { ShutdownCoordinator } from '../lifecycle/shutdown-coordinator.ts';
import { isBackgroundCommandLine, registerSingleInstance } from '../lifecycle/single-instance.ts';
import { ProductWindowOpenCoordinator } from '../lifecycle/window-opening.ts';
import { currentNativeCatalog } from '../native-texts/index.ts';
import { openProductApplication } from './open-window.ts';
import { DesktopStartupCoordinator } from './phases.ts';
import { createDiagnostics, createMemberPreferences, prepareShell, readRunSettings } from './prepare.ts';
import { ProcessState } from './process-state.ts';
import { createSelfUpdate } from './self-update.ts';
import { startDesktop } from './start-desktop.ts';

/** The life of the process: the first on its data folder starts the desktop, a later one hands over and leaves. */
export function runDesktop(platform: Platform): void {
  const settings = readRunSettings(platform);
  // Both callbacks use constants that are declared only below, preferences and recorder. They may
  // be called later, but a call while createSelfUpdate is still running would throw a
  // ReferenceError.
  const selfUpdate = createSelfUpdate(platform, settings, {
    helperText: () =>
      currentNativeCatalog(preferences.locale.current, platform.host.languages()).updateHelper,
    record: (request) => void recorder.record(request),
  });
  if (selfUpdate?.mustYield) platform.life.exit(0);
  prepareShell(platform, settings);
  const state = new ProcessState();

  // Before the logs are opened: two processes must not write to them.
  const instance = registerSingleInstance(platform.instance, (commandLine) => {
    // A link on the other process's command line is queued, and then no window is requested here,
    // because DesktopLinks has its own openWindow. Without a link the window is requested, unless
    // that launch was a background one.
    const hasLink = links.enqueueRuntimeUrls(commandLine);
    if (!hasLink && !isBackgroundCommandLine(commandLine)) opening.request();
  });
  if (!instance.acquired) {
    platform.life.quit();
    return;
  }

  const preferences = createMemberPreferences(settings);
  const diagnostics = createDiagnostics(platform, settings);
  const { recorder } = diagnostics;
  const startup = new DesktopStartupCoordinator();
  const shutdown = new ShutdownCoordinator();
  shutdown.register('diagnostic-summary', () => recorder.flushCoalesced());
  if (selfUpdate) shutdown.register('update-preparation', () => selfUpdate.preparation.stop());
  const opening = new ProductWindowOpenCoordinator({
    openProductWindow: () => openProductApplication(platform, state),
    onOpenError: () =>
      recorder.record({ level: 'warning', component: 'product-window', code: 'product-window-open-failed' }),
  });
  // Passed around as a bare function from here on, so it has to keep its recorder.
  const record = recorder.record.bind(recorder);
  const { identity } = settings;
  const links = new DesktopLinks({
    scheme: identity.protocolScheme,
    callbackUrl: identity.authCallbackUrl,
    checkConfirmation: parseSignupCallback,
    openWindow: () => opening.request(),
    // A function and not a value: state.application is still null here and is filled in by
    // startDesktop.
    receiver: () => linkReceiver(state),
    record,
  });
  const requestShutdown = createRequestShutdown({
    life: platform.life,
    instance,
    state,
    startup,
    shutdown,
    record,
  });

  // The scheme is registered with the system for the whole user account, so smoke runs and runs on
  // a test data folder leave it alone.
  if (!settings.smoke && settings.testDataPath === undefined) {
    registerRuntimeProtocolClient(platform, identity.protocolScheme, record);
  }
  installLifecycleHandlers({ life: platform.life, state, links, opening, record, requestShutdown });
  registerShutdownTasks({ state, shutdown, preferences, instance, opening, record });
  // This process may itself have been launched by a link. What is queued here waits until
  // startDesktop drains the callback links.
  links.enqueueRuntimeUrls(process.argv);

  // Not awaited: runDesktop returns while the start goes on, and a rejection from the start's main
  // sequence ends up in endFailedStart.
  startDesktop({
    platform,
    settings,
    state,
    diagnostics,
    preferences,
    startup,
    shutdown,
    links,
    opening,
    requestShutdown,
    selfUpdate,
  }).catch(endFailedStart({ state, startup, record, requestShutdown }));
}

/** Who finishes what was begun in the browser; nobody until the application stands. */
function linkReceiver({ application }: ProcessState): LinkReceiver | null {
  if (!application) return null;
  // When browserSignIn is missing, finishSignIn takes over that empty value instead of a function
  // that would fail when called.
  const { browserSignIn, session } = application.cloud;
  return {
    confirmSignup: (link) => session.handleSignupCallback(link),
    finishSignIn: browserSignIn && ((link) => browserSignIn.handleCallback(link)),
  };
}
