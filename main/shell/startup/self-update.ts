/*
 * Gathers what an installed application needs to update itself: the handoff to the helper, the
 * background preparation, and what an inspection of the handoff found at this start. Handoff and
 * preparation get the same executable, helper path and handoff directory, so both work on one
 * installation. The caller must look at mustYield before it goes on with the start.
 */
import path from 'node:path';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { DESKTOP_UPDATER_ENABLED_ENVIRONMENT_KEY } from '../../updates/configuration.ts';
import { InstallHandoff, inspectInstallHandoff } from '../../updates/handoff.ts';
import { HELPER_FOLDER, HELPER_NAME } from '../../updates/helper-protocol.ts';
import { shouldYieldToMacInstaller } from '../../updates/mac-installer.ts';
import { BackgroundUpdatePreparation } from '../../updates/preparation.ts';
import type { Platform } from '../../../platform/ports.ts';
import { installationOf } from '../identity/installation.ts';
import type { RunSettings } from './prepare.ts';

/**
 * Derived from the function's result, so a member added there appears here without a second edit.
 */
export type SelfUpdate = NonNullable<ReturnType<typeof createSelfUpdate>>;

/** What an installed application needs to replace itself; null for every other run. Creates no file. */
export function createSelfUpdate(
  platform: Platform,
  { environment, identity, smoke }: RunSettings,
  later: { readonly helperText: () => Readonly<Record<string, string>>; readonly record: RecordDiagnostic },
) {
  const { host, places } = platform;
  // The value must be exactly "1"; "true" or a missing key gives null as well.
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
  // Inspected once, while the object is built, so mustYield holds the answer of this moment and
  // does not change later. The macOS installer is asked about only when the inspection itself did
  // not already say to yield.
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
