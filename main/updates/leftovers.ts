import path from 'node:path';
import process from 'node:process';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { systemClock } from '../support/clock.ts';
import type { InstallHandoff } from './handoff.ts';
import { pruneInstallHandoffs } from './handoff/prune.ts';
import { pruneMacUpdateStagingLeftovers } from './leftovers/mac-staging.ts';
import { cleanupDiagnostic } from './leftovers/removal.ts';
import { removeOrphanedSharedUpdaterCache, type SharedCacheOptions } from './leftovers/shared-cache.ts';
import { pruneOldWindowsVersions } from './leftovers/windows-versions.ts';
import type { BackgroundUpdatePreparation } from './preparation.ts';

interface LeftoverOptions extends SharedCacheOptions {
  readonly executablePath: string;
  readonly resourcesPath: string;
  readonly homePath: string;
  /** Of a Windows installation with version folders. */
  readonly stateDirectory: string | null;
  /** Both are null in a build that does not update itself. */
  readonly handoff: InstallHandoff | null;
  readonly preparation: BackgroundUpdatePreparation | null;
  readonly record: RecordDiagnostic;
}

/** Removes what earlier updates of an installed application left behind. Never rejects. */
export async function removeUpdateLeftovers(options: LeftoverOptions): Promise<void> {
  const { handoff, preparation, record } = options;
  pruneOldWindowsVersions(options);
  await Promise.allSettled([
    handoff && pruneInstallHandoffs(handoff.options),
    preparation?.cleanup(),
    removeOrphanedSharedUpdaterCache(options).then((outcome) => {
      const event = cleanupDiagnostic('shared-updater-cache', outcome);
      if (event) record(event);
    }),
    handoff && removeStagingFolders(options),
  ]);
}

async function removeStagingFolders({
  platform,
  executablePath,
  homePath,
  record,
}: LeftoverOptions): Promise<void> {
  const removed = await pruneMacUpdateStagingLeftovers({
    platform,
    executablePath,
    applicationFolders: ['/Applications', path.join(homePath, 'Applications')],
    userId: process.getuid?.(),
    now: systemClock,
  });
  if (removed === 0) return;
  const attributes = { stage: 'cleanup', removed };
  record({ level: 'info', component: 'updater', code: 'update-staging-leftovers-removed', attributes });
}
