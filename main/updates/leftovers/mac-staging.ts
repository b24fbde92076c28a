import { lstat, readdir, realpath, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../support/clock.ts';
import type { HostSystem } from '../../../platform/ports.ts';
import { STAGING_PREFIX } from '../mac-bundle.ts';
import { runningCommands } from './mac-probes.ts';

const STAGING_ID = /^[0-9A-F]{8}(?:-[0-9A-F]{4}){3}-[0-9A-F]{12}$/;
const HELPER_PROCESS = /\/ostrel-update-helper(?:\s|$)/;
const FINDER_METADATA = '.DS_Store';
const MAX_FINDER_METADATA_BYTES = 1_048_576;
const STAGING_LEFTOVER_MINIMUM_AGE_MS = 3_600_000;

interface StagingOptions {
  readonly platform: HostSystem;
  readonly executablePath: string;
  readonly applicationFolders: readonly string[];
  readonly userId: number | undefined;
  readonly now: Clock;
}

/** Removes the empty staging folders that earlier updates left beside the bundle. Returns how many; never rejects. */
export async function pruneMacUpdateStagingLeftovers(
  options: StagingOptions,
  probe = { runningCommands },
): Promise<number> {
  const { platform, executablePath, applicationFolders, userId } = options;
  if (platform !== 'darwin' || userId === undefined) return 0;
  try {
    const bundle = await realpath(path.resolve(executablePath, '../../..'));
    const parent = path.dirname(bundle);
    const usual = await Promise.all(applicationFolders.map((folder) => realpath(folder).catch(() => null)));
    if (!bundle.endsWith('.app') || !usual.includes(parent)) return 0;
    const candidates = (await readdir(parent)).filter(
      (name) => name.startsWith(STAGING_PREFIX) && STAGING_ID.test(name.slice(STAGING_PREFIX.length)),
    );
    if (candidates.length === 0) return 0;
    if ((await probe.runningCommands(userId)).some((line) => HELPER_PROCESS.test(line))) return 0;
    const { dev } = await lstat(parent);
    const removals = candidates.map((name) =>
      removeLeftover(path.join(parent, name), dev, options).catch(() => false),
    );
    return (await Promise.all(removals)).filter(Boolean).length;
  } catch {
    return 0;
  }
}

async function removeLeftover(
  folder: string,
  device: number,
  { userId, now }: StagingOptions,
): Promise<boolean> {
  const status = await lstat(folder);
  const age = now() - Math.max(status.birthtimeMs, status.mtimeMs, status.ctimeMs);
  const isOurs = status.isDirectory() && status.uid === userId && status.dev === device;
  if (!isOurs || age < STAGING_LEFTOVER_MINIMUM_AGE_MS) return false;
  const names = await readdir(folder);
  if (names.some((name) => name !== FINDER_METADATA)) return false;
  if (names.length > 0) {
    const file = path.join(folder, FINDER_METADATA);
    const metadata = await lstat(file);
    if (!metadata.isFile() || metadata.size > MAX_FINDER_METADATA_BYTES) return false;
    await unlink(file);
  }
  await rmdir(folder);
  return true;
}
