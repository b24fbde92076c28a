import path from 'node:path';
import process from 'node:process';
import type { ProductionApplicationOptions } from '../../composition/context.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { DESKTOP_UPDATER_ENABLED_ENVIRONMENT_KEY } from '../../updates/configuration.ts';
import { InstallHandoff, inspectInstallHandoff } from '../../updates/handoff.ts';
import { HELPER_FOLDER, HELPER_NAME } from '../../updates/helper-protocol.ts';
import { shouldYieldToMacInstaller } from '../../updates/mac-installer.ts';
import { BackgroundUpdatePreparation } from '../../updates/preparation.ts';
import type { Platform } from '../../../platform/ports.ts';
import { installationOf } from '../identity/installation.ts';
import { stopRuntime } from '../lifecycle/shutdown.ts';
import { UpdateInstallation } from '../lifecycle/update-install.ts';
import type { RunSettings } from './prepare.ts';
import type { DesktopStart } from './start-context.ts';

export type SelfUpdate = NonNullable<ReturnType<typeof createSelfUpdate>>;

/** What an installed application needs to replace itself; null for every other run. Creates no file. */
export function createSelfUpdate(
  platform: Platform,
  { environment, identity, smoke }: RunSettings,
  later: { readonly helperText: () => Readonly<Record<string, string>>; readonly record: RecordDiagnostic },
) {
  const { host, places } = platform;
  if (!host.packaged || smoke || environment[DESKTOP_UPDATER_ENABLED_ENVIRONMENT_KEY] !== '1') return null;
  const { system, applicationVersion: version } = host;
  const { entryPoint, handoffDirectory, stateDirectory } = installationOf(platform, identity);
  const helper = path.join(
    places.resources,
    HELPER_FOLDER,
    system === 'win32' ? `${HELPER_NAME}.exe` : HELPER_NAME,
  );
  const shared = { platform: system, executable: entryPoint, helper };
  const handoff = new InstallHandoff({
    ...shared,
    directory: handoffDirectory,
    version,
    helperText: later.helperText,
  });
  const inspection = inspectInstallHandoff(handoff.options);
  const bundle = {
    applicationId: identity.applicationId,
    executablePath: places.executable,
    homePath: places.home,
    version,
  };
  return {
    handoff,
    preparation: new BackgroundUpdatePreparation({
      ...shared,
      currentVersion: version,
      handoffDirectory,
      stateDirectory,
      onDiagnostic: later.record,
    }),
    /** This version is being replaced right now. */
    mustYield: inspection.yield || (system === 'darwin' && shouldYieldToMacInstaller(bundle)),
    complete: inspection.complete,
  };
}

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
  cleaning.catch(() => undefined);
}
