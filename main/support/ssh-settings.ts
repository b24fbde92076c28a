import { copyFile, mkdir, readdir, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { sha256 } from './digest.ts';
import { PRIVATE_FOLDER_MODE } from './private-file.ts';

const SETTINGS = '/etc/ssh/ssh_config';
const INCLUDE = /^[ \t]*include(?:[ \t]*=[ \t]*|[ \t]+)(.+)$/gim;
/** As deep as SSH itself goes. */
const MAX_DEPTH = 16;

/**
 * In a namespace root's files belong to nobody, and SSH refuses included settings that do. It accepts copies of the
 * member's, which these words for the sandbox lay over them.
 */
export async function sshSettings(copies: string): Promise<readonly string[]> {
  if (process.getuid?.() === 0) return [];
  const files = await includedSettings(SETTINGS);
  if (files.length === 0) return [];
  await mkdir(copies, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  const words = files.map(async (file) => {
    const copy = path.join(copies, sha256(file).slice(0, 32));
    await copyFile(file, copy);
    return ['--ro-bind', copy, file];
  });
  return (await Promise.all(words.map((one) => one.catch(() => [])))).flat();
}

/** The real paths of all files that the settings include, directly or by way of others. */
export async function includedSettings(settings: string): Promise<readonly string[]> {
  const found = new Set<string>();
  const follow = async (file: string, depth: number): Promise<void> => {
    const text = await readFile(file, 'utf8').catch(() => '');
    for (const [, names = ''] of text.matchAll(INCLUDE)) {
      for (const [, quoted, plain] of names.matchAll(/"([^"]*)"|([^\s"]+)/g)) {
        const pattern = path.resolve(path.dirname(settings), quoted ?? plain ?? '');
        for (const match of await matches(pattern)) {
          if (found.has(match) || depth === MAX_DEPTH) continue;
          found.add(match);
          await follow(match, depth + 1);
        }
      }
    }
  };
  await follow(settings, 0);
  return [...found];
}

/** Only names of files have wildcards in practice. */
async function matches(pattern: string): Promise<readonly string[]> {
  const [folder, name] = [path.dirname(pattern), path.basename(pattern)];
  const rule = name
    .replace(/[.+^${}()|\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.');
  const names = /[*?]/.test(name)
    ? (await readdir(folder).catch(() => [])).filter((one) => new RegExp(`^(?!\\.)${rule}$`).test(one))
    : [name];
  const real = names.map((one) => realpath(path.join(folder, one)).catch(() => undefined));
  return (await Promise.all(real)).filter((one) => one !== undefined);
}
