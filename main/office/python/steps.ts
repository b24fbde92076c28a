import path from 'node:path';
import { runProcess } from '../../support/child-process.ts';
import type { Variables } from './layouts.ts';
import type { Toolchain } from './paths.ts';

/** What every step of a preparation runs with. */
export interface Build extends Toolchain {
  readonly env: Variables;
  readonly signal?: AbortSignal | undefined;
}

/** Keeps the member's own Python settings out of a preparation. */
export function buildVariables(given: Variables, cache: string): Variables {
  return {
    ...given,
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
  { env, signal }: Pick<Build, 'env' | 'signal'>,
  [program = '', ...words]: readonly string[],
  timeoutMs: number,
): Promise<void> {
  const { code, stopped, stderr } = await runProcess(program, words, { env, signal, timeoutMs });
  if (stopped === 'timeout') throw new Error(`Command timed out after ${timeoutMs} ms: ${program}`);
  if (stopped === 'output-limit') throw new RangeError(`Command wrote too much output: ${program}`);
  if (code === 0) return;
  // A snippet's whole text would bury the reason.
  const shown = words.map((word) => (word.includes('\n') ? '<script>' : word));
  throw new Error(`Command failed: ${[program, ...shown].join(' ')}\n${stderr.toString()}`);
}
