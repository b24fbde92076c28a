import { spawn } from 'node:child_process';
import path from 'node:path';
import type { Spawn } from '../preparation/process.ts';

/** Has the installation's launcher delete old version folders, without waiting for it. Returns whether it started. */
export function pruneOldWindowsVersions(
  {
    stateDirectory,
    resourcesPath,
  }: { readonly stateDirectory: string | null; readonly resourcesPath: string },
  start: Spawn = spawn,
): boolean {
  if (stateDirectory === null) return false;
  const launcher = path.join(resourcesPath, 'install-recovery', 'ostrel-launcher.exe');
  try {
    start(launcher, ['--prune', path.dirname(stateDirectory)], {
      detached: true,
      stdio: 'ignore',
      windowsHide: true,
    })
      .on('error', () => undefined)
      .unref();
    return true;
  } catch {
    return false;
  }
}
