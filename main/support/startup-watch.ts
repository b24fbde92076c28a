// Files that run by themselves, such as a shell's profile, where the member has none. What is missing cannot be closed
// to a command, so whatever one puts there goes to the Trash.
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, readlink, rename, rm, stat, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { parseJson } from '../contracts/values/json.ts';
import { confinedProcess, endConfinedProcesses } from './confined-processes.ts';
import { entriesAt } from './entry-kinds.ts';
import { PRIVATE_FOLDER_MODE } from './private-file.ts';
import { SerialQueue } from './serial-queue.ts';
import { moveToTrash } from './trash.ts';

const LOOK_INTERVAL_MS = 1_000;
/** A command that has just begun is no process yet. */
const START_PATIENCE_MS = 3_000;

/** What belongs at each place: the text of a link, or nothing. */
const RecordSchema = z.array(z.tuple([z.string(), z.string().nullable()]));

interface StartupWatchOptions {
  readonly trash: string;
  /** What is watched, for all who watch. It outlives them: a command can end the program that started it. */
  readonly record: string;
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

  #lookLater(): void {
    clearTimeout(this.#timer);
    const look = () => this.#checks.run(() => this.#look()).catch(() => this.#lookLater());
    this.#timer = setTimeout(() => void look(), LOOK_INTERVAL_MS).unref();
  }

  async #look(): Promise<void> {
    const { record } = this.#options;
    const age = Date.now() - ((await stat(record).catch(() => null))?.mtimeMs ?? 0);
    const isQuiet = this.#running === 0 && age > START_PATIENCE_MS;
    if (isQuiet) this.#confined = await confinedProcess(this.#confined);
    const isOver = isQuiet && this.#confined === undefined;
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
    if (isOver) {
      this.#found.clear();
      await rm(record, { force: true });
    } else if (size > 0) this.#lookLater();
  }

  async #check(): Promise<Map<string, string | null>> {
    const places = await this.#places();
    for (const [place, found] of await standing([...places.keys()])) {
      const link = places.get(place) ?? null;
      // What fails is tried again at the next look.
      if (found !== link) await this.#putBack(place, found, link).catch(() => undefined);
    }
    return places;
  }

  async #putBack(place: string, found: string | null | undefined, link: string | null): Promise<void> {
    if (found !== null) {
      await moveToTrash(place, this.#options.trash);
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

/** The text of a link, null where nothing stands, and undefined for all else. */
async function standing(places: readonly string[]): Promise<Map<string, string | null | undefined>> {
  const entries = [...(await entriesAt(places)).values()].map(async ({ place, kind }) => {
    const link = kind === 'link' ? await readlink(place).catch(() => undefined) : undefined;
    return [place, kind === 'missing' ? null : link] as const;
  });
  return new Map(await Promise.all(entries));
}
