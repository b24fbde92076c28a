/*
 * Defines the tables for the mail and calendar copy and for scheduled mail, as SQL steps numbered
 * from 1 to 5. Later steps build on earlier ones: 2 fills its new column from `threads`, and 5
 * picks Gmail threads out of `messages` and `accounts`. The stores insert whole rows by position,
 * without column names, so a step that adds a column to such a table needs a matching change in
 * its INSERT or REPLACE. They also count on ON DELETE CASCADE to clear a calendar's events and
 * windows, and a view's threads.
 */
import type { Migration, MigrationLedger } from '../../local-data/sqlite.ts';

/**
 * The name of the table for the record of applied steps, and the messages for a store that does
 * not fit. The steps below do not create this table. Its name has to stay: under another one, the
 * record of an existing store would not be found, and the steps cannot be run twice. Version 1
 * would already fail at its first CREATE TABLE, which has no IF NOT EXISTS, and a second ADD
 * COLUMN of the same name fails as well.
 */
export const LEDGER: MigrationLedger = {
  table: 'mail_calendar_schema_migrations',
  // For a store with a higher version than the last step here. With 5 as the last, a store at 6
  // gives "Mail and calendar store version 6 is newer than this build."
  newer: (version) => `Mail and calendar store version ${version} is newer than this build.`,
  // Here the number is that of a single step, not of the store. To alter the column that step 3
  // adds, for example, append a step 6: an edit to step 3 would leave existing stores with the old
  // column and a step that no longer matches.
  changed: (version) => `Mail and calendar migration ${version} does not match this build.`,
};

/** A released migration's text is part of the stored format: changes come as new migrations. */
export const MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    name: 'mail_calendar_initial',
    sql: `
CREATE TABLE store_scope (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  account_id TEXT NOT NULL,
  organization_id TEXT NOT NULL
) STRICT;
CREATE TABLE accounts (
  id TEXT NOT NULL,
  scope TEXT NOT NULL CHECK (scope IN ('mail', 'calendar')),
  provider TEXT NOT NULL CHECK (provider IN ('gmail', 'outlook', 'google', 'microsoft')),
  address TEXT NOT NULL,
  display_name TEXT NOT NULL,
  synced_at TEXT,
  PRIMARY KEY (scope, id)
) STRICT, WITHOUT ROWID;
CREATE TABLE folders (
  account_id TEXT NOT NULL,
  id TEXT NOT NULL,
  position INTEGER NOT NULL,
  folder_json TEXT NOT NULL CHECK (json_valid(folder_json)),
  PRIMARY KEY (account_id, id)
) STRICT, WITHOUT ROWID;
CREATE TABLE threads (
  account_id TEXT NOT NULL,
  id TEXT NOT NULL,
  received_at TEXT NOT NULL,
  summary_json TEXT NOT NULL CHECK (json_valid(summary_json)),
  message_ids_json TEXT NOT NULL CHECK (json_valid(message_ids_json)),
  updated_at TEXT NOT NULL,
  PRIMARY KEY (account_id, id)
) STRICT, WITHOUT ROWID;
CREATE TABLE listings (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  filter TEXT NOT NULL,
  next_cursor TEXT,
  total INTEGER,
  synced_at TEXT NOT NULL,
  PRIMARY KEY (account_id, folder_id, filter)
) STRICT, WITHOUT ROWID;
CREATE TABLE listing_threads (
  account_id TEXT NOT NULL,
  folder_id TEXT NOT NULL,
  filter TEXT NOT NULL,
  position INTEGER NOT NULL,
  thread_id TEXT NOT NULL,
  PRIMARY KEY (account_id, folder_id, filter, thread_id),
  FOREIGN KEY (account_id, folder_id, filter) REFERENCES listings (account_id, folder_id, filter) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;
CREATE INDEX listing_threads_by_thread ON listing_threads (account_id, thread_id);
CREATE TABLE messages (
  account_id TEXT NOT NULL,
  id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  sent_at TEXT NOT NULL,
  message_json TEXT NOT NULL CHECK (json_valid(message_json)),
  internet_message_id TEXT,
  invitation INTEGER NOT NULL CHECK (invitation IN (0, 1)),
  labels_json TEXT NOT NULL CHECK (json_valid(labels_json)),
  unread INTEGER NOT NULL CHECK (unread IN (0, 1)),
  starred INTEGER NOT NULL CHECK (starred IN (0, 1)),
  fetched_at TEXT NOT NULL,
  PRIMARY KEY (account_id, id)
) STRICT, WITHOUT ROWID;
CREATE INDEX messages_by_thread ON messages (account_id, thread_id, sent_at);
CREATE TABLE calendars (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  name TEXT NOT NULL,
  color TEXT NOT NULL,
  is_primary INTEGER NOT NULL CHECK (is_primary IN (0, 1)),
  visible INTEGER NOT NULL CHECK (visible IN (0, 1)),
  position INTEGER NOT NULL,
  UNIQUE (account_id, provider_id)
) STRICT;
CREATE TABLE events (
  id TEXT PRIMARY KEY,
  calendar_id TEXT NOT NULL REFERENCES calendars (id) ON DELETE CASCADE,
  provider_id TEXT NOT NULL,
  starts_at TEXT NOT NULL,
  ends_at TEXT NOT NULL,
  event_json TEXT NOT NULL CHECK (json_valid(event_json)),
  synced_at TEXT NOT NULL,
  UNIQUE (calendar_id, provider_id)
) STRICT;
CREATE INDEX events_by_time ON events (starts_at, ends_at);
CREATE INDEX events_by_calendar_time ON events (calendar_id, starts_at);
CREATE TABLE event_windows (
  calendar_id TEXT NOT NULL REFERENCES calendars (id) ON DELETE CASCADE,
  from_at TEXT NOT NULL,
  to_at TEXT NOT NULL CHECK (to_at > from_at),
  synced_at TEXT NOT NULL,
  PRIMARY KEY (calendar_id, from_at, to_at)
) STRICT, WITHOUT ROWID;
CREATE TABLE sync_state (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT, WITHOUT ROWID;
CREATE TABLE outbox (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  draft_json TEXT NOT NULL CHECK (json_valid(draft_json)),
  send_at TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('scheduled', 'sending', 'sent', 'failed')),
  attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
  failure TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  CHECK ((state = 'failed') = (failure IS NOT NULL))
) STRICT;
CREATE INDEX outbox_due ON outbox (state, send_at);
`,
  },
  {
    version: 2,
    name: 'mail_listed_summaries',
    sql: `
ALTER TABLE listing_threads ADD COLUMN summary_json TEXT CHECK (json_valid(summary_json));
UPDATE listing_threads SET summary_json =
  (SELECT summary_json FROM threads WHERE account_id = listing_threads.account_id AND id = thread_id);
`,
  },
  {
    version: 3,
    name: 'mail_message_label_ids',
    sql: `
ALTER TABLE messages ADD COLUMN label_ids_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(label_ids_json));
`,
  },
  {
    version: 4,
    name: 'mail_outbox_sender',
    sql: `
ALTER TABLE outbox ADD COLUMN sender_address TEXT;
ALTER TABLE outbox ADD COLUMN sender_sign_in TEXT;
`,
  },
  {
    // Mail that was read before lacks the addresses to answer to, so it is read again when it is opened. Outlook knows
    // them by itself.
    version: 5,
    name: 'mail_reply_addresses',
    sql: `
INSERT OR IGNORE INTO sync_state
  SELECT DISTINCT 'drafted:' || account_id || ':' || thread_id, 'yes', '2026-12-28T00:00:00.000Z' FROM messages
  WHERE account_id IN (SELECT id FROM accounts WHERE scope = 'mail' AND provider = 'gmail');
`,
  },
];
