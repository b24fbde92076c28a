/*
 * Writes the `ostrel-data` script for a POSIX shell or for Windows, and returns how to call it,
 * which folders it needs and which one goes on the PATH. The given paths are checked first and
 * then resolved, and the script is built from the resolved ones. Each call writes the script anew,
 * so it follows the application when that moves.
 */
import { chmod, lstat, mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isInside } from '../support/contained-path.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../support/private-file.ts';
import type { HostSystem } from '../../platform/ports.ts';

const MAX_LAUNCHER_BYTES = 16 * 1024;
const LAUNCHER_MODE = 0o700;

export interface AgentDataTool {
  readonly command: readonly string[];
  /** What an agent's processes must be able to read and run for the command to work. */
  readonly privateReadExecuteRoots: readonly string[];
  /** Goes on the agent's PATH. */
  readonly searchPathDirectory: string;
}

interface LauncherOptions {
  readonly shellExecutablePath: string;
  readonly entryPath: string;
  readonly rootDirectory: string;
  readonly platform: HostSystem;
  readonly signal: AbortSignal;
}

/** Writes `ostrel-data`, a script that runs the command with the application's own executable. */
export async function materializeDesktopAgentDataTool(options: LauncherOptions): Promise<AgentDataTool> {
  const { platform, signal } = options;
  signal.throwIfAborted();
  for (const file of [options.shellExecutablePath, options.entryPath, options.rootDirectory])
    assertUsablePath(file);
  await mkdir(options.rootDirectory, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  if (!(await lstat(options.rootDirectory)).isDirectory())
    throw new TypeError('The private agent-data directory is unsafe.');
  // Comes after mkdir, because realpath fails on a folder that doesn't exist.
  const folder = await realpath(options.rootDirectory);
  const executable = await realFile(options.shellExecutablePath);
  const entry = await realFile(options.entryPath);

  const isWindows = platform === 'win32';
  const launcher = path.join(folder, isWindows ? 'ostrel-data.cmd' : 'ostrel-data');
  const text = isWindows ? batchLauncher(folder, executable, entry) : shellLauncher(executable, entry);
  if (Buffer.byteLength(text) > MAX_LAUNCHER_BYTES)
    throw new TypeError('The private agent-data launcher is over its byte limit.');
  // A link or folder under the launcher's name is refused, not replaced.
  const existing = await lstat(launcher).catch(() => null);
  if (existing && !existing.isFile()) throw new TypeError('The private agent-data launcher path is unsafe.');
  await replacePrivateFile(launcher, text, { signal });
  await chmod(launcher, LAUNCHER_MODE);
  return Object.freeze({
    command: [launcher],
    privateReadExecuteRoots: compactReadRoots([folder, path.dirname(entry), shellReadRoot(executable)]),
    searchPathDirectory: folder,
  });
}

function assertUsablePath(file: string): void {
  if (!path.isAbsolute(file) || /[\0-\x1f\x7f]/.test(file))
    throw new TypeError('The private agent-data artifact path is invalid.');
  // Resolving first also catches spellings such as `/a/..`.
  if (path.resolve(file) === path.parse(file).root) {
    throw new TypeError('The private agent-data artifact path cannot be a filesystem root.');
  }
}

/**
 * lstat doesn't follow a link, so a link in the last place is refused even if it leads to a file.
 * Links in the folders above are resolved by realpath.
 */
async function realFile(file: string): Promise<string> {
  const entry = await lstat(file).catch(() => null);
  if (!entry?.isFile()) throw new TypeError('The private agent-data artifact is unavailable.');
  return realpath(file);
}

function shellLauncher(...words: readonly string[]): string {
  // Nothing is special within single quotes except the quote itself, which is closed, added in
  // double quotes and reopened: `a'b` becomes `'a'"'"'b'`.
  const quoted = words.map((word) => `'${word.replaceAll("'", `'"'"'`)}'`);
  return `#!/bin/sh\nexec ${quoted.join(' ')} "$@"\n`;
}

function batchLauncher(folder: string, ...files: readonly string[]): string {
  const words = files.map((file) => {
    if (file.includes('"')) throw new TypeError('The Windows agent-data launcher path is invalid.');
    // The command shell reads a batch file in the system's old code page; what it expands itself stays right.
    const relative = path.relative(folder, file);
    // On another drive the relative path is absolute, and then the full path has to stay.
    const needsExpansion = /\P{ASCII}/u.test(file) && !path.isAbsolute(relative);
    // A single `%` would start a variable in a batch file.
    const escaped = (needsExpansion ? relative : file).replaceAll('%', '%%');
    return `"${needsExpansion ? '%~dp0' : ''}${escaped}"`;
  });
  return ['@echo off', 'setlocal DisableDelayedExpansion', `${words.join(' ')} %*`, ''].join('\r\n');
}

/** An executable inside a macOS bundle needs the bundle's libraries too. */
function shellReadRoot(executable: string): string {
  // The shortest match takes the outermost bundle: `/X.app/Contents/MacOS/x` gives
  // `/X.app/Contents`.
  return /^.*?\.app\/Contents(?=\/)/.exec(executable)?.[0] ?? path.dirname(executable);
}

function compactReadRoots(roots: readonly string[]): string[] {
  // A root inside another adds nothing: `/a` and `/a/b` leave `/a`. Each root is also compared
  // with itself, so isInside has to be false for equal paths.
  return [...new Set(roots)].filter((root) => !roots.some((other) => isInside(other, root))).toSorted();
}
