// Passes of two copies in a process of their own, while files are edited around it, calls are cut off and it may be killed.
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  promises,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import process from 'node:process';
import type { DeviceAccess } from '../../../local-data/device-records.ts';
import { SeededRandom } from '../../../local-data/testing/random.ts';
import { ProjectCopyState } from '../copy-state.ts';
import { ProjectCloudCopy } from '../copy.ts';
import { cloudFolderIn, deviceAccess, practiceDrive, PROJECT_ID, type Provider } from './drive.ts';

export const COPIES = ['mara', 'tomas'] as const;
const PASSES = 8;
export const FOLDERS = ['in/deep', '.ostrel/memory'] as const;
const NAMES = [
  'a.txt',
  'AGENTS.md',
  'c',
  'in/d.txt',
  '.ostrel/memory/e.md',
  'in/deep/f.txt',
  'a (Ostrel).txt',
];

export interface Storm {
  readonly folder: string;
  readonly provider: Provider;
  readonly seed: number;
  /** Without it the passes run undisturbed. */
  readonly isStormy: boolean;
}

/** Somebody at `place` wrote over what they found there, or deleted it. */
export interface Edit {
  readonly place: string;
  readonly had: string | null;
  readonly wrote: string | null;
}

async function runPasses({ folder, provider, seed, isStormy }: Storm): Promise<void> {
  const random = new SeededRandom(seed);
  const log = (name: string, entry: object) =>
    appendFileSync(path.join(folder, name), `${JSON.stringify(entry)}\n`);
  const drives = path.join(folder, 'drives');
  let count = 0;
  let copy: string = random.pick(COPIES);
  const edit = () => {
    const place = random.pick([...COPIES, copy, 'cloud']);
    const file = path.join(
      place === 'cloud' ? cloudFolderIn(drives, provider) : path.join(folder, place),
      random.pick(NAMES),
    );
    const had = existsSync(file) ? readFileSync(file, 'utf8') : null;
    // All of one length, so that no edit gives itself away by its size.
    const wrote = random.chance(7) ? null : `${place} ${seed}.${(count += 1)}`.padEnd(24);
    mkdirSync(path.dirname(file), { recursive: true });
    if (wrote === null) rmSync(file, { force: true });
    else writeFileSync(file, wrote);
    log('edits', { place, had, wrote } satisfies Edit);
  };
  const { remote, hooks } = await practiceDrive(drives, provider);
  const create: typeof remote.create = (parentId, source, name, signal) => {
    log('created', { place: copy, wrote: readFileSync(source, 'utf8') });
    return remote.create(parentId, source, name, signal);
  };
  const access = new Map<string, DeviceAccess>(
    COPIES.map((name) => [name, deviceAccess(path.join(folder, `${name}.sqlite`))]),
  );
  const openCopy = (name: string) =>
    new ProjectCloudCopy({
      root: path.join(folder, name),
      remote: { ...remote, create },
      state: new ProjectCopyState(access.get(name)!, PROJECT_ID),
    });
  // Nobody works in a copy before its first listing.
  for (const name of COPIES) {
    const first = openCopy(name);
    if (!first.isListed) await first.sync(Infinity);
  }

  const mayDie = () => {
    if (isStormy && random.chance(150)) process.kill(process.pid, 'SIGKILL');
  };
  for (const name of ['rename', 'rm'] as const) {
    const real = promises[name] as (...input: unknown[]) => Promise<void>;
    promises[name] = async (...input: unknown[]) => {
      mayDie();
      await real(...input);
      mayDie();
    };
  }
  syncBuiltinESMExports();
  hooks.around = () => {
    if (!isStormy) return;
    mayDie();
    if (random.chance(20)) edit();
    if (random.chance(60)) throw new Error('The connection broke.');
  };
  for (let pass = 0; pass < PASSES; pass += 1) {
    copy = COPIES.find((other) => other !== copy)!;
    const subject = openCopy(copy);
    if (isStormy) edit();
    // Of a project that is too large, only the rules and the memory come down unasked.
    const wholeProjectBytes = isStormy && random.chance(3) ? 0 : Infinity;
    await subject.sync(wholeProjectBytes).catch((error: unknown) => {
      if (!isStormy) throw error;
    });
    if (isStormy && random.chance(5)) await subject.evict([random.pick(NAMES), random.pick(NAMES)]);
  }
}

if (import.meta.main) await runPasses(JSON.parse(process.argv[2]!) as Storm);
