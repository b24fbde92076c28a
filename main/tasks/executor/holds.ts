import { RecentMap } from '../../contracts/values/recent-map.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { Clock } from '../../support/clock.ts';
import { backoffDelay } from '../../support/wait.ts';

const MAX_HOLDS = 200;
const FIRST_WAIT_MS = 15_000;
const MAX_WAIT_MS = 240_000;
/** Nothing tells of a drive that is connected again, so a missing folder is looked for anew after this long. */
const FOLDER_WAIT_MS = 300_000;

/** Keeps automatic launches from repeating, in every pass, a failure that only the member can mend. */
export class LaunchHolds {
  readonly #now: Clock;
  readonly #timed = new RecentMap<{ revision: number; failures: number; until: number }>(MAX_HOLDS);
  /** By task, the project whose folder is missing here, and since when. */
  readonly #folders = new RecentMap<{ projectId: string | null; since: number }>(MAX_HOLDS);
  #folderEvents = 0;

  constructor(now: Clock) {
    this.#now = now;
  }

  get folderEvents(): number {
    return this.#folderEvents;
  }

  /** Returns the wait, which doubles while the same revision keeps failing. */
  backOff(taskId: string, revision: number, reportedRevision = revision): number {
    const known = this.#timed.get(taskId);
    const failures = known?.revision === revision ? known.failures + 1 : 1;
    const wait = backoffDelay(failures, FIRST_WAIT_MS, MAX_WAIT_MS);
    const until = this.#now() + wait;
    this.#timed.touch(taskId, { revision: Math.max(revision, reportedRevision), failures, until });
    return wait;
  }

  isBackingOff(taskId: string, revision: number): boolean {
    const hold = this.#timed.get(taskId);
    if (hold?.revision !== revision) return false;
    const remaining = hold.until - this.#now();
    // More is left only after the clock was set back.
    return remaining > 0 && remaining <= MAX_WAIT_MS;
  }

  /** Infinite when no hold is still to end. */
  get untilNextEnd(): number {
    const now = this.#now();
    return Math.min(...this.#timed.values().flatMap(({ until }) => (until > now ? [until - now] : [])));
  }

  /** A check during which a folder changed may be stale already, and holds nothing. */
  holdForFolder({ id, projectId }: TaskRecord, folderEventsAtCheck: number): void {
    if (folderEventsAtCheck !== this.#folderEvents) return;
    this.#folders.touch(id, { projectId: projectId ?? null, since: this.#now() });
  }

  isHeldForFolder({ id, projectId }: TaskRecord): boolean {
    const hold = this.#folders.get(id);
    return hold?.projectId === (projectId ?? null) && Math.abs(this.#now() - hold.since) < FOLDER_WAIT_MS;
  }

  /** Returns whether a task was waiting for that. */
  foldersChanged(): boolean {
    const hadHolds = this.#folders.values().length > 0;
    this.#folderEvents += 1;
    this.#folders.clear();
    return hadHolds;
  }

  release(taskId: string): void {
    this.#timed.delete(taskId);
    this.#folders.delete(taskId);
  }
}
