/*
 * Works out the folders and program paths that the runtime uses, from the home folder, the
 * platform and the given environment. It only builds paths and neither creates a folder nor checks
 * that one exists.
 */
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import type { Places } from '../ports.ts';

export function findPlaces(application: string, packaged: boolean, environment: NodeJS.ProcessEnv): Places {
  const home = homedir();
  return {
    applicationData: applicationData(home, environment),
    home,
    downloads: path.join(home, 'Downloads'),
    temporary: tmpdir(),
    executable: process.execPath,
    application,
    // A packed application lies in its resources folder; a checkout keeps its own resources beside the code.
    resources: packaged ? path.dirname(application) : path.join(application, 'resources'),
  };
}

function applicationData(home: string, environment: NodeJS.ProcessEnv): string {
  if (process.platform === 'darwin') return path.join(home, 'Library', 'Application Support');
  const [set, usual] =
    process.platform === 'win32'
      ? [environment['APPDATA'], path.join(home, 'AppData', 'Roaming')]
      : [environment['XDG_CONFIG_HOME'], path.join(home, '.config')];
  // A relative or empty setting counts as unset: with XDG_CONFIG_HOME at "conf" the result is
  // .config in the home folder, with "/data/conf" it is that path.
  return set !== undefined && path.isAbsolute(set) ? set : usual;
}
