// A program of its own, for a process list of its own: it looks whether anything else of the commands' still runs.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { confined, confinedProcess } from '../confined-processes.ts';

const [home = ''] = process.argv.slice(2);
const agentProgram = path.join(home, 'gpg-agent');
copyFileSync('/bin/sleep', agentProgram);
const start = (...program: string[]) => {
  const [shell, ...words] = [...confined(), ...program, '60'];
  return spawn(shell, words, { stdio: 'ignore' });
};
// Bears the mark, but is in no sandbox.
const marked = start('/bin/sleep');
const [server, agent] = [
  start('/usr/bin/unshare', '--user', '/bin/sleep'),
  start('/usr/bin/unshare', '--user', agentProgram),
];
const ended = once(agent, 'exit');
await wait(500);
const running = await confinedProcess(undefined);
const isLeftAlone = running === String(server.pid) && agent.signalCode === null;
server.kill();
while ((await confinedProcess(running)) !== undefined) await wait(100);
const [, signal] = await ended;
process.stdout.write(isLeftAlone && marked.signalCode === null ? String(signal) : 'not left alone');
marked.kill();
