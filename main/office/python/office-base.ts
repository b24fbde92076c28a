/*
 * Brings the application's base to a usable state and reports how much work that took. A folder
 * without a readable marker counts as unfinished and is removed first; a base that can be compared
 * with its record is mended. The environment step then follows for every outcome, with the package
 * installation handed to it as its seed. Recorded files have to be released before they change and
 * are protected again once the packages are in place. On Windows the launcher set is brought up to
 * date last, even for a base that needed nothing.
 */
import { rm } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { removeTree } from '../../support/remove-tree.ts';
import { checkBaseFiles, protectBaseFiles, releaseBaseFiles, type BaseCheck } from './base-files.ts';
import { ensureEnvironment, readMarker } from './environment.ts';
import { exists } from './files.ts';
import { installOfficePackages } from './office-packages.ts';
import { canReinstall, owningPackages, packageSources } from './package-records.ts';
import { environmentPaths, MARKER_NAME, type EnvironmentPaths, type Toolchain } from './paths.ts';
import { COMPILE_SOURCES, snippetCommand } from './snippets.ts';
import { buildVariables, runProcessTree, type Build } from './steps.ts';
import { chatLaunchers } from './windows-launchers.ts';

const COMPILE_TIMEOUT_MS = 300_000;

export interface BaseRequest extends Toolchain {
  readonly directory: string;
  readonly cache: string;
  readonly signal: AbortSignal;
}

export interface BaseResult {
  readonly outcome: 'checked' | 'built' | 'rebuilt' | 'repaired';
  readonly damagedFiles: number;
}

/** Builds the application's base, or checks it against its record and mends it. */
export async function prepareOfficeBase(request: BaseRequest): Promise<BaseResult> {
  const { signal, system } = request;
  signal.throwIfAborted();
  const build: Build = { ...request, env: buildVariables(process.env, request.cache) };
  const paths = environmentPaths(request.directory, request);
  const base = paths.environment;

  const isUnfinished = (await readMarker(base, request.python)) === undefined && (await exists(base));
  if (isUnfinished) await removeBase(base);
  signal.throwIfAborted();
  const check = await checkBaseFiles(base);
  // With no check result there is nothing to mend, so the outcome depends on whether an unfinished
  // base was just removed.
  const outcome = check ? await mend(build, paths, check) : isUnfinished ? 'rebuilt' : 'built';

  await ensureEnvironment(build, paths, {
    seed: () => installOfficePackages(build, paths),
    helper: false,
    portable: system === 'win32',
  });
  signal.throwIfAborted();
  // 'checked' also covers a base that only lost added files. Its recorded files were neither
  // released nor rewritten, so they need no new protection.
  if (outcome !== 'checked') await protectBaseFiles(base);
  if (system === 'win32') await chatLaunchers(build, paths);
  return { outcome, damagedFiles: check?.damaged.length ?? 0 };
}

async function mend(build: Build, paths: EnvironmentPaths, { unreadable, damaged, added }: BaseCheck) {
  const base = paths.environment;
  for (const name of added) {
    build.signal?.throwIfAborted();
    await rm(path.join(base, name), { force: true });
  }
  // The interpreter may be a link, and links are not recorded.
  const isRunnable = !unreadable && (await exists(paths.interpreter));
  if (isRunnable && damaged.length === 0) return 'checked';
  const owners = isRunnable ? await owningPackages(paths, damaged) : undefined;
  // A repair needs an interpreter, an owner for each damaged file and a pinned requirement for
  // each owner. If one of these fails, the whole base goes and the caller's `ensureEnvironment`
  // has to build it again.
  if (!owners || !(await canReinstall(build.office, owners))) {
    await removeBase(base);
    return 'rebuilt';
  }
  await releaseBaseFiles(base);
  await installOfficePackages(build, paths, owners);
  // `installWheels` leaves out `--compile-bytecode` when it reinstalls named packages, so their
  // sources are compiled here in a step of their own.
  const sources = build.system === 'win32' ? await packageSources(paths.sitePackages, owners) : [];
  if (sources.length > 0) {
    const command = snippetCommand(paths.interpreter, COMPILE_SOURCES, ...sources);
    await runProcessTree(build, command, COMPILE_TIMEOUT_MS);
  }
  return 'repaired';
}

async function removeBase(base: string): Promise<void> {
  await releaseBaseFiles(base);
  // First the marker, so that a removal which is interrupted leaves an unfinished base.
  await rm(path.join(base, MARKER_NAME), { force: true });
  await removeTree(base);
}
