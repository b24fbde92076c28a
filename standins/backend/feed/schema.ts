/** What a member saw when they asked for a snapshot, by the changes that held it. */
export const SNAPSHOTS = `
CREATE TABLE snapshots (
  token TEXT PRIMARY KEY,
  organization_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  sequence INTEGER NOT NULL,
  view TEXT NOT NULL
) STRICT;
CREATE TABLE snapshot_records (
  token TEXT NOT NULL REFERENCES snapshots (token) ON DELETE CASCADE,
  collection TEXT NOT NULL,
  id TEXT NOT NULL,
  sequence INTEGER NOT NULL,
  PRIMARY KEY (token, collection, id)
) STRICT, WITHOUT ROWID;`;

export const PLAN_USAGE = `
CREATE TABLE plan_usage (
  runtime_event_id TEXT PRIMARY KEY,
  organization_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  event TEXT NOT NULL
) STRICT;`;
