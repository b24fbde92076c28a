/*
 * Checks that the local copy of the cloud's records loads quickly and that its upkeep does not
 * grow with its size. A bulk backend serves generated records, and a device fills its cache from
 * it in a temporary folder. The first row sets a whole load against bare fetches and inserts; the
 * others run the same step on a small and a large device that were loaded beforehand. Some of them
 * report the longest hold instead of the whole duration.
 */
import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { CloudSupabaseClient } from '../main/cloud-client/client.ts';
import { cacheRefreshSource, DesktopLocalDataRuntime } from '../main/local-data/runtime.ts';
import { organizationDirectories } from '../main/local-data/scope/folders.ts';
import { scope } from '../main/local-data/testing/cache-fixture.ts';
import type { Row } from '../tooling/bench/row.ts';
import { type BulkCloud, serveBulkCloud } from './support/bulk-cloud.ts';
import { longestHold } from './support/longest-hold.ts';

const MANY = 100_000;
/** For a brief run. */
const LESS = 10_000;
const FEW = 1_000;
/**
 * Nothing aborts this signal; it stands in wherever a call wants one and the run is not meant to
 * be cancelled.
 */
const { signal } = new AbortController();

const newFolder = () => mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));

/** The same pages, each fetched and inserted with nothing around it. */
async function loadBare({ origin }: BulkCloud): Promise<void> {
  const folder = newFolder();
  const database = new DatabaseSync(path.join(folder, 'bare.sqlite3'));
  // Write-ahead logging with normal synchronisation spares the baseline a disk flush at each
  // commit. The primary key is the table itself, as there is no row id.
  database.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE TABLE records (collection TEXT, id TEXT, revision INTEGER, updated_at TEXT, payload TEXT,
      PRIMARY KEY (collection, id)) WITHOUT ROWID`);
  const insert = database.prepare('INSERT INTO records VALUES (?, ?, ?, ?, ?)');
  // Undefined on the first round, and `JSON.stringify` leaves such a key out, so the first request
  // carries no `after_id`.
  let after: string | undefined;
  for (let done = false; !done;) {
    const input = { after_id: after, page_limit: 20, target_collection: 'tasks' };
    const response = await fetch(`${origin}/rest/v1/rpc/read_cache_feed_bootstrap_v1`, {
      method: 'POST',
      body: JSON.stringify(input),
    });
    const page = (await response.json()) as Record<string, any>;
    // One transaction for each page: without it every insert would be a commit of its own, and the
    // baseline would be slowed by that.
    database.exec('BEGIN');
    for (const { id, revision, updatedAt, payload } of page['records']) {
      insert.run('tasks', id, revision, updatedAt, JSON.stringify(payload));
    }
    database.exec('COMMIT');
    done = page['done'];
    after = page['nextAfterId'];
  }
  database.close();
  rmSync(folder, { recursive: true });
}

/** A device that has everything from a backend of its own. */
class Device {
  readonly #folder = newFolder();
  readonly #cloud: BulkCloud;
  #runtime: DesktopLocalDataRuntime;

  private constructor(cloud: BulkCloud) {
    this.#cloud = cloud;
    // The field initialisers have set the folder by now, but the cloud must be assigned first,
    // because the new runtime reads its origin.
    this.#runtime = this.#newRuntime();
  }

  /**
   * Called again after an update is simulated: a new runtime over the same folder and cloud finds
   * what the last one left on disk.
   */
  #newRuntime(): DesktopLocalDataRuntime {
    const client = new CloudSupabaseClient({
      supabaseUrl: this.#cloud.origin,
      publishableKey: 'sb_publishable_bench',
      memberSurface: true,
      getAccessToken: async () => 'token',
    });
    return new DesktopLocalDataRuntime({
      cacheRoot: path.join(this.#folder, 'cache'),
      projectionRoot: path.join(this.#folder, 'projection'),
      remote: cacheRefreshSource(client),
    });
  }

  static async loaded(cloud: BulkCloud): Promise<Device> {
    const device = new Device(cloud);
    // Activation is awaited here, so a caller gets a device whose runtime is ready for a refresh.
    await device.#runtime.activate(scope, signal);
    return device;
  }

  static async ofSize(size: number): Promise<Device> {
    return Device.loaded(await serveBulkCloud(size));
  }

  async catchUp(): Promise<void> {
    // The backend changes first, so that the refresh has one task to fetch.
    await this.#cloud.change('task');
    await this.#runtime.refresh(signal);
  }

  /** Begins to read everything again, as after a change of rights, and gives up after a while. */
  async rebuildInPart(): Promise<void> {
    await this.#cloud.change('view');
    const cancelling = new AbortController();
    // The catch is attached at once, since the abort below may reject this promise and an
    // unhandled rejection would end the process.
    const rebuilding = this.#runtime.refresh(cancelling.signal).catch(() => undefined);
    // If the rebuild is done within 300 ms, the abort comes too late to matter and the run goes
    // on.
    setTimeout(() => cancelling.abort(), 300);
    await rebuilding;
    // The view is put back and refreshed once more, so the next run starts from a settled device.
    await this.#cloud.change('view-back');
    await this.#runtime.refresh(signal);
  }

  /** A start that finds the copy of an older build, whose tasks were not looked up as now. */
  async startAfterUpdate(): Promise<number> {
    // The runtime has to let go of the database before the file is altered and renamed.
    await this.#runtime.shutdown();
    const { directoryPath } = organizationDirectories(path.join(this.#folder, 'cache'), scope);
    // The first path is the current version 6 and the second is version 5, the name under which
    // the next start shall find the copy.
    const [now, before] = [6, 5].map((version) => path.join(directoryPath, `cache-v${version}.sqlite3`));
    const database = new DatabaseSync(now!);
    // `all()` reads the names to the end before the first index is dropped, so no query is still
    // walking the schema while it changes.
    for (const { name } of database
      .prepare(`SELECT name FROM sqlite_schema WHERE name LIKE 'cache_tasks_by_%'`)
      .all()) {
      database.exec(`DROP INDEX ${String(name)}`);
    }
    // SQLite folds a write-ahead log into the main file when the last connection closes, so the
    // rename must come after this.
    database.close();
    renameSync(now!, before!);
    this.#runtime = this.#newRuntime();
    // Only the activation is watched; the shutdown and the ageing of the file above stay out of
    // the figure.
    return longestHold(async () => {
      await this.#runtime.activate(scope, signal);
    });
  }

  /**
   * Leaves the backend running, because the first-load row opens and ends a new device on the same
   * one in each run.
   */
  async end(): Promise<void> {
    await this.#runtime.shutdown();
    rmSync(this.#folder, { recursive: true });
  }

  async endAll(): Promise<void> {
    await this.end();
    await this.#cloud.end();
  }
}

/** What many records cost over few ones, by two devices that have them already. */
const growth = (name: string, limit: number, run: (device: Device) => Promise<unknown>, times = 1): Row => ({
  name: `${name}, ${(MANY * times).toLocaleString('en')} records against ${(FEW * times).toLocaleString('en')}`,
  limit,
  // With `times` at 2 the sizes are 200,000 and 2,000 records. A brief run shrinks only the large
  // side, to 20,000, while the row's name keeps the full figure.
  async prepare(brief) {
    const few = await Device.ofSize(FEW * times);
    const many = await Device.ofSize((brief ? LESS : MANY) * times);
    return {
      plain: () => run(few),
      ours: () => run(many),
      end: async () => {
        await few.endAll();
        await many.endAll();
      },
    };
  },
});

export const rows: readonly Row[] = [
  {
    name: 'first load of 100,000 records against bare pages',
    limit: 1.5,
    async prepare(brief) {
      const cloud = await serveBulkCloud(brief ? LESS : MANY);
      return {
        plain: () => loadBare(cloud),
        // Shutting the device down and deleting its folder count towards this side, just as
        // closing and deleting count towards the bare one.
        ours: async () => (await Device.loaded(cloud)).end(),
        end: async () => {
          await cloud.end();
        },
      };
    },
  },
  growth('catching up on one change', 1.5, (device) => device.catchUp()),
  {
    ...growth('the longest hold of a refresh and its clean-up', 2, (device) =>
      longestHold(async () => {
        // The hold covers both an ordinary catch-up and a rebuild that is broken off, each
        // followed through to its last refresh.
        await device.catchUp();
        await device.rebuildInPart();
      }),
    ),
    unit: 'ms held',
  },
  {
    ...growth(
      'the longest hold of the first start after an update',
      2,
      (device) => device.startAfterUpdate(),
      2,
    ),
    unit: 'ms held',
  },
];
