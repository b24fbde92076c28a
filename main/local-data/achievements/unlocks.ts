/*
 * Stores unlocks and decides when a new one may be given. Local unlocks are spaced out by their
 * celebrations and queued for the cloud; imported ones arrive already closed and are not queued.
 * Both go through one insert that never overwrites, so the first unlock of a key keeps its source
 * and time. The local path relies on its caller's transaction, while importing and closing open
 * their own.
 */
import {
  ACHIEVEMENT_CATALOGUE_VERSION,
  ACHIEVEMENT_RULE_VERSION,
  assertKey,
} from '../../contracts/achievements/keys.ts';
import { assertCanonicalTimestamp } from '../../contracts/cloud/local-data.ts';
import { sqliteBoolean } from '../sqlite/row-readers.ts';
import { enqueueUnlock } from './outbox.ts';
import { unlockFromRow, type Unlock } from './records.ts';
import { IN_SCOPE, SCOPE_VALUES, type AchievementChange, type ScopeRows } from './scope-rows.ts';

const CELEBRATION_INTERVAL_MS = 20_000;
const MAX_IMPORTED_KEYS = 256;

type LocalSource = 'desktop_run' | 'desktop_command';
export type ImportedUnlock = Pick<Unlock, 'achievementKey' | 'unlockedAt'>;

/**
 * The key settles the order of unlocks that share a time.
 */
export function listUnlocks(rows: ScopeRows): readonly Unlock[] {
  return rows
    .all(`SELECT * FROM achievement_unlocks WHERE ${IN_SCOPE} ORDER BY unlocked_at, achievement_key`)
    .map(unlockFromRow);
}

export function unlockedKeys(rows: ScopeRows): ReadonlySet<string> {
  return new Set(listUnlocks(rows).map(({ achievementKey }) => achievementKey));
}

/**
 * Asks by source and not by key: it tells whether this run or command has already led to an
 * unlock.
 */
export function hasEarned(rows: ScopeRows, sourceClass: LocalSource, sourceId: string): boolean {
  const sql = `SELECT 1 FROM achievement_unlocks
    WHERE ${IN_SCOPE} AND source_class = @sourceClass AND source_id = @sourceId`;
  return rows.get(sql, { sourceClass, sourceId }) !== undefined;
}

/** Returns the key when it was unlocked: not while a celebration is open, nor right after one. */
export function unlockLocally(
  rows: ScopeRows,
  achievementKey: string | undefined,
  source: { readonly sourceClass: LocalSource; readonly sourceId: string; readonly unlockedAt: string },
): readonly string[] {
  if (achievementKey === undefined) return [];
  const isTooSoon = ({ acknowledgedAt }: Unlock) => {
    if (acknowledgedAt === null) return true;
    // Measured to the time of the run or command and not to the present. With a celebration closed
    // at 12:00:00, a run at 12:00:19.999 is too soon and one at 12:00:20 is not.
    const elapsed = Date.parse(source.unlockedAt) - Date.parse(acknowledgedAt);
    // A clock that ran ahead closed it in the future.
    return elapsed >= 0 && elapsed < CELEBRATION_INTERVAL_MS;
  };
  // A refusal stores nothing, so the key stays free for a later source to earn.
  if (listUnlocks(rows).some((unlock) => !unlock.imported && isTooSoon(unlock))) return [];
  const unlock = { ...source, achievementKey };
  // Comes before queueing, so a key that is already held isn't sent again.
  if (!insertUnlock(rows, { ...unlock, imported: false, acknowledgedAt: null })) return [];
  enqueueUnlock(rows, unlock);
  return [achievementKey];
}

export function importUnlocks(
  rows: ScopeRows,
  imports: readonly ImportedUnlock[],
  importedAt: string,
): AchievementChange {
  const tooMany = () => new RangeError('Achievement import exceeds the bounded key set.');
  assertCanonicalTimestamp(importedAt, 'importedAt');
  if (imports.length > MAX_IMPORTED_KEYS) throw tooMany();
  for (const { achievementKey, unlockedAt } of imports) {
    assertKey(achievementKey);
    assertCanonicalTimestamp(unlockedAt, 'unlockedAt');
  }
  return rows.write(() => {
    // The limit holds for stored and new keys together, with shared ones counted once: 200 stored
    // and 100 imported with 50 in common make 250, which fits. It is checked before the first
    // insert.
    const keys = new Set([...unlockedKeys(rows), ...imports.map(({ achievementKey }) => achievementKey)]);
    if (keys.size > MAX_IMPORTED_KEYS) throw tooMany();
    const origin = {
      sourceClass: 'remote_import',
      sourceId: null,
      imported: true,
      acknowledgedAt: importedAt,
    } as const;
    // The filter does the inserting. A key that is already held, or repeated in the list, returns
    // false and is left as it was.
    const added = imports.filter(({ achievementKey, unlockedAt }) =>
      insertUnlock(rows, { ...origin, achievementKey, unlockedAt }),
    );
    return rows.change(added.length > 0);
  });
}

/** Celebrations that waited behind the shown one close with it. */
export function acknowledgeCelebration(rows: ScopeRows, key: string, acknowledgedAt: string): void {
  assertKey(key);
  assertCanonicalTimestamp(acknowledgedAt, 'acknowledgedAt');
  const close = `UPDATE achievement_unlocks SET acknowledged_at = @acknowledgedAt
    WHERE ${IN_SCOPE} AND acknowledged_at IS NULL`;
  rows.write(() => {
    // If the named celebration isn't open, nothing else is closed and the revision stays, so
    // closing twice is harmless.
    if (!rows.run(`${close} AND achievement_key = @key`, { acknowledgedAt, key })) return;
    rows.run(`${close} AND imported = 0`, { acknowledgedAt });
    rows.change(true);
  });
}

/**
 * Returns false when the insert conflicts with a row that exists. The versions are those current
 * at the time of insertion, for imports as well.
 */
function insertUnlock(rows: ScopeRows, unlock: Omit<Unlock, 'catalogueVersion' | 'ruleVersion'>): boolean {
  return rows.run(
    `INSERT INTO achievement_unlocks VALUES (${SCOPE_VALUES}, @achievementKey, @unlockedAt, @sourceClass, @sourceId,
       ${ACHIEVEMENT_CATALOGUE_VERSION}, ${ACHIEVEMENT_RULE_VERSION}, @imported, @acknowledgedAt)
     ON CONFLICT DO NOTHING`,
    { ...unlock, imported: sqliteBoolean(unlock.imported) },
  );
}
