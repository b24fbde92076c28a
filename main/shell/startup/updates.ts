/*
 * Ties self-update to the shell at two moments. During a run it gives the application an updater
 * and the callbacks that prepare, follow and recover an installation; at a start it settles the
 * update that came before. Both functions draw on the same start context, where self-update may be
 * absent, and the optional calls then fall back to neutral answers.
 */
import process from 'node:process';
import type { ProductionApplicationOptions } from '../../composition/options.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { installationOf } from '../identity/installation.ts';
import { stopRuntime } from '../lifecycle/shutdown.ts';
import { UpdateInstallation } from '../lifecycle/update-install.ts';
import type { DesktopStart } from './start-context.ts';

export function updateInstallationOptions(
  start: DesktopStart,
): ProductionApplicationOptions['updateInstallation'] {
  const { platform, diagnostics, selfUpdate, shutdown, startup, state } = start;
  const { life } = platform;
  const { recorder } = diagnostics;
  const record: RecordDiagnostic = (request) => void recorder.record(request);
  const preparation = selfUpdate?.preparation ?? null;
  const installation = new UpdateInstallation({
    platform: platform.host.system,
    life,
    windows: platform.windows,
    state,
    record,
    handoff: selfUpdate?.handoff ?? null,
    preparation,
    // The uploader is looked up at the time of the call, so one that is set after this wiring is
    // still used.
    retainFailures: (version) => state.uploader?.prepareForUpdate(recorder.runId, version),
    stopRuntime: (reason) => stopRuntime({ startup, shutdown, state, record }, reason),
  });
  return {
    updater: platform.updates,
    application: life,
    installationLifecycle: {
      prepare: (version, archive) => installation.prepare(version, archive),
      downloaded: (version, file) => preparation?.begin(version, file),
      preparing: () => preparation?.preparing === true,
      // A subscriber gets a function to call in either case, even when there is no preparation to
      // listen to.
      subscribePreparing: (listener) => preparation?.subscribe(listener) ?? (() => undefined),
      quit: () => life.quit(),
      recover: () => installation.recover(),
    },
  };
}

/** Tells the helper of the last update that this version runs, then cleans up in the background. */
export async function finishEarlierUpdates({
  platform,
  settings,
  diagnostics,
  selfUpdate,
}: DesktopStart): Promise<void> {
  const { host, places } = platform;
  if (!host.packaged || settings.smoke) return;
  // Awaited before the cleanup begins, and a rejection here reaches the caller, while one from the
  // cleanup does not.
  await selfUpdate?.complete();
  const cleaning = import('../../updates/leftovers.ts').then(({ removeUpdateLeftovers }) =>
    removeUpdateLeftovers({
      platform: host.system,
      buildFlavor: settings.identity.buildFlavor,
      localAppData: process.env['LOCALAPPDATA'],
      productionInstallerId: settings.environment['OSTREL_PRODUCTION_INSTALLER_GUID'],
      executablePath: places.executable,
      resourcesPath: places.resources,
      homePath: places.home,
      stateDirectory: installationOf(platform, settings.identity).stateDirectory,
      handoff: selfUpdate?.handoff ?? null,
      preparation: selfUpdate?.preparation ?? null,
      record: (request) => void diagnostics.recorder.record(request),
    }),
  );
  // The cleanup is not awaited, so without this handler a failed import or removal would become an
  // unhandled rejection.
  cleaning.catch(() => undefined);
}
