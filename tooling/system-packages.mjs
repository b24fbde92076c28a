// The programs that the commands need of the system. Runs on Node.js 20 before any npm package is installed.
import { accessSync, constants } from 'node:fs';
import path from 'node:path';

const WINDOW = ['start', 'test', 'smoke', 'trials', 'bench'];
const SCREEN = ['test', 'smoke', 'trials', 'bench'];

/** A row is met by the first of its `programs` on the search path, or by the program that its `setting` names. */
const SYSTEM_PACKAGES = [
  {
    programs: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'],
    setting: 'OSTREL_CHROMIUM',
    // The sandbox helper serves where the kernel gives ordinary users no namespaces of their own.
    packages: ['chromium', 'chromium-sandbox'],
    commands: WINDOW,
  },
  { programs: ['zenity'], packages: ['zenity'], commands: ['start', 'test', 'trials'] },
  { programs: ['Xvfb'], packages: ['xvfb'], commands: SCREEN },
  { programs: ['openbox'], packages: ['openbox'], commands: SCREEN },
  { programs: ['xdotool'], packages: ['xdotool'], commands: ['test', 'trials'] },
  { programs: ['zip'], packages: ['zip'], commands: ['test', 'trials'] },
  { programs: ['unzip'], packages: ['unzip'], commands: ['test', 'trials'] },
  { programs: ['xprop'], packages: ['x11-utils'], commands: ['test', 'trials'] },
  // Judge the ZIP form of skill packages.
  { programs: ['zip'], packages: ['zip'], commands: ['test', 'trials'] },
  { programs: ['unzip'], packages: ['unzip'], commands: ['test', 'trials'] },
  // Judges the Windows login of local connectors.
  { programs: ['ntlm_auth'], packages: ['winbind'], commands: ['trials'] },
];

function isProgram(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export function isOnPath(program, env) {
  const folders = (env.PATH ?? '').split(path.delimiter).filter(Boolean);
  return folders.some((folder) => isProgram(path.join(folder, program)));
}

/** The Debian packages that the command lacks on this machine. */
export function missingPackages(command, env) {
  const isMet = ({ programs, setting }) =>
    Boolean(setting && env[setting]) || programs.some((program) => isOnPath(program, env));
  return SYSTEM_PACKAGES.filter((row) => row.commands.includes(command) && !isMet(row)).flatMap(
    (row) => row.packages,
  );
}
