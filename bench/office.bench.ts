/*
 * Compares turning a large workbook into text with openpyxl merely reading it. A Python process
 * writes the workbook once and then stays alive, reading the file again for each line it receives,
 * while the app's extractor reads the same file in this process. Both sides check that they got to
 * the end of the sheet.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { extractOfficeText } from '../main/office/office-text.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';
import { SYSTEM_PYTHON } from '../tooling/system-packages.mjs';

const ROWS = 10_000;
const COLUMNS = 10;

/** Writes the workbook, then reads it once for each line of input: Python's start is not measured. */
const READER = `
import sys, openpyxl
book = openpyxl.Workbook()
for row in range(${ROWS}):
    book.active.append([f"k{(row + column) % 97}" if column % 2 else row % 1000 for column in range(${COLUMNS})])
book.save(sys.argv[1])
print("ready", flush=True)
for _ in sys.stdin:
    book = openpyxl.load_workbook(sys.argv[1], read_only=True, data_only=True)
    print(sum(map(len, book.active.iter_rows(values_only=True))), flush=True)
    book.close()
`;

async function prepareWorkbook(): Promise<Prepared> {
  const folder = await mkdtemp(path.join(tmpdir(), 'ostrel-bench-'));
  const file = path.join(folder, 'cells.xlsx');
  const reader = spawn(SYSTEM_PYTHON, ['-c', READER, file], { stdio: ['pipe', 'pipe', 'inherit'] });
  // The first output is the word "ready", printed after the save, so the file is complete from
  // here on.
  await once(reader.stdout, 'data');
  return {
    async plain() {
      reader.stdin.write('\n');
      const [cells] = await once(reader.stdout, 'data');
      // The reader prints the summed lengths of its rows, which must be 10,000 times 10, or
      // 100,000.
      if (Number(String(cells)) !== ROWS * COLUMNS) throw new Error('openpyxl did not read every cell.');
    },
    async ours() {
      const text = extractOfficeText(await readFile(file), 'spreadsheet');
      // Python counts rows from 0, so the last one is 9,999; its first cell holds 9,999 % 1000 =
      // 999, next to sheet row number 10,000.
      if (!text.includes(`\n| ${ROWS} | 999 |`)) throw new Error('The text lacks the last row.');
    },
    async end() {
      // The end of input ends the reader's loop, and with it the process.
      reader.stdin.end();
      await rm(folder, { recursive: true });
    },
  };
}

export const rows: readonly Row[] = [
  {
    name: 'a workbook of 100,000 short cells as text, against openpyxl in its read-only mode',
    limit: 1,
    prepare: prepareWorkbook,
  },
];
