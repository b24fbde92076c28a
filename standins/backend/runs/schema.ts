/** The one run that each agent task has now, all launches with their reported ends and the steps that wait for their closing reply, the wake-ups that are gone, and which of its chat's replies stand on the task already. */
export const TASK_RUNS = `
CREATE TABLE task_runs (
  task_id TEXT PRIMARY KEY,
  launch_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  attention TEXT
) STRICT, WITHOUT ROWID;
CREATE TABLE task_launches (
  launch_id TEXT PRIMARY KEY,
  task_id TEXT NOT NULL,
  account_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  holds_reply INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
CREATE TABLE task_run_ends (launch_id TEXT NOT NULL, key TEXT NOT NULL, PRIMARY KEY (launch_id, key)) STRICT, WITHOUT ROWID;
CREATE TABLE held_steps (task_id TEXT PRIMARY KEY, launch_id TEXT NOT NULL) STRICT, WITHOUT ROWID;
CREATE TABLE task_wake_ups (task_id TEXT PRIMARY KEY, spent INTEGER NOT NULL) STRICT, WITHOUT ROWID;
CREATE TABLE task_replies (task_id TEXT NOT NULL, message_id TEXT NOT NULL, PRIMARY KEY (task_id, message_id))
STRICT, WITHOUT ROWID;`;
