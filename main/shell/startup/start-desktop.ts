import { readFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import type { DiagnosticAttributes } from '../../contracts/diagnostics/events.ts';
import { registerDesktopIpc } from '../../ipc/register.ts';
import { resolveRendererTarget } from '../../ipc/renderer-target.ts';
import type { Platform } from '../../../platform/ports.ts';
import { diagnosticErrorDetails } from '../diagnostics/error-details.ts';
import type { DesktopLinks } from '../lifecycle/deep-links.ts';
import type { RequestShutdown } from '../lifecycle/shutdown.ts';
import type { ShutdownCoordinator } from '../lifecycle/shutdown-coordinator.ts';
import { isBackgroundCommandLine } from '../lifecycle/single-instance.ts';
import type { ProductWindowOpenCoordinator } from '../lifecycle/window-opening.ts';
import { RuntimeTrayController } from '../tray/controller.ts';
import { PrimaryWindowManager } from '../window/manager.ts';
import { FileDesktopWindowStateStore } from '../window/placement.ts';
import { resolveRendererBundlePaths } from '../window/preferences.ts';
import type { SignedInApplication } from './application.ts';
import type { DesktopStartupCoordinator } from './phases.ts';
import type { Diagnostics, MemberPreferences, RunSettings } from './prepare.ts';
import type { ProcessState } from './process-state.ts';
import { checkPackagedStartup, reportPackagedStartupStage } from './smoke-checks.ts';

export interface DesktopStart {
  readonly platform: Platform;
  readonly settings: RunSettings;
  readonly state: ProcessState;
  readonly diagnostics: Diagnostics;
  readonly preferences: MemberPreferences;
  readonly startup: DesktopStartupCoordinator;
  readonly shutdown: ShutdownCoordinator;
  readonly links: DesktopLinks;
  readonly opening: ProductWindowOpenCoordinator;
  readonly requestShutdown: RequestShutdown;
  readonly createApplication: (start: DesktopStart) => Promise<SignedInApplication>;
}

/** Everything between the shell's first sign of life and a desktop that serves its member, in its order. */
export async function startDesktop(start: DesktopStart): Promise<void> {
  const { platform, settings, state, diagnostics, startup, opening } = start;
  const { recorder, interfaceHealth } = diagnostics;
  const stage = (name: string) => reportPackagedStartupStage(settings.smoke, name);

  await platform.life.ready();
  start.shutdown.register('interface-health', interfaceHealth.start());
  await loadLocale(start);
  startup.markShellReady();
  stage('shell-ready');
  identify(start);

  const openAtEnd = shouldOpenProductWindowOnInitialLaunch(start);
  state.tray = createTray(start);
  state.tray.start();
  stage('tray-active');

  const application = await start.createApplication(start);
  state.application = application;
  stage('application-ready');
  stage(`session-${application.sessionPhase()}`);

  const target = resolveRendererTarget({
    packaged: platform.host.packaged,
    ...(process.env['SHELL_RENDERER_URL'] !== undefined && {
      developmentUrl: process.env['SHELL_RENDERER_URL'],
    }),
  });
  const windowManager = createWindowManager(start, target);
  state.windowManager = windowManager;
  state.endRefreshSignals = platform.power.on('resume', application.refreshAfterSleep);
  state.closeIpc = registerDesktopIpc({
    channels: platform.channels,
    getWindow: () => windowManager.currentWindow,
    target,
    diagnostics: recorder,
    appVersion: platform.host.applicationVersion,
    platform: platform.host.system,
    startup,
    localePreference: start.preferences.locale,
    authEmailPreference: start.preferences.email,
    product: application.product,
    recovery: application.recovery,
  });
  stage('main-services-ready');

  void start.links.drainDesktopAuthCallbackUrls();
  startup.markReady();
  state.tray.setStatus('ready');
  recorder.record({ level: 'info', component: 'startup', code: 'desktop-ready' });
  stage('desktop-ready');
  state.activationReady = true;
  opening.markReady();
  if (openAtEnd) opening.request();
  if (settings.smoke) await checkPackagedStartup(start);
}

async function loadLocale({ preferences, diagnostics }: DesktopStart): Promise<void> {
  try {
    await preferences.locale.load();
  } catch (error) {
    diagnostics.recorder.record({
      level: 'warning',
      component: 'locale-preference',
      code: 'load-failed',
      attributes: diagnosticErrorDetails(error),
    });
  }
}

function identify({ platform, settings }: DesktopStart): void {
  const { applicationId, productName } = settings.identity;
  const { host, life } = platform;
  life.identify({ applicationId, productName, version: host.applicationVersion });
  if (host.system !== 'darwin' && host.system !== 'win32') {
    throw new Error('Ostrel desktop currently supports macOS and Windows only');
  }
  if (host.system === 'darwin') life.setDockMode('accessory');
}

function shouldOpenProductWindowOnInitialLaunch({ platform, settings }: DesktopStart): boolean {
  if (settings.smoke || isBackgroundCommandLine(process.argv)) return false;
  return platform.host.system !== 'darwin' || !platform.life.openedAtLogin();
}

function createTray({ platform, opening, requestShutdown }: DesktopStart): RuntimeTrayController {
  const { host, places } = platform;
  return new RuntimeTrayController({
    tray: platform.tray,
    iconFolder: host.packaged
      ? path.join(places.resources, 'icons')
      : path.join(places.application, 'build', 'icons'),
    openWebApp: () => opening.request(),
    requestQuit: () => requestShutdown('app-quit', 0),
  });
}

function createWindowManager(
  { platform, settings, state, diagnostics, preferences }: DesktopStart,
  target: ReturnType<typeof resolveRendererTarget>,
): PrimaryWindowManager {
  const { host, life, places } = platform;
  const { bridgeScriptPath, rendererRoot } = resolveRendererBundlePaths(places.application);
  return new PrimaryWindowManager({
    platform,
    system: host.system,
    target,
    packaged: host.packaged,
    bridgeScript: readFileSync(bridgeScriptPath, 'utf8'),
    rendererRoot,
    closeToTray: true,
    isQuitting: () => state.shutdownStarted,
    localePreference: () => preferences.locale.current,
    windowState: new FileDesktopWindowStateStore(
      path.join(settings.userDataPath, 'private', 'product-window-state-v1.json'),
    ),
    onWindowCreated: ({ page }) => diagnostics.interfaceHealth.attach(page),
    onWindowHidden: () => {
      if (host.system === 'darwin') life.setDockMode('accessory');
    },
    diagnostics: {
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
