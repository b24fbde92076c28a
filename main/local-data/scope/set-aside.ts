import { rename, rm } from 'node:fs/promises';
import { ignoreMissing } from '../../support/missing-file.ts';
import { DATABASE_COMPANIONS } from './superseded-files.ts';

const SUFFIX = '.set-aside';
const PARTS = ['', ...DATABASE_COMPANIONS];

/** Makes room for a new database where one lies that cannot be used, and answers where that one is now. */
export async function setDatabaseAside(file: string): Promise<string> {
  const aside = `${file}${SUFFIX}`;
  await removeDatabase(aside);
  for (const part of PARTS) {
    await rename(`${file}${part}`, `${aside}${part}`).catch(ignoreMissing);
  }
  return aside;
}

export async function removeSetAsideDatabase(file: string): Promise<void> {
  await removeDatabase(`${file}${SUFFIX}`);
}

/** With its log: that of a database which is gone would be replayed over the next one of this name. */
export async function removeDatabase(file: string): Promise<void> {
  for (const part of PARTS) await rm(`${file}${part}`, { force: true });
}
