/*
 * Connects the failures of this run, and the records that launchers leave, to one uploader. The
 * recorder lies in the middle: the uploader captures its events, and the pickup puts launcher
 * records into it, so these take the same way. What may be sent depends on the session, which
 * gives a scope only for a signed-in user with an organisation. The start-up profile is measured
 * apart from all this, once the engine can run agents. Shutdown takes the subscriptions down
 * again.
 */
import path from 'node:path';
import type { ProductionDesktopApplication } from '../../composition/application.ts';
import { LauncherRecordCursor, LauncherRecordPickup } from '../diagnostics/launcher/pickup.ts';
import {
  launcherRecordDirectory,
  LauncherRecordSource,
  watchLauncherRecords,
} from '../diagnostics/launcher/records.ts';
import { createStartupPerformanceSnapshot } from '../diagnostics/profile/startup-snapshot.ts';
import { DiagnosticQueueFile, type DiagnosticScope } from '../diagnostics/upload/queue-file.ts';
import { createDiagnosticUploadTransport } from '../diagnostics/upload/transport.ts';
import { DesktopDiagnosticUploader } from '../diagnostics/upload/uploader.ts';
import { installationOf } from '../identity/installation.ts';
import type { DesktopStart } from './start-context.ts';

type Session = ProductionDesktopApplication['cloud']['session'];

/** Reports failures to the developers. `since` is the first event recorded before this started. */
export function startBackgroundDiagnostics(
  start: DesktopStart,
  { cloud: { session } }: ProductionDesktopApplication,
  since: number,
): void {
  const { diagnostics, settings, shutdown, state } = start;
  // Once a shutdown has begun, a new uploader or subscription would only be one more thing to end.
  if (state.shutdownStarted) return;
  // Stands before the check of the configuration, because the measurement goes to the recorder and
  // is wanted in runs that upload nothing too.
  measureProfileOnceAgentsRun(start);
  const { SUPABASE_URL: supabaseUrl, SUPABASE_PUBLISHABLE_KEY: publicApiKey } = settings.environment;
  // Without both values there is nothing to send to. A smoke run stops here even when it has them.
  if (!supabaseUrl || !publicApiKey || settings.smoke) return;

  // Reads the session at each call, so the uploader and its transport follow a change of account
  // or organisation instead of keeping that of the start.
  const currentScope = () => readScope(session);
  const uploader = createUploader(start, {
    currentScope,
    send: createDiagnosticUploadTransport({
      supabaseUrl,
      publicApiKey,
      currentScope,
      accessToken: (signal) => session.getAccessToken(signal),
    }),
  });
  state.uploader = uploader;
  const stop = uploader.start();
  const { pickup, stopWatching } = createPickup(start, () => currentScope() !== null);
  // Catches up on what was recorded before the uploader existed. With `since` at 12, event 12 is
  // captured and event 11 is not. Nothing is awaited between this loop and the subscription below,
  // so asynchronous work cannot record an event that both of them miss.
  for (const event of diagnostics.recorder.snapshot()) if (event.sequence >= since) uploader.capture(event);
  const stopCapturing = diagnostics.recorder.subscribe((event) => uploader.capture(event));
  // A change of session can alter both the scope and the answer of `signedIn`, so the uploader is
  // told and the pickup gets another try.
  const stopFollowing = session.subscribe(() => {
    void uploader.authorityChanged();
    pickup?.drain();
  });
  // The first try does not wait for a change of session, which may not come when the member is
  // signed in already. It follows the subscription to the recorder, through which the records
  // picked up reach the uploader.
  pickup?.drain();

  shutdown.register('diagnostic-upload', ({ reason }) => {
    // The failures of an install that begins now can come until the very end.
    const preserveUpdateFailures = reason === 'update-install';
    // Capturing and the uploader get the same decision: were one of them ended and the other kept,
    // late update failures would not get through.
    if (!preserveUpdateFailures) stopCapturing();
    stopFollowing();
    stopWatching();
    stop({ preserveUpdateFailures });
  });
}

function readScope({ snapshot }: Session): DiagnosticScope | null {
  // All three must hold. A signed-in user who has not selected an organisation gives null, just as
  // a signed-out one does.
  const { phase, selectedOrganizationId: organizationId, user } = snapshot;
  return phase === 'authenticated' && user && organizationId ? { userId: user.id, organizationId } : null;
}

function createUploader(
  { diagnostics, platform: { host }, settings, state }: DesktopStart,
  authority: Pick<ConstructorParameters<typeof DesktopDiagnosticUploader>[0], 'currentScope' | 'send'>,
): DesktopDiagnosticUploader {
  return new DesktopDiagnosticUploader({
    ...authority,
    store: new DiagnosticQueueFile(privateFile(settings, 'diagnostic-upload-queue-v1.json')),
    onAttempt: () => state.diagnosticsChanged.notify(),
    resources: () => diagnostics.interfaceHealth.snapshot().samples,
    application: {
      appVersion: host.applicationVersion,
      buildFlavor: settings.identity.buildFlavor,
      platform: host.system,
      architecture: host.architecture === 'arm64' ? 'arm64' : 'x64',
      osRelease: host.release,
      shellVersion: host.shellVersion,
    },
  });
}

/** Only an installed application has programs around it that leave records. */
function createPickup({ diagnostics, platform, settings, state }: DesktopStart, signedIn: () => boolean) {
  const { host, places } = platform;
  const folder = host.packaged
    ? launcherRecordDirectory({
        platform: host.system,
        executablePath: places.executable,
        installHandoffFolder: installationOf(platform, settings.identity).handoffDirectory,
      })
    : null;
  // The caller needs no case of its own for a development run: there is no pickup, and ending the
  // watch does nothing.
  if (folder === null) return { pickup: null, stopWatching: () => undefined };
  const source = new LauncherRecordSource(folder);
  state.launcherRecords = source;
  const pickup = new LauncherRecordPickup({
    signedIn,
    source,
    cursor: new LauncherRecordCursor(privateFile(settings, 'launcher-records-cursor-v1.json')),
    record: (request) => void diagnostics.recorder.record(request),
  });
  // Only macOS watches the folder. On other systems the pickup drains at the start and at changes
  // of the session.
  const watched = host.system === 'darwin';
  return {
    pickup,
    stopWatching: watched ? watchLauncherRecords(folder, () => pickup.drain()) : () => undefined,
  };
}

/** Walking the data folder before that would slow the engine's start. */
function measureProfileOnceAgentsRun({
  diagnostics,
  platform,
  settings,
  startup,
  state,
}: DesktopStart): void {
  const { host, places } = platform;
  const snapshot = createStartupPerformanceSnapshot({
    record: (request) => void diagnostics.recorder.record(request),
    profile: {
      userDataPath: settings.userDataPath,
      appDataPath: places.applicationData,
      homePath: places.home,
      platform: host.system,
    },
    markerFile: path.join(settings.userDataPath, 'harness', 'startup-probe', 'recorded-version'),
    version: host.applicationVersion,
    signal: startup.signal,
  });
  // Without an engine nothing is measured. Each status whose execution phase is `ready` calls
  // `start`, so it has to bear being called again.
  state.engine?.subscribeStatus(({ executionPhase }) => {
    if (executionPhase === 'ready') snapshot.start();
  });
}

function privateFile({ userDataPath }: DesktopStart['settings'], name: string): string {
  return path.join(userDataPath, 'private', name);
}
