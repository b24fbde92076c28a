import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { commandSandbox } from '../../main/support/command-sandbox.ts';
import { buildForRoads } from '../../tooling/build.ts';

/** Runs before the workers start, which would otherwise all make the same build. A failure shows in their tests. */
export default async function buildOnce(): Promise<void> {
  await buildForRoads().catch(() => undefined);
  // Where this machine allows no sandbox, every command of an agent would wait for a member.
  const folder = await mkdtemp(path.join(tmpdir(), 'ostrel-sandbox-'));
  const sandbox = commandSandbox({
    kind: 'bubblewrap',
    privateFolder: folder,
    trash: folder,
    startupRecord: path.join(folder, 'startup-files.json'),
    sockets: [],
  });
  const gap = await sandbox.gap();
  await rm(folder, { recursive: true });
  if (gap) process.env['OSTREL_BUBBLEWRAP'] ??= path.join(import.meta.dirname, 'open-sandbox.sh');
}
