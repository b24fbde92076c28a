// What the devices of a project's members tell each other about its consolidation, through the folder.
import { z } from 'zod';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { timestamp } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';
import type { LinkFreeFolder } from './folder.ts';
import { digestDays, digestFiles, DREAM_LOCK_FILE, markdownFiles, sectionPath, sections } from './layout.ts';

const DREAM_STATE_FILE = 'dream-state.json';
const MAX_RECORD_BYTES = 4096;
/** A time further ahead was written by a clock that was wrong, and would stop the memory of the whole team until then. */
const MAX_LEAD_MS = DAY_MS;

export const EMPTY_MEMORY_FINGERPRINT = sha256('');

/**
 * A time that Date.parse can't read fails here, so the callers never calculate with NaN.
 */
const DreamStateSchema = z.object({
  lastDreamAt: z.string().refine((text) => !Number.isNaN(Date.parse(text))),
  fingerprint: z.string(),
});
type DreamState = z.infer<typeof DreamStateSchema>;

/**
 * Null for a state that is absent, malformed or more than a day ahead. At 10:00 on 2 May, a state
 * of 09:00 on 3 May still counts, and one of 1 July does not.
 */
export async function readDreamState(memory: LinkFreeFolder, now: number): Promise<DreamState | null> {
  const state = DreamStateSchema.safeParse(await readRecord(memory, DREAM_STATE_FILE)).data;
  return state && Date.parse(state.lastDreamAt) <= now + MAX_LEAD_MS ? state : null;
}

export function writeDreamState(memory: LinkFreeFolder, state: DreamState): Promise<void> {
  return memory.write(DREAM_STATE_FILE, `${JSON.stringify(state, null, 2)}\n`);
}

/** Changes whenever a fact, a rejected fact or a digest does. */
export async function memoryFingerprint(memory: LinkFreeFolder): Promise<string> {
  const files = [
    ...(await sectionFiles(memory, ['facts', 'rejected'])),
    ...(await digestFiles(memory, null)),
  ];
  const lines: string[] = [];
  for (const file of files) {
    // A file that vanishes between the listing and this call is left out and does not fail the
    // whole fingerprint.
    const found = await memory.status(file).catch(() => null);
    // Path, size and modification time stand for the text, which is not read. Saving the same text
    // again therefore counts as a change.
    if (found) lines.push(`${file}:${found.size}:${found.mtimeMs}`);
  }
  return sha256(lines.join('\n'));
}

/**
 * Either facts or digests are enough. Rejected facts alone give a run nothing to work on.
 */
export async function hasDreamInput(memory: LinkFreeFolder, sinceDay: string | null): Promise<boolean> {
  return (
    (await sectionFiles(memory, ['facts'])).length > 0 || (await digestFiles(memory, sinceDay)).length > 0
  );
}

export async function removeEmptyMemory(memory: LinkFreeFolder): Promise<void> {
  // The state file has to go first, because a folder that still holds it would not be empty.
  await memory.remove(DREAM_STATE_FILE);
  await memory.removeWhileEmpty('facts');
}

export async function pruneDigests(memory: LinkFreeFolder, oldestDayKept: string): Promise<void> {
  // Days compare as text in year, month, day order, and the oldest day kept stays itself.
  for (const day of await digestDays(memory)) if (day < oldestDayKept) await memory.remove(`digests/${day}`);
}

/** Advisory: two devices that claim at the same moment both succeed, so the caller looks again after a while. */
export async function claimDreamLock(
  memory: LinkFreeFolder,
  runId: string,
  now: number,
  lifetimeMs: number,
): Promise<boolean> {
  const { runId: holder, expiresAt } = fieldsOf(await readRecord(memory, DREAM_LOCK_FILE));
  const heldMs = typeof expiresAt === 'string' ? Date.parse(expiresAt) - now : 0;
  // The holder may renew its own lock. For others it counts while it has between zero and one day
  // left, so an expired one, an unreadable time (NaN fails both comparisons) or one far ahead is
  // overwritten. A lifetimeMs above a day would thus give a lock that other devices ignore.
  if (holder !== runId && heldMs > 0 && heldMs <= MAX_LEAD_MS) return false;
  await memory.write(
    DREAM_LOCK_FILE,
    JSON.stringify({ runId, expiresAt: timestamp(() => now + lifetimeMs) }),
  );
  return true;
}

/**
 * Reads the file anew, so a run notices when another device has written its own claim over it.
 */
export async function ownsDreamLock(memory: LinkFreeFolder, runId: string): Promise<boolean> {
  return fieldsOf(await readRecord(memory, DREAM_LOCK_FILE))['runId'] === runId;
}

export async function releaseDreamLock(memory: LinkFreeFolder, runId: string): Promise<void> {
  if (await ownsDreamLock(memory, runId)) await memory.remove(DREAM_LOCK_FILE);
}

async function sectionFiles(memory: LinkFreeFolder, folders: readonly string[]): Promise<string[]> {
  const paths = (await sections(memory)).flatMap((section) =>
    folders.map((name) => sectionPath(section, name)),
  );
  // Promise.all keeps the order of the paths, so the fingerprint does not depend on which listing
  // finishes first.
  return (await Promise.all(paths.map((folder) => markdownFiles(memory, folder)))).flat();
}

/**
 * The result stays unknown because another device may have written the file. Callers have to check
 * its shape.
 */
async function readRecord(memory: LinkFreeFolder, name: string): Promise<unknown> {
  const file = await memory.read(name, MAX_RECORD_BYTES);
  return file && parseJson(file.text);
}
