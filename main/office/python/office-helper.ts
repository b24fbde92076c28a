/*
 * Puts the Office helper module into an environment's site-packages and writes it only when the
 * installed text differs. The folders are created and checked from the top down before the file is
 * read, so a link in place of a folder ends in an error.
 */
import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { pathSteps } from '../../support/link-free-path.ts';
import { ignoreTaken } from '../../support/new-file.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../../support/private-file.ts';
import { NoPlainFileError, readUnsharedFile } from '../../support/steady-file.ts';
import { OFFICE_HELPER } from '../skill-packages.ts';
import { unlessMissing } from './files.ts';
import type { EnvironmentPaths } from './paths.ts';

/** Agents can write in their environment, so no link in it is followed. */
export async function installOfficeHelper({ environment, sitePackages }: EnvironmentPaths): Promise<void> {
  // Steps shorter than the environment's own path lie above it and are left out. The environment
  // itself is checked but not created, so it has to exist already.
  for (const folder of pathSteps(sitePackages).filter((step) => step.length >= environment.length)) {
    if (folder !== environment) await mkdir(folder, PRIVATE_FOLDER_MODE).catch(ignoreTaken);
    if (!(await lstat(folder)).isDirectory()) throw new Error('Invalid Office helper directory.');
  }
  const file = path.join(sitePackages, 'ostrel_office.py');
  const installed = await unlessMissing(readUnsharedFile(file, Buffer.byteLength(OFFICE_HELPER)), null).catch(
    (cause: unknown) => {
      throw cause instanceof NoPlainFileError ? new Error('Invalid Office helper file.', { cause }) : cause;
    },
  );
  // A missing file was read as null, which differs from the helper's text, so it is written just
  // as an outdated one is.
  if (installed?.toString() !== OFFICE_HELPER) await replacePrivateFile(file, OFFICE_HELPER);
}
