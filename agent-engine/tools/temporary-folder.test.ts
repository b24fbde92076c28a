/*
 * Checks that a socket opened through the short link really lies in the deep folder.
 */
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../../main/support/testing/folder.ts';
import { shortWay } from './temporary-folder.ts';

test('programs can open a socket in a folder that lies deep', async () => {
  // 15 times 7 characters and "tmp" make 108, far above the 40 up to which `shortWay` returns the
  // folder itself.
  const deep = `${'member/'.repeat(15)}tmp`;
  const folder = path.join(testFolder({ [`${deep}/`]: '' }), deep);
  const link = shortWay(folder);
  const server = createServer().listen(path.join(link, 'server.sock'));
  onTestFinished(() => {
    server.close();
    rmSync(link);
  });
  await once(server, 'listening');
  expect(existsSync(path.join(folder, 'server.sock'))).toBe(true);
});
