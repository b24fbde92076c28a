// The memory agent edits a private copy. Its changes reach the shared memory only where nobody else made one meanwhile.
import path from 'node:path';
import { redactCredentialLikeValues } from '../../contracts/safety/credentials.ts';
import { sha256 } from '../../support/digest.ts';
import { archiveMemoryFact, MAX_FACT_BYTES, parseMemoryFact, readRejectedFactNames } from './facts.ts';
import type { LinkFreeFolder } from './folder.ts';
import { digestFiles, markdownFiles, sectionPath, sections } from './layout.ts';
import { DREAM_DELETE_MARK } from './prompts.ts';

const MAX_DIGEST_BYTES = 1024 * 1024;

interface DreamSnapshot {
  /** The digest of each copied fact, by its path. */
  readonly facts: ReadonlyMap<string, string>;
  /**
   * Paths of the copied digests, in the order in which they were copied.
   */
  readonly digests: readonly string[];
}

/**
 * A shared template of zeros: copy it before counting, as `applyDream` does.
 */
export const NO_CHANGES = { added: 0, updated: 0, archived: 0, skipped: 0, invalid: 0 };
export type DreamCounts = typeof NO_CHANGES;

/**
 * Fills the copy with facts, rejected facts and the digests chosen by `sinceDay`, and notes what
 * each fact looked like. Those notes are the common base against which `applyDream` later compares
 * both the copy and the shared memory.
 */
export async function prepareDreamSnapshot(
  memory: LinkFreeFolder,
  copy: LinkFreeFolder,
  sinceDay: string | null,
): Promise<DreamSnapshot> {
  const facts = new Map<string, string>();
  for (const section of await sections(memory)) {
    for (const kind of ['facts', 'rejected']) {
      const folder = sectionPath(section, kind);
      await copy.makeFolder(folder);
      for (const file of await markdownFiles(memory, folder)) {
        const found = await memory.read(file, MAX_FACT_BYTES);
        // The agent could only rewrite the part that it saw, so an oversized file is left alone.
        if (!found?.isWhole) continue;
        await copy.write(file, found.bytes);
        // Rejected facts are there for reading. They get no entry, and `applyDream` never writes
        // them back.
        if (kind === 'facts') facts.set(file, sha256(found.bytes));
      }
    }
  }
  const digests: string[] = [];
  for (const file of await digestFiles(memory, sinceDay)) {
    const found = await memory.read(file, MAX_DIGEST_BYTES);
    if (found === null) continue;
    // A digest may be cut at the limit, unlike a fact, because it is never written back.
    await copy.write(file, found.bytes);
    digests.push(file);
  }
  return { facts, digests };
}

/**
 * Compares three states of each fact: the snapshot, the agent's copy and the shared memory. With
 * three facts, one edited, one removed and one left as it was, and no change by others, the result
 * is one updated and one archived.
 */
export async function applyDream(
  memory: LinkFreeFolder,
  copy: LinkFreeFolder,
  { facts }: DreamSnapshot,
  today: string,
): Promise<DreamCounts> {
  const counts = { ...NO_CHANGES };
  // Starts with every copied fact and loses those still present in the copy. What remains was
  // removed or holds the delete mark.
  const deleted = new Set(facts.keys());
  const isUntouched = async (file: string) => {
    const live = await memory.read(file, MAX_FACT_BYTES);
    // A new file is untouched as long as nobody created one at its path; a known one must still
    // have the bytes of the snapshot.
    return live === null ? !facts.has(file) : live.isWhole && sha256(live.bytes) === facts.get(file);
  };
  for (const section of await sections(copy)) {
    const rejected = await readRejectedFactNames(memory, section);
    for (const file of await markdownFiles(copy, sectionPath(section, 'facts'))) {
      const edited = await copy.read(file, MAX_FACT_BYTES);
      if (edited === null || edited.text.trim() === DREAM_DELETE_MARK) continue;
      // Done before the content is judged, so that an edit which fails to parse counts as invalid
      // and does not archive the fact.
      deleted.delete(file);
      const fact = edited.isWhole ? parseMemoryFact(edited.text, path.posix.basename(file)) : null;
      const isNew = !facts.has(file);
      if (fact === null) counts.invalid += 1;
      else if (sha256(edited.bytes) === facts.get(file)) continue;
      else if ((isNew && rejected.includes(fact.name)) || !(await isUntouched(file))) counts.skipped += 1;
      else {
        await memory.write(file, redactCredentialLikeValues(edited.text));
        counts[isNew ? 'added' : 'updated'] += 1;
      }
    }
  }
  for (const file of deleted) {
    // A fact that somebody changed after the snapshot is kept and counted as skipped, even though
    // the agent removed it.
    const mayArchive = await isUntouched(file);
    if (mayArchive) await archiveMemoryFact(memory, file, today);
    counts[mayArchive ? 'archived' : 'skipped'] += 1;
  }
  return counts;
}
