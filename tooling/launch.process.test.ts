/*
 * Runs the real launcher in a temporary project and checks that no process it started survives
 * when one of the family is killed or interrupted. Each test starts a probe command that writes
 * down its own process id and its helper's, then ends one process and polls until the others are
 * gone. The tests share `root` and `started`, which are set anew for each test and cleared up
 * after it. They read `/proc`, so they need Linux.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { afterEach, beforeEach, expect, test } from 'vitest';

/** A command that starts a helper, as test runners and browsers are, and then waits for ever. */
const PROBE = `
import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
const helper = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
writeFileSync('pids', process.pid + ' ' + helper.pid);
setInterval(() => {}, 1000);
`;

let root: string;
let started: ChildProcess | null = null;

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'ostrel-launch-'));
  for (const folder of ['tooling/commands', 'node_modules'])
    mkdirSync(path.join(root, folder), { recursive: true });
  for (const file of ['launch.mjs', 'system-packages.mjs', 'command.ts']) {
    cpSync(path.join(import.meta.dirname, file), path.join(root, 'tooling', file));
  }
  writeFileSync(path.join(root, 'package.json'), '{ "type": "module" }');
  writeFileSync(path.join(root, 'package-lock.json'), '{}');
  // The stamp holds the hash of the lock file's text, `{}`, so the launcher takes the packages as
  // installed and does not run npm.
  writeFileSync(path.join(root, 'node_modules/.installed'), createHash('sha256').update('{}').digest('hex'));
  writeFileSync(
    path.join(root, 'tooling/commands/start.ts'),
    `import { runCommand } from '../command.ts';\nvoid runCommand(() => new Promise(() => {}));\n${PROBE}`,
  );
});

afterEach(() => {
  started?.kill('SIGKILL');
  rmSync(root, { recursive: true, force: true });
});

/** A process that has ended may still stand in the table until somebody asks for its exit code. */
function lives(pid: number): boolean {
  try {
    // The state follows the closing bracket of the program's name: `Z` is a zombie and `X` is
    // dead, and neither counts as alive. A missing entry makes the read throw, which means the
    // same.
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'latin1'));
  } catch {
    return false;
  }
}

async function startProbe(program: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  started = spawn(program, args, { cwd: root, stdio: 'ignore', env: { ...process.env, ...env } });
  const pids = path.join(root, 'pids');
  // Waits until both ids are in the file, as it may exist before its text does.
  await expect.poll(() => existsSync(pids) && readFileSync(pids, 'utf8')).toMatch(/ \d+$/);
  const [command, helper] = readFileSync(pids, 'utf8').split(' ').map(Number) as [number, number];
  expect([lives(command), lives(helper)]).toEqual([true, true]);
  return { launcher: started.pid!, command, helper };
}

async function expectNobodyLeft(pids: readonly number[]): Promise<void> {
  await expect.poll(() => pids.filter(lives)).toEqual([]);
}

test.each(['launcher', 'command'] as const)('nothing outlives a killed %s', async (victim) => {
  const family = await startProbe(process.execPath, ['tooling/launch.mjs', 'start']);
  // The two cases take different ways: a killed launcher can clean up nothing, so the command has
  // to notice the closed channel, while a killed command leaves it to the launcher to end the
  // process group.
  process.kill(family[victim], 'SIGKILL');
  await expectNobodyLeft(Object.values(family));
});

test('nothing outlives a killed npm, which starts the launcher through a shell, nor is its memory saved', async () => {
  // `$0` is the Node.js program passed behind the script. The closing `; true` gives the shell
  // something left to do, so it stays as the launcher's parent instead of being replaced by it.
  const npm = `require('node:child_process').spawn('sh', ['-c', '"$0" tooling/launch.mjs start; true', process.execPath])`;
  const env = { npm_lifecycle_event: 'start' };
  // Here `launcher` is the process that plays npm, not the launcher itself, so the limit is
  // checked on the parent above the shell and on the command below.
  const { launcher, command, helper } = await startProbe(process.execPath, ['-e', npm], env);
  for (const pid of [launcher, command])
    expect(readFileSync(`/proc/${pid}/limits`, 'utf8')).toMatch(/^Max core file size +1 +1 /m);
  process.kill(launcher, 'SIGKILL');
  await expectNobodyLeft([command, helper]);
});

test('Ctrl+C reaches the command, and its helpers go with it', async () => {
  const family = await startProbe(process.execPath, ['tooling/launch.mjs', 'start']);
  // Only the launcher gets the signal, unlike in a terminal, so the command can end only if the
  // launcher passes it on.
  process.kill(family.launcher, 'SIGINT');
  await expectNobodyLeft(Object.values(family));
});
