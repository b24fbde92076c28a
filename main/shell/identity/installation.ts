import { existsSync } from 'node:fs';
import path from 'node:path';
import { sha256 } from '../../support/digest.ts';
import type { HostSystem, Platform } from '../../../platform/ports.ts';
import type { DesktopIdentity } from './desktop-identity.ts';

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

/** The places that belong to this installed copy, whatever data folder a run was given. */
export function installationOf(
  { host, places }: Pick<Platform, 'host' | 'places'>,
  identity: DesktopIdentity,
) {
  const entryPoint = windowsInstallEntryPoint(places.executable, host.system);
  const userDataFolder = path.join(places.applicationData, identity.userDataDirectoryName);
  return {
    entryPoint,
    /** Where it meets its update helper. */
    handoffDirectory: path.join(userDataFolder, 'update-install', sha256(path.resolve(entryPoint))),
    stateDirectory: (host.system === 'win32' && versionedInstallation(places.executable)?.versions) || null,
  };
}
