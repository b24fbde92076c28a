import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { PowerPort } from '../../../platform/ports.ts';
import type { Clock } from '../../support/clock.ts';

type PresenceChange = 'suspend' | 'resume';

/**
 * Whether somebody is at the computer after it slept. Computers also wake by themselves, and agents shall not work then:
 * only input after the wake or an unlocked screen brings the member back.
 */
export class PowerMonitorPresence {
  readonly #power: Pick<PowerPort, 'idleSeconds'>;
  readonly #now: Clock;
  readonly #listeners = new ListenerSet<PresenceChange>();
  readonly #removals: readonly (() => void)[];
  #suspended = false;
  #resumedAt: number | null = null;

  constructor(power: Pick<PowerPort, 'on' | 'idleSeconds'>, now: Clock = Date.now) {
    this.#power = power;
    this.#now = now;
    this.#removals = [
      power.on('suspend', () => this.#change('suspend', true, null)),
      power.on('resume', () =>
        this.#change('resume', this.#suspended, this.#suspended ? (this.#resumedAt ?? now()) : null),
      ),
      power.on('unlock-screen', () => this.#change('resume', false, null)),
    ];
  }

  present(): boolean {
    if (!this.#suspended) return true;
    if (this.#resumedAt === null) return false;
    const awakeSeconds = (this.#now() - this.#resumedAt) / 1000;
    // The idle time is told in whole seconds.
    if (this.#power.idleSeconds() + 1 > awakeSeconds) return false;
    this.#suspended = false;
    this.#resumedAt = null;
    return true;
  }

  subscribe(listener: (change: PresenceChange) => void): () => void {
    return this.#listeners.add(listener);
  }

  dispose(): void {
    for (const remove of this.#removals) remove();
    this.#listeners.clear();
  }

  #change(change: PresenceChange, suspended: boolean, resumedAt: number | null): void {
    this.#suspended = suspended;
    this.#resumedAt = resumedAt;
    this.#listeners.notify(change);
  }
}
