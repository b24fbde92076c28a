import type { ToolApprovalWaitResult } from '../../contracts/agents/approval-requests.ts';
import type { BrowserState } from '../../contracts/ipc/browser.ts';

/** What the member does by hand: one operation at a time, each ending the one before. */
export interface ManualOperation {
  /** Before the first of operations that overlap. */
  readonly modeBefore: BrowserState['mode'];
  readonly controller: AbortController;
}

/** Who controls one chat's browser, and what the member has allowed in its current run. */
export class BrowserTask {
  /** The prompt of the run that holds the grants. */
  run: string | null = null;
  mode: BrowserState['mode'] = 'idle';
  granted = false;
  sessionGranted = false;
  /** The agent took control in this run without a question, as it may for previews. */
  local = false;
  denied = false;
  /** A change of control waits for running operations to end. */
  handingOff = false;
  lastAgentTabId: string | null = null;
  manual: ManualOperation | null = null;
  /** The run's one access request, shared by all its calls. It gives null when it was withdrawn unanswered. */
  approval: Promise<ToolApprovalWaitResult | null> | null = null;
  controller = new AbortController();
  #resume: PromiseWithResolvers<void> | null = null;
  #tail: Promise<unknown> = Promise.resolve();

  /** Resolves when every queued operation has ended, however it did. */
  get settled(): Promise<unknown> {
    return this.#tail;
  }

  enqueue<Value>(operation: () => Promise<Value>): Promise<Value> {
    const result = this.#tail.then(operation);
    this.#tail = result.catch(() => undefined);
    return result;
  }

  controlReturned(): Promise<void> {
    this.#resume ??= Promise.withResolvers();
    return this.#resume.promise;
  }

  /** Releases the agent's calls that wait for control. */
  handBack(mode: 'agent' | 'idle'): void {
    this.mode = mode;
    this.#resume?.resolve();
    this.#resume = null;
  }

  /** Cancels the agent's work, fails its waiting calls with this message, and takes back the run's access. */
  revoke(message: string): void {
    this.controller.abort();
    this.#resume?.reject(new Error(message));
    this.#resume = null;
    this.granted = false;
    this.local = false;
    this.approval = null;
    this.lastAgentTabId = null;
  }

  renewController(): void {
    this.controller = new AbortController();
  }
}
