// Which environments no runtime reaches any more. Whatever cannot be read stays.
import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import { isMissing, isPathMissing } from '../../support/missing-file.ts';
import { readSteadyFile } from '../../support/steady-file.ts';
import { readIfPresent } from './files.ts';
import type { AccountLayout } from './layouts.ts';
import { CONFIG_NAME, environmentPaths, MARKER_NAME, SHARED_LINK_NAME } from './paths.ts';

const MAX_MARKER_BYTES = 4096;

export interface Decision {
  readonly stale: boolean;
  readonly reason: string;
  /** The marker names the packaged interpreter. */
  readonly own?: boolean;
  /** The name of the base that a chat's environment links to. */
  readonly link?: string;
}

export const keep = (reason: string): Decision => ({ stale: false, reason });
export const stale = (reason: string): Decision => ({ stale: true, reason });

/**
 * Weighs two facts: whether the interpreter named in the marker still exists, and which base the
 * link file names. A link that cannot be read keeps the chat even when its interpreter is gone.
 */
export async function decideChat(folder: string, layout: AccountLayout): Promise<Decision> {
  const marker = await judgeMarker(folder, layout.python);
  if (marker.reason === 'not-directory') return marker;
  const link = await sharedLink(folder, layout);
  if (link === 'unreadable') return keep('unreadable');
  if (!link) return marker;
  // Past this line the interpreter is gone but the layout is portable, so the stale marker alone
  // does not settle the matter.
  if (!marker.stale || !layout.portable) return { ...marker, link: link.name };
  if (link.isAccountBase && link.name !== path.basename(layout.accountBase)) return stale('other-base');
  // With 3.13.1 in both configurations the chat stays; with 3.13.1 against 3.14.0 it goes. If
  // either version cannot be read, it stays.
  const versions = await Promise.all([folder, layout.appBase ?? layout.accountBase].map(pythonVersion));
  // It can be moved over to the new interpreter when it is next used.
  return versions.includes(undefined) || versions[0] === versions[1]
    ? keep('unproven')
    : stale('other-version');
}

/**
 * `linked` is used as it stands at the time of the call, so it holds only the bases of chats that
 * were judged earlier.
 */
export async function decideBase(
  folder: string,
  { accountBase, appBase, python }: AccountLayout,
  linked: ReadonlySet<string>,
  enginesUseAppBase: boolean,
): Promise<Decision> {
  const isCurrent = path.basename(folder) === path.basename(accountBase);
  if (isCurrent && (appBase === undefined || !enginesUseAppBase)) return keep('current');
  if (linked.has(path.basename(folder))) return keep('linked');
  const marker = await judgeMarker(folder, python);
  // An account's base that is not the current one goes only when its interpreter is gone too;
  // until then the marker's verdict keeps it.
  if (!isCurrent || appBase === undefined) return marker.stale ? stale('other-key') : marker;
  if (marker.stale) return stale('replaced');
  if (!marker.own) return marker;
  // While its own interpreter exists, the current base gives way only if the application's base
  // has a marker that names the same packaged Python. A marker that is missing or differs keeps
  // the account's base.
  const appMarker = await readFile(path.join(appBase, MARKER_NAME), 'utf8').catch(() => undefined);
  return appMarker === python ? stale('replaced') : keep('current');
}

async function judgeMarker(folder: string, python: string): Promise<Decision> {
  if (!(await lstat(folder)).isDirectory()) return keep('not-directory');
  let marker: string | undefined;
  try {
    marker = (await readSteadyFile(path.join(folder, MARKER_NAME), MAX_MARKER_BYTES))?.toString();
  } catch (error) {
    return keep(isMissing(error) ? 'incomplete' : 'unreadable');
  }
  // A match with the packaged path is accepted without looking at the disk, and `own` tells
  // `decideBase` about it.
  if (marker === python) return { ...keep('interpreter-present'), own: true };
  if (marker === undefined || !path.isAbsolute(marker)) return keep('unreadable');
  // Only a path that is proven missing makes the folder stale. `lstat` looks at the link itself,
  // so an interpreter that is a dangling link still counts as present.
  return lstat(marker).then(
    () => keep('interpreter-present'),
    (error: unknown) => (isPathMissing(error) ? stale('interpreter-gone') : keep('unreadable')),
  );
}

async function sharedLink(folder: string, layout: AccountLayout) {
  const file = path.join(environmentPaths(folder, layout).sitePackages, SHARED_LINK_NAME);
  const text = await readIfPresent(file).catch(() => '');
  if (text === undefined) return undefined;
  const packages = text.split('\n')[0]?.trim() ?? '';
  if (!path.isAbsolute(packages)) return 'unreadable';
  const isWindows = layout.system === 'win32';
  // Site-packages lies two levels below a base on Windows and three elsewhere. For example,
  // `/x/shared/abc/lib/python3.13/site-packages` leads to `/x/shared/abc`, so the name is `abc`
  // and the parent `shared` marks an account's base.
  const base = path.resolve(packages, isWindows ? '../..' : '../../..');
  const parent = path.basename(path.dirname(base));
  return {
    name: path.basename(base),
    isAccountBase: (isWindows ? /^(?:s|shared)$/i : /^shared$/).test(parent),
  };
}

async function pythonVersion(folder: string): Promise<string | undefined> {
  const config = await readFile(path.join(folder, CONFIG_NAME), 'utf8').catch(() => '');
  // Takes the first line that starts with `version` or `version_info`, so `version = 3.13.1` gives
  // `3.13.1`.
  return /^[ \t]*version(?:_info)?[ \t]*=[ \t]*(\S+)/m.exec(config)?.[1];
}
