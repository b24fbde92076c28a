// The journal is written before a repair places its candidate and removed last, so it outlives every other leftover.
import { rename } from 'node:fs/promises';
import path from 'node:path';
import { parseJson } from '../../contracts/values/json.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { writeNewFile } from '../../support/new-file.ts';
import { readUnsharedFile } from '../../support/steady-file.ts';
import { isSameSkillJson } from '../package/manifest.ts';
import { defer, fail } from './failure.ts';
import { installedGenerations, JOURNAL_NAME, subfolders, type SkillPlaces } from './layout.ts';
import type { AdmittedRequest } from './request.ts';

const MAX_JOURNAL_BYTES = 2048;
const MAX_JOURNALS = 4;

function journalValue({ revision, packageHash, manifestHash, slug }: AdmittedRequest) {
  return { schemaVersion: 1, revision, packageHash, manifestHash, slug };
}

/** False when there is none. Rejects when the file is anything but this request's journal. */
export async function readRepairJournal(
  { journal }: SkillPlaces,
  request: AdmittedRequest,
): Promise<boolean> {
  if (!(await lstatIfPresent(journal))) return false;
  const bytes = await readUnsharedFile(journal, MAX_JOURNAL_BYTES).catch(() => null);
  const isOwn = bytes !== null && isSameSkillJson(parseJson(bytes.toString()), journalValue(request));
  return isOwn || fail('storage_configuration_invalid');
}

/** Callers take turns, or two of them could both pass the count. */
export async function reserveRepairJournal(
  { root, journal }: SkillPlaces,
  request: AdmittedRequest,
  temporaryFolder: string,
): Promise<void> {
  request.signal.throwIfAborted();
  if ((await countRepairJournals(root)) >= MAX_JOURNALS) {
    defer('deferred_budget', { stage: 'promote', origin: 'candidate' });
  }
  const draft = path.join(temporaryFolder, JOURNAL_NAME);
  await writeNewFile(draft, Buffer.from(JSON.stringify(journalValue(request))));
  await rename(draft, journal);
}

async function countRepairJournals(root: string): Promise<number> {
  let count = 0;
  for (const branch of await subfolders(root, isUuidShaped)) {
    for (const { folder } of await installedGenerations(branch)) {
      if (await lstatIfPresent(path.join(folder, JOURNAL_NAME))) count += 1;
    }
  }
  return count;
}
