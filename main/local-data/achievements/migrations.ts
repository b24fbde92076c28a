/*
 * Defines the achievement tables as two SQL texts and applies them through the shared migration
 * runner. Each row belongs to one account within one organization, and achievement_scopes holds
 * the parent row that the others depend on, directly or through a counter. The second text builds
 * on the tables of the first and also rewrites data that is already there, so their order matters.
 * Limits such as counter caps and key names are written into the CHECK constraints, which means
 * that raising one in the code alone makes the database refuse the write.
 */
import { applyMigrations, type Migration, type MigrationLedger } from '../schema/runner.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';

// Every character of these texts is part of a stored checksum: a change needs a new migration.

const SCOPE = 'account_id TEXT NOT NULL, organization_id TEXT NOT NULL';
/**
 * Ends a table definition, closing bracket included, so it must come last and nothing may follow
 * it but the semicolon. Deleting a scope's row deletes its rows in these tables too.
 * achievement_counter_sources does not use it, because its parent is the counter: there the
 * deletion passes from scope to counter to source.
 */
const OWNED = `FOREIGN KEY (account_id, organization_id)
    REFERENCES achievement_scopes (account_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID`;

/**
 * The primary keys carry the rules: one unlock per key, one outbox entry per key and one model per
 * session within a scope. A CHECK also passes on NULL, so blocked_reason and source_id may be
 * empty although their constraints do not say so. Progress admits the single key tool_chain with
 * values from 0 to 3, which is why the second text has to build that table again.
 */
const migrationSql = `
CREATE TABLE achievement_scopes (
  ${SCOPE},
  revision INTEGER NOT NULL DEFAULT 0 CHECK (revision >= 0),
  compacted_before TEXT,
  first_dirty_at TEXT,
  last_attempt_at TEXT,
  next_attempt_at TEXT,
  last_restore_at TEXT,
  failure_count INTEGER NOT NULL DEFAULT 0 CHECK (failure_count >= 0),
  blocked_reason TEXT CHECK (blocked_reason IN ('auth', 'membership')),
  PRIMARY KEY (account_id, organization_id)
) STRICT, WITHOUT ROWID;
CREATE TABLE achievement_unlocks (
  ${SCOPE},
  achievement_key TEXT NOT NULL CHECK (length(achievement_key) BETWEEN 1 AND 120),
  unlocked_at TEXT NOT NULL,
  source_class TEXT NOT NULL CHECK (source_class IN ('desktop_run', 'desktop_command', 'remote_import')),
  source_id TEXT CHECK (length(source_id) <= 128),
  catalogue_version INTEGER NOT NULL CHECK (catalogue_version > 0),
  rule_version INTEGER NOT NULL CHECK (rule_version > 0),
  imported INTEGER NOT NULL CHECK (imported IN (0, 1)),
  acknowledged_at TEXT,
  PRIMARY KEY (account_id, organization_id, achievement_key),
  ${OWNED};
CREATE TABLE achievement_progress (
  ${SCOPE},
  achievement_key TEXT NOT NULL CHECK (achievement_key = 'tool_chain'),
  value INTEGER NOT NULL CHECK (value BETWEEN 0 AND 3),
  updated_at TEXT NOT NULL,
  PRIMARY KEY (account_id, organization_id, achievement_key),
  ${OWNED};
CREATE TABLE achievement_runs (
  ${SCOPE},
  run_id TEXT NOT NULL CHECK (length(run_id) BETWEEN 1 AND 128),
  session_id TEXT NOT NULL CHECK (length(session_id) BETWEEN 1 AND 128),
  started_at TEXT NOT NULL,
  occurred_at TEXT NOT NULL,
  finalized INTEGER NOT NULL CHECK (finalized IN (0, 1)),
  facts_json TEXT NOT NULL CHECK (json_valid(facts_json) AND length(facts_json) <= 4096),
  PRIMARY KEY (account_id, organization_id, run_id),
  ${OWNED};
CREATE INDEX achievement_runs_compaction
  ON achievement_runs (account_id, organization_id, finalized, started_at, run_id);
CREATE TABLE achievement_session_models (
  ${SCOPE},
  session_id TEXT NOT NULL,
  model_id TEXT NOT NULL CHECK (length(model_id) BETWEEN 1 AND 192),
  completed_at TEXT NOT NULL,
  PRIMARY KEY (account_id, organization_id, session_id),
  ${OWNED};
CREATE TABLE achievement_sync_outbox (
  ${SCOPE},
  achievement_key TEXT NOT NULL,
  version INTEGER NOT NULL CHECK (version > 0),
  payload_hash TEXT NOT NULL CHECK (length(payload_hash) = 64),
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json) AND length(payload_json) <= 1024),
  dirty_at TEXT NOT NULL,
  PRIMARY KEY (account_id, organization_id, achievement_key),
  ${OWNED};`;

/** The first catalogue's keys in presentation order; a database of version 1 has earned no others. */
const LEGACY_ORDER = `["first_task_complete", "first_run", "first_tool", "first_permission", "first_file_read",
  "first_file_write", "first_shell_command", "first_web_search", "first_upload_used", "first_model_change",
  "workspace_ready", "reusable_by_design", "first_connector", "first_skill", "tool_chain", "human_in_loop",
  "flow_architect", "skill_builder", "workflow_launched"]`;

/**
 * SQLite cannot change a CHECK in place, so progress is renamed, created anew, copied and dropped;
 * the copy uses SELECT *, so the columns must keep their order. Receipts are filled from earlier
 * command unlocks, with the earliest unlock time as the start, so those commands do not count
 * again. The last statement keeps one unlock per source open and marks the rest as acknowledged:
 * if one run earned first_run and first_tool, first_run stands earlier in the list and stays open.
 * Imported unlocks and those without a source are left alone, and keys outside the list rank last
 * with 999.
 */
const migrationTwoSql = `
ALTER TABLE achievement_scopes ADD COLUMN action_compacted_before TEXT;
ALTER TABLE achievement_sync_outbox
  ADD COLUMN catalogue_version INTEGER NOT NULL DEFAULT 1 CHECK (catalogue_version IN (1, 2));
ALTER TABLE achievement_sync_outbox ADD COLUMN selection_id TEXT CHECK (length(selection_id) = 64);
CREATE TABLE achievement_action_receipts (
  ${SCOPE},
  event_id TEXT NOT NULL CHECK (length(event_id) BETWEEN 1 AND 128),
  started_at TEXT NOT NULL,
  PRIMARY KEY (account_id, organization_id, event_id),
  ${OWNED};
CREATE INDEX achievement_action_receipts_compaction
  ON achievement_action_receipts (account_id, organization_id, started_at, event_id);
INSERT INTO achievement_action_receipts
  SELECT account_id, organization_id, source_id, min(unlocked_at) FROM achievement_unlocks
  WHERE source_class = 'desktop_command' AND source_id IS NOT NULL
  GROUP BY account_id, organization_id, source_id;
CREATE TABLE achievement_counters (
  ${SCOPE},
  counter_kind TEXT NOT NULL CHECK (counter_kind IN ('task_completed', 'workflow_materialized', 'successful_runs')),
  value INTEGER NOT NULL CHECK (value BETWEEN 0 AND
    CASE counter_kind WHEN 'task_completed' THEN 50 WHEN 'workflow_materialized' THEN 5 ELSE 10 END),
  PRIMARY KEY (account_id, organization_id, counter_kind),
  ${OWNED};
CREATE TABLE achievement_counter_sources (
  ${SCOPE},
  counter_kind TEXT NOT NULL,
  source_id TEXT NOT NULL CHECK (length(source_id) BETWEEN 1 AND 128),
  PRIMARY KEY (account_id, organization_id, counter_kind, source_id),
  FOREIGN KEY (account_id, organization_id, counter_kind)
    REFERENCES achievement_counters (account_id, organization_id, counter_kind) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;
ALTER TABLE achievement_progress RENAME TO achievement_progress_v1;
CREATE TABLE achievement_progress (
  ${SCOPE},
  achievement_key TEXT NOT NULL CHECK (achievement_key IN
    ('tool_chain', 'cross_connector_run', 'task_finisher', 'task_champion', 'workflow_operator', 'runs_practitioner')),
  value INTEGER NOT NULL CHECK (value BETWEEN 0 AND CASE achievement_key
    WHEN 'tool_chain' THEN 3 WHEN 'cross_connector_run' THEN 2 WHEN 'task_champion' THEN 50
    WHEN 'workflow_operator' THEN 5 ELSE 10 END),
  updated_at TEXT NOT NULL,
  PRIMARY KEY (account_id, organization_id, achievement_key),
  ${OWNED};
INSERT INTO achievement_progress SELECT * FROM achievement_progress_v1;
DROP TABLE achievement_progress_v1;
UPDATE achievement_unlocks SET acknowledged_at = unlocked_at
WHERE acknowledged_at IS NULL AND (account_id, organization_id, achievement_key) IN (
  SELECT account_id, organization_id, achievement_key FROM (
    SELECT *, row_number() OVER (
      PARTITION BY account_id, organization_id, source_class, source_id
      ORDER BY coalesce((SELECT key FROM json_each('${LEGACY_ORDER}') WHERE value = achievement_key), 999),
        unlocked_at, achievement_key
    ) AS place
    FROM achievement_unlocks WHERE imported = 0 AND source_id IS NOT NULL
  ) WHERE place > 1
);`;

/**
 * New migrations go at the end with the next number. The SQL is kept as it was applied, even where
 * a later version replaces what it made.
 */
export const ACHIEVEMENT_MIGRATIONS: readonly Migration[] = [
  { version: 1, name: 'local_achievement_progress', sql: migrationSql },
  { version: 2, name: 'single_selection_and_counters', sql: migrationTwoSql },
];

/**
 * Applied versions are noted in a table of their own, under a name that belongs to the
 * achievements, together with the messages for a database that does not fit.
 */
export const ACHIEVEMENT_LEDGER: MigrationLedger = {
  table: 'achievement_schema_migrations',
  newer: () => 'Achievement schema is newer than this build.',
  changed: () => 'Previously applied achievement migration does not match this build.',
};

/**
 * Works on the connection it is given and neither opens nor closes it. openAchievements calls it
 * before the database is checked for damage and has no use for the number returned.
 */
export function applyAchievementMigrations(connection: SqliteConnection): number {
  return applyMigrations(connection, ACHIEVEMENT_MIGRATIONS, ACHIEVEMENT_LEDGER);
}
