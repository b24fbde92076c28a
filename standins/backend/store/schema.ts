/*
 * Builds the SQL that creates a whole database, and a longer text that stands for its shape. On a
 * file whose `user_version` is 0, `open` in database.ts runs the SQL in one transaction and stores
 * a number hashed from the shape, which later starts compare. Rows of the collections share one
 * table, whose triggers turn writes into log entries and access counts, so writers have no further
 * call to make. Tables are replaced, not migrated: an edit to the SQL, even of a space, or to the
 * default rows changes the number, and the next start sets the old file aside and begins an empty
 * one.
 */
import { CONNECTOR_TABLES } from '../../connectors/schema.ts';
import { GATEWAY_USAGE } from '../../gateway/schema.ts';
import { PLAN_USAGE, SNAPSHOTS } from '../feed/schema.ts';
import { timestamp } from '../clock.ts';
import { LOCAL_CONNECTOR_TABLES } from '../local-connectors/schema.ts';
import { PROJECT_FOLDERS } from '../projects/schema.ts';
import { AUTOMATION_CHECKS, AUTOMATION_RUNS } from '../automations/schema.ts';
import { TASK_RUNS } from '../runs/schema.ts';
import { SKILLS } from '../skills/schema.ts';
import { STORAGE } from '../storage/schema.ts';
import { SHARED_WORKSPACES } from '../workspaces/schema.ts';
import { COLLECTIONS, FEED_COLLECTIONS } from './collections.ts';

/**
 * Collections whose writes reach the change log, as a quoted list for the `IN` of the three
 * logging triggers. With no `revision` given, saving a new row logs revision 1 through
 * `record_added`. Saving it again takes the update path of the upsert and logs revision 2 through
 * `record_changed`. Removing it logs revision 2 once more, with a null payload.
 * `changes.organization_id` is NOT NULL though the column in `records` is not, so a row of a
 * listed collection without an organization fails the trigger, and its write with it.
 */
const FED = FEED_COLLECTIONS.map((name) => `'${name}'`).join(',');

/** A row is one JSON object; the generated columns are those that rights and lists look rows up by. */
const ROWS = `
CREATE TABLE records (
  collection TEXT NOT NULL,
  id TEXT NOT NULL,
  organization_id TEXT,
  revision INTEGER NOT NULL,
  updated_at TEXT NOT NULL,
  payload TEXT NOT NULL,
  project_id TEXT GENERATED ALWAYS AS (payload ->> '$.project_id') VIRTUAL,
  workflow_id TEXT GENERATED ALWAYS AS (payload ->> '$.workflow_id') VIRTUAL,
  task_id TEXT GENERATED ALWAYS AS (payload ->> '$.task_id') VIRTUAL,
  user_id TEXT GENERATED ALWAYS AS (payload ->> '$.user_id') VIRTUAL,
  PRIMARY KEY (collection, id)
) STRICT;
CREATE INDEX records_by_time ON records (collection, organization_id, updated_at, id);
CREATE INDEX records_by_project ON records (collection, project_id);
CREATE INDEX records_by_workflow ON records (collection, workflow_id);
CREATE INDEX records_by_task ON records (collection, task_id);
CREATE INDEX records_by_user ON records (collection, user_id);
CREATE INDEX records_by_branch ON records (collection, payload ->> '$.library_branch_id');
CREATE INDEX tasks_for_agents ON records (organization_id, payload ->> '$.owner_id', id)
  WHERE collection = 'tasks' AND payload ->> '$.execution_type' <> 'human' AND payload ->> '$.status' = 'not_started';
CREATE INDEX tasks_by_recipient ON records (organization_id, payload ->> '$.sharing_recipient_id', updated_at, id)
  WHERE collection = 'tasks' AND payload ->> '$.sharing_recipient_id' IS NOT NULL;
CREATE INDEX tasks_by_sender ON records (organization_id, payload ->> '$.sharing_sender_id', updated_at, id)
  WHERE collection = 'tasks' AND payload ->> '$.sharing_sender_id' IS NOT NULL;
CREATE INDEX cards_by_board ON records (
  payload ->> '$.branch_id', payload ->> '$.archived_at' IS NOT NULL, payload ->> '$.completed_at' IS NOT NULL, id
) WHERE collection = 'workflow_cards';

-- Append-only. Triggers write it, so no change of a row can miss it.
CREATE TABLE changes (
  sequence INTEGER PRIMARY KEY AUTOINCREMENT,
  organization_id TEXT NOT NULL,
  collection TEXT NOT NULL,
  id TEXT NOT NULL,
  revision INTEGER NOT NULL,
  updated_at TEXT NOT NULL,
  payload TEXT,
  project_id TEXT GENERATED ALWAYS AS (payload ->> '$.project_id') VIRTUAL,
  workflow_id TEXT GENERATED ALWAYS AS (payload ->> '$.workflow_id') VIRTUAL,
  task_id TEXT GENERATED ALWAYS AS (payload ->> '$.task_id') VIRTUAL,
  user_id TEXT GENERATED ALWAYS AS (payload ->> '$.user_id') VIRTUAL
) STRICT;
CREATE INDEX changes_by_organization ON changes (organization_id, sequence);
CREATE INDEX changes_by_record ON changes (organization_id, collection, id, sequence);
CREATE TRIGGER record_added AFTER INSERT ON records WHEN NEW.collection IN (${FED}) BEGIN
  INSERT INTO changes (organization_id, collection, id, revision, updated_at, payload)
  VALUES (NEW.organization_id, NEW.collection, NEW.id, NEW.revision, NEW.updated_at, NEW.payload);
END;
CREATE TRIGGER record_changed AFTER UPDATE ON records WHEN NEW.collection IN (${FED}) BEGIN
  INSERT INTO changes (organization_id, collection, id, revision, updated_at, payload)
  VALUES (NEW.organization_id, NEW.collection, NEW.id, NEW.revision, NEW.updated_at, NEW.payload);
END;
CREATE TRIGGER record_removed AFTER DELETE ON records WHEN OLD.collection IN (${FED}) BEGIN
  INSERT INTO changes (organization_id, collection, id, revision, updated_at, payload)
  VALUES (OLD.organization_id, OLD.collection, OLD.id, OLD.revision, OLD.updated_at, NULL);
END;

-- Counts how often a member gained or lost sight of records that no change of their own announces.
CREATE TABLE access_epochs (
  organization_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  epoch INTEGER NOT NULL,
  PRIMARY KEY (organization_id, user_id)
) STRICT, WITHOUT ROWID;
CREATE TRIGGER access_gained AFTER INSERT ON records
WHEN NEW.collection IN ('project_members', 'workflow_members') AND (
  EXISTS (SELECT 1 FROM records WHERE collection IN ('tasks', 'workflows', 'library_branches', 'project_members')
    AND project_id = NEW.project_id AND id <> NEW.id)
  OR EXISTS (SELECT 1 FROM records WHERE collection = 'tasks' AND workflow_id = NEW.workflow_id)
) BEGIN
  INSERT INTO access_epochs VALUES (NEW.organization_id, NEW.user_id, 1) ON CONFLICT DO UPDATE SET epoch = epoch + 1;
END;
CREATE TRIGGER access_lost AFTER DELETE ON records
WHEN OLD.collection IN ('project_members', 'workflow_members') BEGIN
  INSERT INTO access_epochs VALUES (OLD.organization_id, OLD.user_id, 1) ON CONFLICT DO UPDATE SET epoch = epoch + 1;
END;`;

/**
 * No foreign keys tie these tables together, so deleting an account leaves its sessions and links
 * until they are deleted too. Addresses are unique by exact bytes: two spellings that differ in
 * case count as two accounts here. `expires_at` is an integer while the other times are text, and
 * STRICT refuses text that is no number there.
 */
const SIGN_IN = `
CREATE TABLE accounts (
  id TEXT PRIMARY KEY,
  email TEXT NOT NULL UNIQUE,
  password TEXT NOT NULL,
  confirmed_at TEXT,
  created_at TEXT NOT NULL
) STRICT;
CREATE TABLE sessions (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  client_id TEXT,
  generation INTEGER NOT NULL,
  created_at TEXT NOT NULL,
  ended_at TEXT
) STRICT;
CREATE TABLE email_links (
  digest TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  challenge TEXT,
  expires_at INTEGER NOT NULL
) STRICT;
CREATE TABLE messages (
  id INTEGER PRIMARY KEY,
  recipient TEXT NOT NULL,
  subject TEXT NOT NULL,
  body TEXT NOT NULL,
  link TEXT,
  sent_at TEXT NOT NULL
) STRICT;`;

/**
 * A command is known by account, procedure and key together, so the same key may occur again under
 * another procedure. `workflow_events.sequence` has no AUTOINCREMENT, unlike `changes`: after rows
 * 1 to 3, deleting row 3 lets the next event be 3 again, where the change log would go on with 4.
 * `settings` is the table behind `Settings`; its primary key makes a second plain insert of a name
 * fail instead of replacing the value kept.
 */
const COMMANDS = `
CREATE TABLE commands (
  account_id TEXT NOT NULL,
  procedure TEXT NOT NULL,
  key TEXT NOT NULL,
  digest TEXT NOT NULL,
  reply TEXT NOT NULL,
  PRIMARY KEY (account_id, procedure, key)
) STRICT, WITHOUT ROWID;
CREATE TABLE workflow_events (
  sequence INTEGER PRIMARY KEY,
  workflow_id TEXT NOT NULL,
  event TEXT NOT NULL
) STRICT;
CREATE INDEX events_by_workflow ON workflow_events (workflow_id, sequence);
CREATE TABLE feed_horizons (organization_id TEXT PRIMARY KEY, revision INTEGER NOT NULL) STRICT;
CREATE TABLE settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;`;

/**
 * One row for each member and key within an organization, so a repeated plain insert fails and the
 * first times stay. The key order also serves a lookup by organization and user alone.
 */
const ACHIEVEMENTS = `
CREATE TABLE achievement_unlocks (
  organization_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  key TEXT NOT NULL,
  unlocked_at TEXT NOT NULL,
  earned_at TEXT NOT NULL,
  PRIMARY KEY (organization_id, user_id, key)
) STRICT, WITHOUT ROWID;`;

export const SCHEMA = [
  ROWS,
  SNAPSHOTS,
  SIGN_IN,
  COMMANDS,
  ACHIEVEMENTS,
  STORAGE,
  SKILLS,
  PROJECT_FOLDERS,
  SHARED_WORKSPACES,
  PLAN_USAGE,
  GATEWAY_USAGE,
  CONNECTOR_TABLES,
  LOCAL_CONNECTOR_TABLES,
  TASK_RUNS,
  AUTOMATION_RUNS,
  AUTOMATION_CHECKS,
].join('\n');

/** Changes with the tables and with the form of the rows in them. */
export const SHAPE = SCHEMA + JSON.stringify(COLLECTIONS) + timestamp(0);
