import { mkdtemp, rmdir, symlink, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { replacePrivateFile } from '../../support/private-file.ts';
import { readIfPresent, unlessMissing } from './files.ts';
import { SHARED_LINK_NAME, type EnvironmentPaths } from './paths.ts';
import { COPY_SIGNED_OFFICE, MAKE_LAUNCHERS, snippetCommand } from './snippets.ts';
import { runProcessTree, type Build } from './steps.ts';

const COPY_TIMEOUT_MS = 120_000;
const INSTALL_TIMEOUT_MS = 300_000;
export const LAUNCHERS_TIMEOUT_MS = 60_000;

/** Never reaches the network. macOS copies the whole payload, whose signatures an installer would break. */
export async function installOfficePackages(
  build: Build,
  paths: EnvironmentPaths,
  reinstall: readonly string[] = [],
): Promise<void> {
  if (build.system === 'win32') return installWheels(build, paths, reinstall);
  const payload = path.join(build.office, 'site-packages');
  await runProcessTree(
    build,
    snippetCommand(paths.interpreter, COPY_SIGNED_OFFICE, payload),
    COPY_TIMEOUT_MS,
  );
  await makeLaunchers(build, paths, payload);
}

async function installWheels(build: Build, paths: EnvironmentPaths, reinstall: readonly string[]) {
  // uv cannot take an extended-length path, so it gets a short way into the environment.
  const folder = await mkdtemp(path.join(tmpdir(), 'osl-uv-'));
  const junction = path.join(folder, 'v');
  const interpreter = path.join(junction, 'Scripts', 'python.exe');
  const env = {
    ...build.env,
    UV_PYTHON: interpreter,
    VIRTUAL_ENV: junction,
    UV_PROJECT_ENVIRONMENT: junction,
  };
  const command = [
    [path.join(build.uvBin, 'uv.exe'), 'pip', 'install', '--python', interpreter],
    ['--no-config', '--no-cache', '--no-installer-metadata', '--offline', '--no-index'],
    ['--find-links', build.office, '--require-hashes', '--only-binary', ':all:', '--link-mode', 'copy'],
    reinstall.length === 0
      ? ['--compile-bytecode']
      : reinstall.flatMap((name) => ['--reinstall-package', name]),
    ['--requirements', path.join(build.office, 'requirements.txt')],
  ].flat();
  try {
    await symlink(withoutNamespace(paths.environment), junction, 'junction');
    await runProcessTree({ env, signal: build.signal }, command, INSTALL_TIMEOUT_MS);
  } finally {
    // Nothing recursive here: it would empty the environment through a junction that stayed.
    await unlessMissing(unlink(junction), undefined)
      .then(() => rmdir(folder))
      .catch(() => undefined);
  }
}

const withoutNamespace = (folder: string) =>
  folder.replace(/^\\\\\?\\UNC\\/, '\\\\').replace(/^\\\\\?\\/, '');

function makeLaunchers(build: Build, { interpreter }: EnvironmentPaths, packages: string): Promise<void> {
  return runProcessTree(build, snippetCommand(interpreter, MAKE_LAUNCHERS, packages), LAUNCHERS_TIMEOUT_MS);
}

/** Lets a chat's environment see the base's packages. On Windows its launchers are linked from the base. */
export async function linkSharedOffice(
  build: Build,
  chat: EnvironmentPaths,
  packages: string,
): Promise<void> {
  await replacePrivateFile(path.join(chat.sitePackages, SHARED_LINK_NAME), `${packages}\n`);
  if (build.system !== 'win32') await makeLaunchers(build, chat, packages);
}

/** Also restores a link that was deleted: without it the chat would have no Office packages for good. */
export async function pointAtSharedOffice(chat: EnvironmentPaths, packages: string): Promise<void> {
  const link = path.join(chat.sitePackages, SHARED_LINK_NAME);
  if ((await readIfPresent(link)) !== `${packages}\n`) await replacePrivateFile(link, `${packages}\n`);
}
