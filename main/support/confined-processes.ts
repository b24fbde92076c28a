// Tells the processes of agents' commands from all others, also when they run in the background, have left their
// parents behind, or have gone into further namespaces.
import { readdir, readFile, readlink, stat } from 'node:fs/promises';
import process from 'node:process';

/** Under which the program after these words finds the file that it was given. */
export const FILE_DESCRIPTOR = 9;
/**
 * Tags agents' commands. Linux no longer enforces the limit on file locks, so a value of our own does no harm there; every
 * child process inherits it, and none can raise it again.
 */
const MARK = 1_000_001;
const MARKING = `ulimit -x ${MARK} 2>/dev/null || ulimit -w ${MARK}; exec "$@" ${FILE_DESCRIPTOR}<"$0"`;
const MAX_KILL_ROUNDS = 20;
/** `gpg` starts these by itself, for good. They only wait, and the next one starts its own. */
const WAITING: ReadonlySet<string> = new Set(['gpg-agent', 'keyboxd', 'dirmngr', 'scdaemon']);
/** Places in /proc/PID/stat, counted from behind the name. */
const [STATE, THREADS] = [0, 17];
const MARKED = new RegExp(String.raw`^Max file locks +\d+ +(\d+) `, 'm');

/** The words that mark the program after them with all that it starts. Shells differ in the letter for this limit. */
export const confined = (file = '/dev/null'): readonly string[] => ['/bin/sh', '-c', MARKING, file];

/**
 * Returns the known process while it lives, so that all the others are seldom looked through. Those that only wait are
 * ended once nothing else is left.
 */
export async function confinedProcess(known: string | undefined): Promise<string | undefined> {
  if (known !== undefined && isBusy(await confinedName(known))) return known;
  const found = await confinedProcesses();
  const busy = [...found].find(([, name]) => isBusy(name));
  if (busy === undefined) end(found.keys());
  // Whether anything came after those that were ended just now, the next look tells.
  return busy?.[0] ?? found.keys().next().value;
}

export async function endConfinedProcesses(): Promise<void> {
  // They may start others meanwhile.
  for (let round = 0; round < MAX_KILL_ROUNDS; round += 1) {
    const found = await confinedProcesses();
    if (found.size === 0) return;
    end(found.keys());
  }
}

const isBusy = (name: string | undefined) => name !== undefined && !WAITING.has(name);

function end(processes: Iterable<string>): void {
  for (const pid of processes) {
    try {
      process.kill(Number(pid), 'SIGKILL');
    } catch {
      // It has ended by itself.
    }
  }
}

/** Their names by id. */
async function confinedProcesses(): Promise<Map<string, string>> {
  const all = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const found = all.map(async (pid) => {
    const name = await confinedName(pid);
    return name === undefined ? [] : [[pid, name] as const];
  });
  return new Map((await Promise.all(found)).flat());
}

async function confinedName(pid: string): Promise<string | undefined> {
  const read = (name: string) => readFile(`/proc/${pid}/${name}`, 'utf8').catch(() => '');
  if (Number(MARKED.exec(await read('limits'))?.[1] ?? Infinity) > MARK) return undefined;
  // Another user's are theirs to watch.
  const { uid } = await stat(`/proc/${pid}`).catch(() => ({ uid: -1 }));
  if (uid !== process.getuid?.()) return undefined;
  // Whoever starts the application in a command of another one, as its developers do, gives it the same mark.
  const [own, theirs] = await Promise.all(['self', pid].map(userNamespace));
  if (own === theirs) return undefined;
  const [, name, facts = ''] = /\((.*)\) (.*)/s.exec(await read('stat')) ?? [];
  // One that has ended stays in the list until its parent asks for it, which a halted one never does. It also looks so
  // when only its first thread has ended.
  const fields = facts.split(' ');
  return fields[STATE] === 'Z' && Number(fields[THREADS]) <= 1 ? undefined : name;
}

/** Undefined for a process that hides it. */
function userNamespace(pid: string): Promise<string | undefined> {
  return readlink(`/proc/${pid}/ns/user`).catch(() => undefined);
}
