/**
 * Tables for skill uploads, with the reservation as JSON, and for skill versions per
 * configuration.
 */
export const SKILLS = `
CREATE TABLE skill_uploads (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL,
  path TEXT NOT NULL,
  state TEXT NOT NULL,
  reservation TEXT NOT NULL
) STRICT;
CREATE TABLE skill_grants (configuration_id TEXT PRIMARY KEY, versions TEXT NOT NULL) STRICT;`;
