/*
 * Runs a plan tool's own status, sign-in and sign-out commands as child processes and gathers what
 * they print. The arguments come from a table keyed by tool and command, and the tool runs inside
 * the member's configuration folder. The result holds the exit and the text of both streams. With
 * a dialogue, the output is also handed on line by line while the process runs, and its input
 * stays open for an answer.
 */
import type { Readable, Writable } from 'node:stream';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { ensurePrivateFolder } from '../../support/private-file.ts';
import { raceSignal } from '../../support/wait.ts';
import { codexIsolationArguments, planCliEnvironment, type Environment } from '../process/environment.ts';
import { outputEnded, spawnTool } from '../process/spawn.ts';
import type { PlanCliManager } from '../tools/manager.ts';
import type { CommandResult } from './output.ts';

/**
 * Tested before a chunk is added, so a captured text can end up longer than this by part of one
 * chunk. It also bounds the unfinished line.
 */
const MAX_CAPTURE_LENGTH = 65_536;

export type AuthCommand = 'status' | 'sign-in' | 'sign-in-device' | 'sign-out';

const CLAUDE_SIGN_IN = ['auth', 'login', '--claudeai'];
const ARGUMENTS: Readonly<Record<PlanCliId, Readonly<Record<AuthCommand, readonly string[]>>>> = {
  'claude-code': {
    status: ['auth', 'status', '--json'],
    'sign-in': CLAUDE_SIGN_IN,
    'sign-in-device': CLAUDE_SIGN_IN,
    'sign-out': ['auth', 'logout'],
  },
  codex: {
    status: ['login', 'status', ...codexIsolationArguments()],
    'sign-in': ['login', ...codexIsolationArguments()],
    'sign-in-device': ['login', '--device-auth', ...codexIsolationArguments()],
    'sign-out': ['logout', ...codexIsolationArguments()],
  },
};

export interface AuthTool {
  readonly id: PlanCliId;
  readonly tool: Pick<PlanCliManager, 'use'>;
  readonly ambient: Environment;
  readonly gitBashPath: () => Promise<string | undefined>;
}

/** For a command that talks with the member. Any other gets its input closed at once. */
interface Dialogue {
  started(input: Writable): void;
  /** `isWhole` is false for a line that has not ended yet, as a prompt does not. */
  heard(line: string, isWhole: boolean): void;
}

/** Runs one of a tool's own sign-in commands on a member's configuration folder. An abort stops the tool. */
export function runAuthCommand(
  { id, tool, ambient, gitBashPath }: AuthTool,
  command: AuthCommand,
  configDirectory: string,
  signal: AbortSignal,
  dialogue?: Dialogue,
): Promise<CommandResult> {
  return tool.use(signal, async (executable) => {
    // Comes before the spawn, which uses this folder as its working directory.
    await ensurePrivateFolder(configDirectory);
    const env = planCliEnvironment({ id, configDirectory, ambient, gitBashPath: await gitBashPath() });
    // An abort may have come during the awaits above; without this check the tool would still be
    // started.
    signal.throwIfAborted();
    const running = await spawnTool(executable, ARGUMENTS[id][command], { env, cwd: configDirectory });
    const { child } = running;
    const [stdout, stderr] = [capture(child.stdout, dialogue), capture(child.stderr, dialogue)];
    if (dialogue && child.stdin) dialogue.started(child.stdin);
    else child.stdin?.end();
    const exit = await raceSignal(running.exited, signal)
      .catch(async (reason: unknown) => {
        // The abort ends only the wait, so the process is stopped before the reason is passed on.
        await running.stop();
        throw reason;
      })
      .finally(() => outputEnded(child));
    return { exit, stdout: stdout(), stderr: stderr() };
  });
}

function capture(stream: Readable, dialogue: Dialogue | undefined): () => string {
  let text = '';
  let unfinished = '';
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    if (text.length < MAX_CAPTURE_LENGTH) text += chunk;
    if (!dialogue) return;
    // A chunk can end anywhere. "ab\ncd" followed by "ef\n" is heard as "ab" whole, "cd"
    // unfinished, "cdef" whole and then an empty unfinished line.
    const lines = (unfinished + chunk).split(/\r?\n/);
    unfinished = (lines.pop() ?? '').slice(-MAX_CAPTURE_LENGTH);
    for (const line of lines) dialogue.heard(line, true);
    dialogue.heard(unfinished, false);
  });
  return () => text;
}
