// The one way in. Runs on Node.js 20 without any package, installs what is missing and goes on with Node.js 24.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { isOnPath, missingPackages } from './system-packages.mjs';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const modules = path.join(root, 'node_modules');
const stamp = path.join(modules, '.installed');
const lock = path.join(root, '.installing');
const [command, ...words] = process.argv.slice(2);
const windows = process.platform === 'win32';

const say = (text) => process.stderr.write(`${text}\n`);
const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

/** The program being run, with everything that it starts in turn. */
let current = null;
let stopped = false;

/** A session of its own holds the program together, so that nothing of it is left when it has ended. */
function run(program, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { cwd: root, detached: !windows, stdio: 'inherit', ...options });
    current = child;
    child.on('error', reject);
    child.on('exit', async (code) => {
      // What a killed program leaves behind still gets the time to end in good order.
      if (code === null && signalGroup(child, 'SIGTERM')) {
        for (let waited = 0; waited < 5_000 && signalGroup(child, 0); waited += 50) await wait(50);
      }
      signalGroup(child, 'SIGKILL');
      current = null;
      resolve(code ?? 1);
    });
  });
}

/** False when nothing is left of the program. */
function signalGroup(child, signal) {
  try {
    return !windows && process.kill(-child.pid, signal);
  } catch {
    return false;
  }
}

function stop(signal) {
  if (current === null) process.exit(1);
  if (!stopped && signal === 'SIGINT') say('\nStopping …');
  stopped = true;
  current.kill(signal);
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => stop(signal));
// It would open this program's debugger to agents' commands.
process.on('SIGUSR1', () => {});

/** The ids of npm and of the shell through which it starts this program, if it does. */
function npmProcesses() {
  if (process.platform !== 'linux' || !process.env.npm_lifecycle_event) return [];
  const { ppid } = process;
  try {
    const [, shell, npm] =
      /\(((?:ba|da)?sh)\) \S+ (\d+)/.exec(readFileSync(`/proc/${ppid}/stat`, 'latin1')) ?? [];
    return shell ? [ppid, Number(npm)] : [ppid];
  } catch {
    return [ppid];
  }
}

/** When either is killed, nobody wants the result any more. */
function stopWithNpm() {
  const atStart = String(npmProcesses());
  if (atStart === '') return;
  const watch = setInterval(() => {
    if (String(npmProcesses()) === atStart) return;
    clearInterval(watch);
    stop('SIGTERM');
  }, 500);
  watch.unref();
}

/**
 * An agent's command can crash these, and Linux would then write their memory to a file, with the model's key in it.
 * What is started from here inherits the limit. With one of 0 Linux would still start a program that collects crashes.
 */
function forbidMemoryDumps() {
  if (process.platform !== 'linux') return;
  for (const pid of [process.pid, ...npmProcesses()])
    spawnSync('/usr/bin/prlimit', ['--core=1:1', '--pid', String(pid)]);
}

const wanted = () =>
  createHash('sha256')
    .update(readFileSync(path.join(root, 'package-lock.json')))
    .digest('hex');
const installed = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted();

/** One process installs, the others wait for it. A lock that nobody renews belongs to a process that died. */
async function install() {
  let told = false;
  while (!installed()) {
    try {
      mkdirSync(lock);
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
      if (!told) say('Waiting for another process that installs the packages …');
      told = true;
      try {
        if (Date.now() - statSync(lock).mtimeMs > 10_000) rmSync(lock, { recursive: true });
      } catch (gone) {
        if (gone.code !== 'ENOENT') throw gone;
      }
      await wait(300);
      continue;
    }
    const renewal = setInterval(() => utimesSync(lock, new Date(), new Date()), 2_000);
    try {
      if (installed()) return true;
      say('Installing the packages, about a minute the first time …');
      const code = await run(
        windows ? 'npm.cmd' : 'npm',
        ['ci', '--no-audit', '--no-fund', '--loglevel=error'],
        { shell: windows },
      );
      // Node.js 24 is a package that may be missing elsewhere, so npm does not mind when a full disk kept it out.
      if (code !== 0 || (process.platform === 'linux' && ownNode() === null)) {
        if (!stopped) {
          say('The packages could not be installed. Check the network and the free space, then try again.');
        }
        return false;
      }
      writeFileSync(stamp, wanted());
    } finally {
      clearInterval(renewal);
      rmSync(lock, { recursive: true, force: true });
    }
  }
  return true;
}

/** Installs the system's packages where that takes no password, and says what to run elsewhere. */
async function installSystemPackages() {
  const missing = process.platform === 'linux' ? missingPackages(command, process.env) : [];
  if (missing.length === 0) return true;
  const names = missing.join(' ');
  if (!isOnPath('apt-get', process.env)) {
    say(`This command needs programs that are missing. Install what Debian calls: ${names}`);
    return false;
  }
  if (process.getuid() !== 0) {
    say('This command needs programs that are missing. Install them, then try again:');
    say(`  sudo apt-get update && sudo apt-get install --no-install-recommends ${names}`);
    return false;
  }
  say(`Installing ${missing.join(', ')} …`);
  const apt = (...args) =>
    run('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=600', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
  // Old lists may still do, and another start may be updating them right now.
  await apt('update');
  if (!stopped && (await apt('install', '--yes', '--no-install-recommends', ...missing)) === 0) return true;
  if (!stopped) say('They could not be installed. Check the network and the free space, then try again.');
  return false;
}

const isNew = Number(process.versions.node.split('.')[0]) >= 24;

/** The installed Node.js 24, or this one where it is new enough. */
function ownNode() {
  const program = path.join(modules, `node-linux-${process.arch}`, 'bin/node');
  if (process.platform === 'linux' && existsSync(program)) return program;
  return isNew ? process.execPath : null;
}

function nodeProgram() {
  const program = ownNode();
  if (program === null) {
    say('Development needs Node.js 24 on this system, and the window layer is untried there.');
  } else if (process.platform !== 'linux') {
    say('The window layer is untried on this system.');
  }
  return program;
}

const REASONS = {
  ENOSPC: 'The disk is full. Make some room, then try again.',
  EROFS: 'This folder cannot be written to: its disk is read-only.',
  EACCES: 'This folder cannot be written to. Use a copy that belongs to you.',
  EPERM: 'This folder cannot be written to. Use a copy that belongs to you.',
};

async function main() {
  const program = path.join(root, 'tooling/commands', `${command}.ts`);
  if (!/^[a-z]+$/.test(command ?? '') || !existsSync(program)) {
    say('Use npm start, npm test or one of the other scripts that "npm run" lists.');
    return 1;
  }
  if (!(await installSystemPackages()) || !(await install())) return 1;
  const node = nodeProgram();
  if (node === null) return 1;
  // The channel tells the program when this process is gone, whatever ended it.
  return run(node, ['--disable-sigusr1', program, ...words], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
}

try {
  stopWithNpm();
  if (command === 'start') forbidMemoryDumps();
  process.exitCode = await main();
} catch (error) {
  say(REASONS[error.code] ?? `${command} failed: ${error.message}`);
  process.exitCode = 1;
}
