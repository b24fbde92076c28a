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

/** What belongs at each place: the text of a link, or nothing. */
const RecordSchema = z.array(z.tuple([z.string(), z.string().nullable()]));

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
  readonly #removed: string[] = [];
  /** What a look has found since it was quiet. */
  readonly #found = new Set<string>();
  #running = 0;
  #timer: NodeJS.Timeout | undefined;
  /** A process that a command had left running at the last look. */
  #confined: string | undefined;
  /** What stood in a wrong place when this watch last stood by. */
  #left: ReadonlySet<string> = new Set();

  constructor(options: StartupWatchOptions) {
    this.#options = options;
  }

  /** Before a command starts. */
  begin(startup: readonly string[]): Promise<void> {
    this.#running += 1;
    return this.#checks.run(async () => {
      const places = await this.#check();
      for (const [place, link] of await standing(startup)) {
        if (link === undefined) places.delete(place);
        else places.set(place, link);
      }
      await this.#keep(places);
      this.#lookLater();
    });
  }

  /** The member lets these be written. */
  allow(allowed: readonly string[]): Promise<void> {
    return this.#checks.run(async () => {
      const places = await this.#places();
      const known = Array.from(await standing(allowed), ([place]) => places.delete(place));
      if (known.includes(true)) await this.#keep(places);
    });
  }

  /** After it has ended. Returns what went to the Trash meanwhile. */
  end(): Promise<readonly string[]> {
    return this.#checks.run(async () => {
      await this.#check();
      this.#running -= 1;
      return this.#removed.splice(0);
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
    const left = this.#left;
    this.#left = new Set();
    const places = await this.#places();
    if (places.size === 0) return;
    const isOver = await this.#isOver();
    const strays = await strayed(places);
    if (strays.some(([place]) => left.has(place))) return this.#look();
    this.#left = new Set(strays.map(([place]) => place));
    if (isOver && strays.length === 0) this.#forget();
  }

  #lookLater(): void {
    clearTimeout(this.#timer);
    const look = () => this.#checks.run(() => this.#look()).catch(() => this.#lookLater());
    this.#timer = setTimeout(() => void look(), LOOK_INTERVAL_MS).unref();
  }

  async #look(): Promise<void> {
    const isOver = await this.#isOver();
    // After that: what has just ended may have written last.
    const earlier = this.#removed.length;
    const { size } = await this.#check();
    const removed = this.#removed.slice(earlier);
    if (removed.some((place) => this.#found.has(place))) {
      // Whatever makes it again and again would have it there most of the time.
      await endConfinedProcesses();
      await this.#check();
    }
    for (const place of removed) this.#found.add(place);
    if (isOver) this.#forget();
    else if (size > 0) this.#lookLater();
    else this.#found.clear();
  }

  async #isOver(): Promise<boolean> {
    const { record, findRunning = confinedProcess } = this.#options;
    if (this.#running > 0 || isFresh(await stat(record).catch(() => undefined))) return false;
    this.#confined = await findRunning(this.#confined);
    return this.#confined === undefined;
  }

  #forget(): void {
    const { record } = this.#options;
    this.#found.clear();
    // Another watch may have noted a command since this one looked. Nothing comes between the two calls.
    if (!isFresh(statSync(record, { throwIfNoEntry: false }))) rmSync(record, { force: true });
  }

  async #check(): Promise<Map<string, string | null>> {
    const places = await this.#places();
    for (const [place, found] of await strayed(places)) {
      // What fails is tried again at the next look.
      await this.#putBack(place, found, places.get(place) ?? null).catch(() => undefined);
    }
    return places;
  }

  async #putBack(place: string, found: string | null | undefined, link: string | null): Promise<void> {
    if (found !== null) {
      await moveToTrash(place, this.#options.trash).catch(() => disable(place));
      this.#removed.push(place);
    }
    if (link !== null) await symlink(link, place);
  }

  async #places(): Promise<Map<string, string | null>> {
    const text = await readFile(this.#options.record, 'utf8').catch(() => '');
    return new Map(RecordSchema.safeParse(parseJson(text)).data);
  }

  async #keep(places: ReadonlyMap<string, string | null>): Promise<void> {
    const { record } = this.#options;
    const draft = `${record}.${randomUUID()}`;
    try {
      await mkdir(path.dirname(record), { recursive: true, mode: PRIVATE_FOLDER_MODE });
      await writeFile(draft, JSON.stringify([...places]));
      await rename(draft, record);
    } catch {
      // Commands run on a full disk, too, and may be what frees it. An earlier record stays.
      await rm(draft, { force: true }).catch(() => undefined);
    }
  }
}

/** A command that was noted so lately may not have begun yet. */
function isFresh(record: Pick<Stats, 'mtimeMs'> | undefined): boolean {
  return record !== undefined && Date.now() - record.mtimeMs < START_PATIENCE_MS;
}

/** A command can spoil the Trash, or take the right to write from the folder. Nothing starts what has this name. */
async function disable(place: string): Promise<void> {
  const folder = path.dirname(place);
  await chmod(folder, (await stat(folder)).mode | PRIVATE_FOLDER_MODE);
  await rename(place, `${place}.disabled-${randomUUID().slice(0, 8)}`);
}

/** The places that hold something else than they should, with what is there. */
async function strayed(places: ReadonlyMap<string, string | null>) {
  const found = await standing([...places.keys()]);
  return [...found].filter(([place, link]) => link !== (places.get(place) ?? null));
}

/** The text of a link, null where nothing stands, and undefined for all else. */
async function standing(places: readonly string[]): Promise<Map<string, string | null | undefined>> {
  const entries = [...(await entriesAt(places)).values()].map(async ({ place, kind }) => {
    const link = kind === 'link' ? await readlink(place).catch(() => undefined) : undefined;
    return [place, kind === 'missing' ? null : link] as const;
  });
  return new Map(await Promise.all(entries));
}
