import { copyFileSync, existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { isWithin } from '../../main/support/contained-path.ts';
import { once } from '../../main/support/once.ts';
import { PRIVATE_FOLDER_MODE } from '../../main/support/private-file.ts';
import { programEnvironment } from '../../main/support/program-path.ts';
import { storeCertificates } from './certificates.ts';
import type { WorkFolder } from './work-folder.ts';

/**
 * The member's settings that a browser follows: fonts, pointers, dark mode, keyboards and sound. Agents' commands cannot
 * change those that name libraries.
 */
const FOLLOWED = [
  {
    variable: 'XDG_CONFIG_HOME',
    usual: '.config',
    names: ['alsa', 'dconf', 'fontconfig', 'gtk-3.0', 'gtk-4.0', 'ibus', 'kdeglobals', 'pulse'],
  },
  { variable: 'XDG_DATA_HOME', usual: '.local/share', names: ['fonts', 'icons', 'themes'] },
  { variable: 'XDG_CACHE_HOME', usual: '.cache', names: ['fontconfig'] },
  {
    variable: 'HOME',
    usual: '',
    names: ['.XCompose', '.Xdefaults', '.asoundrc', '.fonts', '.fonts.conf', '.icons', '.themes'],
  },
] as const;

/** Where browsers on Linux keep what the member has told them to trust, keys, and a list of libraries to load. */
const TRUST_FOLDER = '.pki/nssdb';
const TRUST_FILE = 'cert9.db';

/**
 * Browsers get a home folder of their own. In the member's they would load libraries that an agent's command may have
 * put there.
 */
export class BrowserHome {
  readonly folder: string;
  /** For the browser's process. */
  readonly environment: NodeJS.ProcessEnv;
  /** Before the browser starts, if it is to open web sites by itself. */
  readonly trustCertificates: () => Promise<void>;

  constructor(work: WorkFolder, name: string, environment: NodeJS.ProcessEnv) {
    this.folder = path.join(work.path, name);
    this.environment = {
      // On some systems the browser starts through a shell script.
      ...programEnvironment(environment),
      ...(process.platform === 'linux' && furnish(this.folder, environment)),
      TMPDIR: work.temporary,
      BREAKPAD_DUMP_LOCATION: work.dumps,
    };
    this.trustCertificates = once(async () => {
      if (process.platform === 'linux')
        await storeCertificates(path.join(this.folder, TRUST_FOLDER), environment);
    });
  }
}

function furnish(folder: string, environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const home = environment['HOME'] || homedir();
  for (const { variable, usual, names } of FOLLOWED) {
    const place = path.join(folder, usual);
    mkdirSync(place, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    const from = environment[variable] || path.join(home, usual);
    for (const name of names) {
      const own = path.join(from, name);
      if (path.isAbsolute(own) && existsSync(own)) symlinkSync(own, path.join(place, name));
    }
  }
  mkdirSync(path.join(folder, TRUST_FOLDER), { recursive: true, mode: PRIVATE_FOLDER_MODE });
  const trusted = path.join(home, TRUST_FOLDER, TRUST_FILE);
  if (existsSync(trusted)) copyFileSync(trusted, path.join(folder, TRUST_FOLDER, TRUST_FILE));
  const outsideHome = (folders = '') =>
    folders
      .split(path.delimiter)
      .filter((place) => !isWithin(home, place))
      .join(path.delimiter) || undefined;
  return {
    HOME: folder,
    XDG_CONFIG_HOME: undefined,
    XDG_DATA_HOME: undefined,
    XDG_CACHE_HOME: undefined,
    XDG_STATE_HOME: undefined,
    XDG_CONFIG_DIRS: outsideHome(environment['XDG_CONFIG_DIRS']),
    XDG_DATA_DIRS: outsideHome(environment['XDG_DATA_DIRS']),
    // The pass to the member's screen.
    XAUTHORITY: environment['XAUTHORITY'] || path.join(home, '.Xauthority'),
  };
}
