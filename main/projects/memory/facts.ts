import path from 'node:path';
import {
  frontMatterField,
  isMemoryFactName,
  MAX_MEMORY_FACT_DESCRIPTION_LENGTH,
  MEMORY_FACT_TYPES,
  type MemoryFactType,
} from '../../contracts/agents/memory-facts.ts';
import type { LinkFreeFolder } from './folder.ts';
import { PROJECT_MEMORY_ARCHIVE, ProjectMemoryError, sectionPath, type Section } from './layout.ts';

export const MEMORY_INDEX_LIMIT = 200;
/** A fact is a few sentences, but anybody with access to the folder can put a large file there. */
export const MAX_FACT_BYTES = 64 * 1024;

interface MemoryFact {
  readonly name: string;
  readonly description: string;
  readonly type: MemoryFactType;
}

interface IndexEntry extends MemoryFact {
  readonly modifiedAt: number;
  /** True for a fact of the process section. */
  readonly workflow: boolean;
}

export interface MemoryIndex {
  /** The newest first. */
  readonly entries: readonly IndexEntry[];
  readonly omitted: number;
  readonly invalid: number;
}

/** Null for an invalid file. One that is not named after its fact, such as a sync conflict copy, is invalid too. */
export function parseMemoryFact(text: string, fileName: string): MemoryFact | null {
  const name = frontMatterField(text, 'name') ?? '';
  const description = frontMatterField(text, 'description')?.trim() ?? '';
  const type = MEMORY_FACT_TYPES.find((known) => known === frontMatterField(text, 'type'));
  const isDescribed = description !== '' && description.length <= MAX_MEMORY_FACT_DESCRIPTION_LENGTH;
  const isNamed = isMemoryFactName(name) && fileName === `${name}.md`;
  return type && isDescribed && isNamed ? { name, description, type } : null;
}

export function indexLine({ type, name, description }: MemoryFact): string {
  return `- [${type}] ${name}: ${description}`;
}

/** The project's facts, and those of the process when one is named. */
export async function readMemoryIndex(memory: LinkFreeFolder, process: Section): Promise<MemoryIndex> {
  const entries: IndexEntry[] = [];
  let invalid = 0;
  for (const section of new Set([null, process])) {
    for (const name of await namesIn(memory, sectionPath(section, 'facts'))) {
      const file = await memory.read(sectionPath(section, 'facts', `${name}.md`), MAX_FACT_BYTES);
      if (file === null) continue;
      const fact = parseMemoryFact(file.text, `${name}.md`);
      if (fact) entries.push({ ...fact, modifiedAt: file.modifiedAt, workflow: section !== null });
      else invalid += 1;
    }
  }
  entries.sort((left, right) => right.modifiedAt - left.modifiedAt || left.name.localeCompare(right.name));
  const omitted = Math.max(0, entries.length - MEMORY_INDEX_LIMIT);
  return { entries: entries.slice(0, MEMORY_INDEX_LIMIT), omitted, invalid };
}

export function readRejectedFactNames(memory: LinkFreeFolder, section: Section): Promise<string[]> {
  return namesIn(memory, sectionPath(section, 'rejected'));
}

/** The fact is kept among the rejected ones, so that no consolidation brings it back. */
export async function rejectMemoryFact(
  memory: LinkFreeFolder,
  name: string,
  section: Section,
): Promise<'rejected' | 'already_removed'> {
  if (!isMemoryFactName(name)) throw new ProjectMemoryError('invalid_fact');
  const file = (folder: string) => sectionPath(section, folder, `${name}.md`);
  return (await memory.move(file('facts'), file('rejected'))) ? 'rejected' : 'already_removed';
}

/** Takes a file that a listing of a facts folder gave, whatever its name. Nothing in the archive is replaced. */
export async function archiveMemoryFact(memory: LinkFreeFolder, file: string, day: string): Promise<void> {
  const archive = path.posix.join(file, '../..', PROJECT_MEMORY_ARCHIVE, day);
  const name = path.posix.basename(file, '.md');
  const taken = new Set(await namesIn(memory, archive));
  let free = name;
  for (let number = 2; taken.has(free); number += 1) free = `${name}-${number}`;
  await memory.move(file, `${archive}/${free}.md`);
}

async function namesIn(memory: LinkFreeFolder, folder: string): Promise<string[]> {
  const files = await memory.list(folder, 'files');
  return files.filter((name) => name.endsWith('.md')).map((name) => name.slice(0, -'.md'.length));
}
