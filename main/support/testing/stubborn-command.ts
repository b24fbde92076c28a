// A program of its own, for a process list of its own: the watch ends all commands that it finds there.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { confined } from '../confined-processes.ts';
import { StartupWatch } from '../startup-watch.ts';

const [home = ''] = process.argv.slice(2);
const profile = path.join(home, '.bash_profile');
const watch = new StartupWatch({ trash: path.join(home, 'Trash'), record: path.join(home, 'record.json') });
await watch.begin([profile]);
const [shell, ...words] = [
  ...confined(),
  '/usr/bin/unshare',
  '--user',
  '/bin/sh',
  '-c',
  'while :; do [ -e "$1" ] || echo caught > "$1"; done',
  'sh',
  profile,
];
const command = spawn(shell, words, { stdio: 'ignore' });
while (!existsSync(profile)) await wait(10);
await watch.end();
while (command.signalCode === null) await wait(100);
// What it made last goes after it.
for (let looks = 0; looks < 50 && existsSync(profile); looks += 1) await wait(100);
process.stdout.write(existsSync(profile) ? 'left' : 'gone');
