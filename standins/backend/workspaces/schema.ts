/** Folders that members share: who has them, where they found them, and who is invited. */
export const SHARED_WORKSPACES = `
CREATE TABLE shared_workspaces (
  organization_id TEXT NOT NULL,
  id TEXT NOT NULL,
  key_digest TEXT NOT NULL,
  company_state TEXT,
  company_name TEXT,
  PRIMARY KEY (organization_id, id)
) STRICT, WITHOUT ROWID;
CREATE TABLE workspace_confirmations (
  organization_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  UNIQUE (organization_id, workspace_id, user_id)
) STRICT;
CREATE TABLE workspace_hints (
  organization_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  platform TEXT NOT NULL,
  directory TEXT NOT NULL,
  label TEXT NOT NULL,
  revision INTEGER NOT NULL,
  PRIMARY KEY (organization_id, workspace_id, platform)
) STRICT, WITHOUT ROWID;
CREATE TABLE workspace_cloud_locations (
  organization_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  location TEXT NOT NULL,
  revision INTEGER NOT NULL,
  UNIQUE (organization_id, workspace_id, user_id)
) STRICT;
CREATE TABLE workspace_invitations (
  id TEXT PRIMARY KEY,
  organization_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  sender_id TEXT NOT NULL,
  recipient_id TEXT NOT NULL,
  label TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'pending',
  discovery TEXT NOT NULL DEFAULT 'unchecked',
  failure_reason TEXT,
  revision INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;`;
