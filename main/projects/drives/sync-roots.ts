/*
 * Finds the local folders that cloud sync clients keep in step. Candidates come from folder names
 * in the home and from a platform source: the CloudStorage folder on macOS, or the registry,
 * drives and environment variables on Windows. They are only proposals until one loop checks them
 * against the disk, removes duplicates and fixes their order. A source that fails contributes
 * nothing and does not stop the others. The remembered variant wraps this search so that callers
 * share one result.
 */
import { lstat, readdir, realpath } from 'node:fs/promises';
import process from 'node:process';
import { driveAnswers } from '../../support/drive-answers.ts';
import { foldPath, pathFor, type SyncRoot } from './locations.ts';
import { readWindowsDriveRegistry, type RegistryEntry } from './windows-registry.ts';

const MAX_SYNC_FOLDERS = 50;
/**
 * 'OneDrive - Acme' captures 'Acme'; plain 'OneDrive' captures nothing and is treated as personal
 * further down.
 */
const ONE_DRIVE_FOLDER = /^OneDrive(?: - (.+))?$/;
const ONE_DRIVE_VARIABLES = ['OneDriveCommercial', 'OneDriveConsumer', 'OneDrive'];

interface SyncSources {
  readonly platform: string;
  readonly home: string;
  readonly env: NodeJS.ProcessEnv;
  /** The names of a folder's real subfolders. */
  list(folder: string): Promise<readonly string[]>;
  /** The canonical path of a real folder, else null. */
  directory(folder: string): Promise<string | null>;
  registry(): Promise<readonly RegistryEntry[]>;
}

export function systemSyncSources(home: string, platform: string): SyncSources {
  return {
    platform,
    home,
    env: process.env,
    // A directory entry that is a symbolic link does not count as a directory here, so linked
    // folders are left out.
    list: async (folder) =>
      (await readdir(folder, { withFileTypes: true }))
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => name),
    // The drive is asked first, and the file system is touched only if it answers. lstat does not
    // follow a link, so a linked folder gives null, while realpath still resolves links higher up
    // in the path.
    directory: async (folder) =>
      (await driveAnswers(folder)) && (await lstat(folder)).isDirectory() ? realpath(folder) : null,
    registry: readWindowsDriveRegistry,
  };
}

/** Searches once and remembers the result until a refresh. */
export function createCloudSyncRoots(sources: () => SyncSources) {
  let roots: Promise<readonly SyncRoot[]> | undefined;
  return (refresh = false): Promise<readonly SyncRoot[]> => {
    // The promise is stored, not its result, so calls made during a search join it. A failed
    // search is remembered as an empty list until someone refreshes.
    if (refresh || roots === undefined) roots = findCloudSyncRoots(sources()).catch(() => []);
    return roots;
  };
}

/** The root folders of the OneDrive and Google Drive sync clients on this computer. */
export async function findCloudSyncRoots(sources: SyncSources): Promise<SyncRoot[]> {
  const { platform, home } = sources;
  if (platform !== 'darwin' && platform !== 'win32') return [];
  const rules = pathFor(platform);
  // Order decides the kind: a folder named by several sources keeps the kind of the first, and
  // home folders precede the platform's own source.
  const candidates = [
    ...(await homeCandidates(sources)),
    ...(await (platform === 'darwin' ? macCandidates(sources) : windowsCandidates(sources))),
  ];
  // Starting with the home in the set keeps it from becoming a root, which would make everything
  // below it look synced.
  const seen = new Set([foldPath(rules.resolve(home), platform)]);
  const roots: SyncRoot[] = [];
  for (const { path, kind } of candidates) {
    // Counts accepted roots, not candidates, so missing folders do not use up the limit.
    if (roots.length === MAX_SYNC_FOLDERS) break;
    const folder = rules.isAbsolute(path) ? await sources.directory(path).catch(() => null) : null;
    // A folder that is its own parent is the top of a drive, such as D:\. Duplicates are compared
    // by canonical path, so two routes to one folder count once.
    if (folder === null || rules.dirname(folder) === folder || seen.has(foldPath(folder, platform))) continue;
    seen.add(foldPath(folder, platform));
    roots.push({ path: folder, kind });
  }
  return roots;
}

async function homeCandidates(sources: SyncSources): Promise<SyncRoot[]> {
  const inHome = (name: string) => pathFor(sources.platform).join(sources.home, name);
  const names = await sources.list(sources.home).catch(() => []);
  return names.flatMap((name): SyncRoot[] => {
    const match = ONE_DRIVE_FOLDER.exec(name);
    if (match === null) return [];
    const drive = { path: inHome(name), kind: 'onedrive' } as const;
    const [, organization = 'Personal'] = match;
    // The organization's libraries are expected beside its drive: 'OneDrive - Acme' also proposes
    // 'Acme' in the home. That folder need not exist, because the disk check drops it.
    return organization === 'Personal'
      ? [drive]
      : [drive, { path: inHome(organization), kind: 'sharepoint-libraries' }];
  });
}

async function macCandidates(sources: SyncSources): Promise<SyncRoot[]> {
  const rules = pathFor(sources.platform);
  const storage = rules.join(sources.home, 'Library', 'CloudStorage');
  return (await sources.list(storage).catch(() => [])).flatMap((name): SyncRoot[] => {
    const path = rules.join(storage, name);
    // Must come before the next test, whose shorter prefix also matches these names.
    if (name.startsWith('OneDrive-SharedLibraries-')) return [{ path, kind: 'sharepoint-libraries' }];
    if (name.startsWith('OneDrive-')) return [{ path, kind: 'onedrive' }];
    return name.startsWith('GoogleDrive-') ? googleCandidates(path, sources.platform) : [];
  });
}

async function windowsCandidates(sources: SyncSources): Promise<SyncRoot[]> {
  // Without a registry answer the environment variables below still provide candidates.
  const entries = await sources.registry().catch(() => []);
  const paths = (kind: RegistryEntry['kind']) =>
    entries.filter((entry) => entry.kind === kind).map(({ path }) => path);
  // Tags paths with a kind. The list below runs from the specific sources to the variables, so a
  // variable that repeats a registry folder adds nothing.
  const as = (kind: SyncRoot['kind']) => (path: string) => ({ path, kind });
  return [
    ...paths('account').map(as('onedrive')),
    ...paths('library').map(as('sharepoint-library')),
    ...paths('organization').map(as('sharepoint-libraries')),
    ...paths('google').flatMap((drive) => googleCandidates(drive, sources.platform)),
    ...ONE_DRIVE_VARIABLES.flatMap((name) => sources.env[name] || []).map(as('onedrive')),
  ];
}

/**
 * Proposes both folders without looking; an account without shared drives loses the second one in
 * the disk check.
 */
function googleCandidates(account: string, platform: string): SyncRoot[] {
  const rules = pathFor(platform);
  return [
    { path: rules.join(account, 'My Drive'), kind: 'google-drive' },
    { path: rules.join(account, 'Shared drives'), kind: 'google-shared-drives' },
  ];
}
