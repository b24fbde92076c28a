/*
 * Exercises the search for sync folders and the mapping of paths onto them, without touching a
 * disk or a registry. The first test sends encoded lines through the real parser into the root
 * search, whose other sources are stubs. The rest call the parser and the path functions directly,
 * with a fixed list of roots.
 */
import { expect, test } from 'vitest';
import { cloudFolderCandidates, cloudFolderLocation, syncedEquivalents, type SyncRoot } from './locations.ts';
import { findCloudSyncRoots } from './sync-roots.ts';
import { parseWindowsOneDriveRegistryPaths } from './windows-registry.ts';

const line = (kind: string, folder: string) => `${kind}=${Buffer.from(folder).toString('base64')}\r\n`;

test('Windows: each folder is one root of its first kind, and neither the home nor a drive is one', async () => {
  const output = `${line('google', 'G:\\')}${line('library', 'D:\\Zoë - Docs')}${line('account', 'c:\\me\\onedrive - acme')}done\r\n`;
  // The account entry differs from a home folder only in case, so it is dropped as a duplicate.
  // The three variables give a drive root, the home in other case and a relative path, and none of
  // these becomes a root. 'Shared drives' is left out because its lookup gives null.
  const roots = await findCloudSyncRoots({
    platform: 'win32',
    home: 'C:\\me',
    env: { OneDrive: 'D:\\', OneDriveConsumer: 'C:\\ME', OneDriveCommercial: 'relative' },
    // The lower-case 'onedrive' yields no candidate, since the folder pattern is case-sensitive.
    list: async () => ['OneDrive - Acme', 'OneDrive - Personal', 'onedrive'],
    directory: async (folder) => (folder.includes('Shared') ? null : folder),
    registry: async () => parseWindowsOneDriveRegistryPaths(output),
  });
  expect(roots.map(({ kind, path }) => `${kind} ${path}`)).toEqual([
    'onedrive C:\\me\\OneDrive - Acme',
    'sharepoint-libraries C:\\me\\Acme',
    'onedrive C:\\me\\OneDrive - Personal',
    'sharepoint-library D:\\Zoë - Docs',
    'google-drive G:\\My Drive',
  ]);
});

// In turn: no closing line, an empty payload, an unknown kind.
test.each(['account=QQ==', 'account=\ndone', 'other=QQ==\ndone'])('%j is no registry answer', (output) => {
  expect(() => parseWindowsOneDriveRegistryPaths(output)).toThrow('Unexpected OneDrive registry answer');
});

const ROOTS: readonly SyncRoot[] = [
  { path: '/s', kind: 'sharepoint-libraries' },
  { path: '/s/mine', kind: 'onedrive' },
  { path: '/g', kind: 'google-shared-drives' },
];

// '/s/mine/..old' lies in two roots and the own drive wins; '..old' is an ordinary name, not a
// step upwards.
test.each([
  ['/s/Site - Docs/A', { container: { kind: 'sharepoint', library: 'Site - Docs' }, path: ['A'] }],
  ['/s/mine/..old', { container: { kind: 'onedrive' }, path: ['..old'] }],
  ['/g/Sales', { container: { kind: 'google-shared-drive', drive: 'Sales' }, path: [] }],
  ['/s', null],
  ['/s2/A', null],
  ['/g/Sales/back\\slash', null],
])('%s lies at %j', (folder, location) => {
  expect(cloudFolderLocation(folder, ROOTS, 'darwin')).toEqual(location);
});

test('a colleague’s location is sought in the library and among shortcuts, and never above a root', () => {
  const container = { kind: 'sharepoint', library: 'Docs' } as const;
  expect(cloudFolderCandidates({ container, path: ['A', 'B'] }, ROOTS, 'darwin')).toEqual([
    '/s/Docs/A/B',
    '/s/mine/A/B',
    '/s/mine/B',
  ]);
  expect(cloudFolderCandidates({ container, path: ['..'] }, ROOTS, 'darwin')).toEqual([]);
  // The folder name matches despite its case, and the result takes the local spelling.
  const here = ['D:\\Sync\\OneDrive - Acme'];
  expect(syncedEquivalents('C:\\me\\onedrive - acme\\Plans', here, 'win32')).toEqual([
    'D:\\Sync\\OneDrive - Acme\\Plans',
  ]);
  expect(syncedEquivalents('C:\\me\\OneDrive - Acme\\..\\x', here, 'win32')).toEqual([]);
});
