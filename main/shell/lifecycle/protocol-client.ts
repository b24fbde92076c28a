import path from 'node:path';
import process from 'node:process';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { Platform } from '../../../platform/ports.ts';
import { windowsInstallEntryPoint } from '../identity/installation.ts';

type ProtocolPlatform = Pick<Platform, 'host' | 'links' | 'places'>;

/** Makes the runtime what the system starts for the product's links. */
export function registerRuntimeProtocolClient(
  platform: ProtocolPlatform,
  scheme: string,
  record: RecordDiagnostic,
): void {
  if (platform.links.claimScheme(scheme, startOf(platform))) return;
  record({ level: 'warning', component: 'desktop-protocol', code: 'protocol-registration-failed' });
}

/** Undefined where the running program itself will do. */
function startOf({ host, places }: ProtocolPlatform) {
  const [, script] = process.argv;
  if (!host.packaged && script !== undefined) {
    return { executable: places.executable, arguments: [path.resolve(script)] };
  }
  if (!host.packaged || host.system !== 'win32') return undefined;
  // An update removes the version that runs now, and links must go on working.
  return { executable: windowsInstallEntryPoint(places.executable, host.system), arguments: [] };
}
