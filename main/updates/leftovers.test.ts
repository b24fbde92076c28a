import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { readdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { describe, expect, test, vi } from 'vitest';
import { testFolder } from '../support/testing/folder.ts';
import { removeInstalledUpdateCopy } from './leftovers/installed-copy.ts';
import { pruneMacUpdateStagingLeftovers } from './leftovers/mac-staging.ts';
import { readWindowsRegistryKeys } from './leftovers/registry-probe.ts';
import { type CleanupFileSystem, systemFiles } from './leftovers/removal.ts';
import { removeOrphanedSharedUpdaterCache } from './leftovers/shared-cache.ts';
import { pruneOldWindowsVersions } from './leftovers/windows-versions.ts';
import { shouldYieldToMacInstaller } from './mac-installer.ts';
import type { Spawn } from './preparation/process.ts';

type Files = Readonly<Record<string, string>>;

const tree = (folder: string) => readdirSync(folder, { recursive: true });
/** As on Windows, where a file that another process holds cannot be opened. */
const holding = (name: string): CleanupFileSystem => ({
  ...systemFiles,
  open: (file, flags) =>
    String(file).endsWith(name) ? Promise.reject(new Error('EBUSY')) : systemFiles.open(file, flags),
});

describe('the package of the installed version', () => {
  const release = { version: '1.1.0', files: [{ url: 'files/Ostrel%201.zip', sha512: 'digest', size: 3 }] };
  const record = (fileName: string) => ({
    'pending/update-info.json': JSON.stringify({ fileName, sha512: 'digest' }),
  });

  test.for<[string, Files, string, object]>([
    ['goes with its record', {}, '-', { outcome: 'removed', bytes: 48 }],
    [
      'stays beside a foreign file',
      { 'pending/notes.txt': '' },
      '-',
      { outcome: 'kept', reason: 'unexpected-entry' },
    ],
    ['stays while it is held', {}, '.json', { outcome: 'kept', reason: 'in-use' }],
    ['stays when the record names another', record('Other.zip'), '-', { outcome: 'other-update' }],
  ])('%s', async ([, more, held, outcome]) => {
    const cacheDirectory = testFolder({ 'pending/Ostrel 1.zip': 'zip', ...record('Ostrel 1.zip'), ...more });
    const before = tree(cacheDirectory);
    const options = { cacheDirectory, installedVersion: '1.1.0', release, fileSystem: holding(held) };
    expect(await removeInstalledUpdateCopy(options)).toEqual(outcome);
    expect(tree(cacheDirectory)).toEqual('bytes' in outcome ? ['pending'] : before);
  });
});

describe('the download cache that staging once shared with production', () => {
  const CACHE = '@ostreldesktop-updater';
  const absent = Array.from({ length: 8 }, (_, index) => `${index}=absent`);
  const kept = (reason: string) => ({ outcome: 'kept', reason });

  test.for<
    [string, { files?: Files; answers?: string[]; held?: string; link?: true; buildFlavor?: string }, object]
  >([
    ['goes when production is not installed', {}, { outcome: 'removed', bytes: 3 }],
    ['is not looked at by a release', { buildFlavor: 'release' }, { outcome: 'not-applicable' }],
    [
      'stays when production is installed',
      { answers: absent.with(5, '5=present') },
      { outcome: 'production-installed' },
    ],
    ['stays without every answer', { answers: absent.slice(0, 7) }, kept('registry-unavailable')],
    ['stays with a deeper folder', { files: { [`${CACHE}/pending/deep/`]: '' } }, kept('unexpected-entry')],
    ['stays with a link', { link: true }, kept('link')],
    ['stays while a file is held', { held: 'b.exe' }, kept('in-use')],
  ])('%s', async ([, { files, answers = absent, held = '-', link, buildFlavor = 'staging' }, outcome]) => {
    const localAppData = testFolder({ [`${CACHE}/a`]: 'a', [`${CACHE}/pending/b.exe`]: 'bb', ...files });
    if (link) symlinkSync('a', path.join(localAppData, CACHE, 'z'));
    const before = tree(localAppData);
    const result = await removeOrphanedSharedUpdaterCache({
      platform: 'win32',
      buildFlavor,
      localAppData,
      productionInstallerId: 'guid',
      fileSystem: holding(held),
      readRegistryKeys: (queries) =>
        readWindowsRegistryKeys(queries, async () => [...answers, 'done', ''].join('\r\n')),
    });
    expect(result).toEqual(outcome);
    expect(tree(localAppData)).toEqual('bytes' in outcome ? [] : before);
  });

  test('a key path that could end its string never reaches PowerShell', async () => {
    const queries = [{ hive: 'HKCU', view: 64, path: "Software\\'; calc" }] as const;
    await expect(readWindowsRegistryKeys(queries, async () => '0=absent\ndone')).rejects.toThrow(
      'Invalid registry key path',
    );
  });
});

test.for([
  ['old enough', 61, '/bin/zsh', 2],
  ['too young', 59, '/bin/zsh', 0],
  ['in use by a helper', 61, '/sessions/x/ostrel-update-helper --run /sessions/x', 0],
] as const)(
  'of the staging folders that are %s, only the empty ones go',
  async ([, minutes, command, removed]) => {
    const staging = (digit: string) =>
      `.ostrel-update-${[8, 4, 4, 4, 12].map((count) => digit.repeat(count)).join('-')}`;
    const applications = testFolder({
      'Ostrel.app/Contents/MacOS/': '',
      [`${staging('A')}/`]: '',
      [`${staging('B')}/.DS_Store`]: '',
      [`${staging('C')}/previous/`]: '',
      [`${staging('d')}/`]: '',
    });
    const options = {
      platform: 'darwin',
      executablePath: path.join(applications, 'Ostrel.app/Contents/MacOS/Ostrel'),
      applicationFolders: ['/nowhere', applications],
      userId: process.getuid?.(),
      now: () => Date.now() + minutes * 60_000,
    } as const;
    expect(await pruneMacUpdateStagingLeftovers(options, { runningCommands: async () => [command] })).toBe(
      removed,
    );
    expect(readdirSync(applications)).toHaveLength(5 - removed);
  },
);

describe('the start yields to the installer of the shell', () => {
  const cache = '/Users/ann/Library/Caches/app.ShipIt';
  const installer = `/Applications/Ostrel.app/Contents/Frameworks/Squirrel.framework/Resources/ShipIt app.ShipIt ${cache}/ShipItState.plist`;

  test.for<[string, { state?: object; next?: string; command?: string }, boolean]>([
    ['that replaces this bundle', {}, true],
    ['not when it has ended', { command: `${installer} --other` }, false],
    ['not for the running version', { next: '1.0.0' }, false],
    ['not for another bundle', { state: { targetBundleURL: 'file:///Applications/Other.app/' } }, false],
    [
      'not for an update from elsewhere',
      { state: { updateBundleURL: `file://${cache}/update.x/y/Ostrel.app/` } },
      false,
    ],
  ])('%s', ([, { state, next = '1.1.0', command = installer }, yields]) => {
    const readPlist = (file: string) =>
      file.endsWith('Info.plist')
        ? { CFBundleIdentifier: 'app', CFBundleShortVersionString: next }
        : {
            bundleIdentifier: 'app',
            launchAfterInstallation: true,
            targetBundleURL: 'file:///Applications/Ostrel.app/',
            updateBundleURL: `file://${cache}/update.x/Ostrel.app/`,
            ...state,
          };
    const executablePath = '/Applications/Ostrel.app/Contents/MacOS/Ostrel';
    const options = { applicationId: 'app', executablePath, homePath: '/Users/ann', version: '1.0.0' };
    expect(shouldYieldToMacInstaller(options, { readPlist, runningCommands: () => [` ${command}`] })).toBe(
      yields,
    );
  });
});

test('old Windows versions are left to the launcher, where the installation has version folders', () => {
  const start = vi.fn<Spawn>(
    () => Object.assign(new EventEmitter(), { unref: () => undefined }) as ChildProcess,
  );
  const started = [null, '/Ostrel/.v'].map((stateDirectory) =>
    pruneOldWindowsVersions({ stateDirectory, resourcesPath: '/r' }, start),
  );
  expect(started).toEqual([false, true]);
  expect(start.mock.calls).toEqual([
    ['/r/install-recovery/ostrel-launcher.exe', ['--prune', '/Ostrel'], expect.anything()],
  ]);
});
