/*
 * Starts a copy of the packed build under a user ID other than root's where it can, and checks
 * that the window becomes ready and that pages run sandboxed. The renderers are gone once the run
 * has ended, so a timer gathers them from /proc while it lasts, and the checks follow on what was
 * seen.
 */
import { chownSync, copyFileSync, cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { removeSealedTree } from '../main/support/remove-tree.ts';
import { buildPacked, RESOURCES } from './build.ts';
import { startPacked } from './packed-run.ts';

/**
 * Used only when the tests run as root, who may start processes as another user. Otherwise the run
 * keeps the user's own ID.
 */
const ORDINARY_USER = 47_110;

/** The command lines and system call filters of this user's browser processes that show pages. */
function renderers(uid: number): readonly { commandLine: string; filtered: boolean }[] {
  return readdirSync('/proc').flatMap((name) => {
    try {
      const status = readFileSync(`/proc/${name}/status`, 'latin1');
      const commandLine = readFileSync(`/proc/${name}/cmdline`, 'latin1');
      // The first number on the Uid line is the real user ID. The tab after it keeps 4711 from
      // matching 47110.
      if (!status.includes(`\nUid:\t${uid}\t`) || !commandLine.includes('--type=renderer')) return [];
      // Mode 2 means that a seccomp filter is at work.
      return [{ commandLine, filtered: /^Seccomp:\t2$/m.test(status) }];
    } catch {
      return []; // No process, or one that has just ended.
    }
  });
}

test('an ordinary user gets the window, with its pages in the sandbox', { timeout: 180_000 }, async () => {
  await buildPacked();
  const uid = process.getuid?.() === 0 ? ORDINARY_USER : (process.getuid?.() ?? 0);
  // A checkout may lie where only its owner can read.
  const home = mkdtempSync(path.join(tmpdir(), 'ostrel-user-'));
  try {
    const application = path.join(home, 'resources', 'app');
    const node = path.join(home, 'node');
    const dataFolder = path.join(home, 'data');
    cpSync(RESOURCES, path.dirname(application), { recursive: true });
    copyFileSync(process.execPath, node);
    mkdirSync(dataFolder);
    // mkdtemp makes a folder that only its owner can enter, so without this the other user could
    // reach neither the program nor its data.
    for (const own of [home, dataFolder]) chownSync(own, uid, uid);

    const run = startPacked({ dataFolder, application, node, uid });
    const seen = new Map<string, boolean>();
    const watch = setInterval(() => {
      for (const { commandLine, filtered } of renderers(uid)) {
        // A renderer may be seen before its filter is set, so one sighting with the filter is
        // enough and a later one can't undo it.
        seen.set(commandLine, filtered || seen.get(commandLine) === true);
      }
    }, 50);
    const code = await run.ended;
    clearInterval(watch);

    expect(run.said()).toContain('OSTREL_PACKAGED_STARTUP_STAGE product-window-ready\n');
    expect(code).toBe(0);
    expect([...seen.values()]).toContain(true);
    expect([...seen.keys()].filter((commandLine) => commandLine.includes('--no-sandbox'))).toEqual([]);
  } finally {
    await removeSealedTree(home);
  }
});
