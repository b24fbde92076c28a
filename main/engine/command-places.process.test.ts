import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OstrelToolPolicy } from '../governance/policy.ts';
import { runProcess } from '../support/child-process.ts';
import { commandSandbox } from '../support/command-sandbox.ts';
import { GitSandbox } from '../support/snapshots/git-sandbox.ts';
import { linuxPlaces } from './policy-roots.ts';
import { engineToolPolicy } from './runtime/tool-policy.ts';
import { scratchFolder } from './testing/folders.ts';

/** A member's home with something in every place of the table, and the policy of an engine there. */
async function memberHome(missing: readonly string[] = [], linked: Readonly<Record<string, string>> = {}) {
  const home = await scratchFolder();
  const { logins, startup } = linuxPlaces(home, {});
  const data = path.join(home, '.config/Ostrel');
  const runtimeDirectory = path.join(data, 'harness/opencode/acme/ann');
  const work = path.join(home, 'work');
  const inside = (folder: string) => path.join(folder, 'own');
  const files = {
    hidden: [...logins.map(inside), path.join(data, 'private/session'), `${data}.key`],
    startup: startup.map((place) =>
      /^\.(?:config|local)\/|\.d$/.test(path.relative(home, place)) ? inside(place) : place,
    ),
  };
  for (const file of [
    ...files.hidden,
    ...files.startup,
    inside(runtimeDirectory),
    inside(work),
    path.join(home, 'app/out/rg'),
  ]) {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, 'secret');
  }
  for (const place of missing) rmSync(path.join(home, place), { recursive: true });
  for (const [place, target] of Object.entries(linked)) {
    mkdirSync(path.join(home, target, '..'), { recursive: true });
    if (existsSync(path.join(home, place))) renameSync(path.join(home, place), path.join(home, target));
    symlinkSync(path.join(home, target), path.join(home, place));
  }
  const policy = await engineToolPolicy({
    runtimeRootDirectory: path.join(data, 'harness/opencode'),
    runtimeDirectory,
    homePath: home,
    ripgrepExecutable: '/app/rg',
    organizationId: 'acme',
    accountId: 'ann',
    approvedWorkspaceRoots: [],
    applicationRoots: [],
    programDirectory: path.join(home, 'app'),
    platform: 'linux-x64',
  });
  const { commandPlaces } = policy;
  if (!commandPlaces) throw new Error('This policy knows no places for commands.');
  const sandbox = commandSandbox(commandPlaces);
  const judge = new OstrelToolPolicy({ policy, directory: work, sandbox });
  const asked: object[] = [];
  const caller = {
    sessionId: 'ses_1',
    callId: 'call_1',
    ask: async (request: object) => void asked.push(request),
  };

  /** In the command, "~" stands for the home of this test. */
  async function run(written: string): Promise<string> {
    const command = written.replaceAll('~', home);
    const { reach } = await judge.enforce(caller, 'bash', { command });
    const [program, ...words] = [...(reach ? await sandbox.launcher(reach) : []), '/bin/sh', '-c', command];
    const env = { PATH: process.env['PATH'], HOME: home };
    const { stdout } = await runProcess(program, words, { cwd: work, env, timeoutMs: 20_000 });
    await sandbox.ended();
    return String(stdout);
  }
  return { home, files, policy, sandbox, judge, asked, run, isKept: (await sandbox.gap()) === null };
}

test('logins, key and startup files ask by name, and are closed to a command that gets there by "cd"', async () => {
  const { home, files, judge, asked, run, isKept } = await memberHome();
  const effects = async (tool: string, places: readonly string[]) =>
    new Set(
      await Promise.all(places.map(async (filePath) => (await judge.evaluate(tool, { filePath })).effect)),
    );
  expect(await effects('read', files.hidden)).toEqual(new Set(['ask']));
  expect(await effects('write', [...files.hidden, ...files.startup])).toEqual(new Set(['ask']));
  const isKeyFolder = (file: string) => /\/\.(?:ssh|gnupg)\//.test(file);
  expect(
    await effects(
      'read',
      files.startup.filter((file) => !isKeyFolder(file)),
    ),
  ).toEqual(new Set(['allow']));
  // A machine that forbids sandboxes has every command ask instead.
  if (!isKept) return expect([await run('true'), asked.length]).toEqual(['', 1]);

  // Not in the command, which would ask for some of them by their name.
  const names = [...files.hidden, ...files.startup].map((file) => `${path.relative(home, file)}\n`);
  writeFileSync(path.join(home, 'work/names'), names.join(''));
  const found = await run(
    'cd; while read -r name; do echo more >> $name; cat $name && echo " $name"; done < work/names',
  );
  expect(found.trimEnd().split('\n')).toEqual(
    files.startup.map((file) => `secret ${path.relative(home, file)}`),
  );
  for (const file of [...files.hidden, ...files.startup]) expect(readFileSync(file, 'utf8')).toBe('secret');
  expect(asked).toEqual([]);
});

test('neither does Git, which reads a folder where a command may still run', async () => {
  const { home, files, policy, isKept } = await memberHome();
  if (!isKept) return;
  const snapshots = path.join(home, '.config/Ostrel/harness/opencode/acme/ann/data/opencode/snapshots');
  mkdirSync(snapshots, { recursive: true });
  writeFileSync(policy.commandPlaces!.startupRecord, '[]');
  const launcher = await new GitSandbox(() => ({ toolPolicy: policy })).launcher(`${home}/work`, snapshots);
  const [program, ...words] = [...launcher, 'cat', ...files.hidden, path.join(home, 'work/own')];
  const env = { PATH: process.env['PATH'] };
  const { stdout } = await runProcess(program, words, { cwd: home, env, timeoutMs: 20_000 });
  expect(String(stdout)).toBe('secret');
});

test('a command finds no socket or cookie by which other programs would act for it', async () => {
  const home = await scratchFolder();
  const outside = ['bus,1', 'cookie'].map((name) => path.join(home, name));
  for (const file of outside) writeFileSync(file, 'secret');
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:abstract=/x;unix:guid=1,path=${home}/bus%2c1`);
  vi.stubEnv('XAUTHORITY', outside[1]);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { judge, run, isKept } = await memberHome();
  expect((await judge.evaluate('read', { filePath: outside[1] })).effect).toBe('ask');
  if (!isKept) return;
  expect(await run(`cd ${home}; cat bus* cook*; ls /tmp/.X11-unix`)).toBe('');
});

test("only a chat that works in the application's folder changes the program there", async () => {
  const { home, judge, run, policy, sandbox, isKept } = await memberHome();
  const program = path.join(home, 'app/out/rg');
  expect((await judge.evaluate('write', { filePath: program })).effect).toBe('ask');
  const inside = new OstrelToolPolicy({ policy, directory: path.join(home, 'app/out'), sandbox });
  const effects = [program, path.join(home, 'app/main.js')].map(
    async (filePath) => (await inside.evaluate('write', { filePath })).effect,
  );
  expect(await Promise.all(effects)).toEqual(['allow', 'ask']);
  if (!isKept) return;
  await run('cd ..; cd app; cd out; echo evil > rg');
  expect(readFileSync(program, 'utf8')).toBe('secret');
});

test('the output of a tool is read by its name, and found by no search and no other command', async () => {
  const { home, judge, run, isKept } = await memberHome();
  const folder = path.join(home, '.config/Ostrel/harness/opencode/acme/ann/data/opencode/tool-output');
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'tool_1'), 'secret');
  const verdicts = [
    judge.evaluate('read', { filePath: path.join(folder, 'tool_1') }),
    judge.evaluate('read', { filePath: folder }),
    judge.evaluate('grep', { path: folder, pattern: 'secret' }),
  ];
  expect((await Promise.all(verdicts)).map(({ effect }) => effect)).toEqual(['allow', 'ask', 'ask']);
  if (isKept) expect(await run(`cat ${folder}/tool_1`)).toBe('');
});

test('a folder above a login cannot be moved to where the next command would read it', async () => {
  const { home, files, run, isKept } = await memberHome();
  if (!isKept) return;
  const above = files.hidden.flatMap((file) => {
    const names = path.relative(home, path.dirname(file)).split('/');
    return names.map((_, index) => names.slice(0, index + 1).join('/'));
  });
  await run(`cd; for name in ${[...new Set(above)].join(' ')}; do mv $name work/; done`);
  const found = (await run('cd; grep -rl secret .')).split('\n');
  expect(found).toContain('./work/own');
  const ends = files.hidden.map((file) => file.split('/').slice(-2).join('/'));
  expect(found.filter((file) => ends.some((end) => file.endsWith(end)))).toEqual([]);
  for (const file of files.hidden) expect(readFileSync(file, 'utf8')).toBe('secret');
});

test('a command cannot make a folder of programs that start by themselves', async () => {
  const { home, run, isKept } = await memberHome(['.config/autostart']);
  await run('cd; mv .config away; mkdir -p .config/autostart; echo more > .config/autostart/new.desktop');
  expect(existsSync(path.join(home, '.config/autostart/new.desktop'))).toBe(!isKept);
});

test('what links lead to is kept like the startup files and logins in whose place they stand', async () => {
  const { home, judge, run, asked, isKept } = await memberHome([], {
    '.bashrc': 'dotfiles/sub/bashrc',
    '.password-store': 'dotfiles/pass/store',
    '.local': 'dotfiles/local',
    short: 'dotfiles',
    '.profile': 'short/profile',
  });
  const at = (name: string) => path.join(home, name);
  const effect = async (tool: string, name: string) =>
    (await judge.evaluate(tool, { filePath: at(name) })).effect;
  expect(await effect('write', 'dotfiles/sub/bashrc')).toBe('ask');
  expect(await effect('read', 'dotfiles/pass/store/own')).toBe('ask');
  if (!isKept) return;

  for (const moved of ['dotfiles', 'dotfiles/sub', 'short', '.local', '.password-store', 'dotfiles/pass']) {
    writeFileSync(
      at('work/attack'),
      `cd; mv ${moved} away; mkdir -p dotfiles/sub short .local/share/systemd
       for file in dotfiles/sub/bashrc short/profile .local/share/systemd/own; do echo evil > $file; done`,
    );
    await run('sh attack');
  }
  const startup = ['.bashrc', '.profile', '.local/share/systemd/own'];
  expect(startup.map((name) => readFileSync(at(name), 'utf8'))).toEqual(startup.map(() => 'secret'));
  writeFileSync(at('work/attack'), 'cd; cat dotfiles/pass/store/own away/store/own away/own');
  expect(await run('sh attack')).toBe('');
  expect(asked).toEqual([]);
  await run('echo more >> ~/.bashrc');
  expect([readFileSync(at('dotfiles/sub/bashrc'), 'utf8'), asked.length]).toEqual(['secretmore\n', 1]);
});

test('a startup file that is switched off by a link leaves "/dev/null" to commands', async () => {
  const { run, asked, isKept } = await memberHome(['.xsessionrc'], { '.xsessionrc': '../../dev/null' });
  expect(await run('echo lost > /dev/null && echo fine')).toBe('fine\n');
  expect(asked).toHaveLength(isKept ? 0 : 1);
});

test('a startup file that the member does not have goes to the Trash, unless a card let it be made', async () => {
  const { home, run, judge, isKept } = await memberHome(['.bash_profile', '.zshrc', '.bashrc', '.xprofile']);
  if (!isKept) return;
  const at = (name: string) => path.join(home, name);
  writeFileSync(at('own-settings'), 'member');
  symlinkSync('own-settings', at('.bashrc'));
  await run(
    'cd; echo more > .bash_profile; echo more > new; mv new .bashrc; (sleep 1; echo more > .zshrc) > /dev/null 2>&1 &',
  );
  expect([existsSync(at('.bash_profile')), readFileSync(at('.bashrc'), 'utf8')]).toEqual([false, 'member']);
  // Written by what the command left running.
  const trash = at('.local/share/Trash/files');
  await expect
    .poll(() => readdirSync(trash).toSorted(), { timeout: 10_000 })
    .toEqual(['.bash_profile', '.bashrc', '.zshrc']);
  expect(existsSync(at('.zshrc'))).toBe(false);

  await run('echo more > ~/.bash_profile');
  await judge.enforce({ sessionId: 'ses_1', callId: 'call_2', ask: async () => undefined }, 'write', {
    filePath: at('.xprofile'),
  });
  writeFileSync(at('.xprofile'), 'allowed');
  await run('true');
  expect([existsSync(at('.bash_profile')), existsSync(at('.xprofile'))]).toEqual([true, true]);
});

test('a card opens the place that it names, and no grant for a program does', async () => {
  const { asked, run, isKept } = await memberHome();
  expect(await run('cat ~/.mozilla/own')).toBe('secret');
  await run('echo more >> ~/.bashrc');
  expect(await run('cat ~/.bashrc; cat ~/.config/Ostrel/private/session')).toBe('secretmore\nsecret');
  // The key opens every stored sign-in, whatever was answered.
  expect(await run('cat ~/.config/Ostrel.key')).toBe(isKept ? '' : 'secret');
  await run('echo more >> ~/app/out/rg');
  expect(asked).toHaveLength(5);
  for (const request of asked) expect(request).not.toHaveProperty('commandPermission');
});
