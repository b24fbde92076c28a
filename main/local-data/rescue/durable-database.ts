import { existsSync, renameSync, rmSync } from 'node:fs';
import { DATABASE_PARTS, setAsideFile } from '../scope/set-aside.ts';
import { DATABASE_COMPANIONS } from '../scope/superseded-files.ts';
import { configureLocalDataConnection, SqliteConnection } from '../sqlite/connection.ts';
import { isDamagedDatabase } from '../sqlite/damage.ts';
import { rescueTables, type StandIns } from './tables.ts';

const pendingFile = (file: string) => `${file}.rescued`;

export interface DurableDatabase {
  readonly file: string;
  readonly openConnection?: (file: string) => SqliteConnection;
  /** Makes the tables of a new file, and throws when an old one is damaged. */
  readonly prepare: (connection: SqliteConnection) => void;
  /** The tables that nothing else can fill again. */
  readonly saved: readonly string[];
  /** For tables whose rows are worth having again with no more than their indexes tell. */
  readonly standIns?: StandIns;
  /** Puts right what no longer fits together, since rows may be missing. */
  readonly reconcile?: (connection: SqliteConnection) => void;
  /** Told of damage, and of a rescue that failed. */
  readonly report: (error: unknown) => void;
}

/**
 * Opens a database that holds what the member has nowhere else. A damaged one is set aside, and a new one begins with all
 * that its sound pages hold: at once, or when the damage shows later.
 */
export function openDurableDatabase(database: DurableDatabase): SqliteConnection {
  const { file, report } = database;
  finishReplacement(file);
  const connection = openOrReplace(database);
  connection.watchFailures((error) => {
    if (!isDamagedDatabase(error)) return;
    report(error);
    connection.exchange(() => replaceOrReopen(database, connection));
  });
  return connection;
}

/** Whether an earlier file at this place was damaged, so that some of its rows may be lost. */
export function hasDamagedPredecessor(file: string): boolean {
  return existsSync(setAsideFile(file));
}

function openOrReplace(database: DurableDatabase): SqliteConnection {
  try {
    return openPrepared(database, database.file);
  } catch (error) {
    if (!isDamagedDatabase(error)) throw error;
    database.report(error);
    return replaceDamaged(database);
  }
}

/** On a full disk the sound pages stay in use, and the next start tries again. */
function replaceOrReopen(database: DurableDatabase, holder: SqliteConnection): SqliteConnection {
  try {
    return replaceDamaged(database);
  } catch (error) {
    database.report(error);
    holder.watchFailures(() => undefined);
    const connection = openRaw(database, database.file);
    configureLocalDataConnection(connection);
    return connection;
  }
}

/** The damaged file stays in its place until the new one is complete, and beside it for whatever could not be read. */
function replaceDamaged(database: DurableDatabase): SqliteConnection {
  const { file, saved, standIns, reconcile } = database;
  const pending = pendingFile(file);
  for (const part of DATABASE_PARTS) rmSync(`${pending}${part}`, { force: true });
  const rescued = openPrepared(database, pending);
  try {
    rescueTables(file, rescued, saved, standIns);
    reconcile?.(rescued);
  } finally {
    rescued.close();
  }
  for (const part of DATABASE_PARTS) {
    rmSync(`${setAsideFile(file)}${part}`, { force: true });
    if (existsSync(`${file}${part}`)) renameSync(`${file}${part}`, `${setAsideFile(file)}${part}`);
  }
  finishReplacement(file);
  return openPrepared(database, file);
}

/** Also after a crash between the two renames: only a complete file is ever without a damaged one in its place. */
function finishReplacement(file: string): void {
  if (existsSync(file) || !existsSync(pendingFile(file))) return;
  // The log of the damaged file would be replayed over the new one.
  for (const part of DATABASE_COMPANIONS) rmSync(`${file}${part}`, { force: true });
  renameSync(pendingFile(file), file);
}

function openPrepared(database: DurableDatabase, file: string): SqliteConnection {
  const connection = openRaw(database, file);
  try {
    database.prepare(connection);
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

function openRaw({ openConnection }: DurableDatabase, file: string): SqliteConnection {
  return (openConnection ?? SqliteConnection.open)(file);
}
