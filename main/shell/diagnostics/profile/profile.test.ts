import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DiagnosticRequest } from '../../../contracts/diagnostics/events.ts';
import { measureProfileHealth } from './measure.ts';
import { classifyProfilePath } from './place.ts';
import { createStartupPerformanceSnapshot } from './startup-snapshot.ts';

let folder: string;
beforeEach(async () => {
  folder = await realpath(await mkdtemp(path.join(tmpdir(), 'profile-')));
});
afterEach(() => rm(folder, { recursive: true }));

const options = () => ({
  userDataPath: path.join(folder, 'data'),
  appDataPath: folder,
  homePath: folder,
  platform: 'darwin' as const,
});

async function fill(files: Readonly<Record<string, number>>): Promise<void> {
  for (const [name, size] of Object.entries(files)) {
    const file = path.join(folder, 'data', name);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, Buffer.alloc(size));
  }
}

test('the data folder is told by areas, and links out of it are not followed', async () => {
  await fill({
    'top.json': 10,
    'GPUCache/data_0': 5,
    'Foo/x': 1,
    'private/chat-attachments/a/b.pdf': 7,
    'collaborative-cache/one/cache.sqlite3': 3,
    'harness/opencode/x/opencode.db': 2,
    'harness/opencode/home/.python/p/env/lib.py': 1,
    'workspaces/default/a/accounts/b/chat/c/notes.md': 1,
  });
  await symlink('/', path.join(folder, 'data', 'Foo', 'everything'));
  const health = await measureProfileHealth(options());
  expect(health).toMatchObject({
    reason: 'completed',
    profileKind: 'local',
    files: 8,
    bytes: 30,
    counts: {
      chatFolders: 1,
      pythonChat: 1,
      opencodeDatabaseBytes: 2,
      cacheDatabaseBytes: 3,
      attachmentFiles: 1,
      attachmentBytes: 7,
    },
  });
  expect([...health.areas.keys()].toSorted()).toEqual([
    'cache',
    'harness',
    'localdata',
    'other',
    'private',
    'workspaces',
  ]);
  expect(await measureProfileHealth({ ...options(), maxEntries: 3 })).toMatchObject({ reason: 'truncated' });
});

test('a data folder that is missing, or lies elsewhere, is told as such', async () => {
  expect(await measureProfileHealth(options())).toMatchObject({ reason: 'failed', profileKind: null });
  await mkdir(path.join(folder, 'real'));
  await symlink(path.join(folder, 'real'), path.join(folder, 'data'));
  expect(await measureProfileHealth(options())).toMatchObject({
    reason: 'completed',
    profileKind: 'reparse',
  });
  const windows = (actual: string) =>
    classifyProfilePath({
      userDataPath: String.raw`C:\Users\Ann\Ostrel`,
      appDataPath: String.raw`c:\Users\Ann`,
      homePath: String.raw`C:\Users\Ann`,
      platform: 'win32',
      realPath: async () => actual,
    });
  expect(await windows(String.raw`c:\users\ann\ostrel`)).toBe('local');
  expect(await windows(String.raw`\\server\share\ostrel`)).toBe('redirected');
  expect(await windows(String.raw`D:\ostrel`)).toBe('redirected');
});

test('each version measures once', async () => {
  await fill({ 'logs/a.log': 2_000_000 });
  const told: DiagnosticRequest[] = [];
  const measure = async (version: string) => {
    const snapshot = createStartupPerformanceSnapshot({
      record: (request) => void told.push(request),
      profile: options(),
      markerFile: path.join(folder, 'data', 'harness', 'startup-probe', 'recorded-version'),
      version,
      signal: new AbortController().signal,
    });
    snapshot.start();
    snapshot.start();
    await snapshot.completion;
    return told.splice(0);
  };
  const events = await measure('1.0.0');
  expect(events.map(({ code }) => code)).toEqual(['profile.folder', 'profile.summary']);
  expect(events[0]?.attributes).toMatchObject({ area: 'logs', files: 1, megabytes: 1.9, oldestdays: 0 });
  expect(await measure('1.0.0')).toEqual([]);
  expect(await measure('1.1.0')).not.toEqual([]);
});
