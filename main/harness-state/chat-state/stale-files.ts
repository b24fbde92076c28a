/*
 * Deletes runtime leftovers once neither an item nor anything inside it has changed for 90 days. A
 * sweep turns the open scope into a list of areas, takes each direct entry of an area as one item,
 * walks it for recent times and removes it whole or not at all. The setting, the scope and the
 * stop flag are read again before each item, so a change in the middle ends the run early.
 * Overlapping calls share one promise, and stopping waits for it.
 */
import type { Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { STAGING_FOLDER_PREFIX } from '../attachments/staging.ts';
import { repeatSweep } from './sweep-timer.ts';

export const STALE_FILE_AGE_MS = 90 * DAY_MS;
/**
 * Bounds the walk through one item. An item with more entries than this counts as recent and is
 * kept, since its age was not fully checked.
 */
const MAX_ENTRIES_PER_ITEM = 20_000;
/** Agents are told to keep their scripts and intermediate results here. */
export const PROJECT_TEMP_FOLDER = ['.ostrel', 'temp'] as const;

type Times = Pick<Stats, 'mtimeMs' | 'ctimeMs' | 'birthtimeMs' | 'isDirectory'>;

interface StaleFileCleanupOptions {
  readonly userDataPath: string;
  readonly runtimeRootDirectory: string;
  readonly crashDirectory: string;
  readonly temporaryDirectory: string;
  /** The same value until the open local data changes. */
  readonly scope: () => LocalDataScope | null;
  /** The member's setting. */
  readonly isEnabled: () => Promise<boolean>;
  /** Whether a chat still works in the general folder of this name. */
  readonly chatExists: (folderName: string) => Promise<boolean>;
  /**
   * A rejection here costs only the project areas; the others are still swept.
   */
  readonly projectFolders: () => Promise<readonly string[]>;
  /**
   * Called once for each item that could not be judged or removed, and when a whole scheduled
   * sweep rejects.
   */
  readonly onFailure: () => void;
  readonly now?: Clock;
  readonly scheduler?: Scheduler;
  readonly readStatus?: (place: string) => Promise<Times>;
}

/** A folder whose direct entries are judged, each as a whole. */
interface Area {
  readonly folder: string;
  /**
   * A name qualifies when it starts with at least one of these.
   */
  readonly prefixes?: readonly string[];
  /**
   * Asked only about items that are already old enough. True keeps the item, and so does a
   * rejection.
   */
  readonly isInUse?: (name: string) => Promise<boolean>;
}

/** Removes what the runtime left behind and nobody has touched for 90 days. */
export class StaleFileCleanup {
  readonly #options: StaleFileCleanupOptions;
  #running: Promise<number> | null = null;
  #stopCycle: (() => void) | null = null;
  /**
   * Stays true after a stop until the next start.
   */
  #isStopping = false;

  constructor(options: StaleFileCleanupOptions) {
    const { userDataPath, runtimeRootDirectory, crashDirectory, temporaryDirectory } = options;
    const roots = [userDataPath, runtimeRootDirectory, crashDirectory, temporaryDirectory];
    // Refuses relative roots and unnormalized ones: "/a/../b" resolves to "/b", which differs from
    // what was given.
    if (roots.some((root) => path.resolve(root) !== root)) throw new Error('Invalid cleanup root');
    this.#options = options;
  }

  start(): void {
    const { scheduler = systemScheduler, onFailure } = this.#options;
    this.#isStopping = false;
    // A second start keeps the cycle that exists, so two timers never run side by side.
    this.#stopCycle ??= repeatSweep(() => this.sweep(), DAY_MS, scheduler, onFailure);
  }

  /** Returns how many items were removed. Calls during a run share it. */
  sweep(): Promise<number> {
    // Cleared after failure as well as success; otherwise every later call would get the same
    // settled promise.
    this.#running ??= this.#run().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  async stop(): Promise<void> {
    this.#isStopping = true;
    // The cycle is cancelled first, so that no new run gets scheduled while the current one is
    // awaited. A failure of that run does not make stopping fail.
    this.#stopCycle?.();
    this.#stopCycle = null;
    await this.#running?.catch(() => undefined);
  }

  async #run(): Promise<number> {
    const { scope: currentScope, isEnabled, now = systemClock, onFailure } = this.#options;
    // Kept for the whole run and compared by identity below, which works because the getter
    // returns the same value until the data changes.
    const scope = currentScope();
    if (scope === null || !(await isEnabled())) return 0;
    // With now at day 100 the cutoff is day 10: an item with a time on or after that moment stays.
    const cutoff = now() - STALE_FILE_AGE_MS;
    let removed = 0;
    for (const { folder, prefixes = [''], isInUse } of await this.#areas(scope)) {
      for (const name of await namesIn(folder)) {
        if (!prefixes.some((prefix) => name.startsWith(prefix))) continue;
        // Each removal awaits, so the member may have switched the setting off or changed the open
        // data since the last item. The count so far is still returned.
        if (!(await isEnabled()) || currentScope() !== scope || this.#isStopping) return removed;
        const item = path.join(folder, name);
        try {
          // An item that throws is reported and left in place, and the loop goes on with the next
          // one.
          if (!(await this.#isOlderThan(item, cutoff)) || (await isInUse?.(name))) continue;
          await removeTree(item);
          removed += 1;
        } catch {
          onFailure();
        }
      }
    }
    return removed;
  }

  /** Copying and unpacking keep a file's old modification time, so its other two times count as well. */
  async #isOlderThan(item: string, cutoff: number): Promise<boolean> {
    const { readStatus = lstat } = this.#options;
    // The loop below also visits what is pushed while it runs, so this list serves as the queue of
    // a breadth-first walk.
    const places = [item];
    for (const place of places) {
      const facts = await readStatus(place);
      // One recent entry anywhere inside saves the whole item.
      if (Math.max(facts.mtimeMs, facts.ctimeMs, facts.birthtimeMs) >= cutoff) return false;
      // By default lstat describes a link itself and not its target, so the walk does not pass
      // through links.
      if (!facts.isDirectory()) continue;
      for (const name of await readdir(place)) places.push(path.join(place, name));
      // The item itself is not counted: 20,000 entries below it pass, 20,001 keep it.
      if (places.length - 1 > MAX_ENTRIES_PER_ITEM) return false;
    }
    return true;
  }

  async #areas({ accountId, organizationId }: LocalDataScope): Promise<Area[]> {
    const { userDataPath, runtimeRootDirectory, crashDirectory, temporaryDirectory } = this.#options;
    const within = (root: string, names: readonly string[]) =>
      names.map((name) => ({ folder: path.join(root, name) }));
    const plans = path.join(userDataPath, 'plan-accounts');
    const privateFolder = (name: string) => path.join(userDataPath, 'private', name);
    // Both ids become path segments here and in the chat folder. The areas built from them join
    // the list only if both are UUIDs, so that no other text can shape a path to be cleaned.
    const engine = path.join(runtimeRootDirectory, organizationId, accountId);
    const chats = path.join(
      userDataPath,
      'workspaces',
      'default',
      organizationId,
      'accounts',
      accountId,
      'chat',
    );
    const projects = await this.#options.projectFolders().catch(() => []);
    return [
      ...within(crashDirectory, ['completed', 'pending', 'new', 'attachments']),
      ...(await namesIn(plans)).map((name) => ({ folder: path.join(plans, name, 'snapshots') })),
      { folder: privateFolder('chat-inputs'), prefixes: [STAGING_FOLDER_PREFIX] },
      { folder: privateFolder('browser-transfers'), prefixes: ['transfer-', 'upload-'] },
      { folder: privateFolder('skill-workspaces'), prefixes: ['skill-package-', 'skill-authoring-'] },
      { folder: temporaryDirectory, prefixes: ['ostrel-pdf-preview-', 'ostrel-html-'] },
      ...(isUuid(organizationId) && isUuid(accountId)
        ? [
            ...within(engine, ['tmp', 'cache', 'data/opencode/tool-output', 'data/opencode/plans']),
            ...(await areaWithoutLinks(engine, ['home', '.cache'])),
            { folder: chats, isInUse: this.#options.chatExists },
          ]
        : []),
      ...(
        await Promise.all(projects.map((project) => areaWithoutLinks(project, PROJECT_TEMP_FOLDER)))
      ).flat(),
    ];
  }
}

/**
 * A folder that is missing or cannot be read counts as empty, so one absent area does not end the
 * sweep.
 */
function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

/** For places where others can write, colleagues or agents' commands: a link must not lead the cleanup elsewhere. */
async function areaWithoutLinks(root: string, names: readonly string[]): Promise<Area[]> {
  if (!path.isAbsolute(root)) return [];
  let folder = root;
  for (const name of names) {
    folder = path.join(folder, name);
    // Each step is checked, not just the last, because a link halfway would redirect everything
    // below it. A missing step gives no area.
    if (!(await lstat(folder).catch(() => null))?.isDirectory()) return [];
  }
  return [{ folder }];
}
