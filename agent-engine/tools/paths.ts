// Paths are taken exactly as the tool policy reads them: against the working folder, with no "~" and no wildcards.
import type { Stats } from 'node:fs';
import { readlink, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import type { ToolContext } from '../../main/contracts/engine/tool.ts';
import { isInside } from '../../main/support/contained-path.ts';
import { assertJudged } from '../../main/support/exact-path.ts';
import { isPathMissing } from '../../main/support/missing-file.ts';

export async function statOf(file: string): Promise<Stats | undefined> {
  try {
    return await stat(file);
  } catch (error) {
    if (isPathMissing(error)) return undefined;
    throw error;
  }
}

/** Where the path leads, also when its end does not exist yet or is a link to nothing. */
export async function realTarget(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (error) {
    if (!isPathMissing(error) || path.dirname(file) === file) throw error;
  }
  const parent = await realTarget(path.dirname(file));
  const link = await readlink(file).catch(() => undefined);
  if (link === undefined) return path.join(parent, path.basename(file));
  // Not normalised: a ".." in the link counts from where the links before it lead.
  return realTarget(path.isAbsolute(link) ? link : `${parent}${path.sep}${link}`);
}

/** Where the path leads now. A program may have changed a link in it since the call was judged. */
export async function judgedTarget(file: string, { files }: ToolContext): Promise<string> {
  const real = await realTarget(file);
  assertJudged(file, real, files);
  return real;
}

/** Asks before a tool leaves the working folder, or a folder that is always open to it. Returns the real path. */
export async function requireReach(file: string, context: ToolContext, alsoOpen?: string): Promise<string> {
  const real = await realTarget(file);
  for (const folder of alsoOpen ? [context.directory, alsoOpen] : [context.directory]) {
    const root = await realTarget(folder);
    if (real === root || isInside(root, real)) return real;
  }
  const always = [path.join(path.dirname(real), '*')];
  await context.ask({ permission: 'external_directory', patterns: [real], always, metadata: { path: real } });
  return real;
}

/** How the chat names a file. No tool takes such a path. */
export function shortPath(file: string, { directory }: ToolContext): string {
  if (file === directory) return path.basename(file);
  if (isInside(directory, file)) return path.relative(directory, file);
  const home = process.env['HOME'];
  return home && isInside(home, file) ? path.join('~', path.relative(home, file)) : file;
}
