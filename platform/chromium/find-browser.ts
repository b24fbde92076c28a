/*
 * Finds a browser by testing files for permission to execute them, without starting any.
 */
import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { programPath } from '../../main/support/program-path.ts';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The browser that shows the windows: the one a setting names, else the first on the search path. */
export function findBrowser(environment: NodeJS.ProcessEnv = process.env): string | null {
  const named = environment['OSTREL_CHROMIUM'];
  // A setting that names no usable program gives null and does not fall back on the search path.
  // An empty one counts as unset.
  if (named !== undefined && named !== '') return isProgram(named) ? named : null;
  // Names outrank folders: `chromium` in the last folder wins over `google-chrome` in the first.
  for (const name of NAMES) {
    for (const folder of (programPath(environment) ?? '').split(path.delimiter)) {
      const program = path.join(folder, name);
      if (folder !== '' && isProgram(program)) return program;
    }
  }
  return null;
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    // A relative path is refused even if it can be executed.
    return path.isAbsolute(file);
  } catch {
    return false;
  }
}
