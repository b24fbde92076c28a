import { execFile } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { promisify } from 'node:util';
import { removeTree } from '../main/support/remove-tree.ts';
import type { Row } from '../tooling/bench/row.ts';
import { fillCopy, openCopy } from './support/local-copy.ts';

const run = promisify(execFile);
const PROGRAM = path.join(import.meta.dirname, 'support/memory-program.ts');

/** The main process's part over copies of two sizes. */
const growth = (name: string, few: number, many: number): Row => ({
  name,
  unit: 'MB',
  limit: 1.25,
  prepare() {
    const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));
    const memoryWith = (size: number) => {
      const file = path.join(folder, `${size}.sqlite`);
      const copy = openCopy(file);
      fillCopy(copy, size);
      copy.connection.close();
      return async () => Number((await run(process.execPath, ['--expose-gc', PROGRAM, file])).stdout);
    };
    return { plain: memoryWith(few), ours: memoryWith(many), end: () => removeTree(folder) };
  },
});

export const rows: readonly Row[] = [
  growth('memory with 100,000 tasks, against an empty copy', 0, 100_000),
  growth('memory with 100,000 tasks, against 1,000', 1_000, 100_000),
];
