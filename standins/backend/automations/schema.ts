/** What automations have started, each once. */
export const AUTOMATION_RUNS = `
CREATE TABLE automation_runs (
  id TEXT PRIMARY KEY,
  automation_id TEXT NOT NULL,
  nominal_at TEXT NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX runs_by_automation ON automation_runs (automation_id, nominal_at);`;

/** Apart from the automations' rows, which every member of their project reads. */
export const AUTOMATION_CHECKS = `
CREATE TABLE automation_checks (automation_id TEXT PRIMARY KEY, definition TEXT NOT NULL) STRICT, WITHOUT ROWID;`;
