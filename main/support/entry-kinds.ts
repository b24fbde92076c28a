import { lstat, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathMissing } from './missing-file.ts';

/** So few are asked for one by one, since their folder may hold thousands. */
const MAX_SINGLE = 3;

type EntryKind = 'missing' | 'unreachable' | 'folder' | 'link' | 'other';

interface Entry {
  readonly kind: EntryKind;
  /** Its real folder with its own name, whatever a link there leads to. */
  readonly place: string;
}

interface Facts {
  isDirectory(): boolean;
  isSymbolicLink(): boolean;
}

/** What stands at many places, with few calls: every command waits for this. */
export async function entriesAt(places: Iterable<string>): Promise<Map<string, Entry>> {
  const folders = Map.groupBy(new Set(places), (place) => path.dirname(place));
  const found = new Map<string, Entry>();
  await Promise.all(
    Array.from(folders, async ([folder, inside]) => {
      const [real, kindOf] = await Promise.all([
        realpath(folder).catch(() => folder),
        inside.length > MAX_SINGLE ? listed(folder) : undefined,
      ]);
      for (const place of inside) {
        const name = path.basename(place);
        const kind = kindOf ? kindOf(name) : await lstat(place).then(kindOfFacts, kindOfFailure);
        found.set(place, { kind, place: path.join(real, name) });
      }
    }),
  );
  return found;
}

/** Undefined for a folder that cannot be listed. */
async function listed(folder: string): Promise<((name: string) => EntryKind) | undefined> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
  if (!entries) return undefined;
  const byName = new Map(entries.map((entry) => [entry.name, entry]));
  return (name) => {
    const entry = byName.get(name);
    return entry ? kindOfFacts(entry) : 'missing';
  };
}

function kindOfFailure(error: unknown): EntryKind {
  return isPathMissing(error) ? 'missing' : 'unreachable';
}

function kindOfFacts(facts: Facts): EntryKind {
  if (facts.isSymbolicLink()) return 'link';
  return facts.isDirectory() ? 'folder' : 'other';
}
