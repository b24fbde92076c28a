/*
 * Makes sure that a browser can be found, installing one through apt only on Linux as root and
 * otherwise failing with advice.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import process from 'node:process';
import { findBrowser } from '../platform/chromium/find-browser.ts';
import { CommandError } from './command.ts';

const APT = '/usr/bin/apt-get';

/** The windows are those of a Chromium. Brings one where that takes no password, and says what to do elsewhere. */
export async function ensureChromium(): Promise<void> {
  if (findBrowser() !== null) return;
  const advice = 'Ostrel shows its windows with Chromium, and none was found.';
  if (process.platform !== 'linux' || !existsSync(APT)) {
    throw new CommandError(`${advice} Install Chromium, or name its program in OSTREL_CHROMIUM.`);
  }
  if (process.getuid?.() !== 0) {
    throw new CommandError(`${advice} Install it with "sudo apt-get install chromium", then start again.`);
  }
  process.stderr.write('Installing Chromium, which shows the windows …\n');
  // A failed update skips the install.
  const installed = (await apt('update')) && (await apt('install', '--yes', 'chromium'));
  // Looks again, as apt's success alone does not prove that `findBrowser` now finds a program.
  if (!installed || findBrowser() === null) {
    throw new CommandError(`${advice} Installing it failed: check the network and the free space.`);
  }
}

function apt(...args: string[]): Promise<boolean> {
  return new Promise((resolve, reject) => {
    // With no input and a noninteractive front end, a package's question cannot leave this waiting
    // for an answer.
    const child = spawn(APT, args, {
      stdio: ['ignore', 'inherit', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
    child.on('error', reject);
    // A child killed by a signal has the code null and counts as failed.
    child.on('exit', (code) => resolve(code === 0));
  });
}
