import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';

const SQLITE_BUSY = 5;

export class BackendFolderInUseError extends Error {
  override readonly name = 'BackendFolderInUseError';

  constructor() {
    super(
      'The local backend is running or starting already for this data folder. Use that one, or stop it first.',
    );
  }
}

/** One backend for each data folder. SQLite's file lock goes with the process, however that ends. */
export function lockFolder(folder: string): Disposable {
  const lock = new DatabaseSync(path.join(folder, 'backend.lock'));
  try {
    // Only one of two racing callers can fail to get this level; with EXCLUSIVE both could.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
    return lock;
  } catch (error) {
    lock.close();
    throw (error as { errcode?: number }).errcode === SQLITE_BUSY ? new BackendFolderInUseError() : error;
  }
}
