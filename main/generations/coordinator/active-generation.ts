import { deadlineSignal } from '../../support/deadline.ts';
import type { GatewayAuthority } from '../authority/gateway-authority.ts';
import type { GenerationActivity } from '../requests/context.ts';
import { GenerationAssembly, type Replacement } from './assembly.ts';
import type { GovernedGeneration } from './generation.ts';
import { assertAuthenticated } from './member.ts';
import type { GenerationServices } from './options.ts';

const MIN_LEASE_TIMER_MS = 5000;
const DEACTIVATION_DEADLINE_MS = 5000;

/** Holds the one generation that may serve requests. Only the coordinator's queue changes it. */
export class ActiveGeneration implements GenerationActivity {
  readonly #services: GenerationServices;
  readonly #onLeaseDue: () => Promise<void>;
  #current: GovernedGeneration | undefined;
  #cancelLeaseTimer: (() => void) | undefined;
  #uninterruptibleRequests = 0;

  constructor(services: GenerationServices, onLeaseDue: () => Promise<void>) {
    this.#services = services;
    this.#onLeaseDue = onLeaseDue;
  }

  get current(): GovernedGeneration | undefined {
    return this.#current;
  }

  /** True while a request runs that a replacement would cut off, such as a connector's sign-in. */
  get isHeld(): boolean {
    return this.#uninterruptibleRequests > 0;
  }

  isActive(authority: GatewayAuthority): boolean {
    return this.#current?.authority === authority;
  }

  async hold<Value>(request: () => Promise<Value>): Promise<Value> {
    this.#uninterruptibleRequests += 1;
    try {
      return await request();
    } finally {
      this.#uninterruptibleRequests -= 1;
    }
  }

  /** Publishes the new generation before it closes the old one. When the assembly fails, the old one stays. */
  async replace(request: Replacement): Promise<GovernedGeneration> {
    const previous = this.#current;
    const next = await new GenerationAssembly(this.#services, this, request).run();
    this.#current = next;
    try {
      assertAuthenticated(this.#services, request.scope);
      next.authority.configureUsageQuotas();
      this.armLeaseTimer();
      return next;
    } catch (error) {
      // The member left while the engine was starting.
      await this.deactivate().catch(() => undefined);
      throw error;
    } finally {
      await previous?.close();
    }
  }

  /** While renewals fail, the timer keeps firing at its shortest delay. */
  armLeaseTimer(): void {
    this.#cancelLeaseTimer?.();
    if (!this.#current || this.#services.lifetime.aborted) return;
    const delay = Math.max(MIN_LEASE_TIMER_MS, this.#current.renewalDueIn);
    this.#cancelLeaseTimer = this.#services.scheduler.schedule(delay, () => {
      const rearm = () => this.armLeaseTimer();
      this.#onLeaseDue().then(rearm, rearm);
    });
  }

  /** Withdraws the generation and stops the engine. */
  async deactivate(): Promise<void> {
    const { browser, quotas, runtime } = this.#services;
    quotas.clear();
    void browser.reset();
    if (!this.#current && runtime.snapshot.phase === 'unconfigured') return;
    const former = this.#forget();
    try {
      await runtime.deactivate(deadlineSignal(DEACTIVATION_DEADLINE_MS));
    } finally {
      await former?.close();
    }
  }

  /** Withdraws a generation whose engine is gone already. */
  async withdraw(): Promise<void> {
    await this.#forget()?.close();
  }

  #forget(): GovernedGeneration | undefined {
    const former = this.#current;
    this.#current = undefined;
    this.#cancelLeaseTimer?.();
    this.#services.productTools.resolver.replace(null);
    if (former) this.#services.catalog.invalidate(former.scope);
    return former;
  }
}
