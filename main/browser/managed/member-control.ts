/*
 * Carries out the member's own actions on a chat's browser, which an agent may be using at that
 * moment. Actions on the tabs authorize the chat against the current scope and then change the
 * task that the service keeps for it, whose mode says who is in control. Taking over changes the
 * mode at once, waits for the operation under way to settle, and only then queues the member's
 * own. Scope and driver can be replaced during a wait, so they are compared again afterwards.
 */
import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { BrowserState, BrowserUiRequest } from '../../contracts/ipc/browser.ts';
import { SUPERSEDED } from './failures.ts';
import type { BrowserDriver } from './ports.ts';
import type { ManagedBrowserService } from './service.ts';
import type { ManualOperation } from './task.ts';

type RequestOf<Kind extends BrowserUiRequest['kind']> = Extract<BrowserUiRequest, { kind: Kind }>;
/**
 * What the member can do by hand; an agent's other operations, such as a snapshot, do not fit this
 * type.
 */
type MemberOperation = Extract<
  BrowserOperation,
  { kind: 'back' | 'forward' | 'reload' | 'close' | 'navigate' | 'open' }
>;

/** What the member does with a chat's browser: watch it, take it over, hand it back, stop the agent. */
export class BrowserMemberControl {
  readonly #service: ManagedBrowserService;

  constructor(service: ManagedBrowserService) {
    this.#service = service;
  }

  async inspect(owner: string): Promise<BrowserState> {
    // Without a scope the chat simply looks idle, where authorizing it would throw.
    if (this.#service.scope === null) return { sessionId: owner, mode: 'idle', tabs: [] };
    await this.#authorize(owner);
    return this.#service.state(owner);
  }

  /** "stop" refuses the agent for the rest of the run; after "block" its next call asks the member again. */
  async control(owner: string, action: RequestOf<'control'>['action']): Promise<void> {
    const scope = await this.#authorize(owner);
    if (action === 'continue') await this.#handBack(scope, owner);
    else await this.#interrupt(owner, action);
    this.#service.publish(owner);
  }

  human(owner: string, operation: MemberOperation): Promise<void> {
    return this.#byHand(owner, (driver, signal) => driver.execute(owner, operation, signal));
  }

  async signIn({ sessionId: owner, tabId, requestId, credentials }: RequestOf<'signIn'>): Promise<void> {
    await this.#authorize(owner);
    const { driver } = this.#service;
    // The prompt may have gone or been replaced since the member saw it. Tab and request must both
    // match, or the credentials go nowhere.
    if (!driver?.state(owner).some(({ id, signIn }) => id === tabId && signIn?.id === requestId)) return;
    // Dismissing goes straight to the driver and does not interrupt the agent.
    if (credentials === null) return driver.dismissSignIn(owner, tabId, requestId);
    await this.#byHand(owner, (current, signal) =>
      current.signIn(owner, tabId, requestId, credentials, signal),
    );
  }

  /** `isCurrent` turns false when a later presentation takes over. */
  async present(request: RequestOf<'present'>, isCurrent: () => boolean): Promise<void> {
    const { sessionId: owner, tabId, bounds, appearance } = request;
    const service = this.#service;
    if (tabId === null || bounds === null) {
      // Hiding needs no authorization, so a view can still be put away after the scope has ended.
      if (isCurrent()) service.driver?.hide(owner);
      return;
    }
    if (service.scope === null) return;
    await this.#authorize(owner);
    const { driver } = service;
    if (isCurrent()) await driver?.wake(owner, tabId);
    // Waking a tab takes time. A newer presentation or another driver makes these bounds stale.
    if (isCurrent() && driver === service.driver) driver?.present(owner, tabId, bounds, appearance);
  }

  async capturePreview(owner: string, tabId: string): Promise<string | null> {
    const { driver } = this.#service;
    if (driver === null) return null;
    // A replaced driver turns both the picture and any error into null; with the same driver an
    // error still reaches the caller.
    const isSame = () => driver === this.#service.driver;
    try {
      await this.#authorize(owner);
      const picture = await driver.capturePreview(owner, tabId);
      return isSame() ? picture : null;
    } catch (error) {
      if (isSame()) throw error;
      return null;
    }
  }

  async #authorize(owner: string): Promise<LocalDataScope> {
    const { scope, authority } = this.#service;
    if (scope !== null) await authority.assertSession(scope, owner);
    // Compares the object itself, so a scope that ended or changed during the wait fails.
    // Activating an equal scope again keeps the object and passes.
    if (scope === null || scope !== this.#service.scope) throw new Error('Browser is unavailable.');
    return scope;
  }

  async #handBack(scope: LocalDataScope, owner: string): Promise<void> {
    const task = this.#service.taskOf(owner);
    const { promptMessageId } = await this.#service.checkRun(scope, owner, new AbortController().signal);
    // Access counts only for the run that it was given in; a newer prompt has to ask for itself.
    const hadAccess = (task.granted || task.local) && promptMessageId === task.run;
    // Also refuses while a takeover is still waiting for the operation under way.
    if (!hadAccess || task.handingOff || task.mode !== 'human') {
      throw new Error('Start a new run to request browser access.');
    }
    task.renewController();
    task.handBack('agent');
  }

  async #interrupt(
    owner: string,
    action: 'take' | 'stop' | 'block',
    manual: ManualOperation | null = null,
  ): Promise<void> {
    const { driver } = this.#service;
    const task = this.#service.taskOf(owner);
    // Read before the mode is overwritten below.
    const isAgentAtWork = task.mode === 'agent';
    task.handingOff = true;
    task.mode = action === 'take' ? 'human' : 'stopped';
    // The earlier operation by hand is aborted and replaced in one step, so its own ending finds
    // another in its place and leaves the mode alone.
    task.manual?.controller.abort(SUPERSEDED);
    task.manual = manual;
    if (action !== 'take') {
      task.revoke('Browser access stopped.');
      task.sessionGranted = false;
      driver?.stop(owner, { withLoads: true });
    } else if (isAgentAtWork) {
      // Only an agent at work is aborted. One that waits for consent has nothing to stop, and an
      // abort would withdraw its question.
      task.controller.abort(SUPERSEDED);
      driver?.stop(owner);
    }
    await task.settled;
    task.handingOff = false;
    // An agent that still waits for consent keeps its question.
    if (task.mode === 'human' && task.controller.signal.aborted) task.renewController();
    if (action !== 'block') return;
    // A block ends as idle with no refusal on record, so the next call can ask; a stop has
    // returned above and stays stopped.
    task.renewController();
    task.mode = 'idle';
    task.denied = false;
  }

  /** Leaves control where it was: a member who has taken over keeps it until the hand-back. */
  async #byHand(
    owner: string,
    operation: (driver: BrowserDriver, signal: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    const service = this.#service;
    const scope = await this.#authorize(owner);
    const task = service.taskOf(owner);
    // While another operation by hand runs, the mode is "human" only because of it, so the mode
    // that it remembered is passed on: agent, first click, second click still gives "agent". After
    // a plain takeover there is no such operation, and "human" itself is remembered.
    const modeBefore = (task.mode === 'human' && task.manual?.modeBefore) || task.mode;
    const manual = { modeBefore, controller: new AbortController() };
    await this.#interrupt(owner, 'take', manual);
    const { signal } = manual.controller;
    try {
      // A later operation by hand may have replaced this one during the wait.
      signal.throwIfAborted();
      if (service.scope !== scope) throw new Error('Browser is unavailable.');
      const driver = service.ensureDriver();
      service.publish(owner);
      await task.enqueue(() => operation(driver, signal));
    } finally {
      // Only the latest operation gives control back, and only if the mode is still "human": a
      // stop in the meantime stays in force.
      if (task.manual === manual) {
        task.manual = null;
        if (task.mode === 'human' && modeBefore !== 'human')
          task.handBack(modeBefore === 'agent' ? 'agent' : 'idle');
      }
      service.publish(owner);
    }
  }
}
