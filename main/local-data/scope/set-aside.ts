import { rename, rm } from 'node:fs/promises';
import { ignoreMissing } from '../../support/missing-file.ts';
import { DATABASE_COMPANIONS } from './superseded-files.ts';

/** What stands behind a database's name: nothing for the file itself. */
export const DATABASE_PARTS = ['', ...DATABASE_COMPANIONS];
/** Where a database lies that could not be used, until the next one takes that place. */
export const setAsideFile = (file: string) => `${file}.set-aside`;

/** Makes room for a new database where one lies that cannot be used, and answers where that one is now. */
export async function setDatabaseAside(file: string): Promise<string> {
  const aside = setAsideFile(file);
  await removeDatabase(aside);
  for (const part of DATABASE_PARTS) {
    await rename(`${file}${part}`, `${aside}${part}`).catch(ignoreMissing);
  }
  return aside;
}

export async function removeSetAsideDatabase(file: string): Promise<void> {
  await removeDatabase(setAsideFile(file));
}

/** With its log: that of a database which is gone would be replayed over the next one of this name. */
export async function removeDatabase(file: string): Promise<void> {
  for (const part of DATABASE_PARTS) await rm(`${file}${part}`, { force: true });
}
