// The shell in which the tool host runs a plan chat's commands.
import { once } from 'node:events';
import path from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { SupervisedProcess } from '../../support/child-process.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { environmentValue, type Environment } from './environment.ts';
import { outputEnded } from './spawn.ts';

const ACCEPTED_SHELLS = new Set(['bash', 'zsh', 'sh', 'dash', 'ksh']);
const PLAN_SHELL_MAX_OUTPUT = 30_000;
const POWERSHELL_UTF8 =
  'try { [Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false) } catch { }; ';

interface PlanShell {
  readonly path: string;
  readonly kind: 'posix' | 'powershell';
}

export interface PlanShellRun {
  readonly shell: PlanShell;
  /** Words that stand before the shell's own. */
  readonly launcher: readonly string[];
  readonly command: string;
  readonly cwd: string;
  /** The command's whole environment. */
  readonly environment: Environment;
  readonly timeoutMs: number;
  readonly signal: AbortSignal;
  /** Gets all the output that is kept so far. */
  readonly onOutput: (output: string) => void;
}

interface PlanShellResult {
  readonly output: string;
  /** Null when a signal ended the shell. */
  readonly exitCode: number | null;
  readonly timedOut: boolean;
  readonly stopped: boolean;
}

export function planShell(
  environment: Environment,
  gitBash: string | null,
  isWindows = path.sep === '\\',
): PlanShell {
  if (!isWindows) {
    const own = environment['SHELL'];
    return { path: own && ACCEPTED_SHELLS.has(path.posix.basename(own)) ? own : '/bin/bash', kind: 'posix' };
  }
  if (gitBash) return { path: gitBash, kind: 'posix' };
  const windows = environmentValue(environment, 'SYSTEMROOT') || String.raw`C:\Windows`;
  return {
    path: path.win32.join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    kind: 'powershell',
  };
}

function planShellArguments({ kind }: PlanShell, command: string): string[] {
  if (kind === 'posix') return ['-c', command];
  return ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', POWERSHELL_UTF8 + command];
}

/** Rejects only when the shell cannot be started. A command that is stopped or times out still has a result. */
export async function runPlanShell(
  { shell, launcher, command, cwd, environment, timeoutMs, signal, onOutput }: PlanShellRun,
  scheduler: Scheduler = systemScheduler,
): Promise<PlanShellResult> {
  signal.throwIfAborted();
  const [program = '', ...words] = [...launcher, shell.path, ...planShellArguments(shell, command)];
  const running = await SupervisedProcess.start(program, words, { env: { ...environment }, cwd });
  const { child } = running;
  const closed = once(child, 'close');
  let output = '';
  let cut = false;
  for (const stream of [child.stdout, child.stderr]) {
    const decoder = new StringDecoder('utf8');
    stream.on('data', (chunk: Buffer) => {
      output += decoder.write(chunk);
      if (output.length > PLAN_SHELL_MAX_OUTPUT) {
        // The cut may fall inside a surrogate pair.
        output = output.slice(-PLAN_SHELL_MAX_OUTPUT).toWellFormed();
        cut = true;
      }
      onOutput(output);
    });
  }

  const interrupted = Promise.withResolvers<void>();
  const stop = () => interrupted.resolve();
  let timedOut = false;
  const cancelTimeout = scheduler.schedule(timeoutMs, () => {
    timedOut = true;
    stop();
  });
  signal.addEventListener('abort', stop);
  if (signal.aborted) stop();
  await Promise.race([closed, interrupted.promise]);
  cancelTimeout();
  signal.removeEventListener('abort', stop);
  if (timedOut || signal.aborted) {
    // The shell itself may be long gone, while a background process holds its output open.
    await running.stop();
    await outputEnded(child);
  }

  const notes = [
    cut && '(Earlier output was cut; only the end is shown.)',
    timedOut && `The command was stopped after ${Math.round(timeoutMs / 1000)} seconds.`,
    signal.aborted && 'The command was stopped.',
  ].filter(Boolean);
  return {
    output: notes.length > 0 ? `${output}\n\n${notes.join('\n')}` : output,
    exitCode: child.exitCode,
    timedOut,
    stopped: signal.aborted,
  };
}
