import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { BrowserState } from '../../contracts/ipc/browser.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { PendingOperations } from '../../support/pending-operations.ts';
import { portOf } from './addresses.ts';
import { AgentCall, type BrowserRequest } from './agent-call.ts';
import type { ApproveDownload } from './downloads.ts';
import type { DriverNeeds } from './driver-needs.ts';
import type { BrowserAuthority, BrowserDriver, RunContext } from './ports.ts';
import { BrowserTask } from './task.ts';

/** The one gate to the signed-in member's browser: a task for each root chat, and a driver made at first need. */
export class ManagedBrowserService {
  readonly authority: BrowserAuthority;
  readonly #createDriver: (needs: DriverNeeds) => BrowserDriver;
  readonly #protectedPorts = new Set<number>();
  readonly #tasks = new Map<string, BrowserTask>();
  readonly #listeners = new ListenerSet<BrowserState>();
  /** Raised whenever authority ends, so that a wait across that moment fails. */
  #revision = 0;
  #scope: LocalDataScope | null = null;
  #lifetime: AbortSignal | null = null;
  #driver: BrowserDriver | null = null;
  readonly #closings = new PendingOperations();
  readonly #onLifetimeEnd = () => void this.reset();

  constructor(authority: BrowserAuthority, createDriver: (needs: DriverNeeds) => BrowserDriver) {
    this.authority = authority;
    this.#createDriver = createDriver;
  }

  get scope(): LocalDataScope | null {
    return this.#scope;
  }

  get driver(): BrowserDriver | null {
    return this.#driver;
  }

  activate(scope: LocalDataScope, lifetime: AbortSignal, endpoints: readonly string[]): void {
    this.#lifetime?.removeEventListener('abort', this.#onLifetimeEnd);
    if (this.#isActive(scope)) this.revokeAuthority();
    else {
      void this.reset();
      this.#protectedPorts.clear();
      this.#scope = scope;
    }
    // No web page may reach these ports, on any host. The engine gets a new one only with a new activation.
    for (const endpoint of [...endpoints, ...this.authority.endpoints()]) {
      this.#protectedPorts.add(portOf(endpoint));
    }
    this.#lifetime = lifetime;
    if (lifetime.aborted) void this.reset();
    else lifetime.addEventListener('abort', this.#onLifetimeEnd);
  }

  /** Ends every run and grant; the tabs stay. */
  revokeAuthority(): void {
    this.#revision += 1;
    this.revokeSessionGrants();
    for (const owner of this.#tasks.keys()) this.end(owner);
  }

  revokeSessionGrants(): void {
    for (const task of this.#tasks.values()) task.sessionGranted = false;
  }

  /** Takes effect at once. Resolves when the browser's process has ended. */
  async reset(): Promise<void> {
    this.#revision += 1;
    const owners = [...this.#tasks.keys()];
    for (const task of this.#tasks.values()) task.revoke('Browser scope ended.');
    const driver = this.#driver;
    this.#driver = null;
    this.#scope = null;
    this.#tasks.clear();
    if (driver) void this.#closings.track(driver.destroy());
    for (const owner of owners) this.publish(owner);
    await this.#closings.drain();
  }

  /** Closes the tabs of all chats and signs out of every web site. The scope stays active. */
  async clearData(): Promise<void> {
    const scope = this.#scope;
    const cleared = this.ensureDriver().clearData();
    void this.reset();
    // The next driver waits for the old profile to be gone, so the scope need not.
    this.#scope = scope;
    await cleared;
  }

  subscribe(listener: Listener<BrowserState>): () => void {
    return this.#listeners.add(listener);
  }

  state(owner: string): BrowserState {
    const { mode = 'idle', lastAgentTabId } = this.#tasks.get(owner) ?? {};
    const tabs = this.#driver?.state(owner) ?? [];
    const agentTab = mode === 'agent' ? tabs.find(({ id }) => id === lastAgentTabId) : undefined;
    const downloads = this.#driver?.downloads(owner) ?? [];
    return { sessionId: owner, mode, tabs, lastAgentTabId: agentTab?.id ?? null, downloads };
  }

  async execute(scope: LocalDataScope, request: BrowserRequest, signal: AbortSignal): Promise<unknown> {
    const run = await this.checkRun(scope, request.sessionId, signal);
    return new AgentCall(this, scope, request, run).perform(signal);
  }

  /** The run is over. With a prompt's id, only if that run still holds the task. */
  end(owner: string, promptMessageId?: string): void {
    const task = this.#tasks.get(owner);
    if (!task || (promptMessageId !== undefined && promptMessageId !== task.run)) return;
    task.revoke('Browser run ended.');
    task.mode = 'idle';
    task.run = null;
    this.#driver?.stop(owner);
    this.publish(owner);
  }

  closeTask(owner: string): void {
    this.end(owner);
    this.#driver?.closeTask(owner);
    this.#tasks.delete(owner);
    this.publish(owner);
  }

  taskOf(owner: string): BrowserTask {
    const task = this.#tasks.get(owner) ?? new BrowserTask();
    this.#tasks.set(owner, task);
    return task;
  }

  ensureDriver(): BrowserDriver {
    const scope = this.#scope;
    if (scope === null) throw new Error('Browser scope ended.');
    this.#driver ??= this.#createDriver({
      scope,
      changed: (owner) => this.publish(owner),
      protectedPorts: this.#protectedPorts,
      approveDownload: this.#downloadApproval(scope),
    });
    return this.#driver;
  }

  /** The chat's current run. Asked again after every wait, so that nothing acts on authority that has ended. */
  async checkRun(scope: LocalDataScope, sessionId: string, signal: AbortSignal): Promise<RunContext> {
    const revision = this.#revision;
    signal.throwIfAborted();
    if (!this.#isActive(scope)) throw new Error('Browser scope is unavailable.');
    await this.authority.assertSession(scope, sessionId);
    const run = await this.authority.run(scope, sessionId, signal);
    signal.throwIfAborted();
    if (revision !== this.#revision) throw new Error('Browser scope changed.');
    return run;
  }

  publish(owner: string): void {
    this.#driver?.setMode(owner, this.#tasks.get(owner)?.mode ?? 'idle');
    this.#listeners.notify(this.state(owner));
  }

  #isActive(scope: LocalDataScope): boolean {
    return this.#scope !== null && scopesEqual(this.#scope, scope);
  }

  #downloadApproval(scope: LocalDataScope): ApproveDownload {
    return async (owner, download, signal) => {
      const revision = this.#revision;
      if (!this.#isActive(scope)) throw new Error('Download approval is unavailable.');
      await this.authority.assertSession(scope, owner);
      signal.throwIfAborted();
      const allowed = await this.authority.approveDownload(scope, owner, download, signal);
      signal.throwIfAborted();
      if (revision !== this.#revision) throw new Error('Browser scope changed.');
      return allowed;
    };
  }
}
