/*
 * Creates the engine's private folders and returns their paths. A first pass makes each folder and
 * checks what the configuration folder holds. If that pass is refused, one repair removes the
 * rebuildable folders and runs the same pass again, and a second failure goes to the caller.
 * Filesystem errors with a known code become refusals on the way, while others pass through
 * unchanged and start no repair.
 */
import { chmod, mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeSealedTree } from '../../support/remove-tree.ts';
import { inspectConfigurationDirectory } from './configuration.ts';
import { entryAt } from './entries.ts';
import { OpenCodePrivateRuntimeError, refuseUnless, type PrivateRuntimeReason } from './errors.ts';
import { resetGlobalConfiguration } from './install-guard.ts';
import {
  privateRuntimeLayout,
  SEALED_FOLDER_MODE,
  STATE_DIRECTORIES,
  type PrivateRuntimeLayout,
} from './names.ts';

/** All that a repair removes. The database and the chats' files are never touched. */
const REBUILDABLE_DIRECTORIES = ['config', 'xdg-config'];

const REFUSAL_BY_ERROR_CODE: ReadonlyMap<unknown, PrivateRuntimeReason> = new Map([
  ['EACCES', 'runtime-access-denied'],
  ['EPERM', 'runtime-access-denied'],
  ['EBUSY', 'runtime-busy'],
  ['ENOTEMPTY', 'runtime-not-empty'],
]);

/** Makes the engine's folders, and repairs them once when what is there is refused. */
export async function prepareOpenCodePrivateRuntime(
  runtime: string,
  signal: AbortSignal,
  onRepaired: (reason: PrivateRuntimeReason) => void,
): Promise<PrivateRuntimeLayout> {
  signal.throwIfAborted();
  refuseUnless(path.isAbsolute(runtime), 'runtime-path-relative');
  const layout = privateRuntimeLayout(runtime);
  // Compares the resolved path, so `/a/..` is refused just as `/` is.
  refuseUnless(layout.runtimeDirectory !== path.parse(runtime).root, 'runtime-path-root');
  try {
    await prepareDirectories(layout);
  } catch (error) {
    const refusal = asRefusal(error);
    // An aborted start must not go on to remove folders.
    if (refusal === null || signal.aborted) throw error;
    await repair(layout).catch((again: unknown) => {
      throw asRefusal(again) ?? again;
    });
    // Reached only after the repair succeeded, and reports the reason of the first failure.
    onRepaired(refusal.reason);
  }
  signal.throwIfAborted();
  return layout;
}

async function repair(layout: PrivateRuntimeLayout): Promise<void> {
  // Through a link in its place the repair would remove somebody else's folders.
  refuseUnless((await entryAt(layout.runtimeDirectory))?.isDirectory() === true, 'runtime-non-directory');
  for (const name of REBUILDABLE_DIRECTORIES)
    await removeSealedTree(path.join(layout.runtimeDirectory, name));
  await prepareDirectories(layout);
}

async function prepareDirectories(layout: PrivateRuntimeLayout): Promise<void> {
  const { runtimeDirectory, configDirectory } = layout;
  await prepareDirectory(runtimeDirectory, PRIVATE_FOLDER_MODE);
  for (const name of STATE_DIRECTORIES)
    await prepareDirectory(path.join(runtimeDirectory, name), PRIVATE_FOLDER_MODE);
  // Seals the folder even if an earlier run left it writable.
  await prepareDirectory(configDirectory, SEALED_FOLDER_MODE);
  // A guard left here from an earlier run would make sealGlobalDependencyInstallGuard refuse with
  // global-config-early.
  await resetGlobalConfiguration(layout);
  // Empty is fine, since materialization lays the guard. Leftover configurations are accepted too
  // and stay until then.
  if ((await readdir(configDirectory)).length > 0) await inspectConfigurationDirectory(configDirectory);
}

async function prepareDirectory(folder: string, mode: number): Promise<void> {
  await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE }).catch(
    (error: NodeJS.ErrnoException) => {
      // Something else is in the way, which the next line refuses by name.
      if (!['EEXIST', 'ENOTDIR', 'ENOENT'].includes(error.code ?? '')) throw error;
    },
  );
  // Must stand before the chmod, which would follow a link and change the folder behind it.
  refuseUnless((await entryAt(folder))?.isDirectory() === true, 'runtime-non-directory');
  // mkdir leaves the mode of an existing folder alone, and the umask can take bits from a new one.
  await chmod(folder, mode);
}

function asRefusal(error: unknown): OpenCodePrivateRuntimeError | null {
  if (error instanceof OpenCodePrivateRuntimeError) return error;
  // Anything can be thrown, so a value without a code simply finds no entry.
  const reason = REFUSAL_BY_ERROR_CODE.get((error as NodeJS.ErrnoException | undefined)?.code);
  return reason ? new OpenCodePrivateRuntimeError(reason, { cause: error }) : null;
}
