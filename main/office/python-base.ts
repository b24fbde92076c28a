/*
 * Prepares the shared Python environment in a folder named after the runtime, and lets callers
 * wait for it. Calls for the same folder share one run; a failed run is forgotten, but its error
 * is repeated for a while before another attempt. The first success starts one cleanup of old
 * environments in the background. A single abort controller spans all of this, and stopping aborts
 * it and then waits a limited time for the work to end.
 */
import path from 'node:path';
import { monotonicClock, type Clock } from '../support/clock.ts';
import type { Scheduler } from '../support/deadline.ts';
import { once } from '../support/once.ts';
import { raceSignal, settlesWithin } from '../support/wait.ts';
import type { BaseRequest, BaseResult } from './python/office-base.ts';
import { folderKey, REAL_SYSTEM, shortKey, type PackagedPython, type PythonSystem } from './python/paths.ts';
import { PREPARATION_RETRY_AFTER_MS } from './python/preparations.ts';

/**
 * Part of each folder's key, so changing it gives every base a new folder.
 */
const LAYOUT = 'app-office-base-v1';
/** A step's grace period, its forced end, and a little more. */
const PYTHON_BASE_STOP_DEADLINE_MS = 15_000;

export interface PythonBaseEvent {
  readonly code:
    | `python-base-${'ready' | 'failed' | 'stopped' | 'stop-expired'}`
    | 'python-cleanup'
    | 'python-cleanup-failed';
  readonly attributes: Readonly<Record<string, string | number>>;
  readonly error?: unknown;
}

interface AppPythonBaseOptions {
  readonly root: string;
  /** The engines' runtime root. Without it nothing is cleaned up. */
  readonly engines?: string;
  readonly onDiagnostic?: (event: PythonBaseEvent) => void;
  readonly system?: PythonSystem;
  readonly build?: (request: BaseRequest) => Promise<BaseResult>;
  readonly now?: Clock;
  readonly scheduler?: Scheduler;
}

/** The one environment with the Office packages that all accounts of this computer share. */
export class AppPythonBase {
  readonly root: string;
  readonly #options: AppPythonBaseOptions;
  readonly #system: PythonSystem;
  readonly #now: Clock;
  /** Those that are running or have succeeded, by folder. */
  readonly #runs = new Map<string, Promise<void>>();
  /**
   * The last failure by folder. A later success removes it.
   */
  readonly #failures = new Map<string, { readonly at: number; readonly error: unknown }>();
  readonly #lifetime = new AbortController();
  #cleanup: Promise<void> | undefined;
  /**
   * Goes from true to false once and is not set back, so one engine without the base is enough to
   * settle it.
   */
  #enginesUseAppBase = true;

  constructor(options: AppPythonBaseOptions) {
    if (!path.isAbsolute(options.root)) throw new Error('The Python base root must be absolute');
    if (options.engines !== undefined && !path.isAbsolute(options.engines))
      throw new Error("The engines' runtime root must be absolute");
    this.root = options.root;
    this.#options = options;
    this.#system = options.system ?? REAL_SYSTEM;
    this.#now = options.now ?? monotonicClock;
  }

  folderName({ identity, python }: PackagedPython): string {
    // On Windows each version of the application lies in another folder, so the key holds no path.
    return this.#system === 'win32'
      ? shortKey(folderKey(identity, LAYOUT))
      : folderKey(identity, python, LAYOUT);
  }

  start(runtime: PackagedPython): void {
    // The caller doesn't wait, so the rejection is swallowed here. A failed build is still
    // reported and remembered by `#run`.
    this.ready(runtime).catch(() => undefined);
  }

  /** An engine is about to run without this base, so the cleanup must leave the accounts' own. */
  keepAccountBases(): void {
    this.#enginesUseAppBase = false;
  }

  /** The signal ends the wait, not the work. */
  async ready(runtime: PackagedPython, signal?: AbortSignal): Promise<void> {
    // After `stop` no new run can begin; the caller gets the abort reason instead.
    this.#lifetime.signal.throwIfAborted();
    const folder = path.join(this.root, this.folderName(runtime));
    let run = this.#runs.get(folder);
    // Nothing is awaited between this lookup and the `set` below, so two callers at the same
    // moment cannot both start a build in one folder.
    if (!run) {
      const failure = this.#failures.get(folder);
      // Within the retry interval the stored error is thrown again without a new build, so
      // frequent callers don't repeat a costly failure.
      if (failure && this.#now() - failure.at < PREPARATION_RETRY_AFTER_MS) throw failure.error;
      run = this.#run(runtime, folder);
      this.#runs.set(folder, run);
    }
    await raceSignal(run, signal);
  }

  /** Ends all work for good. Never rejects. */
  readonly stop = once(async (): Promise<void> => {
    const elapsed = this.#stopwatch();
    this.#lifetime.abort(new DOMException("The app's Python base was stopped.", 'AbortError'));
    // The abort comes first, so neither a run nor a cleanup can be added after this list is made.
    // If no cleanup was started, its `undefined` simply counts as settled.
    const work = Promise.allSettled([...this.#runs.values(), this.#cleanup]);
    if (await settlesWithin(work, PYTHON_BASE_STOP_DEADLINE_MS, this.#options.scheduler)) return;
    this.#report({ code: 'python-base-stop-expired', attributes: elapsed() });
  });

  async #run(runtime: PackagedPython, directory: string): Promise<void> {
    const elapsed = this.#stopwatch();
    const { signal } = this.#lifetime;
    const { python, bin: uvBin, office } = runtime;
    const { build = buildBase, engines } = this.#options;
    const cache = path.join(this.root, 'cache');
    try {
      const result = await build({ system: this.#system, python, uvBin, office, directory, cache, signal });
      this.#failures.delete(directory);
      this.#report({ code: 'python-base-ready', attributes: { ...elapsed(), ...result } });
    } catch (error) {
      // Only running or successful work stays in the map; left there, this rejection would answer
      // every later call.
      this.#runs.delete(directory);
      // A stop is no failure of the build: it isn't remembered as one, and those who wait receive
      // the abort reason, whatever error the build threw.
      if (signal.aborted) {
        this.#report({ code: 'python-base-stopped', attributes: elapsed() });
        throw signal.reason;
      }
      this.#failures.set(directory, { at: this.#now(), error });
      this.#report({ code: 'python-base-failed', attributes: elapsed(), error });
      throw error;
    }
    // Not awaited, so the base is ready without waiting for the cleanup, but kept so that `stop`
    // can. `??=` prevents a second cleanup when another folder succeeds later.
    if (engines !== undefined && !signal.aborted)
      this.#cleanup ??= this.#cleanUp(runtime, directory, engines);
  }

  async #cleanUp(runtime: PackagedPython, appBase: string, enginesRoot: string): Promise<void> {
    const elapsed = this.#stopwatch();
    try {
      const { pruneStalePythonEnvironments, pythonCleanupAttributes } = await import('./python/pruning.ts');
      const report = await pruneStalePythonEnvironments({
        runtime,
        system: this.#system,
        appBase,
        enginesRoot,
        // These are functions, not values, so a run that begins or a call of `keepAccountBases`
        // during the cleanup still counts when it asks.
        isBusy: (base) => this.#runs.has(base),
        enginesUseAppBase: () => this.#enginesUseAppBase,
        signal: this.#lifetime.signal,
      });
      this.#report({
        code: 'python-cleanup',
        attributes: pythonCleanupAttributes(report, elapsed().durationMs),
      });
    } catch (error) {
      this.#report({ code: 'python-cleanup-failed', attributes: elapsed(), error });
    }
  }

  #stopwatch() {
    const startedAt = this.#now();
    return () => ({ durationMs: Math.round(this.#now() - startedAt) });
  }

  #report(event: PythonBaseEvent): void {
    this.#options.onDiagnostic?.(event);
  }
}

/**
 * The module that builds is loaded at the first build, not together with this one.
 */
async function buildBase(request: BaseRequest): Promise<BaseResult> {
  return (await import('./python/office-base.ts')).prepareOfficeBase(request);
}
