/*
 * Compares the memory of a small program that opens a local copy with many tasks against the same
 * program with few or none.
 */
import { execFile } from 'node:child_process';
import path from 'node:path';
import process from 'node:process';
import { promisify } from 'node:util';
import type { Row } from '../tooling/bench/row.ts';
import { copyOf } from './support/local-copy.ts';

const run = promisify(execFile);
const PROGRAM = path.join(import.meta.dirname, 'support/memory-program.ts');

/** Each time in a new process, which holds nothing from the time before. */
const memoryWith = (size: number) => {
  // The copy is made once, during preparation, and each run then reads the same file.
  const file = copyOf(size);
  // The program prints its figure as the only output, which is turned into a number here. A
  // failing exit rejects the promise, so it cannot pass as a result.
  return async () => Number((await run(process.execPath, ['--expose-gc', PROGRAM, file])).stdout);
};

export const rows: readonly Row[] = [
  {
    name: 'memory with 100,000 tasks on this device, against none',
    unit: 'MB',
    limit: 1.5,
    prepare: (brief) => ({ plain: memoryWith(0), ours: memoryWith(brief ? 10_000 : 100_000) }),
  },
  {
    name: 'memory with 100,000 tasks on this device, against 1,000',
    unit: 'MB',
    limit: 1.25,
    prepare: (brief) => ({ plain: memoryWith(1_000), ours: memoryWith(brief ? 10_000 : 100_000) }),
  },
];
