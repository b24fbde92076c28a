/*
 * Assembles the engine's environment from host variables, private folders, the Python runtime and
 * credentials. The parts are spread into one object, where a later part replaces an earlier one of
 * the same name, so their order decides which value wins. The environment for outside tools is the
 * same result with one group of names filtered out.
 */
import path from 'node:path';
import { GOVERNED_ENVIRONMENT } from '../../contracts/agents/engine-names.ts';
import type { PythonRuntime } from '../artifacts/python.ts';
import type { SidecarLaunchOptions } from './launch-options.ts';

const LOOPBACK = '127.0.0.1,localhost,::1';

type Environment = Readonly<Record<string, string>>;

export interface SidecarCredentials {
  readonly username: string;
  readonly password: string;
}

/** The variables that keep everything the engine writes inside its private folder. */
export function privateFolderEnvironment(runtime: string): Environment {
  // One folder under three names, since Unix programs look for TMPDIR and Windows programs for
  // TEMP or TMP.
  const temporary = path.join(runtime, 'tmp');
  return {
    XDG_DATA_HOME: path.join(runtime, 'data'),
    XDG_CONFIG_HOME: path.join(runtime, 'xdg-config'),
    XDG_CACHE_HOME: path.join(runtime, 'cache'),
    XDG_STATE_HOME: path.join(runtime, 'state'),
    OPENCODE_TEST_HOME: path.join(runtime, 'home'),
    TMPDIR: temporary,
    TEMP: temporary,
    TMP: temporary,
  };
}

export function enginePythonEnvironment(
  python: PythonRuntime | undefined,
  baseDirectory: string | undefined,
  runtime: string,
): Environment {
  if (!python) return {};
  // An undefined base directory adds no key at all, because spreading false adds nothing.
  return {
    OSTREL_PYTHON_PATH: python.python,
    OSTREL_UV_BIN: python.bin,
    OSTREL_OFFICE_WHEELS: python.office,
    OSTREL_PYTHON_IDENTITY: python.identity,
    ...(baseDirectory !== undefined && { OSTREL_PYTHON_BASE: baseDirectory }),
    OSTREL_PYTHON_STATE: path.resolve(runtime, 'home', '.python'),
  };
}

/** Built from nothing: no variable of the runtime's own reaches the engine unless it is named here. */
export function buildSidecarEnvironment(
  options: SidecarLaunchOptions,
  credentials: SidecarCredentials,
): Environment {
  const { pythonRuntime, modelCatalogPath } = options;
  // Both are taken out because they are rebuilt here. PATH stands before the host's variables
  // below, so a host PATH left among them would replace the built one.
  const { PATH: hostPath, NO_PROXY: direct, ...host } = options.hostEnvironment;
  const exceptions = direct ? `${LOOPBACK},${direct}` : LOOPBACK;
  const runtime = path.resolve(options.privateRuntimeDirectory);
  // The first match wins in a search path, so the supplied tools come before the host's. Absent
  // parts are filtered out below, as an empty entry can mean the current folder.
  const searchPath = [pythonRuntime?.bin, options.nativeToolDirectory, options.privatePathPrefix, hostPath];
  // Host variables with empty values are dropped. The host's come early, so the private folders
  // and proxy settings replace them, and privateEnvironment comes last and wins over everything
  // before it.
  return Object.freeze({
    PATH: searchPath.filter(Boolean).join(path.delimiter),
    ...Object.fromEntries(Object.entries(host).filter(([, value]) => value)),
    ...privateFolderEnvironment(runtime),
    ...enginePythonEnvironment(pythonRuntime, options.pythonBaseDirectory, runtime),
    NO_PROXY: exceptions,
    no_proxy: exceptions,
    NODE_USE_ENV_PROXY: '1',
    NODE_USE_SYSTEM_CA: '1',
    OPENCODE_SERVER_USERNAME: credentials.username,
    OPENCODE_SERVER_PASSWORD: credentials.password,
    OPENCODE_CONFIG_DIR: options.configuration.directory,
    ...(modelCatalogPath !== undefined && { OPENCODE_MODELS_PATH: modelCatalogPath }),
    OPENCODE_DB: options.databasePath,
    ...GOVERNED_ENVIRONMENT,
    OPENCODE_CLIENT: 'desktop',
    NO_COLOR: '1',
    ...options.privateEnvironment,
  });
}

/** For tools that run outside the engine: its environment without its own variables, the password among them. */
export function buildToolEnvironment(options: SidecarLaunchOptions): Environment {
  // The credentials go only into variables with the OPENCODE_ prefix, which the filter drops, so
  // their values do not matter here. Private folders, proxy settings and the search path remain.
  const entries = Object.entries(buildSidecarEnvironment(options, { username: '', password: '' }));
  return Object.freeze(Object.fromEntries(entries.filter(([name]) => !name.startsWith('OPENCODE_'))));
}
