/** The connectors that an organization made itself. */
export const MCP_SERVER_COLUMNS = {
  server_key: '',
  display_name: '',
  source_kind: '',
  status: 'draft',
  execution_location: 'cloud',
  gateway_route_id: null as string | null,
  supported_authentication_strategies: [] as readonly string[],
  risk_metadata: {} as Readonly<Record<string, unknown>>,
  draft_revision: null as number | null,
  draft_source_definition: null as Readonly<Record<string, unknown>> | null,
  draft_tool_manifest: null as Readonly<Record<string, unknown>> | null,
  draft_definition_hash: null as string | null,
  draft_manifest_hash: null as string | null,
  active_revision: null as number | null,
  active_source_definition: null as Readonly<Record<string, unknown>> | null,
  active_tool_manifest: null as Readonly<Record<string, unknown>> | null,
  active_definition_hash: null as string | null,
  active_manifest_hash: null as string | null,
  archived_at: null as string | null,
  archived_by: null as string | null,
};

/**
 * The tables beside mcp_servers. Code that fills them inserts by position, so a new or moved
 * column needs the same change in those VALUES lists. The three-part key of the statuses keeps one
 * row for each device: a member who reports from two computers has two rows for the same
 * connector. In shared_logins, metadata is JSON that can be read without the key, while sealed
 * holds the encrypted secret.
 */
export const LOCAL_CONNECTOR_TABLES = `
CREATE TABLE shared_logins (server_id TEXT PRIMARY KEY, metadata TEXT NOT NULL, sealed BLOB NOT NULL) STRICT;
CREATE TABLE local_connector_statuses (
  server_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  status TEXT NOT NULL,
  server_revision INTEGER NOT NULL,
  reported_at TEXT NOT NULL,
  PRIMARY KEY (server_id, user_id, device_id)
) STRICT;
CREATE TABLE local_tool_calls (id TEXT PRIMARY KEY, user_id TEXT NOT NULL, event TEXT NOT NULL) STRICT;`;
