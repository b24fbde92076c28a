/*
 * Holds the current phase as a frozen snapshot and replaces it whole on each accepted transition,
 * then notifies the listeners. The sequence starts at 0 and grows by one with each change, so
 * snapshots can be put in order.
 */
import type { HarnessRuntimeSnapshot } from '../../contracts/ipc/harness-runtime.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { timestamp, type Clock } from '../../support/clock.ts';

type Phase = HarnessRuntimeSnapshot['phase'];

/** The engine's phase as everybody sees it. */
export class EngineStatus {
  readonly #now: Clock | undefined;
  readonly #listeners = new ListenerSet<HarnessRuntimeSnapshot>();
  #snapshot: HarnessRuntimeSnapshot;
  /** Whether the last successful activation was one without tools and models. */
  localOnly = false;

  constructor(now: Clock | undefined) {
    this.#now = now;
    this.#snapshot = Object.freeze({
      schemaVersion: 1,
      phase: 'unconfigured',
      sequence: 0,
      enteredAt: timestamp(now),
    });
  }

  get snapshot(): HarnessRuntimeSnapshot {
    return this.#snapshot;
  }

  isAt(...phases: readonly Phase[]): boolean {
    return phases.includes(this.#snapshot.phase);
  }

  subscribe(listener: Listener<HarnessRuntimeSnapshot>): () => void {
    const unsubscribe = this.#listeners.add(listener);
    listener(this.#snapshot);
    return unsubscribe;
  }

  transition(phase: Phase, reasonCode?: string): void {
    const current = this.#snapshot;
    // 'stopped' is final, and 'stopping' leads only there, so late reports from a cancelled start
    // cannot revive the status.
    if (current.phase === 'stopped' || (current.phase === 'stopping' && phase !== 'stopped')) return;
    // The same phase with another reason is still a change: 'ready' without a reason to 'ready'
    // with one goes through and notifies.
    if (current.phase === phase && current.reasonCode === reasonCode) return;
    this.#snapshot = Object.freeze({
      schemaVersion: 1,
      phase,
      executionPhase: this.#executionPhase(phase, reasonCode),
      sequence: current.sequence + 1,
      enteredAt: timestamp(this.#now),
      ...(reasonCode !== undefined && { reasonCode }),
    });
    this.#listeners.notify(this.#snapshot);
  }

  /** Agents work only on a governed engine; a local one is a step on the way to it. */
  #executionPhase(phase: Phase, reasonCode: string | undefined): 'starting' | 'ready' | 'unavailable' {
    if (phase === 'unconfigured' || phase === 'starting') return 'starting';
    if (phase !== 'ready') return 'unavailable';
    if (!this.localOnly) return 'ready';
    // A ready local engine reads as 'starting' while a governed one may still follow, and as
    // 'unavailable' once a reason is recorded.
    return reasonCode === undefined ? 'starting' : 'unavailable';
  }
}
