/*
 * Checks the options of an engine launch before anything is started; the first breach throws a
 * SidecarStartupError. Configuration and database must lie inside the private runtime directory,
 * whereas tool folders and the model catalogue may lie elsewhere as long as their paths are
 * absolute. The test for a strict loopback origin serves the broker's address here and also the
 * address that the engine announces on its output.
 */
import path from 'node:path';
import {
  DATA_BROKER_ORIGIN_VARIABLE,
  DATA_CAPABILITY_PREFIX,
  DATA_CAPABILITY_VARIABLE,
} from '../../contracts/agents/data-broker.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { isSecret } from '../../support/bearer.ts';
import { isInside } from '../../support/contained-path.ts';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';
import type { PythonRuntime } from '../artifacts/python.ts';
import type { OpenCodeIsolationLease } from '../isolation/types.ts';
import { CONFIG_FILE_NAME, type MaterializedConfiguration } from '../private-files/names.ts';
import { SidecarStartupError } from './errors.ts';
import type { SidecarHostEnvironment } from './host-environment.ts';

/**
 * Upper bound for maxRestarts; zero is allowed and means that no restart is granted.
 */
export const MAX_RESTARTS = 10;
/**
 * Takes 1.18.23 and 1.18.23-beta.1, but neither 1.18 nor v1.18.23.
 */
const VERSION = /^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/;

export interface SidecarLaunchOptions {
  readonly executablePath: string;
  readonly workingDirectory: string;
  readonly privateRuntimeDirectory: string;
  readonly databasePath: string;
  readonly configuration: MaterializedConfiguration;
  readonly hostEnvironment: SidecarHostEnvironment;
  readonly nativeToolDirectory?: string | undefined;
  readonly pythonRuntime?: PythonRuntime | undefined;
  readonly pythonBaseDirectory?: string | undefined;
  readonly modelCatalogPath?: string | undefined;
  /** Empty, or the origin and the capability of the agent data broker. */
  readonly privateEnvironment: Readonly<Record<string, string>>;
  /** Put on PATH ahead of the member's own folders. */
  readonly privatePathPrefix: string;
  /**
   * Compared for equality with the version that the health check returns, so it is one exact
   * version and not a range.
   */
  readonly expectedVersion: string;
  readonly maxRestarts: number;
  readonly isolationLease: OpenCodeIsolationLease;
}

export function validateLaunchOptions(options: SidecarLaunchOptions): void {
  const { configuration, nativeToolDirectory, modelCatalogPath } = options;
  assertToolPath(options.privatePathPrefix);
  if (!isPrivateEnvironment(options.privateEnvironment)) refuse('Private sidecar authority is invalid');
  if (!isWholeNumberWithin(options.maxRestarts, 0, MAX_RESTARTS))
    refuse('OpenCode restart budget is invalid');
  if (!VERSION.test(options.expectedVersion)) refuse('Expected OpenCode version is invalid');
  const runtime = resolveAbsolutePath(options.privateRuntimeDirectory, 'runtime directory');
  assertContainedPath(runtime, configuration.directory, 'configuration directory');
  assertContainedPath(runtime, configuration.filePath, 'configuration file');
  // Being inside the runtime directory is not enough: the file must be the one named
  // CONFIG_FILE_NAME directly in the configuration directory.
  if (path.resolve(configuration.filePath) !== path.resolve(configuration.directory, CONFIG_FILE_NAME)) {
    refuse('Governed OpenCode configuration path is invalid');
  }
  assertContainedPath(runtime, options.databasePath, 'database path');
  if (nativeToolDirectory !== undefined) assertToolPath(nativeToolDirectory);
  if (modelCatalogPath !== undefined) resolveAbsolutePath(modelCatalogPath, 'model catalogue path');
}

/**
 * Either no variables or exactly the two of the broker. The origin must already be in its normal
 * form, so one without the final slash is refused.
 */
function isPrivateEnvironment(environment: Readonly<Record<string, string>>): boolean {
  const { length } = Object.keys(environment);
  const { [DATA_BROKER_ORIGIN_VARIABLE]: origin = '', [DATA_CAPABILITY_VARIABLE]: capability = '' } =
    environment;
  return (
    length === 0 ||
    (length === 2 && strictLoopbackOrigin(origin) === origin && isSecret(capability, DATA_CAPABILITY_PREFIX))
  );
}

/** The normal form of an address that names a port of this computer and nothing else, or null. */
export function strictLoopbackOrigin(text: string): string | null {
  // A URL drops the default port 80, which then counts as 0 here and gives null. A path, a query
  // or a user name makes href differ from the rebuilt text.
  const url = URL.parse(text);
  return url && Number(url.port) > 0 && url.href === `http://${LOOPBACK_HOST}:${url.port}/` ? url.href : null;
}

function assertToolPath(folder: string): void {
  const isUsable = path.isAbsolute(folder) && !folder.includes('\0');
  // Resolving first also catches a root written in another way: /tools/.. resolves to / and is
  // refused.
  if (!isUsable || path.resolve(folder) === path.parse(folder).root)
    refuse('Private sidecar tool path is invalid');
}

function resolveAbsolutePath(file: string, label: string): string {
  if (!path.isAbsolute(file)) refuse(`OpenCode ${label} must be absolute`);
  return path.resolve(file);
}

function assertContainedPath(runtime: string, file: string, label: string): void {
  // Dot segments are resolved first: with the runtime directory /run/a, the file /run/a/../b is
  // judged as /run/b.
  if (!isInside(runtime, resolveAbsolutePath(file, label))) {
    refuse(`OpenCode ${label} must be inside its private runtime directory`);
  }
}

function refuse(message: string): never {
  throw new SidecarStartupError(message);
}
