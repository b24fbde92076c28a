/*
 * Holds the phase of the desktop as a frozen snapshot that changes only along a fixed table of
 * moves. The state machine checks a move, numbers it and tells the listeners; the coordinator
 * gives the moves names and owns the abort signal. Steps of the start throw when they come out of
 * order. Failing and stopping look at the phase first and drop the errors of listeners, so they
 * can be called at any point.
 */
import type { StartupPhase, StartupSnapshot } from '../../contracts/desktop/startup.ts';
import { systemClock, timestamp, type Clock } from '../../support/clock.ts';

/**
 * The phases that may follow each one. A start without a window goes from `shell-ready` straight
 * to `ready`, but once a window is created its page must load first. Only `ready` and `degraded`
 * can alternate, and nothing follows `stopped`.
 */
const NEXT_PHASES: Readonly<Record<StartupPhase, readonly StartupPhase[]>> = {
  booting: ['shell-ready', 'failed', 'stopping'],
  'shell-ready': ['window-created', 'ready', 'failed', 'stopping'],
  'window-created': ['renderer-loaded', 'failed', 'stopping'],
  'renderer-loaded': ['ready', 'degraded', 'failed', 'stopping'],
  ready: ['degraded', 'failed', 'stopping'],
  degraded: ['ready', 'failed', 'stopping'],
  failed: ['stopping'],
  stopping: ['stopped'],
  stopped: [],
};

type StartupListener = (snapshot: StartupSnapshot) => void;

class InvalidStartupTransitionError extends Error {
  override readonly name = 'InvalidStartupTransitionError';

  constructor(from: StartupPhase, to: StartupPhase) {
    super(`Invalid desktop startup transition from ${from} to ${to}`);
  }
}

export class StartupStateMachine {
  readonly #clock: Clock;
  readonly #listeners = new Set<StartupListener>();
  #snapshot: StartupSnapshot;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
    // Needs the clock to be set already, since `#enter` reads it.
    this.#snapshot = this.#enter('booting', 0);
  }

  get snapshot(): StartupSnapshot {
    return this.#snapshot;
  }

  transition(phase: StartupPhase, reasonCode?: string): StartupSnapshot {
    const { phase: current, sequence } = this.#snapshot;
    // Checked before anything changes, so a refused move leaves the snapshot alone and is not
    // announced. No phase follows itself: `ready` to `ready` throws.
    if (!NEXT_PHASES[current].includes(phase)) throw new InvalidStartupTransitionError(current, phase);
    this.#snapshot = this.#enter(phase, sequence + 1, reasonCode);
    const failures: unknown[] = [];
    // Goes through a copy, so a listener that subscribes or leaves during the round does not
    // change who hears of this move.
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener(this.#snapshot);
      } catch (error) {
        failures.push(error);
      }
    }
    // Thrown only after all were told, and only the first failure. The move itself stays made.
    if (failures.length > 0) throw failures[0];
    return this.#snapshot;
  }

  subscribe(listener: StartupListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #enter(phase: StartupPhase, sequence: number, reasonCode?: string): StartupSnapshot {
    // A move without a reason has no `reasonCode` key at all, so the reason of an earlier phase
    // does not linger.
    return Object.freeze({
      schemaVersion: 1,
      phase,
      sequence,
      enteredAt: timestamp(this.#clock),
      ...(reasonCode === undefined ? {} : { reasonCode }),
    });
  }
}

/** One named operation for each step in the life of the desktop, and the signal that ends every long start-up step. */
export class DesktopStartupCoordinator {
  readonly #machine: StartupStateMachine;
  readonly #abort = new AbortController();

  constructor(machine: StartupStateMachine = new StartupStateMachine()) {
    this.#machine = machine;
  }

  get snapshot(): StartupSnapshot {
    return this.#machine.snapshot;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  subscribe(listener: StartupListener): () => void {
    return this.#machine.subscribe(listener);
  }

  markShellReady(): void {
    this.#machine.transition('shell-ready');
  }

  markWindowCreated(): void {
    this.#machine.transition('window-created');
  }

  markRendererLoaded(): void {
    this.#machine.transition('renderer-loaded');
  }

  markReady(): void {
    this.#machine.transition('ready');
  }

  markDegraded(reasonCode: string): void {
    this.#machine.transition('degraded', reasonCode);
  }

  fail(reasonCode: string): void {
    if (!this.#isAt('failed', 'stopping', 'stopped')) this.#transitionUnderFire('failed', reasonCode);
  }

  beginShutdown(reasonCode: string): void {
    // Aborts before the phase changes, so whoever hears of `stopping` finds the signal aborted
    // already.
    this.#abort.abort(reasonCode);
    if (!this.#isAt('stopping', 'stopped')) this.#transitionUnderFire('stopping', reasonCode);
  }

  completeShutdown(): void {
    // Does nothing unless `beginShutdown` came first, as `stopped` can only follow `stopping`.
    if (this.#isAt('stopping')) this.#transitionUnderFire('stopped');
  }

  #isAt(...phases: readonly StartupPhase[]): boolean {
    return phases.includes(this.#machine.snapshot.phase);
  }

  /** A listener that fails here would otherwise keep the process from ever ending. */
  #transitionUnderFire(phase: StartupPhase, reasonCode?: string): void {
    try {
      this.#machine.transition(phase, reasonCode);
    } catch {
      // The phase has changed and every listener was told; only their own failure is dropped.
    }
  }
}
