/*
 * Runs the search check against a fake fetch that finds the marker but spoils the cleanup, and
 * expects the check to succeed all the same.
 */
import { rename, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SidecarConnection } from '../process/supervisor.ts';
import { scratchFolder } from '../testing/folders.ts';
import { verifyNativeSearch } from './native-search.ts';

test('an engine that can search starts, also when the folder of the test search cannot be removed', async () => {
  const home = await scratchFolder();
  const folder = path.join(home, '.ostrel-tool-check');
  vi.stubGlobal('fetch', async () => {
    // With a plain file under the parent folder's name, the path to be removed leads through a
    // file, which is more than a folder that is merely gone.
    await rename(folder, path.join(home, 'held'));
    await writeFile(folder, 'in the way');
    return Response.json([{ text: 'OSTREL_NATIVE_SEARCH_READY' }]);
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const connection = { endpoint: 'http://127.0.0.1:4000', username: 'ostrel', password: 'secret' };
  const { signal } = new AbortController();
  await expect(verifyNativeSearch(connection as SidecarConnection, home, signal)).resolves.toBeUndefined();
});
