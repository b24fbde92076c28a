// npm test [-- FOLDER …]: types, lint, import borders, formatting and all tests, or those of some folders.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { endWithLauncher } from './lifetime.ts';
import { runTool } from './tool.ts';

/**
 * Each name stands for a tsconfig.NAME.json, used when only some folders are checked.
 */
const PROJECTS = ['pure', 'main', 'bridge', 'renderer'];

endWithLauncher();
/**
 * Takes off a leading "./" and slashes at the end, so "./main/" becomes "main" and compares with
 * the paths that the tools print.
 */
const folders = process.argv.slice(2).map((folder) => folder.replace(/^\.\/|\/+$/g, ''));
const inScope = (file: string) => folders.length === 0 || folders.some((folder) => file.startsWith(folder));

/**
 * Like lint and format, returns the complaint as text, and an empty text when there is none.
 */
async function types(): Promise<string> {
  if (folders.length === 0) {
    const { code, output } = await runTool('typescript/bin/tsc', ['-b']);
    return code === 0 ? '' : output;
  }
  // Without build information of its own, so that several folders can be checked at once.
  const runs = await Promise.all(
    PROJECTS.map((name) =>
      runTool('typescript/bin/tsc', ['-p', `tsconfig.${name}.json`, '--incremental', 'false']),
    ),
  );
  // The compiler checks whole projects, so errors outside the chosen folders are dropped here. A
  // file that belongs to several projects would report the same error more than once, hence the
  // Set.
  const lines = runs
    .flatMap(({ output }) => output.split('\n'))
    .filter((line) => line.includes('): error ') && inScope(line));
  return [...new Set(lines)].join('\n');
}

async function lint(): Promise<string> {
  const { code, output } = await runTool('oxlint/bin/oxlint', [
    '--type-aware',
    '--deny-warnings',
    ...folders,
  ]);
  return code === 0 ? '' : output;
}

async function format(): Promise<string> {
  const { code, output } = await runTool('oxfmt/bin/oxfmt', [
    '--check',
    ...(folders.length > 0 ? folders : ['.']),
  ]);
  return code === 0 ? '' : `${output}\nnpm run format mends this.`;
}

async function tests(): Promise<{ passed: number; failed: number; skipped: number }> {
  // The results go to a file because the test output itself is passed straight to the terminal.
  const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-test-'));
  const file = path.join(folder, 'result.json');
  try {
    const args = [
      'run',
      ...folders,
      '--passWithNoTests',
      '--reporter=default',
      '--reporter=json',
      `--outputFile=${file}`,
    ];
    const { code } = await runTool('vitest/vitest.mjs', args, { live: true });
    const result = JSON.parse(readFileSync(file, 'utf8'));
    // Vitest can fail without a failed test, for instance on an error outside of one. That counts
    // as one failure, so it can't pass as success.
    const failed = result.numFailedTests + (code !== 0 && result.numFailedTests === 0 ? 1 : 0);
    return { passed: result.numPassedTests, failed, skipped: result.numPendingTests + result.numTodoTests };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Not awaited yet, so the checks run beside the tests. Their complaints are printed after the live
 * test output and don't get mixed into it.
 */
const checks = Promise.all([types(), lint(), format()]);
const result = await tests();
const complaints = (await checks).filter((text) => text !== '');
for (const text of complaints) process.stdout.write(`\n${text}\n`);

const skippedInCi = process.env['CI'] === 'true' ? result.skipped : 0;
/**
 * Each check adds at most one, however many errors its text holds. In CI skipped tests count as
 * failures: one failed test, a lint complaint and two skipped tests make 4 failed and none
 * skipped.
 */
const failed = result.failed + complaints.length + skippedInCi;
const skipped = result.skipped - skippedInCi;
process.stdout.write(
  `\n${result.passed} passed, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ''}\n`,
);
process.exitCode = failed > 0 ? 1 : 0;
