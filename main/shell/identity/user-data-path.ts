/*
 * Picks the data folder of a run from its options, or throws before a wrong one can be used. A
 * clash of the two overrides is looked for first, then the override is checked against the kind of
 * build, and last its path. Nothing is created on disk here.
 */
import path from 'node:path';

export interface UserDataPathOptions {
  readonly appDataPath: string;
  readonly directoryName?: string;
  readonly packaged: boolean;
  readonly packagedStartupSmoke: boolean;
  readonly packagedStartupSmokeUserDataPath?: string;
  readonly developmentTestUserDataPath?: string;
}

/** Where this run keeps its data: the member's own folder, or a disposable one that a test or a smoke run names. */
export function resolveRuntimeUserDataPath(options: UserDataPathOptions): string {
  const { packagedStartupSmokeUserDataPath: smoke, developmentTestUserDataPath: test } = options;
  if (smoke !== undefined && test !== undefined) {
    throw new Error('Only one disposable user-data override may be set');
  }
  if (test !== undefined) {
    if (options.packaged) {
      throw new Error('The development test user-data override is unavailable in packaged builds');
    }
    return disposableUserDataPath(test, 'development test');
  }
  // With no override the packaged flags do not matter: "/data" without a directory name gives
  // "/data/Ostrel Runtime".
  if (smoke === undefined) return path.join(options.appDataPath, options.directoryName ?? 'Ostrel Runtime');
  if (!options.packaged || !options.packagedStartupSmoke) {
    throw new Error('The packaged startup smoke user-data override requires packaged smoke mode');
  }
  return disposableUserDataPath(smoke, 'packaged startup smoke');
}

function disposableUserDataPath(override: string, purpose: string): string {
  // Checked before resolving, which would turn a relative path into one below the current
  // directory and hide the mistake.
  if (!path.isAbsolute(override)) throw new Error(`The ${purpose} user-data path must be absolute`);
  const resolved = path.resolve(override);
  // Compared after resolving, since "/a/.." becomes "/" only then.
  if (resolved === path.parse(resolved).root) {
    throw new Error(`The ${purpose} user-data path cannot be a filesystem root`);
  }
  return resolved;
}
