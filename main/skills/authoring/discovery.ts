/*
 * Searches known root folders, or one folder that the member picks, for skill folders and hands
 * the window a sorted list with random ids. A search walks each root depth first under shared
 * limits and turns a folder with a skill document into a finding, even when the document is
 * broken. The service keeps the last findings by folder for one scope, so a later call can turn an
 * id back into its folder. A version counter lets a newer search or a change of scope stop an
 * older one.
 */
import { randomUUID } from 'node:crypto';
import { lstat, opendir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { normalizeScope, scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { LocalSkillDiscovery } from '../../contracts/product-api/library/skill-discovery.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { NoPlainFileError, readUnsharedFile } from '../../support/steady-file.ts';
import { parseSkillDocument } from '../package/document.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS } from '../package/limits.ts';
import { SKILL_DOCUMENT } from '../package/model.ts';
import { chosenPath, type SkillDialog } from './chooser.ts';
import { fail, SEARCH_AGAIN } from './error.ts';

/**
 * Counted over all roots of one search together, files included, not per root or per folder.
 */
const MAX_ENTRIES = 5000;
const MAX_SKILLS = 500;
const MAX_DEPTH = 8;
const MAX_DOCUMENT_BYTES = 512 * 1024;
const SKIPPED_FOLDERS = new Set(['node_modules', '.git', '.venv', 'venv', 'dist', 'build', 'vendor']);

interface SkillRoot {
  readonly directory: string;
  readonly label: string;
}

type Candidate = LocalSkillDiscovery['skills'][number];
type Finding = Omit<Candidate, 'id'>;

/** Where other agent tools keep their skills. */
export function computerSkillRoots(home: string, configurationFolder: string | undefined): SkillRoot[] {
  // A configured folder may be relative and is then resolved against the working directory.
  const configuration = configurationFolder ? path.resolve(configurationFolder) : path.join(home, '.config');
  const roots = [
    [home, '.codex', 'Codex'],
    [home, '.claude', 'Claude'],
    [home, '.agents', 'Agents'],
    [home, '.cursor', 'Cursor'],
    [home, '.opencode', 'OpenCode'],
    [configuration, 'opencode', 'OpenCode'],
    [configuration, 'ostrel', 'Ostrel'],
  ] as const;
  return roots.map(([base, folder, label]) => ({ directory: path.resolve(base, folder, 'skills'), label }));
}

/** Finds skill folders on this computer. The window knows them by ids, and never names a path. */
export class LocalSkillDiscoveryService {
  readonly #roots: readonly SkillRoot[];
  readonly #dialog: SkillDialog;
  #scope: LocalDataScope | null = null;
  /**
   * Raised by every search and every change of scope. A search remembers its own number and gives
   * up once the two differ.
   */
  #version = 0;
  /** By folder. */
  #selections = new Map<string, Candidate>();

  constructor({ roots, dialog }: { readonly roots: readonly SkillRoot[]; readonly dialog: SkillDialog }) {
    this.#roots = roots;
    this.#dialog = dialog;
  }

  async discover(scope: LocalDataScope, chooseDirectory: boolean): Promise<LocalSkillDiscovery> {
    this.#adopt(scope);
    // Taken before the dialog opens, so an older search that is still walking fails at its next
    // check.
    const version = (this.#version += 1);
    const assertNewest = () => {
      if (version !== this.#version) fail('input_invalid', SEARCH_AGAIN);
    };
    const roots = chooseDirectory ? await this.#chooseRoot() : this.#roots;
    // Cancelling leaves the earlier selections in place, so ids from the previous search still
    // resolve.
    if (!roots) return { skills: [], cancelled: true, truncated: false };
    const { found, truncated } = await search(roots, assertNewest);
    // Needed after the walk too, since a newer call may have come during its last reads. Nothing
    // below awaits, so the selections cannot be replaced by an outdated search.
    assertNewest();

    // A folder found again keeps its id, so an id the window already holds outlives a repeated
    // search. The lookup reads the old map, which is replaced once the new one is complete.
    const idOf = (folder: string) => this.#selections.get(folder)?.id ?? randomUUID();
    this.#selections = new Map(
      [...found].map(([folder, finding]) => [folder, { id: idOf(folder), ...finding }]),
    );
    const skills = [...this.#selections.values()].toSorted(
      (left, right) => left.name.localeCompare(right.name) || left.location.localeCompare(right.location),
    );
    return { skills, cancelled: false, truncated };
  }

  /** The folder behind an id of the last search. */
  resolve(scope: LocalDataScope, selectionId: string): string {
    this.#adopt(scope);
    // A skill with a problem is listed for the member to see, but its id does not resolve.
    const selected = [...this.#selections].find(
      ([, { id, problem }]) => id === selectionId && problem === null,
    );
    return selected?.[0] ?? fail('input_invalid', SEARCH_AGAIN);
  }

  /**
   * A different scope drops the selections and outdates running searches, so an id found under one
   * scope is refused under another.
   */
  #adopt(scope: LocalDataScope): void {
    if (scopesEqual(scope, this.#scope)) return;
    this.#scope = normalizeScope(scope);
    this.#selections = new Map();
    this.#version += 1;
  }

  async #chooseRoot(): Promise<SkillRoot[] | null> {
    const { findSkillsTitle: title, findSkillsButton: buttonLabel } = this.#dialog.text();
    const properties = ['openDirectory', 'dontAddToRecent'] as const;
    const answer = await this.#dialog.showOpenDialog({ title, buttonLabel, properties });
    if (answer.canceled) return null;
    const directory = chosenPath(answer) ?? fail('input_invalid', SEARCH_AGAIN);
    return [{ directory, label: path.basename(directory) }];
  }
}

async function search(roots: readonly SkillRoot[], assertNewest: () => void) {
  const found = new Map<string, Finding>();
  const visited = new Set<string>();
  let entries = 0;
  let truncated = false;

  async function visit(root: SkillRoot, folder: string, depth: number): Promise<void> {
    assertNewest();
    // Shared by all roots, so a folder reached from two of them is reported once, under the label
    // of the first.
    if (visited.has(folder)) return;
    visited.add(folder);
    // The real path must equal the path walked, so a folder that is a link or lies behind one is
    // left out.
    if (!(await isRealFolder(folder))) return;
    const finding = await examine(root, folder);
    // A skill folder ends the descent: skills nested inside it are not looked for.
    if (finding) return void found.set(folder, finding);
    // The root has depth 0, so a folder at depth 8 is still examined but its children are not. The
    // result counts as truncated even if it has none.
    if (depth >= MAX_DEPTH) return void (truncated = true);
    // A folder that cannot be opened counts as empty instead of ending the whole search.
    for await (const child of await opendir(folder).catch(() => [])) {
      entries += 1;
      // This return leaves just the current folder. The counts stay at their limits, so each
      // parent loop stops at its own next entry.
      if (entries > MAX_ENTRIES || found.size >= MAX_SKILLS) return void (truncated = true);
      if (!child.isDirectory() || SKIPPED_FOLDERS.has(child.name)) continue;
      await visit(root, path.join(folder, child.name), depth + 1);
    }
  }

  for (const root of roots) {
    // With exactly 5000 entries counted, the first entry of the next root would be one too many,
    // so that root is not opened at all.
    if (entries >= MAX_ENTRIES || found.size >= MAX_SKILLS) truncated = true;
    else await visit(root, root.directory, 0);
  }
  return { found, truncated };
}

async function isRealFolder(folder: string): Promise<boolean> {
  try {
    return (await realpath(folder)) === folder && (await lstat(folder)).isDirectory();
  } catch {
    return false;
  }
}

/** Null for a folder without SKILL.md. */
async function examine(root: SkillRoot, folder: string): Promise<Finding | null> {
  const file = path.join(folder, SKILL_DOCUMENT);
  if (!(await lstat(file).catch(() => null))) return null;
  const folderName = path.basename(folder);
  // A document that could not be read or parsed yields just a problem, and the folder name then
  // stands in for the name.
  const { name = folderName, description = '', problem } = await readDocument(file, folderName);
  // For the root itself the relative path is empty, so the folder name is used. A folder
  // "team/review" below the Claude root is shown as "Claude · team/review".
  const place = path.relative(root.directory, folder).replaceAll(path.sep, '/') || folderName;
  return {
    name: shown(name, 256),
    description: shown(description, 1024),
    location: shown(`${root.label} · ${place}`, 1024),
    problem: problem === undefined ? null : shown(problem, 2048),
  };
}

async function readDocument(
  file: string,
  folderName: string,
): Promise<{ name?: string; description?: string; problem?: string }> {
  try {
    const bytes = await readUnsharedFile(file, MAX_DOCUMENT_BYTES);
    if (!bytes) return { problem: 'SKILL.md exceeds the discovery size limit.' };
    const parsed = parseSkillDocument(bytes, folderName, NATIVE_SKILL_PACKAGE_LIMITS);
    return parsed.ok
      ? parsed.document.frontmatter
      : { problem: parsed.diagnostics[0]?.message ?? 'Invalid SKILL.md.' };
  } catch (error) {
    // Read failures become a problem text on this one finding, so a single bad file does not stop
    // the search.
    const isLinked = error instanceof NoPlainFileError;
    return {
      problem: isLinked ? 'SKILL.md must be a regular file without links.' : 'SKILL.md could not be read.',
    };
  }
}

/**
 * Control characters, line breaks included, become spaces one for one before the cut, so the text
 * stays on one line.
 */
function shown(text: string, maxLength: number): string {
  return cutWhole(text.replaceAll(/[\0-\x1f\x7f]/g, ' '), maxLength);
}
