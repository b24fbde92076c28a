/** Each time at which an automation ran, once. A run without a check has no summary, and started what has its id. */
export const AUTOMATION_RUNS = `
  CREATE TABLE automation_runs (
    id TEXT PRIMARY KEY, automation_id TEXT NOT NULL, nominal_at TEXT NOT NULL, summary TEXT
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX runs_by_automation ON automation_runs (automation_id, nominal_at);`;

/** Apart from the automations' rows, which every member of their project reads. Each copy has a bookmark of its own. */
export const AUTOMATION_CHECKS = `
  CREATE TABLE automation_checks (automation_id TEXT PRIMARY KEY, definition TEXT NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TABLE automation_cursors (
    automation_id TEXT PRIMARY KEY, cursor TEXT NOT NULL, revision INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE automation_keys (
    automation_id TEXT NOT NULL, key TEXT NOT NULL, PRIMARY KEY (automation_id, key)
  ) STRICT, WITHOUT ROWID;`;
