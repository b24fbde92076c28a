/** On which day a member first had a project's shared folder on a computer of theirs. */
export const PROJECT_FOLDERS = `
CREATE TABLE project_folder_links (
  project_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  linked_at TEXT NOT NULL,
  PRIMARY KEY (project_id, user_id)
) STRICT, WITHOUT ROWID;`;
