// Files that run by themselves, such as a shell's profile, where the member has none. What is missing cannot be closed
// to a command, so whatever one puts there goes to the Trash.
import { randomUUID } from 'node:crypto';
import { rmSync, statSync, type Stats } from 'node:fs';
import { chmod, mkdir, readFile, readlink, rename, rm, stat, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { parseJson } from '../contracts/values/json.ts';
import { confinedProcess, endConfinedProcesses } from './confined-processes.ts';
import { entriesAt } from './entry-kinds.ts';
import { PRIVATE_FOLDER_MODE } from './private-file.ts';
import { SerialQueue } from './serial-queue.ts';
import { moveToTrash } from './trash.ts';
import { sleep } from './wait.ts';

const LOOK_INTERVAL_MS = 1_000;
/** Leaves the others time to look first. */
const STAND_BY_INTERVAL_MS = 2_000;
/** A command that has just begun is no process yet. */
const START_PATIENCE_MS = 3_000;

const PlaceSchema = z.object({
  /** The text of the link that belongs there, or null for nothing. */
  link: z.string().nullable(),
  /** How many mounts the place lies in. Only a disk that comes or goes changes that, never a command. */
  mounts: z.number(),
});
const RecordSchema = z.array(z.tuple([z.string(), PlaceSchema]));
type Places = Map<string, z.infer<typeof PlaceSchema>>;

interface StartupWatchOptions {
  readonly trash: string;
  /** What is watched, for all who watch. It outlives them: a command can end the program that started it. */
  readonly record: string;
  /** Returns a process that a command has left running. */
  readonly findRunning?: typeof confinedProcess;
}

/** Goes on until neither the command lives nor any program that it left running. */
export class StartupWatch {
  readonly #options: StartupWatchOptions;
  readonly #checks = new SerialQueue();
  /** What went to the Trash and was not reported yet. */
  readonly #removedPaths: string[] = [];
  /** What earlier looks have removed. Some program keeps making whatever is there again. */
  readonly #removedBefore = new Set<string>();
  #running = 0;
  #timer: NodeJS.Timeout | undefined;
  /** A process that a command had left running at the last look. */
  #confined: string | undefined;
  /** What this watch has seen while it stood by, and left to the others. */
  #changedAtStandBy: ReadonlySet<string> = new Set();
  /** When this watch last wrote the record, if no other watch's command was about to begin. */
  #writtenAt: number | undefined;

  constructor(options: StartupWatchOptions) {
    this.#options = options;
  }

  /** Before a command starts. */
  begin(startup: readonly string[]): Promise<void> {
    this.#running += 1;
    return this.#checks.run(async () => {
      const places = await this.#check();
      for (const [place, { link, mounts }] of await currentState(startup)) {
        if (link === undefined) places.delete(place);
        else places.set(place, { link, mounts });
      }
      const isAlone = !this.#isAwaited(await this.#facts());
      const writtenAt = await this.#keep(places);
      this.#writtenAt = isAlone ? writtenAt : undefined;
      this.#lookLater();
    });
  }

  /** The member lets these be written. */
  allow(allowed: readonly string[]): Promise<void> {
    return this.#checks.run(async () => {
      const places = await this.#places();
      const known = Array.from(await currentState(allowed), ([place]) => places.delete(place));
      if (known.includes(true)) await this.#keep(places);
    });
  }

  /** After it has ended. Returns what went to the Trash meanwhile. */
  end(): Promise<readonly string[]> {
    return this.#checks.run(async () => {
      await this.#check();
      this.#running -= 1;
      return this.#removedPaths.splice(0);
    });
  }

  /** Goes on where another watch was cut short. */
  resume(): Promise<void> {
    return this.#checks.run(async () => {
      if ((await this.#check()).size > 0) this.#lookLater();
    });
  }

  /** Takes over from the watches of other programs whenever they no longer look: a command can halt or end them. */
  async standBy(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await this.#checks.run(() => this.#relieve()).catch(() => undefined);
      await sleep(STAND_BY_INTERVAL_MS, signal).catch(() => undefined);
    }
  }

  async #relieve(): Promise<void> {
    const seenBefore = this.#changedAtStandBy;
    this.#changedAtStandBy = new Set();
    const places = await this.#places();
    if (places.size === 0) return;
    const isOver = await this.#isOver();
    const changes = await changedPlaces(places);
    if (changes.some(([place]) => seenBefore.has(place))) return this.#look();
    this.#changedAtStandBy = new Set(changes.map(([place]) => place));
    if (isOver && changes.length === 0) this.#forget();
  }

  #lookLater(): void {
    clearTimeout(this.#timer);
    const look = () => this.#checks.run(() => this.#look()).catch(() => this.#lookLater());
    this.#timer = setTimeout(() => void look(), LOOK_INTERVAL_MS).unref();
  }

  async #look(): Promise<void> {
    const isOver = await this.#isOver();
    // After that: what has just ended may have written last.
    const earlier = this.#removedPaths.length;
    const { size } = await this.#check();
    const removed = this.#removedPaths.slice(earlier);
    if (removed.some((place) => this.#removedBefore.has(place))) {
      // Whatever makes it again and again would have it there most of the time.
      await endConfinedProcesses();
      await this.#check();
    }
    for (const place of removed) this.#removedBefore.add(place);
    if (isOver) this.#forget();
    else if (size > 0) this.#lookLater();
    else this.#removedBefore.clear();
  }

  async #isOver(): Promise<boolean> {
    const { findRunning = confinedProcess } = this.#options;
    if (this.#running > 0 || this.#isAwaited(await this.#facts())) return false;
    this.#confined = await findRunning(this.#confined);
    return this.#confined === undefined;
  }

  /** True while a command that another watch has noted may not have begun yet. */
  #isAwaited(record: Pick<Stats, 'mtimeMs'> | undefined): boolean {
    if (record === undefined || record.mtimeMs === this.#writtenAt) return false;
    return Date.now() - record.mtimeMs < START_PATIENCE_MS;
  }

  #forget(): void {
    const { record } = this.#options;
    this.#removedBefore.clear();
    // Another watch may have noted a command since this one looked. Nothing comes between the two calls.
    if (!this.#isAwaited(statSync(record, { throwIfNoEntry: false }))) rmSync(record, { force: true });
  }

  async #check(): Promise<Places> {
    const places = await this.#places();
    for (const [place, { link }] of await changedPlaces(places)) {
      // What fails is tried again at the next look.
      await this.#putBack(place, link, places.get(place)?.link ?? null).catch(() => undefined);
    }
    return places;
  }

  async #putBack(place: string, found: string | null | undefined, link: string | null): Promise<void> {
    if (found !== null) {
      await moveToTrash(place, this.#options.trash).catch(() => disable(place));
      this.#removedPaths.push(place);
    }
    if (link !== null) await symlink(link, place);
  }

  async #places(): Promise<Places> {
    const text = await readFile(this.#options.record, 'utf8').catch(() => '');
    return new Map(RecordSchema.safeParse(parseJson(text)).data);
  }

  #facts(): Promise<Stats | undefined> {
    return stat(this.#options.record).catch(() => undefined);
  }

  /** Returns when the record was written. Another watch may have written its own since. */
  async #keep(places: Places): Promise<number | undefined> {
    const { record } = this.#options;
    const draft = `${record}.${randomUUID()}`;
    try {
      await mkdir(path.dirname(record), { recursive: true, mode: PRIVATE_FOLDER_MODE });
      await writeFile(draft, JSON.stringify([...places]));
      const { mtimeMs } = await stat(draft);
      await rename(draft, record);
      return mtimeMs;
    } catch {
      // Commands run on a full disk, too, and may be what frees it. An earlier record stays.
      await rm(draft, { force: true }).catch(() => undefined);
      return undefined;
    }
  }
}

/** A command can spoil the Trash, or take the right to write from the folder. Nothing starts what has this name. */
async function disable(place: string): Promise<void> {
  const folder = path.dirname(place);
  await chmod(folder, (await stat(folder)).mode | PRIVATE_FOLDER_MODE);
  await rename(place, `${place}.disabled-${randomUUID().slice(0, 8)}`);
}

/** The places that hold something else than they should, with what is there. */
async function changedPlaces(places: Places) {
  return [...(await currentState([...places.keys()]))].filter(([place, { link, mounts }]) => {
    const expected = places.get(place) ?? { link: null, mounts };
    return link !== expected.link && mounts === expected.mounts;
  });
}

/** As in the record, but `link` is undefined for all else than a link or nothing. */
async function currentState(places: readonly string[]) {
  const [entries, mounts] = await Promise.all([entriesAt(places), mountPoints()]);
  const found = [...entries.values()].map(async ({ place, kind }) => {
    const link = kind === 'link' ? await readlink(place).catch(() => undefined) : undefined;
    const around = mounts.filter((point) => `${place}/`.startsWith(point));
    return [place, { link: kind === 'missing' ? null : link, mounts: around.length }] as const;
  });
  return new Map(await Promise.all(found));
}

/** Each ends in a slash. A place stands here once for every mount, since one can cover another. */
async function mountPoints(): Promise<string[]> {
  const table = await readFile('/proc/self/mountinfo', 'utf8').catch(() => '');
  return Array.from(table.matchAll(/^(?:\S+ ){4}(\S+)/gm), ([, point = '']) => {
    const name = point.replaceAll(/\\(\d{3})/g, (_, code: string) =>
      String.fromCodePoint(Number.parseInt(code, 8)),
    );
    return name.endsWith('/') ? name : `${name}/`;
  });
}
