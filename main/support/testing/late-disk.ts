// A program of its own, which may mount a disk where no other program sees it.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { StartupWatch } from '../startup-watch.ts';

const [home = ''] = process.argv.slice(2);
const [disk, profile] = [path.join(home, 'disk'), path.join(home, 'disk/profile')];
const watch = new StartupWatch({ trash: path.join(home, 'Trash'), record: path.join(home, 'record.json') });
mkdirSync(disk);
await watch.begin([profile]);
spawnSync('/usr/bin/mount', ['-t', 'tmpfs', 'disk', disk]);
writeFileSync(profile, "the member's");
const removed = await watch.end();
process.stdout.write(removed.length === 0 && existsSync(profile) ? 'kept' : 'gone');
