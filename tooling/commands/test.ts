// npm test [-- FOLDER …]: types, lint, import borders, formatting and all tests, or those of some folders.
import { existsSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { CommandError, runCommand } from '../command.ts';
import { ROOT, runTool } from '../tool.ts';
import { checkTypes } from '../types.ts';
import { runTests } from '../vitest.ts';

async function lint(folders: readonly string[]): Promise<string> {
  const { code, output } = await runTool('oxlint/bin/oxlint', [
    '--type-aware',
    '--deny-warnings',
    ...folders,
  ]);
  return code === 0 ? '' : output;
}

async function format(folders: readonly string[]): Promise<string> {
  const { code, output } = await runTool('oxfmt/bin/oxfmt', [
    '--check',
    ...(folders.length > 0 ? folders : ['.']),
  ]);
  return code === 0 ? '' : `${output}\nnpm run format mends this.`;
}

/** Tests are found by a part of their name; for the other checks it stands for the folder around it. */
function placeOf(name: string): string {
  return existsSync(path.join(ROOT, name)) ? name : placeOf(path.dirname(name));
}

await runCommand(async (words) => {
  const folders = words.map((folder) => folder.replace(/^\.\/|\/+$/g, ''));
  const places = folders.map(placeOf);
  const checks = Promise.all([checkTypes(places), lint(places), format(places)]);
  const tests = await runTests(folders);
  if (tests.passed + tests.failed + tests.skipped === 0) {
    const unknown = folders.find((folder, index) => folder !== places[index]);
    if (unknown) throw new CommandError(`There is no folder and no test called "${unknown}".`);
  }
  const complaints = (await checks).filter((text) => text !== '');
  for (const text of complaints) process.stdout.write(`\n${text}\n`);

  // On a developer's machine something may be missing; the one that guards the project must try everything.
  const missed = process.env['CI'] === 'true' ? tests.skipped : 0;
  if (tests.skipped > 0) process.stdout.write(`\n${tests.skipped} skipped, see above.\n`);
  const failed = tests.failed + complaints.length + missed;
  process.stdout.write(`\n${tests.passed} passed, ${failed} failed\n`);
  return failed > 0 ? 1 : 0;
});
