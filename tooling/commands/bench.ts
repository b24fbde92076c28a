// npm run bench [-- --brief] [--json] [NAME …]: how much more the project's ways take than plain ones to the same end.
// Every bench/AREA.bench.ts exports `rows`. A name is an area, or a part of a row's name.
import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { inspect } from 'node:util';
import { type Measured, measure } from '../bench/measure.ts';
import type { Row } from '../bench/row.ts';
import { CommandError, runCommand } from '../command.ts';
import { ROOT } from '../tool.ts';

const BRIEF_MS = 30_000;
/** Quick work says nothing before it has run often. */
const MIN_MS = 300;
const FULL = { brief: false, budgetMs: 15_000, fewestRounds: 5 };

async function findRows(names: readonly string[]): Promise<readonly Row[]> {
  const folder = path.join(ROOT, 'bench');
  const rows: Row[] = [];
  const files = existsSync(folder) ? readdirSync(folder) : [];
  for (const file of files.filter((name) => name.endsWith('.bench.ts')).toSorted()) {
    const module = (await import(pathToFileURL(path.join(folder, file)).href)) as { rows: readonly Row[] };
    const isWanted = names.length === 0 || names.includes(path.basename(file, '.bench.ts'));
    rows.push(...module.rows.filter((row) => isWanted || names.some((name) => row.name.includes(name))));
  }
  return rows;
}

const shown = (amount: number) => (amount < 1_000 ? amount.toPrecision(3) : amount.toFixed(0));

function lineOf({ name, ratio, limit, unit, plain, ours, rounds }: Measured): string {
  const verdict = limit === null ? '' : ratio <= limit ? `  at most ${limit}` : `  ABOVE ${limit}`;
  const amounts = `${shown(ours)} against ${shown(plain)} ${unit}, ${rounds} rounds`;
  return `${ratio.toFixed(2).padStart(7)}  ${name.padEnd(58)}  ${amounts}${verdict}\n`;
}

await runCommand(async (words) => {
  const brief = words.includes('--brief');
  const json = words.includes('--json');
  const rows = await findRows(words.filter((word) => !word.startsWith('--')));
  if (rows.length === 0) throw new CommandError('There is no such row in bench/*.bench.ts.');

  const results: Measured[] = [];
  let failed = false;
  const deadline = performance.now() + BRIEF_MS;
  for (const [index, row] of rows.entries()) {
    const share = Math.max(MIN_MS, (deadline - performance.now()) / (rows.length - index));
    try {
      const result = await measure(row, brief ? { brief, budgetMs: share, fewestRounds: 1 } : FULL);
      results.push(result);
      if (!json) process.stdout.write(lineOf(result));
    } catch (error) {
      // The other rows still say how they stand.
      failed = true;
      process.stderr.write(` FAILED  ${row.name}\n${inspect(error)}\n`);
    }
  }
  if (json) process.stdout.write(`${JSON.stringify(results, null, 2)}\n`);
  return failed || results.some(({ ratio, limit }) => limit !== null && ratio > limit) ? 1 : 0;
});
