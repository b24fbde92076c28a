/*
 * Keeps the library and plan outboxes of one scope in a single database file and runs their
 * deliveries. Enqueueing writes at once; a plan event also starts a delivery, while library events
 * wait for flush or deliver. Every delivery goes through one serial queue and sends batch after
 * batch until nothing waits or a batch gets nothing across. Closing aborts what is running, waits
 * for the queue to come to rest and only then closes the connection.
 */
import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import {
  applyLibraryUsageOutboxMigrations,
  applyPlanUsageOutboxMigrations,
} from '../schema/outbox-migrations.ts';
import { openDurableDatabase } from '../rescue/durable-database.ts';
import { requireSoundDatabase } from '../sqlite/damage.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import {
  flushLibraryUsageOutbox,
  flushPlanUsageOutbox,
  type LibraryUsageDelivery,
  type PlanUsageDelivery,
  type UsageFlush,
} from './delivery.ts';
import { SqliteLibraryUsageOutbox } from './library-outbox.ts';
import { SqlitePlanUsageOutbox } from './plan-outbox.ts';

/**
 * The plan usage table is in this file too.
 */
const FILE = 'library-usage-outbox.sqlite3';

export interface UsageServices {
  /** Without one, that kind of usage only waits. */
  readonly libraryUsageDelivery: LibraryUsageDelivery | undefined;
  readonly planUsageDelivery: PlanUsageDelivery | undefined;
  readonly now: Clock;
  readonly openConnection: (file: string) => SqliteConnection;
  /** Told of deliveries that nobody waits for. */
  readonly reportUsageFailure: (error: unknown) => void;
  /**
   * Called once per library flush that got at least one event across, even if a later batch
   * failed, but not after closing has begun.
   */
  readonly onLibraryUsageDelivered: () => void;
}

/**
 * What a scope's members used and the backend has still to learn. Storing never waits for the network. Deliveries run
 * one after the other, beside everything else that the local data does.
 */
export class UsageOutboxes {
  readonly #services: UsageServices;
  readonly #scope: LocalDataScope;
  readonly #connection: SqliteConnection;
  readonly #library: SqliteLibraryUsageOutbox;
  readonly #plan: SqlitePlanUsageOutbox;
  readonly #deliveries = new SerialQueue();
  /**
   * Its signal is joined to that of every delivery, so a single abort reaches the running one and
   * those still in line.
   */
  readonly #closing = new AbortController();

  /**
   * Private, so that an instance can only come from open, with a connection on which prepare has
   * run.
   */
  private constructor(services: UsageServices, scope: LocalDataScope, connection: SqliteConnection) {
    this.#services = services;
    this.#scope = scope;
    this.#connection = connection;
    this.#library = new SqliteLibraryUsageOutbox(connection);
    this.#plan = new SqlitePlanUsageOutbox(connection);
  }

  static async open(services: UsageServices, scope: LocalDataScope, folder: string): Promise<UsageOutboxes> {
    const file = path.join(folder, FILE);
    const entry = await lstatIfPresent(file);
    // The entry itself is looked at, not what it points to, so a symbolic link is refused like a
    // folder. A file that does not exist yet is fine.
    if (entry !== null && !entry.isFile()) throw new TypeError('Usage outbox path is not a regular file.');
    const connection = openDurableDatabase({
      file,
      openConnection: services.openConnection,
      prepare,
      saved: ['library_usage_outbox', 'library_usage_skill_receipts', 'plan_usage_outbox'],
      report: services.reportUsageFailure,
    });
    return new UsageOutboxes(services, scope, connection);
  }

  enqueueLibraryUsage(facts: readonly unknown[]): void {
    this.#library.enqueue(this.#scope, facts, timestamp(this.#services.now));
  }

  enqueuePlanUsage(event: unknown): void {
    this.#plan.enqueue(this.#scope, event, timestamp(this.#services.now));
    // Nobody awaits this run. The attempt catches a failed delivery and reports it, which keeps it
    // from becoming an unhandled rejection.
    void this.#deliveries.run(() => this.#attempt(() => this.#flushPlan()));
  }

  /** Delivers all that waits, and fails when the Library's part does. */
  async flush(signal?: AbortSignal): Promise<UsageFlush> {
    return this.#deliveries.run(async () => {
      // A plan failure is reported here and does not stop the Library's part. The counts that
      // flush returns are those of the Library alone.
      await this.#attempt(() => this.#flushPlan(signal));
      return this.#flushLibrary(signal);
    });
  }

  /** Delivers all that waits, as far as that works now. Another delivery that hangs cannot outlast the signal. */
  async deliver(signal?: AbortSignal): Promise<void> {
    const delivery = this.#deliveries.run(async () => {
      await this.#attempt(() => this.#flushPlan(signal));
      await this.#attempt(() => this.#flushLibrary(signal));
    });
    // Only the signal can reject: each attempt reports its own failure.
    await raceSignal(delivery, signal).catch(() => undefined);
  }

  async close(): Promise<void> {
    // The order matters. The abort lets a hanging send end, and the deliveries still write attempt
    // counts as they wind down, so the connection has to stay open until the queue is idle.
    this.#closing.abort(new Error('The local data is being closed.'));
    await this.#deliveries.idle();
    this.#connection.close();
  }

  #flushPlan(signal?: AbortSignal): Promise<UsageFlush> {
    const { planUsageDelivery: delivery, now } = this.#services;
    return this.#untilEmpty(this.#plan, delivery, signal, (port, until) =>
      flushPlanUsageOutbox(this.#plan, this.#scope, port, timestamp(now), until),
    );
  }

  async #flushLibrary(signal?: AbortSignal): Promise<UsageFlush> {
    const { libraryUsageDelivery: delivery, now, onLibraryUsageDelivered } = this.#services;
    let isDelivered = false;
    try {
      return await this.#untilEmpty(this.#library, delivery, signal, async (port, until) => {
        const flush = await flushLibraryUsageOutbox(this.#library, this.#scope, port, timestamp(now), until);
        // Stays true once any batch got through, whatever the later ones do.
        isDelivered ||= flush.delivered > 0;
        return flush;
      });
    } finally {
      // In the finally block, so that it also runs when a batch throws: if the first 100 events
      // arrive and the second batch fails, the listener still hears of the first.
      if (isDelivered && !this.#closing.signal.aborted) onLibraryUsageDelivered();
    }
  }

  /** One batch after the other. What the backend leaves out is left for another time. */
  async #untilEmpty<Port>(
    outbox: SqliteLibraryUsageOutbox | SqlitePlanUsageOutbox,
    port: Port | undefined,
    signal: AbortSignal | undefined,
    flush: (port: Port, signal: AbortSignal) => Promise<UsageFlush>,
  ): Promise<UsageFlush> {
    const until = anySignal(this.#closing.signal, signal);
    let attempted = 0;
    let delivered = 0;
    // Without a port nothing is sent, and only the pending count is returned.
    while (port !== undefined) {
      const batch = await flush(port, until);
      attempted += batch.attempted;
      delivered += batch.delivered;
      // 250 small events go as 100, 100 and 50, with 150, 50 and 0 pending. The second condition
      // ends the loop when rows remain that cannot be read or that the backend did not accept;
      // without it the loop would never end.
      if (batch.pending === 0 || batch.delivered === 0) break;
    }
    return { attempted, delivered, pending: outbox.pendingCount(this.#scope) };
  }

  async #attempt(delivery: () => Promise<unknown>): Promise<void> {
    try {
      await delivery();
    } catch (error) {
      // Once closing has begun, a failure is most likely its own abort, so it is dropped without a
      // report.
      if (!this.#closing.signal.aborted) this.#services.reportUsageFailure(error);
    }
  }
}

/**
 * Both outboxes share the connection, so the migrations of both run before either is used.
 */
function prepare(connection: SqliteConnection): void {
  applyLibraryUsageOutboxMigrations(connection);
  applyPlanUsageOutboxMigrations(connection);
  requireSoundDatabase(connection);
  // Usage is accounting data: it must outlive a power cut too.
  connection.exec('PRAGMA synchronous = FULL; PRAGMA fullfsync = ON');
}
