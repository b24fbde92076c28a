import path from 'node:path';
import { sha256 } from '../../support/digest.ts';

/** Whatever is not Windows lays its environments out as macOS does. */
export type PythonSystem = 'darwin' | 'win32';
export const REAL_SYSTEM: PythonSystem = path.sep === '\\' ? 'win32' : 'darwin';

export const SHORT_KEY = /^[0-9a-z]{30,38}$/;

export const MARKER_NAME = '.ostrel-python';
export const CONFIG_NAME = 'pyvenv.cfg';
export const SHARED_LINK_NAME = '_ostrel_shared_office.pth';
export const LAUNCHER_FOLDER_NAME = 'ostrel-chat-launchers-v1';

const PACKAGED_LIBRARY_NAME = 'python3.13';

/** The packaged programs that environments are made with. */
export interface Toolchain {
  readonly system: PythonSystem;
  readonly python: string;
  readonly uvBin: string;
  readonly office: string;
}

/** The verified Python that the application carries. */
export interface PackagedPython {
  readonly python: string;
  readonly bin: string;
  readonly office: string;
  readonly identity: string;
}

export interface EnvironmentPaths {
  readonly environment: string;
  readonly bin: string;
  readonly interpreter: string;
  readonly sitePackages: string;
}

export function environmentPaths(folder: string, { system, python }: Toolchain): EnvironmentPaths {
  const environment = path.toNamespacedPath(folder);
  const at = (...names: string[]) => path.join(environment, ...names);
  if (system === 'win32') {
    const interpreter = at('Scripts', 'python.exe');
    return { environment, bin: at('Scripts'), interpreter, sitePackages: at('Lib', 'site-packages') };
  }
  // A system's Python has its version in its name; the packaged one does not.
  const library = /^python3\.\d+$/.exec(path.basename(python))?.[0] ?? PACKAGED_LIBRARY_NAME;
  const sitePackages = at('lib', library, 'site-packages');
  return { environment, bin: at('bin'), interpreter: at('bin', 'python'), sitePackages };
}

export const folderKey = (...parts: readonly string[]) => sha256(JSON.stringify(parts));

/** Windows limits the length of paths, and packages nest deeply. */
export const shortKey = (key: string) => BigInt(`0x${key.slice(0, 48)}`).toString(36);
