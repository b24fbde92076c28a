import { lstat, mkdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { HostSystem } from '../../../platform/ports.ts';
import { PRIVATE_PROJECT_FOLDER } from '../../contracts/harness/workspaces.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { ignoreTaken, writeNewFile } from '../../support/new-file.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { hideWindowsFile } from '../markers/hidden-attribute.ts';
import { PRIVATE_PROJECT_AGENTS_MD } from './agents-text.ts';

const MAX_PRIVATE_FOLDER_SUFFIX = 99;
export const OWNER_MARKER = '.ostrel-private.json';

export async function isFolder(place: string): Promise<boolean> {
  return (await stat(place).catch(() => null))?.isDirectory() ?? false;
}

/** The first of "Private", "Private 2" and so on that is this owner's or nobody's; returns its real path. */
export async function claimFolder(
  organizationFolder: string,
  owner: string,
  platform: HostSystem,
): Promise<string> {
  await mkdir(organizationFolder, { recursive: true });
  for (let number = 1; number <= MAX_PRIVATE_FOLDER_SUFFIX; number += 1) {
    const name = number === 1 ? PRIVATE_PROJECT_FOLDER : `${PRIVATE_PROJECT_FOLDER} ${number}`;
    const candidate = path.join(organizationFolder, name);
    const isTaken = (await lstat(candidate).catch(() => null)) !== null;
    if (isTaken && !(await isFolder(candidate))) continue;
    await mkdir(candidate, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    const folder = await realpath(candidate);
    const marker = path.join(folder, OWNER_MARKER);
    // Creating it exclusively settles a race with another process, whose marker is then the one that is read.
    if ((await lstat(marker).catch(() => null)) === null) {
      await createOnce(marker, `${JSON.stringify({ version: 1, owner })}\n`);
      await hideWindowsFile(marker, platform);
    }
    if ((await readOwner(marker)) === owner) return folder;
  }
  throw new Error('Every name for a Private folder is taken.');
}

/** A file that is there stays, whatever the member made of it. */
export function seedFolderRules(folder: string): Promise<void> {
  return createOnce(path.join(folder, 'AGENTS.md'), PRIVATE_PROJECT_AGENTS_MD);
}

/** A marker that cannot be read is somebody else's. */
async function readOwner(marker: string): Promise<unknown> {
  try {
    const record: unknown = JSON.parse(await readFile(marker, 'utf8'));
    return isPlainRecord(record) && record['version'] === 1 ? record['owner'] : null;
  } catch {
    return null;
  }
}

async function createOnce(file: string, content: string): Promise<void> {
  await writeNewFile(file, Buffer.from(content)).catch(ignoreTaken);
}
