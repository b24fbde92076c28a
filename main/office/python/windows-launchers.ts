// On Windows a chat's environment is linked together from launchers that its base keeps ready.
import { randomUUID } from 'node:crypto';
import { copyFile, link, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { sha256 } from '../../support/digest.ts';
import { isTaken } from '../../support/new-file.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { writeActivationScripts } from './activation-scripts.ts';
import { portableConfigLines } from './environment.ts';
import { exists, namesIn, readIfPresent } from './files.ts';
import { LAUNCHERS_TIMEOUT_MS } from './office-packages.ts';
import { CONFIG_NAME, LAUNCHER_FOLDER_NAME, type EnvironmentPaths } from './paths.ts';
import { MAKE_LAUNCHERS, snippetCommand } from './snippets.ts';
import { runProcessTree, type Build } from './steps.ts';

const MANIFEST_NAME = 'ostrel-launchers.json';

export const launcherFolder = (base: EnvironmentPaths) => path.join(base.environment, LAUNCHER_FOLDER_NAME);

/** Creates the base's launcher set, or brings it back to its manifest. */
export async function chatLaunchers(build: Build, base: EnvironmentPaths): Promise<void> {
  const folder = launcherFolder(base);
  // The set is built beside its final place, so that a single rename makes it visible as a whole.
  // The random part keeps two processes from building in the same folder.
  const fresh = `${folder}-${randomUUID()}.tmp`;
  try {
    if (await exists(folder)) return await repairLaunchers(build, base, fresh);
    await writeLaunchers(build, base, fresh);
    await rename(fresh, folder).catch(async (error: unknown) => {
      // Another process may have put its set in place first.
      if (!(await exists(folder))) throw error;
    });
  } finally {
    // After a repair, a failure or a lost race the temporary set is still there; after a
    // successful rename nothing is left under this name.
    await removeTree(fresh);
  }
}

async function writeLaunchers(build: Build, base: EnvironmentPaths, target: string): Promise<void> {
  await mkdir(target, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  const copies = { 'python.exe': 'python.exe', 'python3.exe': 'python.exe', 'pythonw.exe': 'pythonw.exe' };
  // By content: a copy would inherit the read-only mode of the base's files, and could not be repaired in place.
  for (const [name, source] of Object.entries(copies))
    await writeFile(path.join(target, name), await readFile(path.join(base.bin, source)));
  const command = snippetCommand(base.interpreter, MAKE_LAUNCHERS, base.sitePackages, target);
  await runProcessTree(build, command, LAUNCHERS_TIMEOUT_MS);
  // The manifest comes last, because it records the digests of whatever is in the folder at that
  // moment, including what the script has just made.
  await writeManifest(target);
}

async function repairLaunchers(build: Build, base: EnvironmentPaths, fresh: string): Promise<void> {
  const folder = launcherFolder(base);
  const manifest = fieldsOf(parseJson((await readIfPresent(path.join(folder, MANIFEST_NAME))) ?? ''));
  const present = await digestsOf(folder);
  // Looks at the names from both sides, so files that were changed, lost or added all count. With
  // a manifest of a=1, b=2 and a folder of a=1, b=3, c=4, the broken names are b and c.
  const broken = Object.keys({ ...manifest, ...present }).filter(
    // Agents can write the manifest, so a name in it is no path.
    (name) => name === path.basename(name) && manifest[name] !== present[name],
  );
  if (broken.length === 0) return;
  // Even one broken file calls for a complete new set, which then serves as the source for the
  // repair and shows which names belong.
  await writeLaunchers(build, base, fresh);
  const known = await launcherNames(fresh);
  for (const name of broken) {
    const file = path.join(folder, name);
    // In place, so that the chats' hard links see the new content.
    if (known.includes(name)) await writeFile(file, await readFile(path.join(fresh, name)));
    else await rm(file, { force: true });
  }
  // The repaired files may differ in content from the earlier ones, so the digests are taken anew;
  // otherwise the next check would find them broken again.
  await writeManifest(folder);
}

/**
 * The manifest is left out because it cannot hold its own digest. This also keeps it from being
 * linked into a chat's environment.
 */
const launcherNames = async (folder: string) =>
  (await namesIn(folder)).filter((name) => name !== MANIFEST_NAME);

async function digestsOf(folder: string): Promise<Record<string, string>> {
  const digestOf = async (name: string) => [name, sha256(await readFile(path.join(folder, name)))] as const;
  return Object.fromEntries(await Promise.all((await launcherNames(folder)).map(digestOf)));
}

async function writeManifest(folder: string): Promise<void> {
  await replacePrivateFile(path.join(folder, MANIFEST_NAME), JSON.stringify(await digestsOf(folder)));
}

/**
 * Fills a chat's environment from its base without starting a program of its own. The base's
 * launcher set should be ready beforehand, since its file names decide what appears in the chat's
 * `Scripts` folder.
 */
export async function linkWindowsEnvironment(
  chat: EnvironmentPaths,
  base: EnvironmentPaths,
  python: string,
): Promise<void> {
  // Read before anything is created, so a base without its configuration fails here and leaves no
  // new folders in the chat.
  const config = await readFile(path.join(base.environment, CONFIG_NAME), 'utf8');
  for (const folder of [chat.bin, chat.sitePackages])
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  await replacePrivateFile(path.join(chat.environment, CONFIG_NAME), portableConfigLines(config).join('\n'));
  for (const name of await launcherNames(launcherFolder(base))) {
    const [source, target] = [path.join(launcherFolder(base), name), path.join(chat.bin, name)];
    await link(source, target).catch(async (error: unknown) => {
      // A name that is already taken stays as it is. Other failures, such as a base on another
      // volume, fall back to a copy, which works alike but does not receive later repairs made in
      // place.
      if (!isTaken(error)) await copyFile(source, target);
    });
  }
  await writeActivationScripts(chat, python);
}
