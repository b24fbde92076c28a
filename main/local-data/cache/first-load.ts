import { open } from 'node:fs/promises';
import type { SqliteConnection } from '../sqlite/connection.ts';

// Until a first load has ended, its file holds nothing that the cloud would not send again. It is then written without
// a log and without waiting for the disk, which takes a third of the time, and made durable as a whole. A file in which
// that is not noted yet may be torn after a crash or a power cut, and is thrown away.

const UNFINISHED = 1;

export function isFirstLoadUnfinished(connection: SqliteConnection): boolean {
  return connection.get('PRAGMA user_version')?.['user_version'] === UNFINISHED;
}

export function beginFirstLoad(connection: SqliteConnection): void {
  // The note must be on the disk before anything that it speaks of.
  connection.exec(
    `PRAGMA user_version = ${UNFINISHED}; PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF`,
  );
}

export async function endFirstLoad(connection: SqliteConnection, file: string): Promise<void> {
  // Off the main thread: by the time of the checkpoint hardly anything is left to wait for.
  const handle = await open(file, 'r+');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
  connection.exec(`PRAGMA synchronous = NORMAL; PRAGMA journal_mode = WAL; PRAGMA user_version = 0`);
}
