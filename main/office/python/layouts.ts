/*
 * Computes from environment variables where the Python environments of an account and of a chat
 * live. Folder names come from keys over what an environment depends on, so a change of
 * interpreter or requirements picks another folder instead of reusing one that no longer fits. The
 * workspace layout starts from the account layout and adds the chat's real folder to the key.
 * Nothing is created here; the folder rows at the end tell other code where such environments can
 * be found and how their names look.
 */
import { readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import { exists } from './files.ts';
import {
  environmentPaths,
  folderKey,
  SHORT_KEY,
  shortKey,
  type EnvironmentPaths,
  type PythonSystem,
  type Toolchain,
} from './paths.ts';

/**
 * Goes into the shared key and the newer chat key, so another value moves these environments to
 * new folders. Legacy keys leave it out.
 */
const SHARED_OFFICE_LAYOUT = 'shared-office-base-v1';
const BAD_CONFIGURATION =
  '[python_configuration_unavailable] The bundled Python environment is unavailable. Report this runtime failure; do not switch to system Python.';

export type Variables = Readonly<Record<string, string | undefined>>;
type EnvironmentKind = 'projects' | 'shared';

export interface AccountLayout extends Toolchain {
  readonly state: string;
  /**
   * When set, it takes the place of the account base as the shared environment, though the account
   * base's path is still computed.
   */
  readonly appBase: string | undefined;
  readonly accountBase: string;
  /** The environments outlive a move of the interpreter, since their keys hold its identity and no path. */
  readonly portable: boolean;
  readonly interpreterKey: string;
  readonly packageKeys: readonly string[];
}

export interface WorkspaceLayout extends Toolchain {
  readonly state: string;
  readonly chat: EnvironmentPaths;
  readonly shared: EnvironmentPaths;
  /** The chat's environment has Office packages of its own. */
  readonly isLegacy: boolean;
  readonly usesAppBase: boolean;
  readonly portable: boolean;
}

/** Undefined where the engine runs without a managed Python. */
export async function accountPythonLayout(
  variables: Variables,
  system: PythonSystem,
): Promise<AccountLayout | undefined> {
  const required = ['OSTREL_PYTHON_PATH', 'OSTREL_UV_BIN', 'OSTREL_PYTHON_STATE', 'OSTREL_OFFICE_WHEELS'].map(
    (name) => variables[name] ?? '',
  );
  // With all four unset there is no managed Python. With only some set, the missing ones become
  // empty strings, fail the test for absolute paths below and raise the configuration error.
  if (required.every((value) => value === '')) return undefined;
  const [python = '', uvBin = '', state = '', office = ''] = required;
  const { OSTREL_PYTHON_IDENTITY: identity, OSTREL_PYTHON_BASE: appBase } = variables;
  const places = appBase === undefined ? required : [...required, appBase];
  if (
    !places.every((place) => path.isAbsolute(place)) ||
    (identity !== undefined && !SHA256_HEX_PATTERN.test(identity))
  )
    throw new Error(BAD_CONFIGURATION);

  // Hashes the contents and not the path, so an edited requirements file leads to new
  // environments. A missing file rejects the whole layout.
  const packages = sha256(await readFile(path.join(office, 'requirements.txt')));
  const packageKeys = system === 'darwin' ? [packages, 'signed-office-payload-v1'] : [packages];
  const portable = system === 'win32' && identity !== undefined;
  // On Windows with an identity, a moved interpreter keeps its key. Elsewhere the path itself is
  // the key, so a move leads to a new folder.
  const interpreterKey = portable ? `identity:${identity}` : python;
  const baseKey = folderKey(interpreterKey, ...packageKeys, SHARED_OFFICE_LAYOUT);
  const accountBase = environmentFolder(state, system, 'shared', baseKey);
  return {
    system,
    python,
    uvBin,
    office,
    state,
    appBase,
    accountBase,
    portable,
    interpreterKey,
    packageKeys,
  };
}

export async function workspacePythonLayout(
  directory: string,
  variables: Variables,
  system: PythonSystem,
): Promise<WorkspaceLayout | undefined> {
  const account = await accountPythonLayout(variables, system);
  if (!account) return undefined;
  const { python, uvBin, office, state, appBase, packageKeys } = account;
  const common = {
    system,
    python,
    uvBin,
    office,
    state,
    shared: environmentPaths(appBase ?? account.accountBase, account),
    usesAppBase: appBase !== undefined,
    portable: account.portable,
  };
  // A project opened through a link gets the same key as one opened directly. A folder that does
  // not exist rejects here.
  const folder = await realpath(directory);

  const legacyKey = folderKey(folder, python, ...packageKeys);
  const legacyFolders = [
    path.join(state, 'projects', legacyKey),
    environmentFolder(state, system, 'projects', legacyKey),
  ];
  // Outside Windows both candidates are the same path, and the set reduces them to one look-up. On
  // Windows the long name under "projects" is tried before the short one under "p".
  for (const legacy of new Set(legacyFolders)) {
    if (!(await exists(legacy))) continue;
    const chat = environmentPaths(legacy, account);
    return { ...common, chat, isLegacy: true };
  }
  const key = folderKey(folder, account.interpreterKey, ...packageKeys, SHARED_OFFICE_LAYOUT);
  return {
    ...common,
    chat: environmentPaths(environmentFolder(state, system, 'projects', key), account),
    isLegacy: false,
  };
}

/** Chat environments come first: their links decide which bases stay. */
export function accountEnvironmentFolders(state: string, system: PythonSystem) {
  const row = (kind: EnvironmentKind, name: string, pattern: RegExp) => ({
    kind,
    folder: path.join(state, name),
    pattern,
  });
  // These rows must agree with environmentFolder, which turns "projects" into "p" and "shared"
  // into "s" on Windows. The extra Windows row covers the long legacy names.
  return system === 'win32'
    ? [
        row('projects', 'p', SHORT_KEY),
        row('projects', 'projects', SHA256_HEX_PATTERN),
        row('shared', 's', SHORT_KEY),
      ]
    : [row('projects', 'projects', SHA256_HEX_PATTERN), row('shared', 'shared', SHA256_HEX_PATTERN)];
}

function environmentFolder(state: string, system: PythonSystem, kind: EnvironmentKind, key: string): string {
  return system === 'win32' ? path.join(state, kind.charAt(0), shortKey(key)) : path.join(state, kind, key);
}
