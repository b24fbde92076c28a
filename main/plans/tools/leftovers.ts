/*
 * Finds the processes whose program lies inside a folder and kills them by force. Listing goes
 * through `/proc` where that exists, otherwise through PowerShell or `ps`, and each source yields
 * the same kind of entry. The choice works on those entries alone. Descendants are picked one by
 * one where start times are known; elsewhere the kill is aimed at the process group, which takes
 * the children along. A failed listing command rejects before anything is killed, whereas a failed
 * kill is ignored.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { runProcess } from '../../support/child-process.ts';
import { powershellCommand } from '../../support/windows-powershell.ts';
import { windowsSystemRoot } from '../../support/windows-root.ts';
import type { HostSystem } from '../../../platform/ports.ts';

const COMMAND_TIMEOUT_MS = 30_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/**
 * Each row holds four fields joined by tabs: pid, parent, start in Unix milliseconds and path. A
 * missing start or path leaves its field empty, so the row keeps its shape for the pattern that
 * reads it.
 */
const LIST_SCRIPT = [
  'try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch {}',
  'Get-CimInstance Win32_Process | ForEach-Object { ' +
    "$started = if ($_.CreationDate) { ([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds() } else { '' }; " +
    '@($_.ProcessId, $_.ParentProcessId, $started, $_.ExecutablePath) -join [char]9 }',
].join('; ');

interface ProcessEntry {
  readonly pid: number;
  readonly parent: number;
  /** Known on Windows only. */
  readonly startedMs: number | null;
  readonly path: string;
}

interface LeftoverPorts {
  list(): Promise<readonly ProcessEntry[]>;
  stop(pids: readonly number[]): Promise<void>;
}

/** Kills the tools that a crashed runtime left running, with what they started. Returns how many it found. */
export async function stopLeftoverPlanTools(
  folder: string,
  system: HostSystem,
  ports = existsSync('/proc/self/cmdline')
    ? { list: listLinuxProcesses, stop: killGroups }
    : systemLeftoverPorts(system),
): Promise<number> {
  const rules = system === 'win32' ? path.win32 : path.posix;
  const comparable = (file: string) => (system === 'win32' ? file.toLowerCase() : file);
  // The closing separator keeps siblings out: `/data/plan-tools/` is no prefix of
  // `/data/plan-tools-old/codex`.
  const prefix = comparable(rules.resolve(folder) + rules.sep);
  const pids = leftoverProcesses(await ports.list(), (file) => comparable(file).startsWith(prefix));
  if (pids.length > 0) await ports.stop(pids);
  return pids.length;
}

function leftoverProcesses(entries: readonly ProcessEntry[], isInside: (file: string) => boolean): number[] {
  // Id 0 must go, because signalling it would hit the runtime's own group. The runtime and its
  // parent are spared even when their program lies in the folder.
  const others = entries.filter(({ pid }) => pid > 0 && pid !== process.pid && pid !== process.ppid);
  const chosen = new Set(others.filter((entry) => isInside(entry.path)));
  // A Set also visits what is added during the loop, so grandchildren are found whatever the order
  // of the list, and adding an entry twice changes nothing.
  for (const { pid, startedMs } of chosen) {
    if (startedMs === null) continue;
    for (const entry of others) {
      // An older process had another parent, whose id has been reused.
      if (entry.parent === pid && (entry.startedMs ?? -Infinity) >= startedMs) chosen.add(entry);
    }
  }
  return [...chosen].map(({ pid }) => pid);
}

export function systemLeftoverPorts(system: HostSystem, run = runCommand): LeftoverPorts {
  if (system === 'win32') {
    // The module path of a newer PowerShell would break the system's own.
    const env = { SystemRoot: windowsSystemRoot() };
    return {
      list: async () =>
        entriesOf(await run(...powershellCommand(LIST_SCRIPT), env), /^(\d+)\t(\d*)\t(\d*)\t(.*)$/gm),
      // Ids go out in one command, and its failure is dropped, since a process may have ended
      // after the listing.
      async stop(pids) {
        const taskkill = path.win32.join(env.SystemRoot, 'System32', 'taskkill.exe');
        await run(taskkill, ['/F', ...pids.flatMap((pid) => ['/PID', String(pid)])], env).catch(() => '');
      },
    };
  }
  const words = ['-axww', '-o', 'pid=,ppid=,comm='];
  return {
    list: async () =>
      entriesOf(await run('/bin/ps', words, { PATH: '/usr/bin:/bin' }), /^ *(\d+) +(\d+) +()(.*)$/gm),
    stop: killGroups,
  };
}

/** Linux passes as macOS here, but its ps cuts a program's name and gives no path. */
async function listLinuxProcesses(): Promise<ProcessEntry[]> {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  return Promise.all(
    pids.map(async (pid) => {
      // The first argument stands for the program's path. A process that vanished meanwhile reads
      // as an empty path, which matches no folder.
      const [file = ''] = (await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).split('\0');
      return { pid: Number(pid), parent: 0, startedMs: null, path: file };
    }),
  );
}

/**
 * An empty start has to become null: `Number('')` is 0, which would make the process older than
 * all its supposed children.
 */
function entriesOf(output: string, line: RegExp): ProcessEntry[] {
  return [...output.matchAll(line)].map(([, pid, parent, started, file = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    startedMs: started ? Number(started) : null,
    path: file.trim(),
  }));
}

/**
 * A negative id addresses a whole group. Where that fails, for instance because the process leads
 * no group, the process alone is killed.
 */
async function killGroups(pids: readonly number[]): Promise<void> {
  pids.forEach((pid) => kill(-pid) || kill(pid));
}

function kill(target: number): boolean {
  try {
    return process.kill(target, 'SIGKILL');
  } catch {
    return false;
  }
}

async function runCommand(
  program: string,
  words: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<string> {
  const bounds = { timeoutMs: COMMAND_TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES };
  const { code, stopped, stdout } = await runProcess(program, words, { env, ...bounds });
  if (code !== 0 || stopped) throw new Error(`${program} failed`);
  return stdout.toString();
}
