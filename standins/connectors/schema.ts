/** A connection's own row is in the collection integration_connections; here is what members never read. */
export const CONNECTOR_TABLES = `
CREATE TABLE connector_authorizations (
  connection_id TEXT PRIMARY KEY,
  request_digest TEXT NOT NULL UNIQUE,
  account TEXT NOT NULL,
  expires_at INTEGER NOT NULL
) STRICT;
CREATE TABLE connector_grants (connection_id TEXT PRIMARY KEY, expires_at INTEGER NOT NULL) STRICT;
CREATE TABLE connector_documents (
  space TEXT NOT NULL,
  id TEXT NOT NULL,
  document TEXT NOT NULL,
  PRIMARY KEY (space, id)
) STRICT;`;
