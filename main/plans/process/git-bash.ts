/*
 * Finds Git Bash on Windows by trying places in order: the explicit setting, the usual install
 * folders, then the entries of PATH. The places come from a generator, so a later one is worked
 * out only after the earlier ones have failed. A candidate must pass a test of its path before the
 * disk is asked.
 */
import { lstat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { environmentValue, type Environment } from './environment.ts';

const GIT_PATH_ENTRY = /[\\/]git[\\/](cmd|bin|mingw64[\\/]bin)[\\/]?$/i;
/** A bash.exe in these starts a Linux distribution. */
const REFUSED_FOLDERS = ['windowsapps', 'system32', 'sysnative'];

export async function findGitBash(ambient: Environment, isFile = isPlainFile): Promise<string | undefined> {
  for (const candidate of candidates(ambient)) {
    if (candidate && isGitBashPath(candidate) && (await isFile(candidate))) return candidate;
  }
  return undefined;
}

function isGitBashPath(file: string): boolean {
  const parts = file.toLowerCase().split(/[\\/]+/);
  return (
    win32.isAbsolute(file) &&
    ['bash.exe', 'sh.exe'].includes(parts.at(-1) ?? '') &&
    !parts.some((part) => REFUSED_FOLDERS.includes(part))
  );
}

function* candidates(ambient: Environment): Iterable<string | undefined> {
  const value = (name: string) => environmentValue(ambient, name);
  const bashBelow = (folder: string | undefined, ...way: string[]) =>
    folder && win32.join(folder, ...way, 'bin', 'bash.exe');
  yield value('CLAUDE_CODE_GIT_BASH_PATH');
  for (const name of ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'PROGRAMW6432'])
    yield bashBelow(value(name), 'Git');
  yield bashBelow(value('LOCALAPPDATA'), 'Programs', 'Git');
  for (const entry of value('PATH')?.split(';') ?? []) {
    const below = GIT_PATH_ENTRY.exec(entry)?.[1];
    if (below === undefined) continue;
    // From D:\Tools\Git\cmd this gives D:\Tools\Git\bin\bash.exe.
    yield bashBelow(entry, '..');
    // From Git\mingw64\bin one step up only reaches mingw64, so a second one is needed to get to
    // Git\bin.
    if (/^mingw64/i.test(below)) yield bashBelow(entry, '..', '..');
  }
}

/**
 * A link does not count, since lstat describes the link itself, and a path that cannot be read
 * counts as absent.
 */
function isPlainFile(file: string): Promise<boolean> {
  return lstat(file).then(
    (facts) => facts.isFile(),
    () => false,
  );
}
