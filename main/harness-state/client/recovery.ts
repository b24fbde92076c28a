/*
 * Brings a lost engine connection back by probing first, then reconciling the runtime, and
 * restarting the engine last. Requests from the outside and the controller's own retries go
 * through `request`, which joins or queues them, so two recoveries do not overlap. Status changes
 * of the runtime plan the retries, with pauses that grow while the engine keeps failing. One abort
 * signal spans the controller's life and stops waiting and further steps on dispose.
 */
import type { HarnessRuntimeSnapshot } from '../../contracts/ipc/harness-runtime.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { monotonicClock, type Clock } from '../../support/clock.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { backoffDelay, sleep } from '../../support/wait.ts';

/**
 * One probe makes up to three tries and waits 350 ms in all before it gives up.
 */
const PROBE_RETRY_DELAYS_MS = [0, 100, 250];
const ENGINE_RESTART_MIN_INTERVAL_MS = 120_000;
const FIRST_RETRY_PAUSE_MS = 5000;
/** An engine that ran for longer than this had recovered, and the pauses begin anew. */
const MAX_RETRY_PAUSE_MS = 15 * 60_000;

type Trigger = 'manual' | 'automatic' | 'focus' | 'resume';
type Operation = 'probe-connection' | 'reconcile' | 'probe-engine' | 'restart-engine';
type Outcome = 'already-connected' | 'runtime-reconciled' | 'engine-restarted';

interface RecoveryOptions {
  readonly runtime: {
    readonly snapshot: Pick<HarnessRuntimeSnapshot, 'phase' | 'executionPhase'>;
    subscribeStatus(listener: () => void): () => void;
  };
  readonly coordinator: { reconcile(): Promise<unknown>; restart(): Promise<unknown> };
  /** Whether the engine process answers its health check. */
  readonly isEngineReachable: (signal: AbortSignal) => Promise<boolean>;
  /** Rejects unless the harness connection is usable. */
  readonly probe: (signal: AbortSignal) => Promise<void>;
  readonly report: (step: {
    readonly trigger: Trigger;
    readonly stage: Outcome | 'requested' | 'failed';
    readonly operation?: Operation;
  }) => void;
  readonly wait?: (delayMs: number, signal: AbortSignal) => Promise<void>;
  readonly now?: Clock;
  readonly scheduler?: Scheduler;
}

/** Restores the connection to the engine with the mildest step that works. One recovery runs at a time. */
export class DesktopHarnessRecoveryController {
  readonly #options: RecoveryOptions;
  readonly #lifetime = new AbortController();
  readonly #recovered = new ListenerSet<void>();
  /**
   * The latest recovery asked for, which may still be waiting for an earlier one to end.
   */
  #running: { readonly isManual: boolean; readonly done: Promise<void> } | null = null;
  /** The window may show a failure, so the next success is announced whatever it finds. */
  #hasFailed = false;
  /**
   * Minus infinity lets the first restart through, whatever the clock reads.
   */
  #lastRestartAt = -Infinity;
  readonly #stopFollowing: () => void;
  #cancelRetry: (() => void) | undefined;
  #failures = 0;
  #readySince: number | null = null;

  constructor(options: RecoveryOptions) {
    this.#options = options;
    this.#stopFollowing = options.runtime.subscribeStatus(() => this.#followEngine());
  }

  /** For work that cannot wait for the next try. An engine that is on its way is left alone. */
  bringBackEngine(): void {
    if (this.#options.runtime.snapshot.phase === 'degraded') void this.#recoverQuietly();
  }

  async request(trigger: Trigger): Promise<void> {
    this.#lifetime.signal.throwIfAborted();
    const running = this.#running;
    const isManual = trigger === 'manual';
    // A manual recovery does all that another trigger would, so anyone may join it. A manual
    // request does not join an automatic one but queues behind it.
    if (running && (running.isManual || !isManual)) return running.done;
    const done = this.#runAfter(running?.done, trigger).finally(() => {
      // When a manual request has queued behind this recovery, the field already holds that one
      // and must stay. Comparing the kind is enough, since at most one of each kind is pending.
      if (this.#running?.isManual === isManual) this.#running = null;
    });
    this.#running = { isManual, done };
    return done;
  }

  subscribeRecovered(listener: () => void): () => void {
    return this.#recovered.add(listener);
  }

  reportConnectionFailure(): void {
    // Set before the recovery starts, so its success is announced even if the first probe finds
    // nothing wrong.
    this.#hasFailed = true;
    void this.#recoverQuietly();
  }

  dispose(): void {
    this.#stopFollowing();
    this.#cancelRetry?.();
    this.#lifetime.abort(new Error('Harness recovery controller is closed'));
    this.#recovered.clear();
  }

  /** With nobody there to ask for it, an engine that has failed is tried again and again. */
  #followEngine(): void {
    const { runtime, now = monotonicClock, scheduler = systemScheduler } = this.#options;
    const { phase } = runtime.snapshot;
    if (phase === 'ready') {
      // Repeated `ready` statuses keep the first time, so the whole ready span is measured.
      this.#readySince ??= now();
      this.#cancelRetry?.();
      this.#cancelRetry = undefined;
    }
    // While a try is planned, further `degraded` statuses neither add to the failures nor move the
    // try.
    if (phase !== 'degraded' || this.#cancelRetry || this.#lifetime.signal.aborted) return;
    const hadRecovered = this.#readySince !== null && now() - this.#readySince > MAX_RETRY_PAUSE_MS;
    this.#failures = hadRecovered ? 1 : this.#failures + 1;
    this.#readySince = null;
    // The pauses run 5, 10, 20 seconds and so on, and stay at 900 once they reach it.
    const pause = backoffDelay(this.#failures, FIRST_RETRY_PAUSE_MS, MAX_RETRY_PAUSE_MS);
    this.#cancelRetry = scheduler.schedule(pause, () => {
      // Cleared before the recovery, or `#followEngine` would take the try for still planned and
      // the chain would end after one failure.
      this.#cancelRetry = undefined;
      void this.#recoverQuietly().then(() => this.#followEngine());
    });
  }

  /** A failure is recorded, and the next try planned. */
  #recoverQuietly(): Promise<void> {
    return this.request('automatic').catch(() => undefined);
  }

  /** A click also focuses the window, and the recovery which that begins does less than the member asks for. */
  async #runAfter(earlier: Promise<void> | undefined, trigger: Trigger): Promise<void> {
    // The earlier recovery may have failed. That was told to its own callers and must not stop
    // this one.
    await earlier?.catch(() => undefined);
    this.#lifetime.signal.throwIfAborted();
    await this.#run(trigger);
  }

  async #run(trigger: Trigger): Promise<void> {
    const { report } = this.#options;
    // Kept outside the `try`, so a failure can be reported with the operation it happened in.
    const progress: { operation: Operation } = { operation: 'probe-connection' };
    report({ trigger, stage: 'requested' });
    try {
      const stage = await this.#recover(trigger, async (operation, work) => {
        progress.operation = operation;
        const value = await work();
        // Work that does not heed the signal may finish after dispose. This check keeps the next
        // step from starting.
        this.#lifetime.signal.throwIfAborted();
        return value;
      });
      report({ trigger, stage });
      if (trigger === 'manual' || stage !== 'already-connected' || this.#hasFailed) this.#recovered.notify();
      this.#hasFailed = false;
    } catch (error) {
      this.#hasFailed = true;
      report({ trigger, stage: 'failed', ...progress });
      throw error;
    }
  }

  async #recover(
    trigger: Trigger,
    step: <Value>(operation: Operation, work: () => Promise<Value>) => Promise<Value>,
  ): Promise<Outcome> {
    const { runtime, coordinator, isEngineReachable, now = monotonicClock } = this.#options;
    const isManual = trigger === 'manual';
    const isConnected = () => step('probe-connection', () => this.#probe());
    // A function, because the phase can change during the probes and is read again after them. The
    // execution phase counts for manual requests alone, and a missing one counts as ready.
    const needsSetup = () => {
      const { phase, executionPhase = 'ready' } = runtime.snapshot;
      return phase !== 'ready' || (isManual && executionPhase !== 'ready');
    };
    if (!needsSetup() && (await isConnected())) return 'already-connected';
    if (needsSetup()) {
      await step('reconcile', () => coordinator.reconcile());
      if (await isConnected()) return 'runtime-reconciled';
    }
    const isReachable = await step('probe-engine', () => isEngineReachable(this.#lifetime.signal));
    const mayRestart = isManual || now() - this.#lastRestartAt >= ENGINE_RESTART_MIN_INTERVAL_MS;
    // Three conditions guard the restart: the health check failed, the runtime still believes the
    // engine is ready, and the interval is over or the request is manual.
    if (!isReachable && runtime.snapshot.phase === 'ready' && mayRestart) {
      // Noted before the restart, so one that fails also uses up the interval.
      this.#lastRestartAt = now();
      await step('restart-engine', () => coordinator.restart());
      if (await step('probe-engine', () => this.#probe())) return 'engine-restarted';
    }
    throw new Error(
      isReachable
        ? 'The SDK connection is unavailable but the engine is healthy'
        : 'The private harness connection is unavailable',
    );
  }

  async #probe(): Promise<boolean> {
    const { probe, wait = sleep } = this.#options;
    const { signal } = this.#lifetime;
    for (const delay of PROBE_RETRY_DELAYS_MS) {
      if (delay > 0) await wait(delay, signal);
      try {
        await probe(signal);
        return true;
      } catch {
        // A failed try leads to the next one, except after dispose, when the abort reason is
        // thrown instead.
        signal.throwIfAborted();
      }
    }
    return false;
  }
}
