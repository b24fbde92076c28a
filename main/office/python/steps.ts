import path from 'node:path';
import { runProcess } from '../../support/child-process.ts';
import { programEnvironment } from '../../support/program-path.ts';
import type { Variables } from './layouts.ts';
import type { Toolchain } from './paths.ts';

/** Calls `run` with the launcher by which a program reaches no more than an agent's commands do. */
export type Confine = <Result>(run: (launcher: readonly string[]) => Promise<Result>) => Promise<Result>;

/** What every step of a preparation runs with. */
export interface Build extends Toolchain {
  readonly env: Variables;
  readonly signal?: AbortSignal | undefined;
  /** For environments that commands can change: a step might run a program of theirs. */
  readonly confine?: Confine | undefined;
}

/** Keeps the member's own Python settings and programs out of a preparation, since pip runs some by their names. */
export function buildVariables(given: Variables, cache: string): Variables {
  return {
    ...programEnvironment(given),
    PYTHONHOME: '',
    PYTHONPATH: '',
    PYTHONNOUSERSITE: '1',
    PIP_REQUIRE_VIRTUALENV: 'true',
    PIP_CACHE_DIR: path.join(cache, 'pip'),
    UV_CACHE_DIR: path.join(cache, 'uv'),
    UV_PYTHON_DOWNLOADS: 'never',
  };
}

/** Rejects unless the program exits with 0. A run that is cut short ends with everything it started. */
export async function runProcessTree(
  { env, signal, confine = (run) => run([]) }: Pick<Build, 'env' | 'signal' | 'confine'>,
  command: readonly string[],
  timeoutMs: number,
): Promise<void> {
  const { code, stopped, stderr } = await confine((launcher) => {
    const [first = '', ...rest] = [...launcher, ...command];
    return runProcess(first, rest, { env, signal, timeoutMs });
  });
  const [program, ...words] = command;
  if (stopped === 'timeout') throw new Error(`Command timed out after ${timeoutMs} ms: ${program}`);
  if (stopped === 'output-limit') throw new RangeError(`Command wrote too much output: ${program}`);
  if (code === 0) return;
  // A snippet's whole text would bury the reason.
  const shown = words.map((word) => (word.includes('\n') ? '<script>' : word));
  throw new Error(`Command failed: ${[program, ...shown].join(' ')}\n${stderr.toString()}`);
}
