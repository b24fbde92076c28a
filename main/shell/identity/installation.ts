import { existsSync } from 'node:fs';
import path from 'node:path';
import { sha256 } from '../../support/digest.ts';
import type { HostSystem } from '../../../platform/ports.ts';

/** The installation folder of a Windows program that lies in a version folder of its own, as ".v/v/VERSION". */
export function versionedInstallation(executable: string): { readonly versions: string } | null {
  const inner = path.dirname(path.dirname(executable));
  const versions = path.dirname(inner);
  return path.basename(inner) === 'v' && path.basename(versions) === '.v' ? { versions } : null;
}

/** The program that starts whatever version is current; updates leave it in its place. */
export function windowsInstallEntryPoint(executable: string, platform: HostSystem): string {
  const installation = platform === 'win32' ? versionedInstallation(executable) : null;
  if (!installation) return executable;
  const entry = path.join(path.dirname(installation.versions), path.basename(executable));
  return existsSync(entry) ? entry : executable;
}

/** Where this installation and its update helper meet; each installation has its own place. */
export function installHandoffDirectory(userDataFolder: string, executable: string): string {
  return path.join(userDataFolder, 'update-install', sha256(path.resolve(executable)));
}
