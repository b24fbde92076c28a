import path from 'node:path';
import type { HostSystem } from '../../../platform/ports.ts';
import { readWindowsRegistryKeys, type RegistryQuery } from './registry-probe.ts';
import {
  type CleanupFileSystem,
  type CleanupOutcome,
  folderObstacle,
  kept,
  type RemovalPlan,
  removeIfPlanned,
  sizeIfUnused,
  systemFiles,
} from './removal.ts';

const SHARED_UPDATER_CACHE_DIRECTORY = '@ostreldesktop-updater';
const UNINSTALL_KEY = String.raw`Software\Microsoft\Windows\CurrentVersion\Uninstall`;

export interface SharedCacheOptions {
  readonly platform: HostSystem;
  readonly buildFlavor: string;
  readonly localAppData: string | undefined;
  /** The GUID under which the production installer registers itself. */
  readonly productionInstallerId: string | undefined;
  readonly fileSystem?: CleanupFileSystem;
  readonly readRegistryKeys?: (queries: readonly RegistryQuery[]) => Promise<readonly boolean[]>;
}

/** Staging builds once shared their download cache with production. It goes when no production copy is installed. */
export async function removeOrphanedSharedUpdaterCache(options: SharedCacheOptions): Promise<CleanupOutcome> {
  const { platform, buildFlavor, localAppData = '', fileSystem: files = systemFiles } = options;
  if (platform !== 'win32' || buildFlavor !== 'staging' || !path.isAbsolute(localAppData)) {
    return { outcome: 'not-applicable' };
  }
  const cache = path.join(localAppData, SHARED_UPDATER_CACHE_DIRECTORY);
  return removeIfPlanned(files, async () => {
    const obstacle = await folderObstacle(files, cache);
    if (obstacle) return kept(obstacle);
    const isInstalled = await isProductionInstalled(options);
    if (isInstalled !== false)
      return isInstalled ? { outcome: 'production-installed' } : kept('registry-unavailable');
    const expected = path.join(await files.realpath(localAppData), SHARED_UPDATER_CACHE_DIRECTORY);
    const isInPlace = (await files.realpath(cache)).toLowerCase() === expected.toLowerCase();
    return isInPlace ? planRemoval(files, cache) : kept('link');
  });
}

/** Null when the registry cannot tell. */
async function isProductionInstalled(options: SharedCacheOptions): Promise<boolean | null> {
  const { productionInstallerId: id, readRegistryKeys = readWindowsRegistryKeys } = options;
  if (!id) return null;
  const queries = (['HKCU', 'HKLM'] as const).flatMap((hive) =>
    ([64, 32] as const).flatMap((view) =>
      ['Software', UNINSTALL_KEY].map((key) => ({ hive, view, path: `${key}\\${id}` })),
    ),
  );
  const answers = await readRegistryKeys(queries).catch((): readonly boolean[] => []);
  if (answers.includes(true)) return true;
  return answers.length === queries.length ? false : null;
}

async function planRemoval(files: CleanupFileSystem, cache: string): Promise<RemovalPlan | CleanupOutcome> {
  const folders = [cache];
  const planned: string[] = [];
  let bytes = 0;
  for (const folder of folders) {
    for (const entry of await files.readdir(folder, { withFileTypes: true })) {
      const place = path.join(folder, entry.name);
      if (entry.isSymbolicLink()) return kept('link');
      if (entry.isDirectory() && folder === cache) {
        folders.push(place);
        continue;
      }
      if (!entry.isFile()) return kept('unexpected-entry');
      const size = await sizeIfUnused(files, place);
      if (size === null) return kept('in-use');
      planned.push(place);
      bytes += size;
    }
  }
  return { files: planned, folders: folders.toReversed(), bytes };
}
