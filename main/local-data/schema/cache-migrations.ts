/*
 * Holds the SQL texts that build the cache database step by step and hands them in order to the
 * migration runner. The first text sets the frame for the later ones: cached rows belong to a
 * generation, and their foreign key includes the organization, so a row cannot name another
 * organization than its generation does. An account and organization have at most one building and
 * one active generation. SQLite checks this at once, even inside a transaction, so the old active
 * one must be retired, with its `retired_at`, before the next becomes active with its
 * `activated_at`.
 */
import type { SqliteConnection } from '../sqlite/connection.ts';
import { backfillRemovalKeys } from './removal-key.ts';
import { applyMigrations, type Migration } from './runner.ts';

// Every database records a digest of each text that it has applied and refuses to open when one differs.
// A released text therefore never changes by a single character; a new need is a new entry at the end.

const CACHE_AND_DEVICE_STATE = `
CREATE TABLE cache_generations (
  generation_id TEXT PRIMARY KEY NOT NULL,
  account_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  mode TEXT NOT NULL CHECK (mode IN ('bootstrap', 'delta')),
  state TEXT NOT NULL CHECK (state IN ('building', 'active', 'retired')),
  source_generation_id TEXT REFERENCES cache_generations(generation_id) ON DELETE SET NULL,
  created_at TEXT NOT NULL,
  activated_at TEXT,
  retired_at TEXT,
  CHECK ((state = 'building') = (activated_at IS NULL)),
  CHECK ((state = 'retired') = (retired_at IS NOT NULL)),
  UNIQUE (generation_id, organization_id)
) STRICT;

CREATE UNIQUE INDEX cache_generations_one_active_per_scope
  ON cache_generations(account_id, organization_id) WHERE state = 'active';
CREATE UNIQUE INDEX cache_generations_one_building_per_scope
  ON cache_generations(account_id, organization_id) WHERE state = 'building';
CREATE INDEX cache_generations_scope_state_created
  ON cache_generations(account_id, organization_id, state, created_at, generation_id);

CREATE TABLE cache_records (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  record_id TEXT NOT NULL,
  revision INTEGER NOT NULL CHECK (revision > 0),
  updated_at TEXT NOT NULL,
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
  PRIMARY KEY (generation_id, collection, record_id),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE INDEX cache_records_collection_cursor
  ON cache_records(generation_id, collection, updated_at, record_id);

CREATE TABLE cache_tombstones (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  record_id TEXT NOT NULL,
  revision INTEGER NOT NULL CHECK (revision > 0),
  deleted_at TEXT NOT NULL,
  PRIMARY KEY (generation_id, collection, record_id),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE TABLE cache_collection_checkpoints (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  remote_revision INTEGER NOT NULL CHECK (remote_revision >= 0),
  pending_target_revision INTEGER
    CHECK (pending_target_revision IS NULL OR pending_target_revision >= remote_revision),
  cursor_updated_at TEXT,
  cursor_id TEXT,
  bootstrap_complete INTEGER NOT NULL CHECK (bootstrap_complete IN (0, 1)),
  applied_pages INTEGER NOT NULL DEFAULT 0 CHECK (applied_pages >= 0),
  PRIMARY KEY (generation_id, collection),
  CHECK ((cursor_updated_at IS NULL) = (cursor_id IS NULL)),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE TABLE device_state (
  scope_key TEXT NOT NULL,
  scope_kind TEXT NOT NULL CHECK (scope_kind IN ('device', 'account', 'organization')),
  account_id TEXT,
  organization_id TEXT,
  namespace TEXT NOT NULL,
  state_key TEXT NOT NULL,
  schema_version INTEGER NOT NULL CHECK (schema_version > 0),
  value_json TEXT NOT NULL CHECK (json_valid(value_json)),
  updated_at TEXT NOT NULL,
  PRIMARY KEY (scope_key, namespace, state_key),
  CHECK (
    (scope_kind = 'device' AND account_id IS NULL AND organization_id IS NULL)
    OR (scope_kind = 'account' AND account_id IS NOT NULL AND organization_id IS NULL)
    OR (scope_kind = 'organization' AND account_id IS NOT NULL AND organization_id IS NOT NULL)
  )
) STRICT, WITHOUT ROWID;

CREATE INDEX device_state_account_scope
  ON device_state(account_id, organization_id, namespace, state_key);
`;

/**
 * A record has at most one overlay within a generation, so a second edit has to update or replace
 * the first. An idempotency key is unique within its generation only and may occur again in
 * another. The state and `conflict_remote_revision` must change in the same UPDATE: 'conflict'
 * without a revision is refused, and so is 'pending' with one. No foreign key leads to
 * `cache_records`, so an overlay can stand without a cached row and is not removed along with one;
 * the cascade follows the generation alone.
 */
const OPTIMISTIC_OVERLAYS = `
CREATE TABLE cache_optimistic_overlays (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  record_id TEXT NOT NULL,
  expected_revision INTEGER NOT NULL CHECK (expected_revision > 0),
  idempotency_key TEXT NOT NULL,
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
  state TEXT NOT NULL CHECK (state IN ('pending', 'conflict')),
  conflict_remote_revision INTEGER
    CHECK (conflict_remote_revision IS NULL OR conflict_remote_revision > 0),
  created_at TEXT NOT NULL,
  PRIMARY KEY (generation_id, collection, record_id),
  UNIQUE (generation_id, idempotency_key),
  CHECK ((state = 'conflict') = (conflict_remote_revision IS NOT NULL)),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE INDEX cache_optimistic_overlays_state
  ON cache_optimistic_overlays(generation_id, state, collection, record_id);
`;

/**
 * SQLite uses these indexes only for queries that write the same `json_extract` expression and
 * whose conditions imply the index's WHERE clause; a query on tasks must therefore say `collection
 * = 'tasks'` itself. `json_extract` gives NULL both for a missing field and for a JSON null, so
 * either counts as not deleted. `cache_tasks_owner_workflow` leaves deleted tasks out, whereas
 * `cache_tasks_workflow` keeps them. In the page indexes `record_id` settles ties: two rows with
 * the same `updated_at` still have a fixed order, so a page can continue between them.
 */
const SCOPED_PRODUCT_QUERIES = `
CREATE INDEX cache_workflows_lifecycle_page ON cache_records(
  generation_id, json_extract(payload_json, '$.archived_at'), json_extract(payload_json, '$.completed_at'),
  updated_at DESC, record_id DESC
) WHERE collection = 'workflows';
CREATE INDEX cache_tasks_owner_workflow ON cache_records(
  generation_id, json_extract(payload_json, '$.owner_id'), json_extract(payload_json, '$.workflow_id')
) WHERE collection = 'tasks' AND json_extract(payload_json, '$.deleted_at') IS NULL;
CREATE INDEX cache_tasks_workflow ON cache_records(
  generation_id, json_extract(payload_json, '$.workflow_id'), updated_at, record_id
) WHERE collection = 'tasks';
CREATE INDEX cache_members_workflow ON cache_records(
  generation_id, json_extract(payload_json, '$.workflow_id'), updated_at, record_id
) WHERE collection = 'workflow_members';
CREATE INDEX cache_library_page ON cache_records(
  generation_id, updated_at DESC, record_id DESC
) WHERE collection = 'library_branches' AND json_extract(payload_json, '$.deleted_at') IS NULL
  AND json_extract(payload_json, '$.branch_kind') IN ('built_in', 'personal', 'standard');
CREATE INDEX cache_library_type_page ON cache_records(
  generation_id, json_extract(payload_json, '$.component_type'), updated_at DESC, record_id DESC
) WHERE collection = 'library_branches' AND json_extract(payload_json, '$.deleted_at') IS NULL
  AND json_extract(payload_json, '$.branch_kind') IN ('built_in', 'personal', 'standard');
CREATE INDEX cache_skills_branch ON cache_records(
  generation_id, json_extract(payload_json, '$.library_branch_id')
) WHERE collection = 'skills';
CREATE INDEX cache_task_templates_branch ON cache_records(
  generation_id, json_extract(payload_json, '$.library_branch_id')
) WHERE collection = 'task_templates';
CREATE INDEX cache_workflow_templates_branch ON cache_records(
  generation_id, json_extract(payload_json, '$.library_branch_id')
) WHERE collection = 'workflow_templates';
CREATE INDEX cache_shares_received ON cache_records(
  generation_id, json_extract(payload_json, '$.recipient_user_id'),
  json_extract(payload_json, '$.created_at') DESC, record_id DESC
) WHERE collection = 'library_shares';
CREATE INDEX cache_shares_sent ON cache_records(
  generation_id, json_extract(payload_json, '$.shared_by_user_id'),
  json_extract(payload_json, '$.created_at') DESC, record_id DESC
) WHERE collection = 'library_shares';
`;

/**
 * Rows that exist already get NULL and 0 here. SQLite adds a NOT NULL column to an existing table
 * only with a default that is not null, so `data_revision` cannot do without its 0.
 * `storage_generation_id` has no foreign key: the database neither checks that such a generation
 * exists nor clears the column when it is deleted.
 */
const INCREMENTAL_CACHE_STORAGE = `
ALTER TABLE cache_generations ADD COLUMN storage_generation_id TEXT;
ALTER TABLE cache_generations ADD COLUMN data_revision INTEGER NOT NULL DEFAULT 0;
`;

/**
 * A withdrawal is just a key, without the revision and date that a tombstone has.
 * `confirmed_generation_id` may stay NULL and is not a foreign key, so it can name a generation
 * that is gone. The card indexes store whether a card is archived or completed, not when: a card
 * with any `archived_at` gives 1, one without gives 0. A query can thus fix both flags by equality
 * and still read the cards in `record_id` order from the first index; the second serves queries
 * that also fix the state.
 */
const SNAPSHOT_DIFFS_AND_WORKFLOW_BOARDS = `
CREATE TABLE cache_withdrawals (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  record_id TEXT NOT NULL,
  PRIMARY KEY (generation_id, collection, record_id),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE TABLE cache_receipt_insertions (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  record_id TEXT NOT NULL,
  receipt_sequence INTEGER NOT NULL CHECK (receipt_sequence > 0),
  confirmed_generation_id TEXT,
  PRIMARY KEY (generation_id, collection, record_id),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE INDEX cache_workflow_cards_page ON cache_records(
  generation_id, json_extract(payload_json, '$.organization_id'), json_extract(payload_json, '$.branch_id'),
  (json_extract(payload_json, '$.archived_at') IS NOT NULL),
  (json_extract(payload_json, '$.completed_at') IS NOT NULL), record_id
) WHERE collection = 'workflow_cards';
CREATE INDEX cache_workflow_cards_state ON cache_records(
  generation_id, json_extract(payload_json, '$.organization_id'), json_extract(payload_json, '$.branch_id'),
  json_extract(payload_json, '$.state_id'), (json_extract(payload_json, '$.archived_at') IS NOT NULL),
  (json_extract(payload_json, '$.completed_at') IS NOT NULL)
) WHERE collection = 'workflow_cards';
CREATE INDEX cache_board_instances_workflow ON cache_records(
  generation_id, json_extract(payload_json, '$.workflow_id'), updated_at, record_id
) WHERE collection = 'workflow_board_instances';
`;

/**
 * `removal_key` is nullable because existing rows have none when the column is added; a key that
 * is set must have exactly 64 characters, so one of 63 is refused. Its index is not unique, so one
 * key may match several records of a collection. A sweep is one row for a generation and
 * collection, a mark one row for a record. Nothing ties marks to their sweep: deleting the sweep
 * leaves its marks behind, and only deleting the generation cascades to both.
 */
const CACHE_FEED_REMOVAL_KEYS = `
ALTER TABLE cache_records ADD COLUMN removal_key TEXT
  CHECK (removal_key IS NULL OR length(removal_key) = 64);
CREATE INDEX cache_records_removal_key ON cache_records(generation_id, collection, removal_key);

CREATE TABLE cache_feed_sweeps (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  PRIMARY KEY (generation_id, collection),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

CREATE TABLE cache_feed_marks (
  generation_id TEXT NOT NULL,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  record_id TEXT NOT NULL,
  PRIMARY KEY (generation_id, collection, record_id),
  FOREIGN KEY (generation_id, organization_id)
    REFERENCES cache_generations(generation_id, organization_id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;
`;

/**
 * The order matters, since later texts alter or index tables that earlier ones create: version 4
 * extends `cache_generations` and version 6 `cache_records`, both from version 1. The last entry
 * also decides the exported schema version, so a new one needs the highest number as well as the
 * last place. Version 6 brings a backfill because its SQL alone leaves `removal_key` NULL in the
 * rows already stored.
 */
export const LOCAL_DATA_MIGRATIONS: readonly Migration[] = [
  { version: 1, name: 'cache_and_device_state', sql: CACHE_AND_DEVICE_STATE },
  { version: 2, name: 'optimistic_overlays', sql: OPTIMISTIC_OVERLAYS },
  { version: 3, name: 'scoped_product_queries', sql: SCOPED_PRODUCT_QUERIES },
  { version: 4, name: 'incremental_cache_storage', sql: INCREMENTAL_CACHE_STORAGE },
  { version: 5, name: 'snapshot_diffs_and_workflow_boards', sql: SNAPSHOT_DIFFS_AND_WORKFLOW_BOARDS },
  {
    version: 6,
    name: 'cache_feed_removal_keys',
    sql: CACHE_FEED_REMOVAL_KEYS,
    backfill: backfillRemovalKeys,
  },
];

/** Names the cache file: a new migration gives it a new name, seeded from the older file. */
export const CURRENT_LOCAL_DATA_SCHEMA_VERSION = LOCAL_DATA_MIGRATIONS.at(-1)?.version ?? 0;

/**
 * A caller may pass another list, for instance the first five entries to stop at an older schema.
 * `CURRENT_LOCAL_DATA_SCHEMA_VERSION` does not follow such a list; it stays at 6, the last version
 * of the full one.
 */
export function applyLocalDataMigrations(
  connection: SqliteConnection,
  migrations: readonly Migration[] = LOCAL_DATA_MIGRATIONS,
): number {
  return applyMigrations(connection, migrations);
}
