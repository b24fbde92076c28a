import { open } from 'node:fs/promises';
import { sha256 } from '../../support/digest.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';

// Until a first load has ended, its file holds nothing that the cloud would not send again. It is then written without
// waiting for the disk, which takes half the time, and made durable as a whole. The end of this program tears nothing in
// such a file, but a power cut or a crash of the system may. So the file names the system's boot that it is written in,
// and counts in no other.

/** Names the system's current boot; null where that cannot be told. */
export type ReadBootId = () => Promise<string | null>;

const ENDED = 0;
const UNKNOWN_BOOT = 1;
/** The log is folded in after as many bytes as with pages of the usual size. */
export const USUAL_SETTINGS =
  'PRAGMA synchronous = NORMAL; PRAGMA cache_size = -2000; PRAGMA wal_autocheckpoint = 250';
/** Each page of records changes all indexes, which are written and read again and again unless they find room. */
const LOAD_SETTINGS =
  'PRAGMA synchronous = OFF; PRAGMA cache_size = -65536; PRAGMA wal_autocheckpoint = 4000';

function markOf(bootId: string | null): number {
  return bootId === null ? UNKNOWN_BOOT : UNKNOWN_BOOT + 1 + Number.parseInt(sha256(bootId).slice(0, 7), 16);
}

const readMark = (connection: SqliteConnection) =>
  Number(connection.get('PRAGMA user_version')?.['user_version']);

export function isFirstLoadUnfinished(connection: SqliteConnection): boolean {
  return readMark(connection) !== ENDED;
}

/** True when the system may have lost a part of what was written. */
export async function isFirstLoadTorn(
  connection: SqliteConnection,
  readBootId: ReadBootId,
): Promise<boolean> {
  const mark = readMark(connection);
  return mark !== ENDED && (mark === UNKNOWN_BOOT || mark !== markOf(await readBootId()));
}

/** Also goes on with one that this boot has seen begin. */
export async function beginFirstLoad(connection: SqliteConnection, readBootId: ReadBootId): Promise<void> {
  const mark = markOf(await readBootId());
  // The mark must be on the disk before anything that it speaks of.
  if (readMark(connection) !== mark) {
    connection.exec(`PRAGMA user_version = ${mark}; PRAGMA wal_checkpoint(TRUNCATE)`);
  }
  connection.exec(LOAD_SETTINGS);
}

export async function endFirstLoad(connection: SqliteConnection, file: string): Promise<void> {
  connection.exec('PRAGMA wal_checkpoint');
  // Off the main thread. What is written meanwhile stays in the log, so that the file is whole under it.
  const handle = await open(file, 'r+');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
  connection.exec(`${USUAL_SETTINGS}; PRAGMA user_version = ${ENDED}; PRAGMA wal_checkpoint(TRUNCATE)`);
}
