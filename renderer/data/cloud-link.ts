import type { ProductMethods } from '../../bridge/desktop-api.ts';
import type { RuntimeHealth } from '../../main/contracts/product-api/system/runtime-health.ts';
import { Cell } from './cell.ts';
import { settle } from './outcome.ts';

const MIN_REFRESH_INTERVAL_MS = 10_000;

type Method = (payload: unknown, commandId?: string) => Parameters<typeof settle>[0];

/** Refreshes the local copy on demand, and notices an outage before the runtime's own polling does. */
export class CloudLink {
  /** True from a failed command or refresh until the cloud answers again. */
  readonly unreachable = new Cell(false);
  /** False also during an outage that the runtime knows of. What waits for the cloud goes on once this is true again. */
  readonly reachable = new Cell(true);
  /** The network's proxy refuses, which waiting does not mend. */
  readonly proxyRefuses = new Cell(false);
  /** The product's methods, with the outcome of every command observed. */
  readonly methods: ProductMethods;
  readonly #now: () => number;
  #refreshing: Promise<boolean> | null = null;
  #refreshedAt = -Infinity;
  /** The runtime knows of the outage and retries by itself. A refresh would only start another wait for the sign-in. */
  #offline = false;
  /** How often the member has stopped waiting for the sign-in to be renewed. */
  #cancellations = 0;

  constructor(methods: ProductMethods, now = () => performance.now()) {
    this.#now = now;
    this.unreachable.subscribe(() => this.#compare());
    this.methods = Object.fromEntries(
      Object.entries(methods).map(([name, method]) => [name, this.#observed(method as Method)]),
    ) as unknown as ProductMethods;
  }

  follow({ cloud, proxyRefuses = false }: Pick<RuntimeHealth, 'cloud' | 'proxyRefuses'>): void {
    this.proxyRefuses.set(proxyRefuses);
    this.#offline = cloud === 'offline';
    this.#compare();
  }

  /** What waits for the sign-in fails now, and must not begin another wait. */
  stopWaiting(): void {
    this.#cancellations += 1;
  }

  /** Returns whether the local copy is up to date. */
  refresh(): Promise<boolean> {
    this.#refreshing ??= settle(this.methods['system.refreshProductData']({})).then((outcome) => {
      this.#refreshing = null;
      this.#refreshedAt = this.#now();
      if (outcome.ok) this.unreachable.set(false);
      else if (outcome.fault === 'offline' || outcome.fault === 'stale') this.unreachable.set(true);
      return outcome.ok;
    });
    return this.#refreshing;
  }

  /** The system tells at once of a network that went or came back; only a refresh shows whether the cloud is there. */
  async networkChanged(): Promise<void> {
    // One that is under way may still be asking through the network that is gone.
    await this.#refreshing;
    if (!this.#offline) await this.refresh();
  }

  refreshThrottled(): void {
    if (!this.#offline && this.#now() - this.#refreshedAt >= MIN_REFRESH_INTERVAL_MS) void this.refresh();
  }

  #compare(): void {
    this.reachable.set(!this.#offline && !this.unreachable.get());
  }

  #observed(method: Method): Method {
    return (...call) => {
      const cancellations = this.#cancellations;
      const reply = method(...call);
      // Only commands: a refresh retries failed reads, which would trigger the next refresh.
      if (call[1] === undefined) return reply;
      void settle(reply).then((outcome) => {
        if (outcome.ok) this.unreachable.set(false);
        else if (outcome.fault === 'offline') {
          this.unreachable.set(true);
          // Tells a single lost reply from an outage.
          if (!this.#offline && cancellations === this.#cancellations) void this.refresh();
        }
      });
      return reply;
    };
  }
}
