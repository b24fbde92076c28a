/** The one way to a local database, for every subsystem that keeps one. */
export { SqliteConnection, configureLocalDataConnection } from './sqlite/connection.ts';
export type { SqliteParameters, SqliteRow, SqliteRunResult } from './sqlite/connection.ts';
export {
  expectNullableSqliteString,
  expectSqliteNumber,
  expectSqliteString,
  sqliteBoolean,
} from './sqlite/row-readers.ts';
export { ForeignSchemaError, applyMigrations } from './schema/runner.ts';
export type { Migration, MigrationLedger } from './schema/runner.ts';
export { hasDamagedPredecessor, openDurableDatabase } from './rescue/durable-database.ts';
export { isDamagedDatabase, isStorageFull, requireSoundDatabase, storeIfRoom } from './sqlite/damage.ts';
