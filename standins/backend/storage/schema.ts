/** Objects lie in the database: no name from outside ever becomes the name of a file. */
export const STORAGE = `
CREATE TABLE objects (
  bucket TEXT NOT NULL,
  path TEXT NOT NULL,
  content_id TEXT NOT NULL,
  mime_type TEXT NOT NULL,
  byte_size INTEGER NOT NULL,
  PRIMARY KEY (bucket, path)
) STRICT, WITHOUT ROWID;
CREATE TABLE object_pieces (
  content_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  bytes BLOB NOT NULL,
  PRIMARY KEY (content_id, position)
) STRICT;
CREATE TABLE resumable_uploads (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  bucket TEXT NOT NULL,
  path TEXT NOT NULL,
  byte_size INTEGER NOT NULL
) STRICT;
CREATE TABLE reservations (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  bucket TEXT NOT NULL,
  path TEXT NOT NULL UNIQUE,
  file_name TEXT NOT NULL,
  mime_type TEXT NOT NULL,
  byte_size INTEGER NOT NULL,
  sha256 TEXT NOT NULL,
  metadata TEXT,
  expires_at INTEGER NOT NULL
) STRICT;
CREATE TABLE library_usage (runtime_event_id TEXT PRIMARY KEY, event TEXT NOT NULL) STRICT;`;
