import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { ROOT, runTool } from './tool.ts';

interface TestCounts {
  readonly passed: number;
  readonly failed: number;
  readonly skipped: number;
}

/** The names for which `runTests` finds nothing. A name is a folder, a file or any other part of a test's path. */
export function namesWithoutTests(names: readonly string[]): string[] {
  const files = globSync('**/*.test.{ts,tsx}', { cwd: ROOT, exclude: ['node_modules', 'out'] });
  return names.filter((name) => !files.some((file) => file.includes(path.normalize(name))));
}

export async function runTests(
  folders: readonly string[],
  env: Readonly<Record<string, string>> = {},
): Promise<TestCounts> {
  const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-test-'));
  const file = path.join(folder, 'result.json');
  const reports = ['--reporter=default', '--reporter=json', `--outputFile=${file}`];
  try {
    const { code } = await runTool('vitest/vitest.mjs', ['run', ...folders, ...reports], { live: true, env });
    const result = readResult(file);
    // A run can fail without a failed test: an error outside of all tests, or a worker that died.
    const failed = result.numFailedTests + (code !== 0 && result.numFailedTests === 0 ? 1 : 0);
    const skipped = result.numPendingTests + result.numTodoTests - countWaitingTrials(result.testResults);
    return { passed: result.numPassedTests, failed, skipped };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

interface FileResult {
  readonly assertionResults: readonly { readonly title: string; readonly status: string }[];
}

/** A test whose title begins with "trial: " runs only in `npm run trials`; elsewhere nothing is missing without it. */
function countWaitingTrials(files: readonly FileResult[] = []): number {
  return files
    .flatMap(({ assertionResults }) => assertionResults)
    .filter(({ title, status }) => title.startsWith('trial: ') && ['skipped', 'pending'].includes(status))
    .length;
}

function readResult(file: string) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return { numPassedTests: 0, numFailedTests: 0, numPendingTests: 0, numTodoTests: 0 };
  }
}
