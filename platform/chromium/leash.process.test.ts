/*
 * Starts a host program that opens a browser, kills it without warning and watches, through
 * `/proc` and the temporary folder, what becomes of the browser's processes and files. It needs
 * Linux's `/proc`.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startDisplay } from '../testing/display.ts';
import { browserFolders } from '../../main/support/browser-folders.ts';
import { WorkFolder } from './work-folder.ts';

const PROGRAM = path.join(import.meta.dirname, '../testing/window-program.ts');

/** Whatever a browser starts has the browser's folder in its environment. */
function processesOf(folder: string): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      // A process may end between the listing and this read, or belong to another user; either way
      // it does not count.
      return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/environ`, 'latin1').includes(folder);
    } catch {
      return false;
    }
  });
}

test('no browser outlives the process that started it, and the next one clears up after it', async () => {
  const display = await startDisplay();
  const host = spawn(process.execPath, [PROGRAM], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...process.env, DISPLAY: display?.name ?? '' },
  });
  // The closing hyphen keeps process 12 from matching the folder of process 123.
  const mark = `ostrel-browser-${host.pid}-`;
  const folders = () => readdirSync(browserFolders(tmpdir())).filter((name) => name.startsWith(mark));
  try {
    await once(host.stdout, 'data');
    expect(processesOf(mark).length).toBeGreaterThan(3);
    expect(folders()).toHaveLength(1);
    // SIGKILL leaves the host no chance to run exit handlers, so its folder stays for the sweep
    // below.
    host.kill('SIGKILL');
    await expect.poll(() => processesOf(mark)).toEqual([]);
    await new WorkFolder(tmpdir()).sweep();
    // Another test's browser may have begun to remove it.
    await expect.poll(folders).toEqual([]);
  } finally {
    // Needed when an expectation above failed before the first kill.
    host.kill('SIGKILL');
    display?.stop();
  }
});
