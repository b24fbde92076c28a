import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { isInside } from '../../support/contained-path.ts';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';
import { CONFIG_FILE_NAME, privateRuntimeLayout, STATE_DIRECTORIES } from '../private-files/names.ts';
import { samePath, UserModeIsolationLease } from './lease.ts';
import type {
  IsolationPlatform,
  OpenCodeHostIsolation,
  OpenCodeIsolationLease,
  OpenCodeIsolationRequest,
} from './types.ts';

const MAX_PATH_BYTES = 4096;
const MAX_ROOTS = 32;
const MAX_URL_LENGTH = 2048;
const CONTROL_CHARACTER = /[\0-\x1f\x7f]/;

/**
 * Runs the engine under the member's own account, without a sandbox of the system. What protects is the private
 * folders, the fixed environment, the tool policy, and that only the one expected launch can start.
 */
export class UserModeOpenCodeHostIsolation implements OpenCodeHostIsolation {
  readonly #platform: IsolationPlatform;

  constructor(platform: IsolationPlatform) {
    this.#platform = platform;
  }

  async prepare(request: OpenCodeIsolationRequest): Promise<OpenCodeIsolationLease | null> {
    request.signal.throwIfAborted();
    const isSound = hasSoundForm(request) && (await this.#hasCanonicalPaths(request));
    request.signal.throwIfAborted();
    return isSound ? new UserModeIsolationLease({ ...request }, this.#platform) : null;
  }

  async #hasCanonicalPaths(request: OpenCodeIsolationRequest): Promise<boolean> {
    const { runtimeDirectory, configurationDirectory, appPrivateReadExecuteRoots } = request;
    const state = STATE_DIRECTORIES.map((name) => path.join(runtimeDirectory, name));
    const folders = [runtimeDirectory, configurationDirectory, ...state, ...appPrivateReadExecuteRoots];
    const results = await Promise.all([
      this.#isCanonical(request.executablePath, 'file'),
      ...folders.map((folder) => this.#isCanonical(folder, 'folder')),
    ]);
    return results.every(Boolean);
  }

  /** No link anywhere on the way: one could be pointed elsewhere between the check and the launch. */
  async #isCanonical(file: string, kind: 'file' | 'folder'): Promise<boolean> {
    const isBounded =
      path.isAbsolute(file) && Buffer.byteLength(file) <= MAX_PATH_BYTES && !CONTROL_CHARACTER.test(file);
    if (!isBounded || path.resolve(file) === path.parse(file).root) return false;
    try {
      const [entry, real] = await Promise.all([lstat(file), realpath(file)]);
      return (kind === 'file' ? entry.isFile() : entry.isDirectory()) && samePath(file, real, this.#platform);
    } catch {
      return false;
    }
  }
}

function hasSoundForm(request: OpenCodeIsolationRequest): boolean {
  const { organizationId, runtimeDirectory, appPrivateReadExecuteRoots: roots } = request;
  const layout = privateRuntimeLayout(runtimeDirectory);
  return (
    (organizationId === null || isUuid(organizationId)) &&
    SHA256_HEX_PATTERN.test(request.executableSha256) &&
    request.workingDirectory === layout.homeDirectory &&
    request.configurationDirectory === layout.configDirectory &&
    request.configurationFilePath === path.join(layout.configDirectory, CONFIG_FILE_NAME) &&
    request.databasePath === layout.databasePath &&
    roots.length <= MAX_ROOTS &&
    !roots.some((root) => pathsOverlap(root, runtimeDirectory)) &&
    request.gatewayUrls.every((text) => parseDestination(text)?.protocol === 'https:') &&
    request.approvedLoopbackUrls.every(isLoopbackDestination)
  );
}

function pathsOverlap(left: string, right: string): boolean {
  return path.relative(left, right) === '' || isInside(left, right) || isInside(right, left);
}

function parseDestination(text: string): URL | null {
  const url = text.length <= MAX_URL_LENGTH && !CONTROL_CHARACTER.test(text) ? URL.parse(text) : null;
  const isPlain = url && !url.username && !url.password && !url.search && !url.hash && url.port !== '0';
  return isPlain ? url : null;
}

export function isLoopbackDestination(text: string): boolean {
  const url = parseDestination(text);
  return url?.hostname === LOOPBACK_HOST && url.port !== '' && /^https?:$/.test(url.protocol);
}
