import { spawnSync } from 'node:child_process';
import process from 'node:process';

/**
 * An agent's command can crash any program of the member's, and Linux would then write its memory to a file, with every
 * login in it. Nobody may raise this limit again, and all that is started from here inherits it.
 */
export function forbidMemoryDumps(): void {
  // Only Linux has it. By its full name, since commands can write into folders of the PATH. With a limit of 0 Linux would
  // still start a program that collects crashes.
  spawnSync('/usr/bin/prlimit', ['--core=1:1', '--pid', String(process.pid)]);
}
