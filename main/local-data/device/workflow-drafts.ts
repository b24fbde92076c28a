import { configureLocalDataConnection, SqliteConnection } from '../sqlite/connection.ts';
import { MAX_TEMPLATE_EDIT_BYTES } from '../../contracts/templates/size.ts';
import { DURABLE_SETTINGS } from './durable.ts';
import { SqliteDeviceStateRepository } from './state-store.ts';

/** Where unsaved edits of workflow templates lie, and how large they may be. */
export const WORKFLOW_DRAFTS = {
  namespace: 'workflow-template-drafts',
  /** Beside them: what was typed last, what was sent to the cloud, and the later changes of a long one. */
  journal: 'workflow-template-journal',
  limits: { maximumBytes: MAX_TEMPLATE_EDIT_BYTES, maximumKeys: 100_000, maximumDepth: 32 },
} as const;

export const DRAFT_LIMITS = [
  [WORKFLOW_DRAFTS.namespace, WORKFLOW_DRAFTS.limits],
  [WORKFLOW_DRAFTS.journal, WORKFLOW_DRAFTS.limits],
] as const;

/** For a thread of its own: gives it the device state in `file` for as long as it works on one draft. */
export function withDraftState<Value>(
  file: string,
  work: (state: SqliteDeviceStateRepository) => Value,
): Value {
  const connection = SqliteConnection.open(file);
  try {
    configureLocalDataConnection(connection);
    // Nobody else can write while SQLite parses the text to check it, or moves half of it to the disk and back.
    connection.exec(`${DURABLE_SETTINGS} PRAGMA ignore_check_constraints = ON; PRAGMA cache_size = -131072;`);
    return work(new SqliteDeviceStateRepository(connection, undefined, new Map(DRAFT_LIMITS)));
  } finally {
    connection.close();
  }
}
