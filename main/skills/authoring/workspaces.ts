import { mkdir, mkdtemp } from 'node:fs/promises';
import path from 'node:path';
import { isCanonicalPath, statWithoutLinks } from '../../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { fail } from './error.ts';

/** Private folders for archives, exported copies and edit journals. The stale-file cleanup takes what stays behind. */
export class SkillWorkspaces {
  readonly #root: string;

  constructor(root: string) {
    if (!isCanonicalPath(root) || path.dirname(root) === root) {
      fail('configuration_invalid', 'Skill workspace root must be a canonical non-root absolute path.');
    }
    this.#root = root;
  }

  /** A new, empty folder that the caller removes. */
  async create(): Promise<string> {
    await ensureRealFolder(this.#root);
    return mkdtemp(path.join(this.#root, 'skill-package-'));
  }

  async use<Value>(work: (workspace: string) => Promise<Value>): Promise<Value> {
    const workspace = await this.create();
    return work(workspace).finally(() => removeTree(workspace).catch(() => undefined));
  }

  async journalFolder(identity: string): Promise<string> {
    const folder = path.join(this.#root, `skill-authoring-${identity}`);
    await ensureRealFolder(this.#root);
    await ensureRealFolder(folder);
    return folder;
  }
}

async function ensureRealFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE }).catch(() => undefined);
  const status = await statWithoutLinks(folder).catch((cause: unknown) =>
    fail('configuration_invalid', 'Skill workspace root is unavailable.', { cause }),
  );
  if (!status) fail('configuration_invalid', 'Skill workspace root must not contain symbolic links.');
  if (!status.isDirectory()) fail('configuration_invalid', 'Skill workspace root must be a directory.');
}
