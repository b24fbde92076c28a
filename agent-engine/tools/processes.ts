import { spawn } from 'node:child_process';
import path from 'node:path';
import process from 'node:process';
import type { Writable } from 'node:stream';
import { SupervisedProcess } from '../../main/support/child-process.ts';
import { logFailure } from '../log.ts';
import { shortWay } from './temporary-folder.ts';

const STOP_GRACE_MS = 500;
const SWEEP_INTERVAL_MS = 5_000;
const HAS_PROCESS_GROUPS = process.platform !== 'win32';

/** Remembers the last line that it was sent, and kills those groups when its input ends. */
const REAPER =
  'while read -r line; do groups=$line; done; for group in $groups; do kill -s KILL -- "-$group"; done';

/** The engine's environment without its own settings, among them its password and where its secrets lie. */
export function childEnvironment(additions: Readonly<Record<string, string>> = {}): Record<string, string> {
  const entries = Object.entries({ ...process.env, ...additions });
  return Object.fromEntries(
    entries.filter(
      (entry): entry is [string, string] => entry[1] !== undefined && !/^OPENCODE_/i.test(entry[0]),
    ),
  );
}

/** The engine believes what lies in its own folders, so what programs keep goes into the agents' home. */
export function commandEnvironment(additions: Readonly<Record<string, string>>): Record<string, string> {
  const home = process.env['OPENCODE_TEST_HOME'];
  const own = home !== undefined && {
    XDG_DATA_HOME: path.join(home, '.local', 'share'),
    XDG_STATE_HOME: path.join(home, '.local', 'state'),
    XDG_CONFIG_HOME: path.join(home, '.config'),
    XDG_CACHE_HOME: path.join(home, '.cache'),
  };
  const temporary = process.env['TMPDIR'] && shortWay(process.env['TMPDIR']);
  return {
    ...childEnvironment(additions),
    ...own,
    ...(temporary && { TMPDIR: temporary, TMP: temporary, TEMP: temporary }),
  };
}

/**
 * The agents' commands. What one leaves running in the background lives on, but never longer than the engine:
 * a small shell outside it ends the rest, which also works when the engine is killed.
 */
export class Commands {
  readonly #running = new Set<SupervisedProcess>();
  #reaper: Writable | undefined;

  async start(
    program: string,
    words: readonly string[],
    cwd: string,
    env: NodeJS.ProcessEnv,
  ): Promise<SupervisedProcess> {
    if (HAS_PROCESS_GROUPS) this.#reaper ??= this.#startReaper();
    const command = await SupervisedProcess.start(program, words, { cwd, env, stopGraceMs: STOP_GRACE_MS });
    this.#running.add(command);
    this.#sweep();
    void command.exited.then(() => this.#sweep());
    return command;
  }

  async stopAll(): Promise<void> {
    this.#sweep();
    await Promise.all([...this.#running].map((command) => command.stop()));
  }

  /** Forgets groups that have ended: the system gives their numbers to others. */
  #sweep(): void {
    for (const command of this.#running) if (!isAlive(command)) this.#running.delete(command);
    this.#reaper?.write(`${[...this.#running].map(({ child }) => child.pid).join(' ')}\n`);
  }

  #startReaper(): Writable {
    const reaper = spawn('/bin/sh', ['-c', REAPER], {
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: true,
      env: {},
    });
    for (const source of [reaper, reaper.stdin]) source.on('error', (error) => logFailure('reaper', error));
    setInterval(() => this.#running.size > 0 && this.#sweep(), SWEEP_INTERVAL_MS).unref();
    return reaper.stdin;
  }
}

function isAlive({ child }: SupervisedProcess): boolean {
  if (!HAS_PROCESS_GROUPS || child.pid === undefined) return child.exitCode === null;
  try {
    return process.kill(-child.pid, 0);
  } catch {
    return false;
  }
}
