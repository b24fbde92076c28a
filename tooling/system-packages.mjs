// The programs that the commands need of the system. Runs on Node.js 20 before any npm package is installed.
import { accessSync, constants, existsSync, realpathSync } from 'node:fs';
import path from 'node:path';

const WINDOW = ['start', 'test', 'smoke', 'trials', 'bench'];
const SCREEN = ['test', 'smoke', 'trials', 'bench'];

/** The one that sees Debian's modules; another may come first on the search path. */
export const SYSTEM_PYTHON = '/usr/bin/python3';
export const PYTHON_MODULES_FOLDER = '/usr/lib/python3/dist-packages';
const OFFICE = ['test', 'trials', 'bench'];

/**
 * A row is met by the first of its `programs` on the search path, by the program that its `setting` names, or when
 * the system's Python has its `module`. Commands in `optionalFor` also run without it.
 */
const SYSTEM_PACKAGES = [
  {
    programs: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'],
    setting: 'OSTREL_CHROMIUM',
    // The sandbox helper serves where the kernel gives ordinary users no namespaces of their own.
    packages: ['chromium', 'chromium-sandbox'],
    commands: WINDOW,
  },
  // Keeps the agents' commands to their places.
  {
    programs: ['bwrap'],
    setting: 'OSTREL_BUBBLEWRAP',
    packages: ['bubblewrap'],
    commands: WINDOW,
  },
  { programs: ['zenity'], packages: ['zenity'], commands: ['start', 'test', 'trials'] },
  // Tells the agents' browser of a company's certificates. `npm start` also does without.
  {
    programs: ['certutil'],
    packages: ['libnss3-tools'],
    commands: ['test', 'trials'],
    optionalFor: ['start'],
  },
  // Keeps what agents change in a member's work trees. `npm start` does without: "Go back" then leaves the files.
  {
    programs: ['git'],
    packages: ['git'],
    commands: ['test', 'trials', 'bench'],
    optionalFor: ['start'],
  },
  { programs: ['Xvfb'], packages: ['xvfb'], commands: SCREEN },
  { programs: ['openbox'], packages: ['openbox'], commands: SCREEN },
  { programs: ['xdotool'], packages: ['xdotool'], commands: ['test', 'trials'] },
  { programs: ['xprop'], packages: ['x11-utils'], commands: ['test', 'trials'] },
  { programs: ['ps'], packages: ['procps'], commands: ['test', 'trials'] },
  // Judge the ZIP form of skill packages.
  { programs: ['zip'], packages: ['zip'], commands: ['test', 'trials'] },
  { programs: ['unzip'], packages: ['unzip'], commands: ['test', 'trials'] },
  // Judges the Windows login of local connectors.
  { programs: ['ntlm_auth'], packages: ['winbind'], commands: ['trials'] },
  // Decodes attached sound for models that cannot hear.
  { programs: ['ffmpeg'], packages: ['ffmpeg'], commands: WINDOW },
  // Gives the speech program's stand-in its words.
  {
    programs: ['pocketsphinx_continuous'],
    packages: ['pocketsphinx', 'pocketsphinx-en-us'],
    commands: WINDOW,
  },
  // Speaks into the microphone.
  { programs: ['espeak-ng'], packages: ['espeak-ng'], commands: ['test', 'trials', 'bench'] },
  // The agents' Python. `npm start` does without: agents then have no managed Python.
  { module: 'ensurepip', packages: ['python3-venv'], commands: OFFICE },
  { module: 'openpyxl', packages: ['python3-openpyxl'], commands: OFFICE },
  { module: 'docx', packages: ['python3-docx'], commands: OFFICE },
  { module: 'pandas', packages: ['python3-pandas'], commands: OFFICE },
  { module: 'lxml', packages: ['python3-lxml'], commands: OFFICE },
  { module: 'PIL', packages: ['python3-pil'], commands: OFFICE },
  { module: 'uvicorn', packages: ['python3-uvicorn'], commands: OFFICE },
  // Judges the Office files that we read and write.
  {
    programs: ['soffice'],
    packages: ['libreoffice-writer-nogui', 'libreoffice-calc-nogui', 'libreoffice-impress-nogui'],
    commands: ['trials'],
  },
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

/** Looks at the folders, which is quicker than asking Python. */
export function hasPythonModule(name) {
  if (!existsSync(SYSTEM_PYTHON)) return false;
  const standardLibrary = path.join('/usr/lib', path.basename(realpathSync(SYSTEM_PYTHON)));
  return [PYTHON_MODULES_FOLDER, standardLibrary].some((folder) =>
    existsSync(path.join(folder, name, '__init__.py')),
  );
}

/** The Debian packages that the command lacks on this machine, with its optional ones where others lack too. */
export function missingPackages(command, env) {
  const isMet = ({ programs = [], setting, module }) =>
    Boolean(setting && env[setting]) ||
    Boolean(module && hasPythonModule(module)) ||
    programs.some((program) => isOnPath(program, env));
  const missing = SYSTEM_PACKAGES.filter((row) => !isMet(row));
  if (!missing.some((row) => row.commands.includes(command))) return [];
  return missing
    .filter(({ commands, optionalFor = [] }) => [...commands, ...optionalFor].includes(command))
    .flatMap((row) => row.packages);
}
