// Files that run by themselves, such as a shell's profile, where the member has none. What is missing cannot be closed
// to a command, so whatever one puts there goes to the Trash.
import { readdir, readFile, readlink, realpath, symlink } from 'node:fs/promises';
import path from 'node:path';
import { isMissing } from './missing-file.ts';
import { SerialQueue } from './serial-queue.ts';
import { moveToTrash } from './trash.ts';

const LOOK_INTERVAL_MS = 1_000;

interface StartupWatchOptions {
  readonly trash: string;
  /** The sandbox of every command lays something over these, and nobody else does. */
  readonly covered: readonly string[];
}

/** Goes on until neither the command lives nor any program that it left running. */
export class StartupWatch {
  readonly #options: StartupWatchOptions;
  readonly #checks = new SerialQueue();
  /** What belongs there: the text of a link, or nothing. */
  readonly #places = new Map<string, string | null>();
  readonly #removed: string[] = [];
  #running = 0;
  #timer: NodeJS.Timeout | undefined;
  /** A process that a command had left running at the last look. */
  #confined: string | undefined;

  constructor(options: StartupWatchOptions) {
    this.#options = options;
  }

  /** Before a command starts. */
  begin(places: readonly string[]): Promise<void> {
    this.#running += 1;
    return this.#checks.run(async () => {
      await this.#check();
      for (const place of await Promise.all(places.map(ownPlace))) {
        const link = await linkAt(place);
        if (link === undefined) this.#places.delete(place);
        else this.#places.set(place, link);
      }
      this.#lookLater();
    });
  }

  /** The member lets these be written. */
  allow(places: readonly string[]): Promise<void> {
    return this.#checks.run(async () => {
      for (const place of places) this.#places.delete(await ownPlace(place));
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

  #lookLater(): void {
    clearTimeout(this.#timer);
    if (this.#places.size === 0) return;
    this.#timer = setTimeout(() => void this.#checks.run(() => this.#look()), LOOK_INTERVAL_MS).unref();
  }

  async #look(): Promise<void> {
    const isOver = this.#running === 0 && !(await this.#isAnyLeft());
    // After that: what has just ended may have written last.
    await this.#check();
    if (isOver) this.#places.clear();
    this.#lookLater();
  }

  async #isAnyLeft(): Promise<boolean> {
    const { covered } = this.#options;
    if (!(await isConfined(this.#confined, covered))) this.#confined = await confinedProcess(covered);
    return this.#confined !== undefined;
  }

  async #check(): Promise<void> {
    for (const [place, link] of this.#places) {
      try {
        await this.#putBack(place, link);
      } catch {
        // Tried again at the next look.
      }
    }
  }

  async #putBack(place: string, link: string | null): Promise<void> {
    const found = await linkAt(place);
    if (found === link) return;
    if (found !== null) {
      await moveToTrash(place, this.#options.trash);
      this.#removed.push(place);
    }
    if (link !== null) await symlink(link, place);
  }
}

/** The entry itself, whatever it leads to. A folder that the member cannot reach is closed to a command, too. */
async function ownPlace(place: string): Promise<string> {
  const folder = path.dirname(place);
  return path.join(await realpath(folder).catch(() => folder), path.basename(place));
}

/** The text of a link, null where nothing stands, and undefined for all else. */
function linkAt(place: string): Promise<string | null | undefined> {
  return readlink(place).catch((error: unknown) => (isMissing(error) ? null : undefined));
}

/** The folders may be mounts of their own, which every process sees. */
async function isConfined(pid: string | undefined, covered: readonly string[]): Promise<boolean> {
  return pid !== undefined && (await mountsOver(pid, covered)) > (await mountsOver('self', covered));
}

async function mountsOver(pid: string, places: readonly string[]): Promise<number> {
  const mounts = (await readFile(`/proc/${pid}/mountinfo`, 'utf8').catch(() => '')).split('\n');
  const names = new Set(places.map((place) => place.replaceAll(' ', String.raw`\040`)));
  return mounts.filter((line) => names.has(line.split(' ')[4] ?? '')).length;
}

async function confinedProcess(covered: readonly string[]): Promise<string | undefined> {
  const processes = new Map<string, string>();
  for (const pid of (await readdir('/proc')).filter((name) => /^\d+$/.test(name))) {
    const space = await readlink(`/proc/${pid}/ns/mnt`).catch(() => undefined);
    if (space !== undefined) processes.set(space, pid);
  }
  for (const pid of processes.values()) if (await isConfined(pid, covered)) return pid;
  return undefined;
}
