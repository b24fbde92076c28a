/*
 * Opens the achievement database of one scope and returns its repository together with the
 * connection beneath it. The folder is prepared first, then openDurableDatabase gets the steps it
 * needs: how to open and prepare the file, which tables to save, and how to make rescued rows
 * agree again.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { resolveContainedPath } from '../../support/storage-path.ts';
import { prepareOrganizationCacheLocation } from '../scope/folders.ts';
import { openDurableDatabase } from '../rescue/durable-database.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { requireSoundDatabase } from '../sqlite/damage.ts';
import { applyAchievementMigrations } from './migrations.ts';
import { SqliteAchievementRepository } from './repository.ts';

/**
 * Names all nine tables that the migrations leave behind. A table added by a new migration belongs
 * here too, or a rescue is not told to save it. Parents stand before the tables that refer to
 * them.
 */
const ACHIEVEMENT_TABLES = [
  'achievement_scopes',
  'achievement_unlocks',
  'achievement_progress',
  'achievement_runs',
  'achievement_session_models',
  'achievement_sync_outbox',
  'achievement_action_receipts',
  'achievement_counters',
  'achievement_counter_sources',
];

/** All other rows belong to a scope's own row, and a counter is worth what was counted. */
const RECONCILIATION = `
INSERT OR IGNORE INTO achievement_scopes (account_id, organization_id)
  SELECT account_id, organization_id FROM achievement_unlocks
  UNION SELECT account_id, organization_id FROM achievement_runs
  UNION SELECT account_id, organization_id FROM achievement_counter_sources;
UPDATE achievement_scopes SET first_dirty_at = (
  SELECT min(dirty_at) FROM achievement_sync_outbox AS waiting
  WHERE (waiting.account_id, waiting.organization_id) =
    (achievement_scopes.account_id, achievement_scopes.organization_id)
);
INSERT OR IGNORE INTO achievement_counters
  SELECT account_id, organization_id, counter_kind, count(*) FROM achievement_counter_sources
  GROUP BY account_id, organization_id, counter_kind;`;

/** One object for as long as the scope's achievements are open. */
export interface AchievementAccess {
  readonly scope: LocalDataScope;
  readonly repository: SqliteAchievementRepository;
}

/**
 * Adds the connection for the code that opened it; AchievementAccess leaves it out.
 */
export interface OpenAchievements extends AchievementAccess {
  readonly connection: SqliteConnection;
}

interface AchievementPlace {
  readonly cacheRoot: string;
  readonly openConnection: (file: string) => SqliteConnection;
  readonly onAchievementError: (error: unknown) => void;
}

/** The database lies apart from the organization's copy: no sign-out or purge removes it. */
export async function openAchievements(
  { cacheRoot, openConnection, onAchievementError }: AchievementPlace,
  scope: LocalDataScope,
): Promise<OpenAchievements> {
  const root = resolveContainedPath(cacheRoot, 'achievements');
  const { databasePath } = await prepareOrganizationCacheLocation({ root, scope, schemaVersion: 1 });
  const connection = openDurableDatabase({
    file: databasePath,
    openConnection,
    // Migrating first means that the check sees the current tables.
    prepare(opened) {
      applyAchievementMigrations(opened);
      requireSoundDatabase(opened);
    },
    saved: ACHIEVEMENT_TABLES,
    // Rows that survived are kept and only missing parents are added: three counted sources
    // without a counter give one of value 3. first_dirty_at is worked out again and becomes null
    // when nothing waits in the outbox.
    reconcile: (rescued) => rescued.exec(RECONCILIATION),
    report: onAchievementError,
  });
  return { scope, connection, repository: new SqliteAchievementRepository(connection) };
}
