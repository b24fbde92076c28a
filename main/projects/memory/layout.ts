// Where a project's memory lies in its folder. Every member's device reads and writes the same files.
import path from 'node:path';
import type { HostSystem } from '../../../platform/ports.ts';
import { isMemoryProjectId, PROJECT_MEMORY_ROOT } from '../../contracts/agents/memory-facts.ts';
import { unhideWindowsFile } from '../markers/hidden-attribute.ts';
import { LinkFreeFolder } from './folder.ts';

/** The product's own folder at the top of a project's folder. */
export const MEMORY_ROOT = path.posix.dirname(PROJECT_MEMORY_ROOT);
export const PROJECT_MEMORY_ARCHIVE = 'archive';
export const DREAM_LOCK_FILE = 'dream.lock';

export class ProjectMemoryError extends Error {
  override readonly name = 'ProjectMemoryError';
  readonly reason: 'invalid_project' | 'invalid_fact' | 'not_found';

  constructor(reason: ProjectMemoryError['reason']) {
    super(reason);
    this.reason = reason;
  }
}

export interface MemoryProject {
  readonly id: string;
  /** The project's folder on this device. */
  readonly workspace: string;
}

/** The id of a process, whose facts all cards of one workflow template share; null for the whole project. */
export type Section = string | null;

export function isDay(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(text);
}

/** Relative to the project's folder, as agents are told it. */
export function projectMemoryFolder(projectId: string): string {
  return `${PROJECT_MEMORY_ROOT}/${checkedId(projectId)}`;
}

export function projectMemoryDirectory(workspace: string, projectId: string): LinkFreeFolder {
  return new LinkFreeFolder(workspace, projectMemoryFolder(projectId));
}

/** Relative to the memory folder. */
export function sectionPath(section: Section, ...names: string[]): string {
  return [...(section === null ? [] : ['workflows', checkedId(section)]), ...names].join('/');
}

export async function ensureProjectMemory(
  project: MemoryProject,
  platform: HostSystem,
): Promise<LinkFreeFolder> {
  const memory = projectMemoryDirectory(project.workspace, project.id);
  await memory.makeFolder('facts');
  // Sync clients on Windows pass over hidden folders.
  await unhideWindowsFile(path.join(project.workspace, MEMORY_ROOT), platform);
  return memory;
}

export async function sections(memory: LinkFreeFolder): Promise<Section[]> {
  return [null, ...(await memory.list('workflows', 'folders')).filter(isMemoryProjectId)];
}

/** The paths of a folder's Markdown files. */
export async function markdownFiles(memory: LinkFreeFolder, folder: string): Promise<string[]> {
  const names = await memory.list(folder, 'files');
  return names.filter((name) => /^[^.].*\.md$/s.test(name)).map((name) => `${folder}/${name}`);
}

export async function digestDays(memory: LinkFreeFolder): Promise<string[]> {
  return (await memory.list('digests', 'folders')).filter(isDay);
}

/** The paths of the digests of `sinceDay` and later. */
export async function digestFiles(memory: LinkFreeFolder, sinceDay: string | null): Promise<string[]> {
  const days = (await digestDays(memory)).filter((day) => sinceDay === null || day >= sinceDay);
  return (await Promise.all(days.map((day) => markdownFiles(memory, `digests/${day}`)))).flat();
}

function checkedId(id: string): string {
  if (!isMemoryProjectId(id)) throw new ProjectMemoryError('invalid_project');
  return id;
}
