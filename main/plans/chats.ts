/*
 * Keeps a single plan transport for the signed-in member and connects it to the preparer, the chat
 * records and the work tree snapshots. An engine generation calls `createTransport` with its
 * ports; the same member gets the existing transport back with the ports exchanged, while another
 * member's arrival disposes of the old one. The transport's callbacks look up ports and account
 * when they are called, so a running turn follows a new generation but cannot act for someone
 * else. Owners call `dispose` at the end, which also waits for earlier transports to finish.
 */
import path from 'node:path';
import type { PlanUsageEvent } from '../contracts/agents/plan-usage.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { PlanCliId } from '../contracts/ipc/plan-providers.ts';
import type { PlanAuthSnapshot } from '../contracts/ipc/plan-view.ts';
import { isPlanProviderKey, type PlanProviderKey } from '../contracts/plans/providers.ts';
import { PendingOperations } from '../support/pending-operations.ts';
import { accountKey, planAccountFolder } from '../support/plan-account-folder.ts';
import type { GitSandbox } from '../support/snapshots/git-sandbox.ts';
import { execGit, gitEnvironment } from '../support/snapshots/git.ts';
import type { MoveToTrash } from '../support/snapshots/restore-files.ts';
import { WorkTreeSnapshots } from '../support/snapshots/snapshots.ts';
import { PlanCliUnavailableError } from './errors.ts';
import type { PlanAccount } from './folders.ts';
import { PlanPreparer, type PreparationPorts, type PreparerOptions } from './preparation/preparer.ts';
import { FilePlanSessionStore } from './records/store.ts';
import type { PlanTransportOptions } from './transport/options.ts';
import { chatHistory, type PlanHistoryMessage } from './transport/transcript.ts';
import { PlanTransport } from './transport/transport.ts';

export { LazyClaudeRunner } from './runners/claude/lazy-runner.ts';
export { CodexPlanRunner } from './runners/codex/runner.ts';

/**
 * Turns the sign-in method into the label that usage is recorded under. A missing sign-in counts
 * as "other", so there is a label for it too.
 */
const BILLING = {
  subscription: 'subscription',
  'api-key': 'api_key',
  other: 'other',
  none: 'other',
} as const;

interface PlanChatsOptions
  extends PreparerOptions, Pick<PlanTransportOptions, 'runners' | 'toolVersion' | 'scheduler'> {
  /**
   * Read again at each use and not stored, since the member can change while a turn is being
   * prepared or is running.
   */
  readonly account: () => PlanAccount | null;
  readonly signInMethod: (cli: PlanCliId) => PlanAuthSnapshot['method'];
  readonly enqueueUsage: (event: PlanUsageEvent) => Promise<void>;
  readonly moveToTrash: MoveToTrash;
  readonly gitSandbox?: GitSandbox;
  readonly planModelAvailable: (providerKey: PlanProviderKey) => boolean;
  readonly requestReconnect: (request: {
    providerKey: string;
    sessionId: string;
    recheck: boolean;
  }) => Promise<void>;
  readonly noteLimit: PlanTransportOptions['onLimit'];
}

export interface PlanTransportPorts
  extends
    PreparationPorts,
    Pick<PlanTransportOptions, 'convertMedia' | 'createSubagentChat' | 'planModels' | 'onUsageError'> {
  /** Whose chats the transport serves. */
  readonly scope: LocalDataScope;
}

/** The ports are those of the latest engine generation; the transport and its running turns outlive each. */
interface Current {
  /**
   * Replaced in place. Callbacks must go through `current.ports` at each call, because a copy
   * taken earlier would keep calling a past generation.
   */
  ports: PlanTransportPorts;
}

/** Keeps the one plan transport, that of the member who is signed in, and the stores behind it. */
export class PlanChats {
  readonly #options: PlanChatsOptions;
  readonly #preparer: PlanPreparer;
  /**
   * Keyed by folder and kept when a transport goes, so a member who comes back meets the same
   * store and not a second one on the same files.
   */
  readonly #stores = new Map<string, FilePlanSessionStore>();
  readonly #snapshots = new Map<string, WorkTreeSnapshots>();
  /**
   * Transports that were let go but may still be stopping. `keepOnly` does not wait for them,
   * `dispose` does.
   */
  readonly #disposals = new PendingOperations();
  #held: { readonly current: Current; readonly transport: PlanTransport } | undefined;

  constructor(options: PlanChatsOptions) {
    this.#options = options;
    this.#preparer = new PlanPreparer(options);
  }

  createTransport(ports: PlanTransportPorts): PlanTransport {
    // Has to come first: whatever is still held afterwards belongs to this scope and may be
    // reused.
    this.keepOnly(ports.scope);
    if (!this.#held) {
      const current = { ports };
      this.#held = { current, transport: new PlanTransport(this.#transportOptions(current)) };
    }
    // For a reused transport this is the step that moves its running turns over to the new
    // generation's ports.
    this.#held.current.ports = ports;
    return this.#held.transport;
  }

  /** Stops the chats of any other member or organization. */
  keepOnly(scope: LocalDataScope | null): void {
    if (!this.#held || scopesEqual(this.#held.current.ports.scope, scope)) return;
    // Not awaited, so the next member's transport can be created while this one is still winding
    // down.
    void this.#disposals.track(this.#held.transport.dispose());
    this.#held = undefined;
  }

  /** Null for a chat that is no plan chat of the member who is signed in. */
  async planChatHistory(sessionId: string, scope?: LocalDataScope): Promise<PlanHistoryMessage[] | null> {
    const account = this.#options.account();
    // Without a scope the question is about whoever is signed in. With one, it must match that
    // member, so a caller with an outdated scope gets null and not another member's chat.
    if (!account || (scope && !scopesEqual(scope, account))) return null;
    const record = await this.#storeOf(account).get(sessionId);
    // A record that was not found is passed on as it is, without building a history.
    return record && chatHistory(record.messages);
  }

  async dispose(): Promise<void> {
    this.keepOnly(null);
    await this.#disposals.drain();
  }

  #transportOptions(current: Current): PlanTransportOptions {
    const options = this.#options;
    // Safe to fix once, unlike the ports: `createTransport` swaps ports only within an equal
    // scope.
    const { scope } = current.ports;
    const snapshots = this.#snapshotsOf(scope);
    /** A turn that was slow to start must not run on the sign-in of whoever came next. */
    const bound = (signal: AbortSignal) => {
      // The account is taken live and then compared, which also gives the preparer the user name
      // that the scope lacks.
      const account = options.account();
      if (!account || !scopesEqual(scope, account)) throw new PlanCliUnavailableError('Signed out');
      return { account, ports: current.ports, signal };
    };
    return {
      store: this.#storeOf(scope),
      runners: options.runners,
      scheduler: options.scheduler,
      snapshots: {
        // The folder is asked for at each call, so the snapshot follows the chat's current working
        // directory.
        track: async (sessionId) => snapshots.track(await current.ports.workingDirectory(sessionId)),
        step: async (sessionId, ...since) =>
          snapshots.step(await current.ports.workingDirectory(sessionId), ...since),
        restore: async (sessionId, range) =>
          snapshots.restore(await current.ports.workingDirectory(sessionId), range),
      },
      // As the callback is async, the error that `bound` throws reaches the transport as a
      // rejected promise.
      prepareTurn: async ({ attachments, ...chat }, signal) =>
        this.#preparer.prepareTurn({ ...chat, ...bound(signal) }, attachments),
      prepareCall: async (chat, signal) => this.#preparer.prepareCall({ ...chat, ...bound(signal) }),
      convertMedia: (...call) => current.ports.convertMedia(...call),
      createSubagentChat: (...call) => current.ports.createSubagentChat(...call),
      planModels: () => current.ports.planModels(),
      planAvailable: (providerId) => isPlanProviderKey(providerId) && options.planModelAvailable(providerId),
      // Looked up per call, so a member who changes from a subscription to an API key is billed
      // under the new label without a new transport.
      billing: (cli) => BILLING[options.signInMethod(cli)],
      toolVersion: options.toolVersion,
      async recordUsage(event) {
        // The outbox is that of whoever is signed in now.
        if (!scopesEqual(scope, options.account())) throw new PlanCliUnavailableError('Signed out');
        await options.enqueueUsage(event);
      },
      onUsageError: (error) => current.ports.onUsageError(error),
      onPlanNotReady({ providerId: providerKey, ...request }) {
        // A late notice from a former member's chat is dropped, or the person now signed in would
        // be asked to reconnect for it.
        if (!scopesEqual(scope, options.account())) return;
        // The turn does not depend on this request, so its failure is swallowed and does not
        // become an unhandled rejection.
        options.requestReconnect({ providerKey, ...request }).catch(() => undefined);
      },
      onLimit: options.noteLimit,
    };
  }

  /**
   * Chats are kept apart by organization below the member's folder, so one member in two
   * organizations has two stores.
   */
  #storeOf({ accountId, organizationId }: LocalDataScope): FilePlanSessionStore {
    const account = planAccountFolder(this.#options.userDataPath, accountId);
    const folder = path.join(account, 'chats', accountKey(organizationId));
    const store = this.#stores.get(folder) ?? new FilePlanSessionStore(folder);
    this.#stores.set(folder, store);
    return store;
  }

  /**
   * Keyed by member alone, unlike the chat stores: the organizations of one member share their
   * snapshots.
   */
  #snapshotsOf({ accountId }: LocalDataScope): WorkTreeSnapshots {
    const { userDataPath, ambient, moveToTrash, gitSandbox } = this.#options;
    const root = path.join(planAccountFolder(userDataPath, accountId), 'snapshots');
    const snapshots =
      this.#snapshots.get(root) ??
      new WorkTreeSnapshots(root, execGit(gitEnvironment(ambient)), moveToTrash, gitSandbox);
    this.#snapshots.set(root, snapshots);
    return snapshots;
  }
}
