import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isCanonicalPath, lstatIfPresent, pathSteps } from '../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../support/private-file.ts';
import { DESKTOP_SKILL_PACKAGE_LIMITS as LIMITS } from './package/limits.ts';
import { sourceOfFiles, type ValidatedSkillPackage } from './package/model.ts';
import { readSkillPackageDirectory } from './package/read-folder.ts';
import { validateSkillPackage } from './package/validate.ts';
import { materializeSkillPackage } from './package/write-folder.ts';

type Packages = ReadonlyMap<string, { readonly files: Readonly<Record<string, string>> }>;

/** Writes each package once for each content, and returns the folders by name. One that fails is left out. */
export async function prepareBuiltinSkillPackages(
  packages: Packages,
  skillsRoot: string,
  signal: AbortSignal,
): Promise<Record<string, string>> {
  if (!isCanonicalPath(skillsRoot)) throw new Error('Built-in skill root must be a canonical absolute path.');
  const prepared = [...packages].map(async ([name, { files }]) => {
    const entries = Object.entries(files).map(([file, text]) => ({ path: file, content: Buffer.from(text) }));
    const checked = validateSkillPackage(sourceOfFiles(name, entries), LIMITS);
    if (!checked.ok) return [];
    const version = path.join(skillsRoot, 'builtin', checked.package.packageHash);
    // A damaged copy is never rewritten: a running chat may be reading it.
    for (const destination of [path.join(version, name), path.join(version, 'recovery', name)]) {
      if (await installs(checked.package, destination, signal).catch(() => false))
        return [[name, destination]];
    }
    return [];
  });
  const folders = Object.fromEntries((await Promise.all(prepared)).flat());
  signal.throwIfAborted();
  return folders;
}

async function installs(skill: ValidatedSkillPackage, destination: string, signal: AbortSignal) {
  for (const folder of pathSteps(path.dirname(destination))) {
    // Another package may be making the same folder; what stands there afterwards is what counts.
    if (!(await lstatIfPresent(folder))) await mkdir(folder, PRIVATE_FOLDER_MODE).catch(() => undefined);
    if (!(await lstat(folder)).isDirectory()) return false;
  }
  if (!(await lstatIfPresent(destination)))
    await materializeSkillPackage({ destination, limits: LIMITS, package: skill, signal }).catch(
      () => undefined,
    );
  const installed = validateSkillPackage(
    await readSkillPackageDirectory(destination, LIMITS, signal),
    LIMITS,
  );
  return installed.ok && installed.package.packageHash === skill.packageHash;
}
