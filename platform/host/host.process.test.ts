/*
 * Checks that one data folder has one running instance, using real processes that report what
 * happens as lines on their output. The tests wait for such lines, then send signals, start rivals
 * or ask through the socket. Each test has a fresh folder, and the processes it spawned are killed
 * before that folder is removed.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { askInstance } from './local-socket.ts';

const PROGRAM = path.join(import.meta.dirname, 'testing/instance-program.ts');

let root: string;
const started: ChildProcess[] = [];

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'ostrel-host-'));
});

afterEach(() => {
  // Emptying the list keeps one test's processes out of the next test's clean-up.
  for (const child of started.splice(0)) child.kill('SIGKILL');
  rmSync(root, { recursive: true, force: true });
});

/** Starts the small program and gathers what it says, line by line. */
function start(folder: string, ...args: string[]) {
  return run(process.execPath, [PROGRAM, folder, ...args]);
}

function run(program: string, args: readonly string[]) {
  const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  started.push(child);
  let text = '';
  child.stdout.setEncoding('utf8').on('data', (piece: string) => (text += piece));
  return {
    child,
    ended: new Promise<number | null>((resolve) => child.on('exit', (code) => resolve(code))),
    // Looks through all output so far, so a line printed before the call counts too. Only a whole
    // line matches.
    says: (line: string) => expect.poll(() => text.split('\n')).toContain(line),
  };
}

test('a second start hands its arguments to the first and ends, also when both begin at once', async () => {
  // Deeper than a socket address may be long.
  const folder = path.join(root, 'd'.repeat(120));
  const all = [start(folder, '--one'), start(folder, '--two'), start(folder, '--three')];
  // Any of the three may win, so the first to report decides which are the others.
  const first = await Promise.race(all.map(async (one) => (await one.says('holds'), one)));
  for (const other of all.filter((one) => one !== first)) {
    expect(await other.ended).toBe(0);
    // The last argument is the flag, so the start with "--two" must appear as "second start
    // --two".
    await first.says(`second start ${other.child.spawnargs.at(-1)}`);
  }
  first.child.kill('SIGTERM');
  // Code 0 means an orderly quit; a process ended by the signal itself would give null.
  expect(await first.ended).toBe(0);
});

test('whoever starts while the first one is ending gets the next one', async () => {
  const first = start(root, '--ends-slowly');
  await first.says('ends');
  const next = start(root);
  await next.says('holds');
  expect(await first.ended).toBe(0);
});

test.skipIf(process.platform === 'win32')('a drive that hangs keeps no instance from ending', async () => {
  const drive = path.join(root, 'drive');
  // Opening a named pipe for reading blocks while nobody writes to it, much as a dead drive would.
  execFileSync('mkfifo', [drive]);
  const first = start(root, '--hangs', drive);
  await first.says('holds');
  first.child.kill('SIGTERM');
  await first.ended;
  await start(root).says('holds');
});

test('a disk that takes no file stops no start, and only the owner reaches the instance', async () => {
  // With umask 0 no permission is masked out, so the socket's mode is the program's own doing. The
  // limit of 0 stops files from growing, but not output to the pipe. Through exec the program
  // replaces the shell, so signals reach it directly.
  const first = run('sh', ['-c', 'umask 0; ulimit -f 0; exec "$@"', 'sh', process.execPath, PROGRAM, root]);
  await first.says('holds');
  expect(statSync(path.join(root, 'instance.sock')).mode & 0o777).toBe(0o600);
});

test('a killed instance leaves nothing that stops the next one', async () => {
  const first = start(root);
  await first.says('holds');
  // This signal cannot be handled, so the instance has no chance to tidy up.
  first.child.kill('SIGKILL');
  await first.ended;
  const next = start(root);
  await next.says('holds');
  await askInstance(root, { command: 'open-link', address: 'ostrel://app/open' });
  await next.says('link ostrel://app/open');
  await expect(askInstance(root, { command: 'open-link' })).rejects.toThrow('Name the link');
  await expect(askInstance(root, { command: 'fly' })).rejects.toThrow('The commands are');
});

test('relaunching starts a fresh instance once the old one is gone', async () => {
  const first = start(root, '--relaunch');
  await first.says('holds');
  await first.ended;
  const { pid } = (await askInstance(root, { command: 'life' }, 20_000)) as { pid: number };
  // Another process number proves that a new process answers.
  expect(pid).not.toBe(first.child.pid);
  // The relaunched process was not spawned by this test and is not in the list, so it has to be
  // told to quit. Waiting until nobody answers keeps its folder in place until then.
  await askInstance(root, { command: 'quit' });
  const answers = () => askInstance(root, { command: 'life' }, 0).then(Boolean, () => false);
  await expect.poll(answers).toBe(false);
});
