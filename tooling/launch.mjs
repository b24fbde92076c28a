// The one way in. Runs on Node.js 20 without any package, installs what is missing and goes on with Node.js 24.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const modules = path.join(root, 'node_modules');
const stamp = path.join(modules, '.installed');
const lock = path.join(root, '.installing');
const [command, ...words] = process.argv.slice(2);

const say = (text) => process.stderr.write(`${text}\n`);
const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

function run(program, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { cwd: root, stdio: 'inherit', ...options });
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
    child.on('error', reject);
    child.on('exit', (code, signal) => resolve(code ?? (signal ? 1 : 0)));
  });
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
      if (installed()) return;
      say('Installing the packages, about a minute the first time …');
      const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
      const code = await run(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
        shell: process.platform === 'win32',
      });
      if (code !== 0) {
        say(
          'The packages could not be installed. Check the network and the free space on this disk, then try again.',
        );
        process.exit(1);
      }
      writeFileSync(stamp, wanted());
    } finally {
      clearInterval(renewal);
      rmSync(lock, { recursive: true, force: true });
    }
  }
}

function nodeProgram() {
  if (process.platform === 'linux') {
    const program = path.join(modules, `node-linux-${process.arch}`, 'bin/node');
    if (existsSync(program)) return program;
  }
  if (Number(process.versions.node.split('.')[0]) >= 24) {
    if (process.platform !== 'linux') say('The window layer is untried on this system.');
    return process.execPath;
  }
  say('Development needs Node.js 24 on this system, and the window layer is untried there.');
  return process.exit(1);
}

await install();
// The channel tells the child when this process is gone, whatever ended it.
const stdio = ['inherit', 'inherit', 'inherit', 'ipc'];
process.exitCode = await run(nodeProgram(), [path.join(root, 'tooling', `${command}.ts`), ...words], {
  stdio,
});
