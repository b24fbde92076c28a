/*
 * Sets up a small home in a test folder and runs real shell commands in it behind the words from
 * `launcher`, so the mounts are judged by what a command can read, write or move. A second group
 * starts helper programs in a bubblewrap of their own and compares what each prints. Where the
 * machine allows no sandbox, little or nothing is checked.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { runProcess } from './child-process.ts';
import { commandSandbox } from './command-sandbox.ts';
import { testFolder } from './testing/folder.ts';

/** A member's home with data of the application's, some of it open to commands. */
async function confinedHome() {
  const home = testFolder();
  const at = (name: string) => path.join(home, name);
  for (const name of [
    'data/chats.db',
    'data/work/a.txt',
    'data/skills/a.md',
    'browser/logins',
    '.bashrc',
    'key',
  ]) {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), name);
  }
  const sandbox = commandSandbox({
    kind: 'bubblewrap',
    privateFolder: at('data/sandbox'),
    trash: at('Trash'),
    startupRecord: at('data/startup-files.json'),
    sockets: [],
  });
  const run = async (command: string, more: { writable?: string[] } = {}) => {
    const [program, ...words] = [
      ...(await sandbox.launcher({
        fixed: [],
        hidden: [at('data'), at('browser'), at('key'), at('not-there')],
        readable: [at('data/skills'), at('.bashrc')],
        writable: [at('data/work'), ...(more.writable ?? []).map(at)],
        startup: [],
      })),
      '/bin/sh',
      '-c',
      command,
    ];
    const { code, stdout } = await runProcess(program, words, {
      cwd: home,
      env: { PATH: process.env['PATH'] },
      timeoutMs: 20_000,
    });
    return code === 0 ? String(stdout) : 'failed';
  };
  return { at, run, gap: await sandbox.gap() };
}

test('a command reaches its own places by any way, and the others by none', async () => {
  const { run, gap, at } = await confinedHome();
  // A machine that forbids sandboxes says so, and a command is then never started through one.
  if (gap) return expect(await run('cd data && cat chats.db')).toBe('data/chats.db');
  // `data` is an empty mount with only its two open folders put back, so `chats.db` is absent.
  expect(await run('cd data && ls')).toBe('skills\nwork\n');
  // Each file holds its own name without a line break, so `data/work/a.txt` and `data/skills/a.md`
  // run together.
  expect(await run('cd data/work && cat a.txt ../skills/a.md && echo more >> a.txt')).toContain(
    'a.txtdata/skills',
  );
  // Commands share the process list with this test, so its number is valid inside and the user
  // namespace has to refuse access. 1000001 is the limit that marks agents' commands.
  for (const closed of [
    'cat browser/logins',
    'cat key',
    'mv data elsewhere',
    'echo lost > data/new.txt',
    'cd data/skills && echo more >> a.md',
    'echo more >> .bashrc',
    'mv .bashrc old',
    `cat /proc/${process.pid}/environ`,
    'umount browser',
    `prlimit --core=unlimited --pid ${process.pid}`,
    `prlimit --locks=1000001 --pid ${process.pid}`,
  ]) {
    expect([closed, await run(closed)]).toEqual([closed, 'failed']);
  }
  // `writable` is entered last in the plan and wins over `hidden` and `readable` for the same
  // place. `.bashrc` then gets no mount, so it can be moved.
  expect(await run('cat browser/logins && mv .bashrc old', { writable: ['browser/logins', '.bashrc'] })).toBe(
    'browser/logins',
  );
  // A mount over a missing place would create it in the real home.
  expect(existsSync(at('not-there'))).toBe(false);
});

test.each([
  ['a program that makes a startup file again and again is ended', 'stubborn-command.ts', 'gone'],
  ['the agent that gpg leaves behind ends after the last command', 'left-agent.ts', 'SIGKILL'],
  ['the startup file on a disk that is mounted meanwhile stays', 'late-disk.ts', 'kept'],
])('%s', async (_, program, told) => {
  if ((await confinedHome()).gap) return;
  // With its own `/proc`, a helper finds only processes of its namespace, not those of other
  // tests.
  const ownProcesses = ['--unshare-user', '--unshare-pid', '--dev-bind', '/', '/', '--proc', '/proc'];
  const mayMount = ['--uid', '0', '--cap-add', 'CAP_SYS_ADMIN', '--'];
  const { stdout } = await runProcess(
    '/usr/bin/bwrap',
    [
      ...ownProcesses,
      ...mayMount,
      process.execPath,
      path.join(import.meta.dirname, 'testing', program),
      testFolder(),
    ],
    { env: {}, timeoutMs: 20_000 },
  );
  expect(String(stdout)).toBe(told);
});
