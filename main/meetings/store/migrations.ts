import type { Migration } from '../../local-data/sqlite.ts';

/** A released migration's text is part of the stored format: changes come as new migrations. */
export const MEETINGS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    name: 'meetings_and_transcripts',
    sql: `
CREATE TABLE meetings (
  id TEXT PRIMARY KEY,
  event_id TEXT,
  title TEXT NOT NULL,
  started_at TEXT NOT NULL,
  ended_at TEXT,
  scheduled_end_at TEXT,
  attendees_json TEXT NOT NULL CHECK (json_valid(attendees_json)),
  status TEXT NOT NULL CHECK (
    status IN ('recording', 'paused', 'transcribing', 'transcribed', 'summarizing', 'summarized', 'failed')
  ),
  summary_session_id TEXT,
  failure TEXT,
  updated_at TEXT NOT NULL
) STRICT;
CREATE INDEX meetings_started_at ON meetings (started_at);
CREATE TABLE meeting_transcripts (
  meeting_id TEXT PRIMARY KEY REFERENCES meetings (id) ON DELETE CASCADE,
  lines_json TEXT NOT NULL CHECK (json_valid(lines_json)),
  bytes INTEGER NOT NULL CHECK (bytes >= 0),
  created_at TEXT NOT NULL
) STRICT;`,
  },
  {
    version: 2,
    name: 'meeting_scope',
    sql: `
ALTER TABLE meetings ADD COLUMN account_id TEXT;
ALTER TABLE meetings ADD COLUMN organization_id TEXT;
CREATE INDEX meetings_scope_started_at ON meetings (account_id, organization_id, started_at);`,
  },
  {
    version: 3,
    name: 'meeting_transcription_progress',
    sql: `
ALTER TABLE meetings ADD COLUMN transcription_stalls INTEGER NOT NULL DEFAULT 0 CHECK (transcription_stalls >= 0);
CREATE TABLE meeting_transcription_batches (
  meeting_id TEXT NOT NULL REFERENCES meetings (id) ON DELETE CASCADE,
  source TEXT NOT NULL CHECK (source IN ('you', 'meeting')),
  batch_index INTEGER NOT NULL CHECK (batch_index >= 0),
  outcome TEXT NOT NULL CHECK (outcome IN ('transcribed', 'silent', 'looped', 'skipped')),
  lines_json TEXT NOT NULL CHECK (json_valid(lines_json)),
  created_at TEXT NOT NULL,
  PRIMARY KEY (meeting_id, source, batch_index)
) STRICT;`,
  },
  { version: 4, name: 'meeting_summary_path', sql: 'ALTER TABLE meetings ADD COLUMN summary_path TEXT;' },
];
