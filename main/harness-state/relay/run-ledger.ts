import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessSessionState } from '../../contracts/harness/sessions.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { PendingOperations } from '../../support/pending-operations.ts';

interface Run {
  readonly finish: () => void;
  state: HarnessSessionState;
}

const isParked = ({ state }: Run) => state === 'awaiting_question' || state === 'awaiting_approval';

/** Knows which chats of the running engine are at work, so that nobody replaces it or quits under them. */
export class RunLedger {
  readonly idle = new ListenerSet<void>();
  readonly #work: PendingOperations;
  readonly #runs = new Map<string, Run>();
  /** Requests that may start a run which no event has told of yet. */
  #requestCount = 0;
  #isClosing = false;

  constructor(work: PendingOperations) {
    this.#work = work;
  }

  get runCount(): number {
    return this.#runs.size;
  }

  get requestCount(): number {
    return this.#requestCount;
  }

  /**
   * Whether a change of engine would cut work off. The next engine takes the answer to an open question,
   * but an approval is held by the running one alone. A send that is being admitted does not count itself.
   */
  hasActiveWork(admittingPrompt: boolean): boolean {
    const hasRun = this.#runs.values().some(({ state }) => state !== 'awaiting_question');
    return hasRun || this.#requestCount > (admittingPrompt ? 1 : 0);
  }

  hasRunningWork(): boolean {
    return this.#requestCount > 0 || this.#runs.values().some((run) => !isParked(run));
  }

  async during<Value>(request: () => Promise<Value>): Promise<Value> {
    this.#requestCount += 1;
    try {
      return await request();
    } finally {
      this.#requestCount -= 1;
    }
  }

  observe(event: HarnessEvent): void {
    if (event.kind === 'session.upserted') this.#update(event.session.id, event.session.state);
    else if (event.kind === 'execution.finished' || event.kind === 'session.deleted') {
      this.#end(event.sessionId);
      this.#noticeIdle();
    }
  }

  /** From now on a run that waits for the member holds up nothing. */
  close(): void {
    this.#isClosing = true;
    for (const [sessionId, run] of this.#runs) if (isParked(run)) this.#end(sessionId);
  }

  clear(): void {
    for (const sessionId of this.#runs.keys()) this.#end(sessionId);
  }

  /** A settled state ends no run: only "execution.finished" says that everything about it has been told. */
  #update(sessionId: string, state: HarnessSessionState): void {
    if (!this.#runs.has(sessionId) && state !== 'idle' && state !== 'failed') {
      const { promise, resolve: finish } = Promise.withResolvers<void>();
      void this.#work.track(promise);
      this.#runs.set(sessionId, { finish, state: 'running' });
    }
    const run = this.#runs.get(sessionId);
    if (!run) return;
    const hasAsked = state === 'awaiting_question' && run.state !== state;
    run.state = state;
    if (this.#isClosing) this.close();
    else if (hasAsked) this.#noticeIdle();
  }

  #end(sessionId: string): void {
    this.#runs.get(sessionId)?.finish();
    this.#runs.delete(sessionId);
  }

  #noticeIdle(): void {
    if (!this.hasActiveWork(false)) this.idle.notify();
  }
}
