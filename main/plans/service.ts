/*
 * Keeps one tool manager and one sign-in controller for each plan CLI and tells from their
 * snapshots whether a plan's models can be used now. Requests enter through `handle`, which acts
 * on a manager or controller and returns a fresh view; a change in either pushes a complete new
 * view to the subscribers. Permissions and first reads belong to a `Membership`, which `#member()`
 * replaces as soon as it sees another account or organization. Code that awaits something must
 * therefore compare its `Membership` with the current one before it acts for that member.
 */
import { PLAN_CLI_IDS, type PlanCliId, type PlanProvidersRequest } from '../contracts/ipc/plan-providers.ts';
import type { PlanProvidersView } from '../contracts/ipc/plan-view.ts';
import { isPlanProviderKey, PLAN_PROVIDER_KEYS, planCliForProvider } from '../contracts/plans/providers.ts';
import type { PlanCliPlatform, PlanCliReleases } from '../contracts/plans/releases.ts';
import { ListenerSet, type Listener } from '../contracts/values/listeners.ts';
import type { Scheduler } from '../support/deadline.ts';
import type { DownloadFetch } from '../support/managed-download/transfer.ts';
import { once } from '../support/once.ts';
import { accountKey } from '../support/plan-account-folder.ts';
import type { HostSystem } from '../../platform/ports.ts';
import { PlanCliUnavailableError } from './errors.ts';
import { planConfigFolder, planToolsFolder, type PlanAccount } from './folders.ts';
import type { Environment } from './process/environment.ts';
import { findGitBash } from './process/git-bash.ts';
import type { PlanLimitStatus } from './runners/runner.ts';
import { PlanNotices } from './service/notices.ts';
import { PlanAuthController } from './sign-in/controller.ts';
import { stopLeftoverPlanTools } from './tools/leftovers.ts';
import { PlanCliManager } from './tools/manager.ts';
import { systemNetworkFetch } from './tools/network-fetch.ts';
import { createPlanCliSignatureVerifier, type PlanCliSignatureVerifier } from './tools/signature.ts';

export { claudeLibraryPath, PLAN_CLI_RELEASES, planCliPlatform, runnableReleases } from './tools/releases.ts';
export { verifyDevelopmentSignature } from './tools/signature.ts';

/**
 * The requests that name a tool. `handle` tells them from the others by the presence of `id`.
 */
type ToolRequest = Extract<PlanProvidersRequest, { id: PlanCliId }>;

/** Stopping and removing stay possible after the organization has withdrawn a plan. */
const ALWAYS_ALLOWED: readonly ToolRequest['action'][] = [
  'cancel-download',
  'remove',
  'cancel-sign-in',
  'sign-out',
];

export interface PlanProviderServiceOptions {
  readonly userDataPath: string;
  readonly system: HostSystem;
  readonly releases: PlanCliReleases;
  readonly platform: PlanCliPlatform | undefined;
  readonly ambient: Environment;
  /**
   * Asked again at each use and not stored, which is how a change of member is noticed.
   */
  readonly account: () => PlanAccount | null;
  /** The providers of which the organization permits the member at least one model. */
  readonly loadPermittedProviders: (
    account: PlanAccount,
    signal: AbortSignal,
  ) => Promise<ReadonlySet<string>>;
  readonly openExternal: (address: string) => Promise<void>;
  readonly verifySignature?: PlanCliSignatureVerifier | undefined;
  readonly fetch?: DownloadFetch | undefined;
  readonly scheduler?: Scheduler;
}

interface ReconnectRequest {
  readonly providerKey: string;
  readonly sessionId?: string | undefined;
  readonly taskId?: string | undefined;
  /** The tool itself has just reported that it is missing or signed out. */
  readonly recheck?: boolean | undefined;
}

/** What is known of one member in one organization. The next one starts with nothing. */
interface Membership {
  readonly account: PlanAccount;
  /**
   * Made from the account id alone, so it is the same in each organization of that account.
   * Notices are kept and shown by this key.
   */
  readonly owner: string;
  /**
   * An entry means that the first read has begun or is done; a failed one is taken out again so
   * that the next question retries.
   */
  readonly reads: Map<PlanCliId, Promise<void>>;
  /**
   * Empty until the first answer arrives, so nothing counts as permitted before that.
   */
  permitted: ReadonlySet<string>;
}

/** The member's own plans: their tools, their sign-ins, and whether their models can be used now. */
export class PlanProviderService {
  readonly tools: Readonly<Record<PlanCliId, PlanCliManager>>;
  readonly auth: Readonly<Record<PlanCliId, PlanAuthController>>;
  readonly #options: PlanProviderServiceOptions;
  readonly #listeners = new ListenerSet<PlanProvidersView>();
  readonly #notices = new PlanNotices();
  readonly #lifetime = new AbortController();
  /**
   * To be read through `#member()` only, since the stored value may still belong to the member
   * before.
   */
  #membership: Membership | null = null;

  constructor(options: PlanProviderServiceOptions) {
    const { userDataPath, system, releases, platform, ambient, account, openExternal } = options;
    const { verifySignature = createPlanCliSignatureVerifier(), fetch = systemNetworkFetch(ambient) } =
      options;
    const { signal } = this.#lifetime;
    const root = planToolsFolder(userDataPath);
    // Both managers share this one function, as they share the root folder. A failed clean-up
    // counts as 0 and does not reach them as an error.
    const leftoversStopped = once(() => stopLeftoverPlanTools(root, system).catch(() => 0));
    const onChange = () => this.#push();
    this.#options = options;
    this.tools = forEachTool((id) => {
      const release = releases[id];
      const tool = new PlanCliManager({
        root,
        release,
        platform,
        signal,
        verifySignature,
        leftoversStopped,
        fetch,
      });
      tool.subscribe(onChange);
      return tool;
    });
    // Built after the tools, because each controller is handed the manager of its own tool.
    this.auth = forEachTool(
      (id) =>
        new PlanAuthController({
          id,
          tool: this.tools[id],
          // Looked up at each call, so a sign-in uses the folder of whoever is the member then;
          // without a member it gives null.
          configDirectory() {
            const member = account();
            return member && planConfigFolder(userDataPath, member.accountId, id);
          },
          ambient,
          gitBashPath: async () =>
            system === 'win32' && id === 'claude-code' ? findGitBash(ambient) : undefined,
          openExternal,
          onChange,
          signal,
          scheduler: options.scheduler,
        }),
    );
  }

  subscribe(listener: Listener<PlanProvidersView>): () => void {
    return this.#listeners.add(listener);
  }

  view(): PlanProvidersView {
    const member = this.#member();
    const providers = PLAN_CLI_IDS.map((id) => ({
      id,
      permitted: isPermitted(member, id),
      tool: this.tools[id].snapshot(),
      auth: this.auth[id].snapshot(),
    }));
    return { providers, ...this.#notices.shownTo(member?.owner) };
  }

  /** Ends at once a sign-in that the member before left waiting. */
  accountChanged(): void {
    // Nobody tells the controllers of the change directly. The push builds a view and so takes
    // their snapshots, which is their occasion to look at the current member.
    this.#push();
  }

  /**
   * Only `load` gets the caller's signal; an action on a tool goes on when the caller gives up. A
   * refused or failed action rejects, and then no view is returned.
   */
  async handle(request: PlanProvidersRequest, signal: AbortSignal): Promise<PlanProvidersView> {
    if ('id' in request) await this.#act(request);
    else if (request.action === 'load') await this.#load(signal);
    else {
      this.#notices.dismiss(request.action === 'dismiss-limit' ? 'limit' : 'reconnect');
      this.#push();
    }
    return this.view();
  }

  noteLimit(id: PlanCliId, status: PlanLimitStatus): void {
    const member = this.#member();
    // Only `near` is announced. `warnOfLimit` says whether this is news to the member, so repeated
    // reports cause no push.
    if (member && status.state === 'near' && this.#notices.warnOfLimit(member.owner, id, status))
      this.#push();
  }

  /** A chat or task needed this plan. Asks the member to make it ready, unless it is. */
  async requestReconnect({ providerKey, sessionId, taskId, recheck }: ReconnectRequest): Promise<void> {
    const member = this.#member();
    if (!member || !isPlanProviderKey(providerKey)) return;
    const id = planCliForProvider(providerKey);
    await this.planModelAvailabilityRead(providerKey);
    // The read above is made once for each member and may be long past. Without this second one, a
    // tool that has just reported itself signed out would still count as signed in.
    if (recheck) await this.#readSignIn(id);
    // The plan may have been granted since the last look. If that cannot be learned, the old
    // answer stands and the reason becomes `unavailable`.
    if (!isPermitted(member, id)) await this.#refreshPermitted(member).catch(() => undefined);
    const permitted = isPermitted(member, id);
    // The member may have changed during the awaits, and the request must not be shown to the next
    // one. The comparison is by identity, so leaving and coming back also drops it.
    if (member !== this.#member() || (permitted && this.planModelAvailable(providerKey))) return;
    const reason = permitted ? 'sign-in' : 'unavailable';
    this.#notices.askToReconnect(member.owner, {
      id,
      reason,
      sessionId: sessionId ?? null,
      taskId: taskId ?? null,
    });
    this.#push();
  }

  /** From what is known now. A member's first question starts the read that `planModelAvailabilityRead` awaits. */
  planModelAvailable(providerKey: string): boolean {
    const id = planCliForProvider(providerKey);
    const member = this.#member();
    if (!member) return false;
    // Only started here, so the answer below comes from the snapshots as they stand: with a
    // sign-in state of `unknown` it is false.
    void this.#firstRead(member, id);
    return this.tools[id].snapshot().state === 'ready' && this.auth[id].snapshot().state === 'signed-in';
  }

  /** Never rejects. */
  async planModelAvailabilityRead(providerKey: string): Promise<void> {
    const member = this.#member();
    if (member) await this.#firstRead(member, planCliForProvider(providerKey));
  }

  async dispose(): Promise<void> {
    // Listeners go first, so the changes caused by the shutdown are no longer announced.
    this.#listeners.clear();
    this.#lifetime.abort();
    await Promise.all(PLAN_CLI_IDS.flatMap((id) => [this.auth[id].stop(), this.tools[id].dispose()]));
  }

  #member(): Membership | null {
    const account = this.#options.account();
    const known = this.#membership?.account;
    // Compares ids, not objects, so `account()` may return a new object each time. The same
    // account in another organization gets a new `Membership` with no permissions and no reads; no
    // account gives null.
    if (account?.accountId !== known?.accountId || account?.organizationId !== known?.organizationId) {
      this.#membership = account && {
        account,
        owner: accountKey(account.accountId),
        reads: new Map(),
        permitted: new Set(),
      };
    }
    return this.#membership;
  }

  #push(): void {
    this.#listeners.notify(this.view());
  }

  async #load(signal: AbortSignal): Promise<void> {
    const member = this.#member();
    // Permissions come first because they decide what is read next: tool and sign-in for a
    // permitted plan, the tool alone for the others. If they cannot be loaded, the whole `load`
    // rejects.
    if (member) await this.#refreshPermitted(member, signal);
    await Promise.all(
      PLAN_CLI_IDS.map((id) => (isPermitted(member, id) ? this.#readSignIn(id) : this.tools[id].status())),
    );
  }

  async #act(request: ToolRequest): Promise<void> {
    const { id } = request;
    const [tool, auth] = [this.tools[id], this.auth[id]];
    // The set is also empty before the first answer, so at that point `download` is refused while
    // `remove` goes through.
    if (!ALWAYS_ALLOWED.includes(request.action) && !isPermitted(this.#member(), id)) {
      throw new PlanCliUnavailableError('Plan provider is not offered by this organization');
    }
    switch (request.action) {
      case 'download':
        // The tool's snapshot tells of a failure.
        return tool.download().then(
          () => auth.status(),
          () => undefined,
        );
      case 'cancel-download':
        return tool.cancel();
      case 'remove':
        // A waiting sign-in is a running process of this tool, so it has to end before the files
        // are removed.
        await auth.stop();
        return tool.remove();
      case 'sign-in':
      case 'sign-in-device':
        return auth.signIn({ device: request.action === 'sign-in-device' });
      case 'submit-code':
        return auth.submitCode(request.code);
      case 'use-code':
        return auth.useCode();
      case 'open-sign-in-page':
        return auth.openSignInPage();
      case 'cancel-sign-in':
        return auth.cancel();
      case 'sign-out':
        return auth.signOut();
    }
  }

  async #readSignIn(id: PlanCliId): Promise<void> {
    // The sign-in is read by running the tool, so without a ready one the controller keeps the
    // state it has.
    if ((await this.tools[id].status()).state === 'ready') await this.auth[id].status();
  }

  /** The catalogue waits for this, so it must not wait for the permitted providers, which come from there. */
  #firstRead(member: Membership, id: PlanCliId): Promise<void> {
    let read = member.reads.get(id);
    if (!read) {
      // If the controller already knows a sign-in state, only the tool is checked.
      const isUnknown = this.auth[id].snapshot().state === 'unknown';
      const reading = isUnknown ? this.#readSignIn(id) : this.tools[id].status();
      // Runs beside `read` and is not awaited by it. A failure of the read or of the refresh
      // removes the entry; that happens in a later microtask, so after the `set` below.
      reading.then(() => this.#refreshPermitted(member)).catch(() => member.reads.delete(id));
      // `allSettled` hides a failed read from the callers, one of which discards the promise.
      read = Promise.allSettled([reading]).then(() => undefined);
      member.reads.set(id, read);
    }
    return read;
  }

  async #refreshPermitted(member: Membership, signal = this.#lifetime.signal): Promise<void> {
    if (member !== this.#member()) return;
    // Written to the `Membership` that asked, not to the current one. An answer that arrives after
    // a switch lands in an object no longer in use and grants the next member nothing.
    member.permitted = await this.#options.loadPermittedProviders(member.account, signal);
    this.#push();
  }
}

function isPermitted(member: Membership | null, id: PlanCliId): boolean {
  return member?.permitted.has(PLAN_PROVIDER_KEYS[id]) ?? false;
}

/**
 * Both keys are written out, so the return type makes a further `PlanCliId` a type error here
 * until it is added.
 */
function forEachTool<Value>(make: (id: PlanCliId) => Value): Record<PlanCliId, Value> {
  return { 'claude-code': make('claude-code'), codex: make('codex') };
}
