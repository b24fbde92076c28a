/*
 * Carries one browser operation of an agent from request to result. `perform` brings the task into
 * the current run, waits while the member drives, and passes on to `#underControl`, which settles
 * consent and then queues `#operate`. Calls look up their task by root session, and mode, grant,
 * refusal and the open question are kept there rather than in the call. Because the run or the
 * control can change during an await, `#operate` checks both before it uses the driver and again
 * before it hands out the result.
 */
import type { ToolApprovalWaitResult } from '../../contracts/agents/approval-requests.ts';
import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isAskedByAnotherChat } from '../../contracts/harness/internal-agents.ts';
import { fieldsOf, itemsOf } from '../../contracts/values/records.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import { SUPERSEDED } from './failures.ts';
import type { BrowserAuthority, BrowserDriver, RunContext } from './ports.ts';
import type { BrowserTask } from './task.ts';

export interface BrowserRequest {
  readonly sessionId: string;
  readonly callId: string;
  readonly operation: BrowserOperation;
}

/** As much of the service as a call needs. */
interface BrowserTasks {
  readonly authority: BrowserAuthority;
  readonly driver: BrowserDriver | null;
  taskOf(owner: string): BrowserTask;
  ensureDriver(): BrowserDriver;
  checkRun(scope: LocalDataScope, sessionId: string, signal: AbortSignal): Promise<RunContext>;
  publish(owner: string): void;
}

/** One operation of an agent, from the wait for control through the member's consent to the driver. */
export class AgentCall {
  readonly #service: BrowserTasks;
  readonly #scope: LocalDataScope;
  readonly #request: BrowserRequest;
  readonly #owner: string;
  readonly #prompt: string;
  readonly #task: BrowserTask;

  constructor(service: BrowserTasks, scope: LocalDataScope, request: BrowserRequest, run: RunContext) {
    this.#service = service;
    this.#scope = scope;
    this.#request = request;
    this.#owner = run.rootSessionId;
    this.#prompt = run.promptMessageId;
    this.#task = service.taskOf(run.rootSessionId);
  }

  async perform(caller: AbortSignal): Promise<unknown> {
    const task = this.#task;
    if (task.handingOff) throw new CapabilityFailure('cancelled');
    if (task.run !== this.#prompt) this.#beginRun();
    if (task.mode === 'human') {
      await raceSignal(task.controlReturned(), caller).catch((error: unknown) => {
        throw caller.aborted ? new Error('Browser call cancelled.', { cause: error }) : error;
      });
    }
    // Only now: handing back installs a new controller.
    const control = task.controller.signal;
    try {
      return await this.#underControl(anySignal(caller, control));
    } catch (error) {
      // The control signal's own reason decides, whatever error the interrupted step threw. If the
      // caller has aborted as well, that error is passed on as it is.
      const isTakenOver = control.reason === SUPERSEDED && !caller.aborted;
      throw isTakenOver ? new CapabilityFailure('browser_taken_over') : error;
    }
  }

  async #underControl(signal: AbortSignal): Promise<unknown> {
    const task = this.#task;
    // Later calls of the run fail here without a new question while `denied` is set; `#beginRun`
    // clears it.
    if (task.denied) throw new CapabilityFailure('browser_permission_denied');
    if (this.#isPaused()) throw new Error('Browser access is paused or stopped. Ask the user to continue.');
    if (!task.granted && this.#needsConsent()) await this.#obtainConsent(signal);
    else if (task.mode === 'idle') task.local = true;
    if (task.mode === 'idle') {
      this.#service.ensureDriver();
      task.mode = 'agent';
      this.#service.publish(this.#owner);
    }
    // Consent is settled before queueing, so a call that waits for an answer does not hold a place
    // in the queue.
    return task.enqueue(() => this.#operate(signal));
  }

  /**
   * Must finish before `perform` reads the controller, or the call would listen to the signal of
   * the run before. A driver that exists is told to stop, but none is created for it.
   */
  #beginRun(): void {
    const task = this.#task;
    task.revoke('Browser run changed.');
    task.renewController();
    task.denied = false;
    task.run = this.#prompt;
    task.mode = 'idle';
    this.#service.driver?.stop(this.#owner);
  }

  #isPaused(): boolean {
    return this.#task.mode === 'human' || this.#task.mode === 'stopped';
  }

  /** Previews of the workspace reach no web site, so the agent uses them without asking. */
  #needsConsent(): boolean {
    const { operation } = this.#request;
    const { driver } = this.#service;
    const isPreview = (tabId: string) => driver?.isPreviewTab(this.#owner, tabId) ?? false;
    switch (operation.kind) {
      case 'preview':
        return false;
      case 'tabs':
        // Goes without a question only in agent mode with every open tab a preview. An empty list
        // of tabs also passes, while a missing driver makes the chain undefined and so asks.
        return this.#task.mode !== 'agent' || !driver?.state(this.#owner).every(({ id }) => isPreview(id));
      case 'open':
      case 'downloads':
      case 'download':
      case 'upload':
        return true;
      default:
        return !isPreview(operation.tabId);
    }
  }

  async #obtainConsent(signal: AbortSignal): Promise<void> {
    const task = this.#task;
    let answer: ToolApprovalWaitResult | null = null;
    // A request that was withdrawn with its call is no refusal: whoever still waits asks anew.
    while (answer === null) {
      signal.throwIfAborted();
      // Calls that arrive while a question is open share it. It carries the signal of the call
      // that asked: if A asks, B joins and A is aborted, the answer becomes null, and B goes round
      // the loop and asks with its own signal.
      const approval = (task.approval ??= this.#ask(signal));
      // Clears the field only if it still holds this question, since another caller may already
      // have put a new one there. The handler is attached before the race below, so the field is
      // cleared by the time this call loops.
      const forget = () => task.approval === approval && (task.approval = null);
      approval.then((given) => given ?? forget(), forget);
      answer = await raceSignal(approval, signal);
    }
    await this.#recheckRun(signal);
    if (!answer.allowed) {
      task.mode = 'stopped';
      task.denied = true;
      this.#service.publish(this.#owner);
      throw new CapabilityFailure('browser_permission_denied');
    }
    // The member may have answered while a page of their own was still loading.
    if (task.mode === 'human') await raceSignal(task.controlReturned(), signal);
    if (this.#isPaused()) throw new Error('Browser access changed.');
    // Consent given to a prompt from another chat sets `granted` but leaves the session-wide grant
    // as it was.
    if (!isAskedByAnotherChat(this.#prompt)) task.sessionGranted = answer.browserSession === true;
    task.granted = true;
  }

  /**
   * Null means the question was withdrawn with its call, whether the abort surfaced as an answer
   * or as an error. Under a session grant the ready-made answer repeats `browserSession: true`, so
   * `#obtainConsent` keeps the grant when it writes it back.
   */
  async #ask(signal: AbortSignal): Promise<ToolApprovalWaitResult | null> {
    if (this.#task.sessionGranted && !isAskedByAnotherChat(this.#prompt))
      return { allowed: true, browserSession: true };
    const { sessionId, callId } = this.#request;
    try {
      const answer = await this.#service.authority.approve(this.#scope, sessionId, callId, signal);
      return signal.aborted ? null : answer;
    } catch (error) {
      if (signal.aborted) return null;
      throw error;
    }
  }

  async #operate(signal: AbortSignal): Promise<unknown> {
    const service = this.#service;
    const task = this.#task;
    const { sessionId, operation } = this.#request;
    const hasControl = () => task.mode === 'agent';
    await this.#recheckRun(signal);
    if (!hasControl()) throw new Error('Browser is under user control.');
    const driver = service.ensureDriver();
    const onTabUsed = (tabId: string) => {
      if (signal.aborted || !hasControl() || task.lastAgentTabId === tabId) return;
      task.lastAgentTabId = tabId;
      service.publish(this.#owner);
    };
    let result: unknown;
    if (operation.kind === 'preview') {
      const source = await service.authority.previewSource(this.#scope, sessionId, operation.path, signal);
      await this.#recheckRun(signal);
      result = await driver.preview(this.#owner, source, signal, onTabUsed);
    } else {
      const answer = await driver.execute(this.#owner, operation, signal, onTabUsed);
      result = await this.#withPaths(answer, signal);
    }
    // A result obtained while the run or the control changed is dropped, since the page may by
    // then show what the member was doing.
    await this.#recheckRun(signal);
    if (!hasControl()) throw new Error('Browser control changed; observation discarded.');
    service.publish(this.#owner);
    return result;
  }

  /** Only where the agent asked for downloads. The list beside every other answer stays short. */
  async #withPaths(answer: object, signal: AbortSignal): Promise<object> {
    const { sessionId, operation } = this.#request;
    const withPath = async (download: unknown) => {
      const { attachmentHandleId: handle } = fieldsOf(download);
      if (typeof handle !== 'string') return download;
      const { authority } = this.#service;
      // Without its path the download is still complete, and can be uploaded.
      const path = await authority
        .downloadedFile(this.#scope, sessionId, this.#owner, handle, signal)
        .catch(() => undefined);
      return { ...fieldsOf(download), path };
    };
    if ('download' in answer) return { ...answer, download: await withPath(answer.download) };
    if (operation.kind !== 'downloads' || !('downloads' in answer)) return answer;
    return { ...answer, downloads: await Promise.all(itemsOf(answer.downloads).map(withPath)) };
  }

  async #recheckRun(signal: AbortSignal): Promise<void> {
    const run = await this.#service.checkRun(this.#scope, this.#request.sessionId, signal);
    // Two things must hold: the service still names the same run for this session, and the task
    // has not been moved on by a call with another prompt.
    const isSame = run.rootSessionId === this.#owner && run.promptMessageId === this.#prompt;
    if (!isSame || this.#task.run !== this.#prompt) throw new Error('Browser run ended.');
  }
}
