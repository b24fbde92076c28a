import { copyFile, lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isMissing } from '../../support/missing-file.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { exists, readIfPresent } from './files.ts';
import { installOfficeHelper } from './office-helper.ts';
import { CONFIG_NAME, MARKER_NAME, type EnvironmentPaths } from './paths.ts';
import { PythonPreparationError } from './preparations.ts';
import { runProcessTree, type Build } from './steps.ts';

const VENV_TIMEOUT_MS = 60_000;

interface EnsureOptions {
  /** Installs what the environment must contain. */
  readonly seed: () => Promise<void>;
  readonly helper: boolean;
  /** An environment that was made for another interpreter may be moved over. */
  readonly portable?: boolean;
  /** Runs when the environment is made already. */
  readonly refresh?: () => Promise<void>;
  /** Makes the environment in the place of Python's "venv". */
  readonly create?: (() => Promise<void>) | undefined;
  readonly withoutPip?: boolean;
  /** Windows has no "python3.exe" by itself. */
  readonly python3?: boolean;
}

/** The marker is written last, so it commits the environment. One that a crash cut short counts as missing. */
export async function readMarker(folder: string, python: string): Promise<string | undefined> {
  const text = await readIfPresent(path.join(folder, MARKER_NAME));
  if (text === undefined || text === python) return text;
  return python.startsWith(text.replaceAll('\0', ' ').trimEnd()) ? undefined : text;
}

export async function isPrepared(paths: EnvironmentPaths, python: string): Promise<boolean> {
  const marker = await readMarker(paths.environment, python).catch(() => undefined);
  return marker === python && (await exists(paths.interpreter));
}

/** The lines of a "pyvenv.cfg", without the one that names the folder which it was made for. */
export function portableConfigLines(config: string): string[] {
  return config.split(/\r?\n/).filter((line) => !/^command\s*=/.test(line));
}

/** Makes the environment when it is missing or half-made, and otherwise leaves it as it is. */
export async function ensureEnvironment(
  build: Build,
  paths: EnvironmentPaths,
  options: EnsureOptions,
): Promise<void> {
  if ((await isMade(build, paths, options)) && (await refreshes(paths, options))) return;
  const folder = paths.environment;
  const isNew = (await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE })) !== undefined;
  if (!(await lstat(folder)).isDirectory()) throw new Error('Invalid workspace Python directory.');
  try {
    await make(build, paths, options);
  } catch (error) {
    build.signal?.throwIfAborted();
    if (isNew) await removeTree(folder).catch(() => undefined);
    throw PythonPreparationError.of(error);
  }
}

async function isMade({ python }: Build, paths: EnvironmentPaths, { portable }: EnsureOptions) {
  const marker = await readMarker(paths.environment, python);
  if (marker === undefined) return false;
  if (marker !== python) {
    if (!portable) throw new Error('The workspace Python environment has an incompatible interpreter.');
    const isMoved = await rehome(paths.environment, python).catch((error: unknown) => {
      throw PythonPreparationError.of(error);
    });
    if (!isMoved) return false;
  }
  return exists(paths.interpreter);
}

/** False when a part of the environment has gone. */
async function refreshes(paths: EnvironmentPaths, { refresh, helper }: EnsureOptions): Promise<boolean> {
  try {
    await refresh?.();
    if (helper) await installOfficeHelper(paths);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

async function make(build: Build, paths: EnvironmentPaths, options: EnsureOptions): Promise<void> {
  const { python, signal, confine } = build;
  if (options.create) await options.create();
  else {
    const env = { ...build.env, VIRTUAL_ENV: '', UV_PROJECT_ENVIRONMENT: '' };
    // Isolated, or a "venv.py" in the current folder would run in the module's place.
    const venv = [python, '-I', '-m', 'venv', ...(options.withoutPip ? ['--without-pip'] : [])];
    await runProcessTree({ env, signal, confine }, [...venv, paths.environment], VENV_TIMEOUT_MS);
  }
  if (!(await exists(paths.interpreter))) throw new Error('The new environment has no interpreter.');
  if (options.python3 && build.system === 'win32')
    await copyFile(paths.interpreter, path.join(paths.bin, 'python3.exe'));
  signal?.throwIfAborted();
  await options.seed();
  if (options.helper) await installOfficeHelper(paths);
  signal?.throwIfAborted();
  await replacePrivateFile(path.join(paths.environment, MARKER_NAME), python);
}

/** Points an environment at another copy of the same interpreter. False when there is nothing to point. */
async function rehome(folder: string, python: string): Promise<boolean> {
  const file = path.join(folder, CONFIG_NAME);
  const config = await readIfPresent(file);
  if (config === undefined) return false;
  const lines = portableConfigLines(config).map((line) => {
    if (/^home\s*=/.test(line)) return `home = ${path.dirname(python)}`;
    return /^executable\s*=/.test(line) ? `executable = ${python}` : line;
  });
  await replacePrivateFile(file, lines.join('\n'));
  await replacePrivateFile(path.join(folder, MARKER_NAME), python);
  return true;
}
