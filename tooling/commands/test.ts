// npm test [-- FOLDER …]: types, lint, import borders, formatting and all tests, or those of some folders.
import { existsSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { CommandError, runCommand } from '../command.ts';
import { ROOT, runTool } from '../tool.ts';
import { checkTypes } from '../types.ts';
import { namesWithoutTests, runTests } from '../vitest.ts';

async function lint(folders: readonly string[]): Promise<string> {
  const { code, output } = await runTool('oxlint/bin/oxlint', [
    '--type-aware',
    '--deny-warnings',
    '--no-error-on-unmatched-pattern',
    ...folders,
  ]);
  return code === 0 ? '' : output;
}

async function format(folders: readonly string[]): Promise<string> {
  const { code, output } = await runTool('oxfmt/bin/oxfmt', [
    '--check',
    '--no-error-on-unmatched-pattern',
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
  const untested = namesWithoutTests(folders);
  const unknown = untested.find((name) => !existsSync(path.join(ROOT, name)));
  if (unknown !== undefined) throw new CommandError(`There is no folder, file or test called "${unknown}".`);

  const places = folders.map(placeOf);
  const checks = Promise.all([checkTypes(places), lint(places), format(places)]);
  const hasTests = folders.length === 0 || untested.length < folders.length;
  const tests = hasTests ? await runTests(folders) : { passed: 0, failed: 0, skipped: 0 };
  const [types, rules, formatting] = await checks;
  const complaints = Object.entries({ types, lint: rules, formatting }).filter(([, text]) => text !== '');
  for (const [, text] of complaints) process.stdout.write(`\n${text}\n`);

  // On a developer's machine something may be missing; the one that guards the project must try everything.
  const missed = process.env['CI'] === 'true' ? tests.skipped : 0;
  if (tests.skipped > 0) process.stdout.write(`\n${tests.skipped} skipped, see above.\n`);
  const failures = [
    ...(tests.failed > 0 ? [`${tests.failed} of the tests`] : []),
    ...(missed > 0 ? [`${missed} skipped tests`] : []),
    ...complaints.map(([check]) => check),
    ...untested.map((name) => `${name} (has no tests)`),
  ];
  if (failures.length > 0) process.stdout.write(`\nFailed: ${failures.join(', ')}\n`);
  const failed = tests.failed + missed + complaints.length + untested.length;
  process.stdout.write(`\n${tests.passed} passed, ${failed} failed\n`);
  return failed > 0 ? 1 : 0;
});
