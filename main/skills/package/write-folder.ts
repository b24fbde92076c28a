/*
 * Puts a validated package on disk as a folder that bears its name. The path is checked first,
 * then packageToWrite supplies a freshly verified copy, and then the destination must be vacant.
 * The files go into a staging folder beside the destination, and a single rename moves them into
 * place. Any failure on the way removes the staging folder and surfaces as a refusal or through
 * rethrowAsIo.
 */
import { mkdir, mkdtemp, rename } from 'node:fs/promises';
import path from 'node:path';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { writeNewFile } from '../../support/new-file.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { refuse, rethrowAsIo } from './error.ts';
import type { SkillPackageLimits } from './limits.ts';
import type { ValidatedSkillPackage } from './model.ts';
import { assertExistingPathIsSymlinkFree, requireCanonicalAbsolutePath } from './safe-paths.ts';
import { packageToWrite } from './validate.ts';

export interface SkillWriteRequest {
  readonly destination: string;
  readonly limits: SkillPackageLimits;
  readonly package: ValidatedSkillPackage;
  readonly signal?: AbortSignal | undefined;
}

/** Writes into a staging folder and renames it, so the destination holds the whole package or does not exist. */
export async function materializeSkillPackage(request: SkillWriteRequest) {
  const { destination, signal } = request;
  signal?.throwIfAborted();
  requireCanonicalAbsolutePath(destination, 'Skill package destination');
  if (path.basename(destination) !== request.package.packageName) {
    refuse('destination_invalid', 'Materialization destination directory must match the package name.');
  }
  const { files, packageName, packageHash } = packageToWrite(request.package, request.limits);
  await assertVacant(destination);

  let staging: string | undefined;
  try {
    // The staging folder lies in the destination's own parent because a rename does not work
    // across filesystems. The random ending from mkdtemp keeps concurrent writers of one package
    // apart.
    staging = await mkdtemp(path.join(path.dirname(destination), `.${packageName}.staging-`));
    for (const { path: relative, content } of files) {
      // Package paths use "/" everywhere; splitting lets path.join apply the platform's separator.
      const file = path.join(staging, ...relative.split('/'));
      await mkdir(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER_MODE });
      await writeNewFile(file, content, signal).catch((error: unknown) =>
        rethrowAsIo(error, 'A materialized package file could not be written safely.', signal),
      );
    }
    // The last moment at which an abort counts. Once the rename has succeeded, the result is
    // reported as written.
    signal?.throwIfAborted();
    await rename(staging, destination);
    return { destination, packageHash };
  } catch (error) {
    // A failed cleanup is swallowed so that the original error is the one reported. `staging` is
    // undefined when mkdtemp itself failed.
    if (staging !== undefined) await removeTree(staging).catch(() => undefined);
    // The destination was vacant earlier, but another process may have filled it while the files
    // were being written.
    if (isOccupied(error)) {
      refuse('destination_exists', 'Materialization destination was created concurrently.', error);
    }
    return rethrowAsIo(error, 'Skill package could not be materialized.', signal);
  }
}

/** True for the failure of a rename onto a folder that has content. */
export function isOccupied(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  // Systems may give either code for the same situation.
  return code === 'EEXIST' || code === 'ENOTEMPTY';
}

/** A rename would replace an empty folder without a word. */
async function assertVacant(destination: string): Promise<void> {
  // The parent must exist beforehand, since nothing here creates it and mkdtemp would fail without
  // it.
  if (!(await assertExistingPathIsSymlinkFree(path.dirname(destination))).isDirectory()) {
    refuse('destination_invalid', 'Materialization destination parent must be a directory.');
  }
  const existing = await lstatIfPresent(destination).catch((cause: unknown) =>
    refuse('io_failure', 'Materialization destination is unavailable.', cause),
  );
  if (!existing) return;
  refuse(
    'destination_exists',
    'Materialization destination already exists; use a new content-addressed destination.',
  );
}
