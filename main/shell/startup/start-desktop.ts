/*
 * Takes the process from a bare shell to a running desktop: network and preferences first, then
 * tray, application, window manager and channels, and at last the window and the agents. The steps
 * leave what they make in ProcessState, along with the functions that end their subscriptions, so
 * that other code can reach and stop them. Failures in the network settings, the locale and the
 * background diagnostics are logged and the start goes on; an error thrown in the main sequence
 * rejects startDesktop.
 */
import path from 'node:path';
import process from 'node:process';
import { ProductionDesktopApplication } from '../../composition/application.ts';
import { registerDesktopIpc } from '../../ipc/register.ts';
import { resolveRendererTarget } from '../../ipc/renderer-target.ts';
import { trustSystemCertificates, useProxies } from '../../support/system-network.ts';
import { settlesWithin, sleep } from '../../support/wait.ts';
import { startDesktopUpdateChecks } from '../../updates/schedule.ts';
import { diagnosticErrorDetails } from '../diagnostics/error-details.ts';
import { PowerMonitorPresence } from '../member/presence.ts';
import { installApplicationMenu } from '../tray/application-menu.ts';
import { isBackgroundCommandLine } from '../lifecycle/single-instance.ts';
import { applicationOptions } from './application-options.ts';
import { createTray } from './create-tray.ts';
import { followEngine } from './engine-status.ts';
import { followPower } from './power-events.ts';
import { createWindowManager } from './product-window.ts';
import { checkPackagedStartup, reportPackagedStartupStage } from './smoke-checks.ts';
import { startAgents } from './start-agents.ts';
import type { DesktopStart } from './start-context.ts';
import { finishEarlierUpdates } from './updates.ts';
import { createWindowServices } from './window-services.ts';

/** For so long after the window has opened, the event loop belongs to the first screen's requests. */
const FIRST_SCREEN_MS = 300;
/** Agents work without a window, too. */
const MAX_WINDOW_WAIT_MS = 10_000;

/** Everything between the shell's first sign of life and a desktop that serves its member, in its order. */
export async function startDesktop(start: DesktopStart): Promise<void> {
  const { platform, settings, state, diagnostics, startup, opening } = start;
  const { recorder, interfaceHealth } = diagnostics;
  const stage = (name: string) => reportPackagedStartupStage(settings.smoke, name);

  const ready = platform.life.ready();
  // While the browser is still starting: this reads hundreds of certificates.
  joinNetwork(start);
  await ready;
  start.shutdown.register('interface-health', interfaceHealth.start());
  // loadLocale catches and logs its own failure. The palette has no catch here, so a rejection
  // from its load would end the start.
  await Promise.all([loadLocale(start), start.preferences.palette.load()]);
  // Comes before markShellReady, so the monitor, which is given startup, is already in place when
  // that phase is marked.
  if (settings.measuresPerformance) await measurePerformance(start);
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
  const options = applicationOptions(start, state.presence);
  const engine = options.harnessRuntime;
  state.engine = engine;
  // Followed before the application is created, so status changes during its creation are not
  // missed.
  state.endEngineStatus = followEngine(start, engine);
  const starting = ProductionDesktopApplication.create(options, startup.signal);
  // Whoever waits on this field only needs to know that creation is over, so the failure is
  // swallowed in this copy. The await on the next line still throws it for the start itself.
  state.applicationStart = starting.catch(() => undefined);
  const application = await starting;
  state.application = application;
  state.agents = application.agents;
  state.voice = application.voice;
  // The number of events logged so far marks where the uploader has to catch up from. If 12 events
  // were recorded by now, 12 is passed on, however late the upload starts.
  const firstUnheard = recorder.supportHistory().totalEvents;
  let uploading: Promise<void> | undefined;
  state.startDiagnosticUpload = () =>
    (uploading ??= loadBackgroundDiagnostics(start, application, firstUnheard));
  followApplication(start, application);
  stage('application-ready');
  stage(`session-${application.cloud.session.snapshot.phase}`);

  const target = resolveRendererTarget({
    packaged: platform.host.packaged,
    developmentUrl: settings.developmentPageUrl,
  });
  const services = createWindowServices(start, application);
  const windowManager = createWindowManager(start, target, services.preview);
  state.windowManager = windowManager;
  state.endRefreshSignals = followPower(start, application);
  state.closeIpc = registerDesktopIpc({
    ...services,
    channels: platform.channels,
    // Looked up at each call, since no window need exist when the channels are registered.
    getWindow: () => windowManager.currentWindow,
    target,
    diagnostics: recorder,
    appVersion: platform.host.applicationVersion,
    platform: platform.host.system,
    startup,
    localePreference: start.preferences.locale,
    palettePreference: start.preferences.palette,
    authEmailPreference: start.preferences.email,
    product: application.product,
    recovery: application.cloud.recovery,
  });
  stage('main-services-ready');

  // Has to come after state.application is set, because the link receiver is null until then. It
  // is not awaited, so finishing a sign-in does not hold up the rest of the start.
  void start.links.drainDesktopAuthCallbackUrls();
  state.diagnosticsChanged.notify();
  startup.markReady();
  state.tray.setStatus(engine.snapshot.phase === 'degraded' ? 'degraded' : 'ready');
  recorder.record({ level: 'info', component: 'startup', code: 'desktop-ready' });
  stage('desktop-ready');
  await finishEarlierUpdates(start);
  // Earlier updates are finished first; only then is activation allowed and the opening
  // coordinator marked ready, and this launch's own request comes last.
  state.activationReady = true;
  opening.markReady();
  if (openAtEnd) opening.request();
  void state.startDiagnosticUpload();
  // A smoke run takes its own way from here. It gets startAgents as a function because the window
  // check has to come before it, and it skips the voice model.
  if (settings.smoke) return checkPackagedStartup(start, () => startAgents(start, application));
  // The wait for the window is capped, and the pause for the first screen follows in either case.
  // A window that settles after 2 seconds lets the agents start at about 2.3 seconds, one that
  // never settles at about 10.3. Without a window to open there is no wait.
  if (openAtEnd)
    await settlesWithin(opening.settled(), MAX_WINDOW_WAIT_MS).then(() => sleep(FIRST_SCREEN_MS));
  void application.voice.keepModelInstalled();
  await startAgents(start, application);
}

/** The tray and the support window show how the application is. */
function followApplication(
  { state }: DesktopStart,
  { cloud: { localData, session }, updates: { controller: updater } }: ProductionDesktopApplication,
): void {
  const notify = () => state.diagnosticsChanged.notify();
  const ends = [session.subscribe(notify), localData.subscribe(notify)];
  state.endDiagnosticsNotices = () => {
    for (const end of ends) end();
  };
  state.updater = updater;
  // The subscription below reports later snapshots, so the tray is given the present one by hand.
  state.tray?.setUpdaterSnapshot(updater.snapshot);
  const unsubscribe = updater.subscribe((snapshot) => {
    state.tray?.setUpdaterSnapshot(snapshot);
    notify();
  });
  const stopChecks = startDesktopUpdateChecks(updater);
  state.endUpdaterStatus = () => {
    // The scheduled checks stop before the listener is removed.
    stopChecks();
    unsubscribe();
  };
}

/** The first picture does not wait for what only explains failures. */
function loadBackgroundDiagnostics(
  start: DesktopStart,
  application: ProductionDesktopApplication,
  since: number,
): Promise<void> {
  // The import and the start share one catch, so code that cannot be loaded is logged just like a
  // start that fails, and callers may leave the promise unawaited.
  return import('./background-diagnostics.ts')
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

/** Before the first call to the outside: a company's network may let nothing out but through its proxy. */
function joinNetwork({ platform, diagnostics }: DesktopStart): void {
  // Each step has its own try, so a failure in the proxy settings does not keep the system's
  // certificates from being used.
  for (const step of [() => useProxies(platform.host.proxies()), trustSystemCertificates]) {
    try {
      step();
    } catch (error) {
      diagnostics.recorder.record({
        level: 'warning',
        component: 'network',
        code: 'settings-failed',
        attributes: diagnosticErrorDetails(error),
      });
    }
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
  // Any other system, Linux included, fails the start here, before a tray or an application is
  // made.
  if (host.system !== 'darwin' && host.system !== 'win32') {
    throw new Error('Ostrel desktop currently supports macOS and Windows only');
  }
  // No window stands yet, so on macOS the application begins without a dock icon.
  if (host.system === 'darwin') life.setDockMode('accessory');
}

function shouldOpenProductWindowOnInitialLaunch({ platform, settings }: DesktopStart): boolean {
  if (settings.smoke || isBackgroundCommandLine(process.argv)) return false;
  // Only macOS is asked whether the login opened the application, and then the window stays
  // closed. On Windows a launch opens it unless the command line marks a background start.
  return platform.host.system !== 'darwin' || !platform.life.openedAtLogin();
}
