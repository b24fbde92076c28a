import { execFile, execFileSync } from 'node:child_process';
import { statSync } from 'node:fs';
import process from 'node:process';
import { promisify } from 'node:util';

const PROBE_TIMEOUT_MS = 1_000;
const MAX_PLIST_BYTES = 65_536;
const PROCESS_LIST = { encoding: 'utf8', timeout: PROBE_TIMEOUT_MS, maxBuffer: 4 * 1024 * 1024 } as const;

const listWords = (userId: number) => ['-ww', '-U', String(userId), '-o', 'command='];

export function readPlist(file: string): unknown {
  if (statSync(file).size > MAX_PLIST_BYTES) throw new Error('Oversized updater metadata');
  const json = execFileSync('/usr/bin/plutil', ['-convert', 'json', '-o', '-', file], {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: PROBE_TIMEOUT_MS,
    maxBuffer: MAX_PLIST_BYTES,
  });
  return JSON.parse(json);
}

/** The command lines of the member's processes. */
export function runningCommandsSync(): readonly string[] {
  const userId = process.getuid?.();
  return userId === undefined ? [] : execFileSync('/bin/ps', listWords(userId), PROCESS_LIST).split('\n');
}

export async function runningCommands(userId: number): Promise<readonly string[]> {
  return (await promisify(execFile)('/bin/ps', listWords(userId), PROCESS_LIST)).stdout.split('\n');
}
