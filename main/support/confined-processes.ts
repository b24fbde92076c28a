// Tells the processes of agents' commands from all others, also when they run in the background, have left their
// parents behind, or have gone into further namespaces.
import { readdir, readFile } from 'node:fs/promises';
import process from 'node:process';

/** Linux no longer counts file locks, and nobody may raise a limit again that was lowered. */
const MARK = 1_000_001;
const MARKING = `ulimit -x ${MARK} 2>/dev/null || ulimit -w ${MARK}; exec "$@"`;
const MAX_KILL_ROUNDS = 20;
const MARKED = new RegExp(String.raw`^Max file locks +\d+ +(\d+) `, 'm');

/** The words that mark the program after them with all that it starts. Shells differ in the letter for this limit. */
export const CONFINED: readonly string[] = ['/bin/sh', '-c', MARKING, 'sh'];

/** Returns the known process while it lives, so that all the others are seldom looked through. */
export async function confinedProcess(known: string | undefined): Promise<string | undefined> {
  return known !== undefined && (await isConfined(known)) ? known : (await confinedProcesses())[0];
}

export async function endConfinedProcesses(): Promise<void> {
  // They may start others meanwhile.
  for (let round = 0; round < MAX_KILL_ROUNDS; round += 1) {
    const found = await confinedProcesses();
    if (found.length === 0) return;
    for (const pid of found) {
      try {
        process.kill(Number(pid), 'SIGKILL');
      } catch {
        // It has ended by itself.
      }
    }
  }
}

async function confinedProcesses(): Promise<string[]> {
  const all = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(all.map(isConfined));
  return all.filter((_, index) => found[index]);
}

async function isConfined(pid: string): Promise<boolean> {
  const limits = await readFile(`/proc/${pid}/limits`, 'utf8').catch(() => '');
  return Number(MARKED.exec(limits)?.[1] ?? Infinity) <= MARK;
}
