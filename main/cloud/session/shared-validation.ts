import type { SessionCore } from './core.ts';
import { DesktopSessionControllerError } from './session-errors.ts';
import type { DesktopSessionResult } from './snapshot.ts';
import { restoreSession } from './validation.ts';
import { awaitSessionOperation, waitForSessionRetry } from './waiting.ts';

const FIRST_ATTEMPT_MS = 10_000;

/** One run that several callers wait for. It is aborted when the last of them has given up. */
class SharedRun<Value> {
  readonly #abort = new AbortController();
  readonly #result: Promise<Value>;
  #waiting = 0;
  #settled = false;

  constructor(run: (signal: AbortSignal) => Promise<Value>) {
    const settle = () => {
      this.#settled = true;
    };
    this.#result = run(this.#abort.signal);
    this.#result.then(settle, settle);
  }

  get running(): boolean {
    return !this.#settled && !this.#abort.signal.aborted;
  }

  async join(signal: AbortSignal | undefined): Promise<Value> {
    this.#waiting += 1;
    try {
      return await awaitSessionOperation(this.#result, signal);
    } finally {
      this.#waiting -= 1;
      if (this.#waiting === 0) this.abort();
    }
  }

  abort(): void {
    this.#abort.abort();
  }
}

/** The one validation that all share who need a confirmed session. */
export class SharedValidation {
  readonly #core: SessionCore;
  #run: SharedRun<DesktopSessionResult> | null = null;
  /** Ends the pause after a failure. */
  #wake = new AbortController();
  #epoch = 0;
  #closed = false;

  constructor(core: SessionCore) {
    this.#core = core;
  }

  /** Another number means that whoever waits for a token may by now be waiting for another member's. */
  get epoch(): number {
    return this.#epoch;
  }

  get closed(): boolean {
    return this.#closed;
  }

  async request(signal?: AbortSignal): Promise<DesktopSessionResult> {
    signal?.throwIfAborted();
    if (this.#closed) throw new DesktopSessionControllerError('cloud_unavailable');
    if (!this.#run?.running) this.#run = new SharedRun((abort) => this.#validate(abort));
    return this.#run.join(signal);
  }

  /** The member asks to try again, so nothing waits any longer for the next validation. */
  hurry(): void {
    this.#core.backoff.reset();
    this.#wake.abort();
  }

  /** Makes way for an operation that the member asked for. True when a validation was ended by it. */
  cancel(): boolean {
    this.#epoch += 1;
    const interrupted = this.#run?.running === true;
    this.#run?.abort();
    return interrupted;
  }

  close(): void {
    this.#closed = true;
    this.#core.exchange.abort();
    this.cancel();
  }

  #validate(abort: AbortSignal): Promise<DesktopSessionResult> {
    const core = this.#core;
    return core.exclusive(async () => {
      this.#wake = new AbortController();
      await waitForSessionRetry(core.scheduler, core.backoff.remaining(core.now()), abort, this.#wake.signal);
      // A single lost answer is soon asked for again, and a slow line then gets its time.
      const limit = core.backoff.hasFailed ? undefined : FIRST_ATTEMPT_MS;
      return core.result(await restoreSession(core, core.deadline(abort, limit)));
    });
  }
}
