import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import process from 'node:process';
import type { Readable } from 'node:stream';
import { deadlineSignal } from './deadline.ts';
import { raceSignal, settlesWithin } from './wait.ts';
import { windowsSystemRoot } from './windows-root.ts';

const DEFAULT_MAX_OUTPUT_BYTES = 64 * 1024;
const DEFAULT_STOP_GRACE_MS = 5_000;
const FORCED_STOP_MS = 5_000;

/**
 * For each Node.js program of the application: agents' commands can send signals, and SIGUSR1 would open its debugger
 * to them.
 */
export const WITHOUT_DEBUGGER = '--disable-sigusr1';

/** For the runtime itself, which then reads the system's certificates in a thread of its own while it loads. */
export const RUNTIME_FLAGS = [WITHOUT_DEBUGGER, '--use-system-ca'] as const;

/** Of the real system, whatever the desktop layer claims: Windows has neither user ids nor process groups. */
const HAS_PROCESS_GROUPS = process.getuid !== undefined;

export interface ProcessExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

export interface StartOptions {
  /** The child's whole environment. */
  readonly env: NodeJS.ProcessEnv;
  readonly cwd?: string | undefined;
  /** Standard input is closed unless this is "pipe". */
  readonly stdin?: 'pipe' | 'ignore';
  /** Between the request to end and the kill. */
  readonly stopGraceMs?: number;
}

/** A program, started without a shell, that can be ended together with everything it started. */
export class SupervisedProcess {
  readonly child: ChildProcess & { readonly stdout: Readable; readonly stderr: Readable };
  /** Resolves when the program itself has ended; never rejects. */
  readonly exited: Promise<ProcessExit>;
  readonly #stopGraceMs: number;
  #stopped: Promise<void> | undefined;

  private constructor(child: SupervisedProcess['child'], stopGraceMs: number) {
    this.child = child;
    this.#stopGraceMs = stopGraceMs;
    this.exited = new Promise((resolve) => child.once('exit', (code, signal) => resolve({ code, signal })));
  }

  /** Rejects with the system's error when the program cannot be started. */
  static async start(
    program: string,
    words: readonly string[],
    options: StartOptions,
  ): Promise<SupervisedProcess> {
    const child = spawn(program, words, {
      env: options.env,
      cwd: options.cwd,
      stdio: [options.stdin ?? 'ignore', 'pipe', 'pipe'],
      detached: HAS_PROCESS_GROUPS,
      windowsHide: true,
    }) as SupervisedProcess['child'];
    const supervised = new SupervisedProcess(child, options.stopGraceMs ?? DEFAULT_STOP_GRACE_MS);
    await once(child, 'spawn');
    // On Windows a failed kill is such an event, and would end this process if nobody listened.
    child.on('error', () => undefined);
    // A program may end without reading its input; its exit tells what happened.
    child.stdin?.on('error', () => undefined);
    return supervised;
  }

  /** Asks the whole tree to end, then kills what is left of it. Never rejects, and never waits for ever. */
  stop(): Promise<void> {
    this.#stopped ??= this.#stop();
    return this.#stopped;
  }

  /** Resolves when the whole tree was told to end, not when it has. Rejects when Windows could not kill it. */
  async terminate(force: boolean): Promise<void> {
    const { pid } = this.child;
    if (pid === undefined) return;
    if (!HAS_PROCESS_GROUPS) return this.#terminateOnWindows(pid, force);
    try {
      process.kill(-pid, force ? 'SIGKILL' : 'SIGTERM');
    } catch {
      // Nothing is left of the group.
    }
  }

  async #stop(): Promise<void> {
    await settlesWithin(
      this.terminate(false).then(() => this.exited),
      this.#stopGraceMs,
    );
    // Also after a timely exit: what the program started may ignore the request.
    await settlesWithin(
      this.terminate(true).then(() => this.exited),
      FORCED_STOP_MS,
    );
  }

  async #terminateOnWindows(pid: number, force: boolean): Promise<void> {
    const hasExited = () => this.child.exitCode !== null || this.child.signalCode !== null;
    if (hasExited()) return;
    const taskkill = path.join(windowsSystemRoot(), 'System32', 'taskkill.exe');
    const words = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])];
    const [status] = await once(spawn(taskkill, words, { stdio: 'ignore', windowsHide: true }), 'exit').catch(
      () => [null],
    );
    if (status === 0 || hasExited()) return;
    // A program without a window cannot be asked politely.
    if (!force) return this.#terminateOnWindows(pid, true);
    if (this.child.kill()) throw new Error(`Windows process-tree cleanup failed (taskkill=${status})`);
  }
}

export interface RunOptions extends Omit<StartOptions, 'stdin'> {
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
  readonly input?: string | Uint8Array;
  /** For each of the two streams; a program that writes more is stopped. */
  readonly maxOutputBytes?: number;
}

interface RunResult extends ProcessExit {
  /** Why the run was cut short. The output then holds what had come until then. */
  readonly stopped: 'timeout' | 'output-limit' | null;
  readonly stdout: Buffer;
  readonly stderr: Buffer;
}

/** Runs a program to its end under bounds. Rejects only when it cannot start, or with the signal's reason. */
export async function runProcess(
  program: string,
  words: readonly string[],
  options: RunOptions,
): Promise<RunResult> {
  const { input, signal, maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES } = options;
  signal?.throwIfAborted();
  const running = await SupervisedProcess.start(program, words, {
    ...options,
    stdin: input === undefined ? 'ignore' : 'pipe',
  });
  const { child } = running;
  const overflow = new AbortController();
  const stdout = collect(child.stdout, maxOutputBytes, overflow);
  const stderr = collect(child.stderr, maxOutputBytes, overflow);
  child.stdin?.end(input);

  const finished = new AbortController();
  const until = deadlineSignal(options.timeoutMs, [
    finished.signal,
    overflow.signal,
    ...(signal ? [signal] : []),
  ]);
  const cut = await raceSignal(once(child, 'close'), until).then(
    () => false,
    () => true,
  );
  finished.abort();
  if (cut) {
    await running.stop();
    child.stdout.destroy();
    child.stderr.destroy();
    signal?.throwIfAborted();
  }
  return {
    code: child.exitCode,
    signal: child.signalCode,
    stopped: overflow.signal.aborted ? 'output-limit' : cut ? 'timeout' : null,
    stdout: Buffer.concat(stdout),
    stderr: Buffer.concat(stderr),
  };
}

function collect(stream: Readable, maxBytes: number, overflow: AbortController): Buffer[] {
  const chunks: Buffer[] = [];
  let room = maxBytes;
  stream.on('data', (chunk: Buffer) => {
    if (room > 0) chunks.push(chunk.subarray(0, room));
    room -= chunk.byteLength;
    if (room < 0) overflow.abort();
  });
  return chunks;
}
