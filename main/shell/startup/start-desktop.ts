import path from 'node:path';
import process from 'node:process';
import {
  ProductionDesktopApplication,
  type ProductionApplicationOptions,
} from '../../composition/application.ts';
import { registerDesktopIpc } from '../../ipc/register.ts';
import { resolveRendererTarget } from '../../ipc/renderer-target.ts';
import { diagnosticErrorDetails } from '../diagnostics/error-details.ts';
import { presentDesktopSignInFallback } from '../lifecycle/sign-in-fallback.ts';
import { createUnavailableUpdater } from '../lifecycle/updater.ts';
import { PowerMonitorPresence } from '../member/presence.ts';
import { installApplicationMenu } from '../tray/application-menu.ts';
import { isBackgroundCommandLine } from '../lifecycle/single-instance.ts';
import { createTray } from './create-tray.ts';
import { createWindowManager } from './product-window.ts';
import { checkPackagedStartup, reportPackagedStartupStage } from './smoke-checks.ts';
import type { DesktopStart } from './start-context.ts';
import { createWindowServices } from './window-services.ts';

/** Everything between the shell's first sign of life and a desktop that serves its member, in its order. */
export async function startDesktop(start: DesktopStart): Promise<void> {
  const { platform, settings, state, diagnostics, startup, opening } = start;
  const { recorder, interfaceHealth } = diagnostics;
  const stage = (name: string) => reportPackagedStartupStage(settings.smoke, name);

  await platform.life.ready();
  start.shutdown.register('interface-health', interfaceHealth.start());
  await loadLocale(start);
  if (process.env['OSTREL_QA_PERFORMANCE'] === '1') await measurePerformance(start);
  startup.markShellReady();
  stage('shell-ready');
  identify(start);
  installApplicationMenu(platform.menu, {
    development: !platform.host.packaged,
    platform: platform.host.system,
  });

  const openAtEnd = shouldOpenProductWindowOnInitialLaunch(start);
  state.tray = createTray(start);
  await state.tray.start();
  stage('tray-active');

  state.presence = new PowerMonitorPresence(platform.power);
  const starting = ProductionDesktopApplication.create(applicationOptions(start), startup.signal);
  state.applicationStart = starting.catch(() => undefined);
  const application = await starting;
  state.application = application;
  const firstUnheard = recorder.supportHistory().totalEvents;
  followApplication(start, application);
  stage('application-ready');
  stage(`session-${application.cloud.session.snapshot.phase}`);

  const target = resolveRendererTarget({
    packaged: platform.host.packaged,
    ...(process.env['SHELL_RENDERER_URL'] !== undefined && {
      developmentUrl: process.env['SHELL_RENDERER_URL'],
    }),
  });
  const services = createWindowServices(start, application);
  const windowManager = createWindowManager(start, target, services.preview);
  state.windowManager = windowManager;
  const endResume = platform.power.on('resume', () => void application.productDataRefresh.request('resume'));
  state.endRefreshSignals = () => {
    endResume();
    state.presence?.dispose();
  };
  state.closeIpc = registerDesktopIpc({
    ...services,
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
    recovery: application.cloud.recovery,
  });
  stage('main-services-ready');

  void start.links.drainDesktopAuthCallbackUrls();
  state.diagnosticsChanged.notify();
  startup.markReady();
  state.tray.setStatus('ready');
  recorder.record({ level: 'info', component: 'startup', code: 'desktop-ready' });
  stage('desktop-ready');
  state.activationReady = true;
  opening.markReady();
  if (openAtEnd) opening.request();
  loadBackgroundDiagnostics(start, application, firstUnheard);
  if (settings.smoke) await checkPackagedStartup(start);
}

/** The tray and the support window show how the application is. */
function followApplication(
  { platform, state }: DesktopStart,
  { cloud: { localData, session } }: ProductionDesktopApplication,
): void {
  const notify = () => state.diagnosticsChanged.notify();
  const ends = [session.subscribe(notify), localData.subscribe(notify)];
  state.endDiagnosticsNotices = () => {
    for (const end of ends) end();
  };
  const updater = createUnavailableUpdater(platform.host.applicationVersion);
  state.updater = updater;
  state.tray?.setUpdaterSnapshot(updater.snapshot);
  state.endUpdaterStatus = updater.subscribe((snapshot) => {
    state.tray?.setUpdaterSnapshot(snapshot);
    notify();
  });
}

/** The first picture does not wait for what only explains failures. */
function loadBackgroundDiagnostics(
  start: DesktopStart,
  application: ProductionDesktopApplication,
  since: number,
): void {
  import('./background-diagnostics.ts')
    .then(({ startBackgroundDiagnostics }) => startBackgroundDiagnostics(start, application, since))
    .catch((error: unknown) => {
      start.diagnostics.recorder.record({
        level: 'warning',
        component: 'diagnostic-upload',
        code: 'start-failed',
        attributes: diagnosticErrorDetails(error),
      });
    });
}

function applicationOptions({
  platform,
  settings,
  diagnostics,
  startup,
}: DesktopStart): ProductionApplicationOptions {
  const { actions, dialogs, host, places, secrets } = platform;
  const { environment, identity, mode, userDataPath } = settings;
  return {
    appVersion: host.applicationVersion,
    platform: host.system,
    mode,
    environment,
    userDataPath,
    downloadsPath: places.downloads,
    allowDevelopmentSignIn: identity.buildFlavor === 'semilocal',
    desktopAuthCallbackUrl: identity.authCallbackUrl,
    browserSignInPresentation: {
      openAuthorizationUrl: (address) => actions.openAddress(address),
      presentFallbackLink: (address) => presentDesktopSignInFallback(dialogs, actions, address),
    },
    secretCipher: secrets,
    openExternalUrl: (address) => actions.openAddress(address),
    startup,
    record: (request) => void diagnostics.recorder.record(request),
  };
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

/** Only for test runs, so nobody else loads its code. */
async function measurePerformance({ settings, shutdown, startup }: DesktopStart): Promise<void> {
  const { startPerformanceMonitor } = await import('../diagnostics/performance-monitor.ts');
  const folder = path.join(settings.userDataPath, 'qa-performance');
  shutdown.register('qa-performance', await startPerformanceMonitor(folder, startup));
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
