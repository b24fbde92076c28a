import path from 'node:path';
import type { HostSystem } from '../../../../platform/ports.ts';

export type ProfileKind = 'local' | 'reparse' | 'redirected';

/** Two slashes begin a network path, unless a device or long-path prefix follows. */
const NETWORK_PATH = /^[\\/]{2}(?![?.][\\/])/;

/** Whether the data folder lies where its path says, behind a link, or on another drive or computer. */
export async function classifyProfilePath(input: {
  readonly userDataPath: string;
  readonly appDataPath: string;
  readonly homePath: string;
  readonly platform: HostSystem;
  readonly realPath: (file: string) => Promise<string>;
}): Promise<ProfileKind> {
  const windows = input.platform === 'win32';
  const rules = windows ? path.win32 : path.posix;
  // Both systems take two spellings of a name for one.
  const normalize = (file: string) => rules.resolve(file).toLowerCase();
  const rootOf = (file: string) => rules.parse(normalize(file)).root;
  const requested = input.userDataPath;
  const actual = await input.realPath(requested);
  const elsewhere =
    (windows && (NETWORK_PATH.test(requested) || NETWORK_PATH.test(actual))) ||
    rootOf(requested) !== rootOf(actual) ||
    rootOf(input.appDataPath) !== rootOf(input.homePath);
  if (elsewhere) return 'redirected';
  return normalize(requested) === normalize(actual) ? 'local' : 'reparse';
}
