import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { AUTOMATION_TABLES, createAutomationTables } from '../automations/store.ts';
import { applyLocalDataMigrations } from '../schema/cache-migrations.ts';
import { openDurableDatabase } from '../rescue/durable-database.ts';
import type { SqliteConnection, SqliteParameters } from '../sqlite/connection.ts';
import { requireSoundDatabase } from '../sqlite/damage.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';

const IMPORT_BATCH = 200;
/** What a cache notes about itself means nothing anywhere else. */
const MEMBERS_STATE = `namespace NOT IN ('cache-authority', 'cache-feed', 'cache-refresh')`;
/**
 * Every write waits for the disk, also on systems that only hand it on to the drive. While a thread writes a long template
 * the others wait for it, and it for them, longer than usual.
 */
export const DURABLE_SETTINGS =
  'PRAGMA synchronous = FULL; PRAGMA fullfsync = ON; PRAGMA busy_timeout = 60000;';
const COLUMNS = `scope_key, scope_kind, account_id, organization_id, namespace, state_key, schema_version,
  value_json, updated_at`;

interface DurableStateOptions {
  readonly cacheRoot: string;
  readonly openConnection: (file: string) => SqliteConnection;
  readonly report: (stage: 'refresh', cause: unknown) => void;
}

/** Opens the one database of device state, which outlives every cache and every sign-out. */
export async function openDurableDeviceState({
  cacheRoot,
  openConnection,
  report,
}: DurableStateOptions): Promise<SqliteConnection> {
  const folder = path.join(cacheRoot, 'durable');
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  if (!(await lstat(folder)).isDirectory()) throw new Error('Unsafe durable state root');
  const file = path.join(folder, 'device-state.sqlite3');
  const entry = await lstatIfPresent(file);
  if (entry !== null && !entry.isFile()) throw new Error('Unsafe durable state file');
  return openDurableDatabase({
    file,
    openConnection,
    prepare,
    saved: ['device_state', 'device_state_imports', ...AUTOMATION_TABLES],
    report: (error) => report('refresh', error),
  });
}

function prepare(connection: SqliteConnection): void {
  applyLocalDataMigrations(connection);
  connection.exec(`
    ${DURABLE_SETTINGS}
    CREATE TABLE IF NOT EXISTS device_state_imports (source TEXT PRIMARY KEY) STRICT;
  `);
  createAutomationTables(connection);
  requireSoundDatabase(connection);
}

/** Takes over, once for each source, what older builds kept inside a cache database. What is here already stays. */
export function importLegacyDeviceState(
  source: SqliteConnection,
  target: SqliteConnection,
  identity: string,
): void {
  const imported = target.get('SELECT 1 FROM device_state_imports WHERE source = @identity', { identity });
  // Without anything to take over nothing is written, so that a full disk keeps nobody from signing out.
  if (imported !== undefined || !hasDeviceState(source)) return;
  target.transaction(() => {
    importDeviceState(source, target);
    target.run('INSERT INTO device_state_imports (source) VALUES (@identity)', { identity });
  });
}

function importDeviceState(source: SqliteConnection, target: SqliteConnection): void {
  for (const row of deviceStateRows(source)) {
    target.run(
      `INSERT INTO device_state (${COLUMNS}) VALUES (${COLUMNS.replaceAll(/\w+/g, '@$&')})
       ON CONFLICT (scope_key, namespace, state_key) DO NOTHING`,
      { ...row } as SqliteParameters,
    );
  }
}

function hasDeviceState(source: SqliteConnection): boolean {
  // A first start that was interrupted leaves a file without tables.
  const table = source.get(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'device_state'`);
  return table !== undefined && source.get(`SELECT 1 FROM device_state WHERE ${MEMBERS_STATE}`) !== undefined;
}

function* deviceStateRows(source: SqliteConnection) {
  for (let last = { scopeKey: '', namespace: '', key: '' }; ;) {
    const rows = source.all(
      `SELECT ${COLUMNS} FROM device_state
       WHERE (scope_key, namespace, state_key) > (@scopeKey, @namespace, @key) AND ${MEMBERS_STATE}
       ORDER BY scope_key, namespace, state_key LIMIT ${IMPORT_BATCH}`,
      last,
    );
    yield* rows;
    const final = rows.at(-1);
    if (final === undefined || rows.length < IMPORT_BATCH) return;
    last = {
      scopeKey: expectSqliteString(final, 'scope_key'),
      namespace: expectSqliteString(final, 'namespace'),
      key: expectSqliteString(final, 'state_key'),
    };
  }
}
