import { randomUUID } from 'node:crypto';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { ProductBoundaryError, checkedIdempotencyKey } from '../../contracts/product/boundary-error.ts';
import { AUTH_REQUIRED, PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import type { CommitReceipt, ProductResult } from '../../contracts/product/result.ts';
import type { OrganizationMembership } from '../../contracts/work-items/records.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  awaitDesktopSessionValidation,
  isSameMember,
  type DesktopSessionSnapshot,
  type ValidatedSession,
} from '../../cloud/session.ts';
import type { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import { guardScope } from '../../local-data/member-guard.ts';
import { mirrorProjectEntry, type ProjectEntry } from '../../local-data/records.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { nameBasedUuid } from '../../support/digest.ts';
import { PeopleDisplay, type ProfilesPort } from '../people/people.ts';
import { CachedPages } from '../reads/cached-pages.ts';
import { activeAccess, activeScope } from './active-scope.ts';
import type { CommitTargets, LocalDataAccess, ProductLocalData } from './local-data.ts';
import { operationState, withOperationState } from './operation-state.ts';
import { runProductOperation } from './results.ts';
import { ProductSync } from './sync.ts';

const COMMAND_KEY_NAMESPACE = '5b0cf3a6-2f0e-4a8c-9d53-7c1e6b24f9d8';
const ACCOUNT_CHANGED = 'The active account changed. Reload the item.';
const NEVER = new AbortController().signal;
/** Command results that reveal somebody else's change. */
const OUTDATED: ReadonlySet<string> = new Set(['conflict', 'failed_precondition', 'not_found', 'forbidden']);

interface ProductContextOptions {
  readonly localData: ProductLocalData;
  readonly organizations: ProfilesPort;
  readonly session: ValidatedSession;
  readonly onOperationDiagnostic?: RecordDiagnostic | undefined;
  readonly now?: Clock | undefined;
  /** For writes that no command of the window stands behind. */
  readonly createIdempotencyKey?: (() => string) | undefined;
}

/** The member who acts, and where. Work-item rules judge everybody on this device as an ordinary member. */
export interface ActiveMember {
  readonly membership: OrganizationMembership;
  readonly organizationId: string;
  readonly organizationName: string;
  readonly scope: LocalDataScope;
  readonly userId: string;
  readonly userName: string;
}

/** What all product services share: the envelope of an operation, the member who acts, and their local data. */
export class CloudProductContext {
  readonly people: PeopleDisplay;
  readonly pages = new CachedPages(() => this.readableLocalAccess());
  /** The one owner of the catch-up after commands, whoever sent them. */
  readonly clock: Clock;
  readonly sync: ProductSync;
  readonly #options: ProductContextOptions;

  constructor(options: ProductContextOptions) {
    const { localData, organizations, session, onOperationDiagnostic } = options;
    this.#options = options;
    this.clock = options.now ?? systemClock;
    this.sync = new ProductSync({ localData, onOperationDiagnostic });
    this.people = new PeopleDisplay({
      localData,
      organizations,
      session,
      now: this.clock,
      canRefresh: () => this.canRefreshDisplayData(),
    });
  }

  /** Runs an operation and answers as the window reads it, also when the member changed or a step after the write failed. */
  async run<Value>(operation: () => Promise<Value>): Promise<ProductResult<Value>> {
    const commit: { receipt: CommitReceipt | null } = { receipt: null };
    const { session, onOperationDiagnostic } = this.#options;
    const before = session.snapshot;
    const result = await withOperationState({ commit, reads: new Map() }, () =>
      runProductOperation(operation, onOperationDiagnostic),
    );
    if (memberChanged(before, session.snapshot) && !(result.ok && result.value === null)) {
      return {
        ok: false,
        issue: 'auth_expired',
        message: ACCOUNT_CHANGED,
        retryable: false,
      };
    }
    if (!result.ok && OUTDATED.has(result.issue) && operationState().command) {
      await this.sync.refused('product');
    }
    if (result.ok || commit.receipt === null || result.issue === 'auth_expired') return result;
    return {
      ok: false,
      issue: 'saved',
      commit: commit.receipt,
      message: 'Your change was saved. Refresh to load the updated item.',
      retryable: false,
    };
  }

  /** For operations that only show data: what is saved on this device answers them without waiting for the cloud. */
  runCachedRead<Value>(operation: () => Promise<Value>): Promise<ProductResult<Value>> {
    const { phase, cacheGenerationId, collectionRevisions } = this.#options.localData.snapshot;
    const cachedRead =
      cacheGenerationId !== null &&
      (phase === 'stale' ||
        phase === 'refreshing' ||
        (phase === 'fresh' && collectionRevisions !== undefined));
    return withOperationState({ cachedRead }, () => this.run(operation));
  }

  cachedRead(): boolean {
    return operationState().cachedRead === true;
  }

  canRefreshDisplayData(): boolean {
    return !this.cachedRead() || this.#options.localData.snapshot.phase === 'fresh';
  }

  withCommandId<Result>(id: string, operation: () => Promise<Result>): Promise<Result> {
    return withOperationState({ command: { id, writes: 0 } }, operation);
  }

  achievementActionId(): string | undefined {
    return operationState().command?.id;
  }

  /** To be asked once for each write, in their order: a repeated command then repeats none of them. */
  idempotencyKey(): string {
    return checkedIdempotencyKey(() => {
      const { command } = operationState();
      if (!command) return (this.#options.createIdempotencyKey ?? randomUUID)();
      command.writes += 1;
      return productCommandKey(command.id, command.writes - 1);
    });
  }

  /** Loads once in an operation, however many of its steps ask, until it has written. */
  read<Value>(key: string, load: () => Value): Value {
    const { reads } = operationState();
    if (!reads) return load();
    if (!reads.has(key)) reads.set(key, load());
    return reads.get(key) as Value;
  }

  now(): string {
    const date = new Date(this.clock());
    if (Number.isNaN(date.getTime())) throw new Error('Invalid product clock');
    return date.toISOString();
  }

  async active(): Promise<ActiveMember> {
    const { session } = this.#options;
    if (!this.cachedRead()) await awaitDesktopSessionValidation(session);
    const { user, organizations } = session.snapshot;
    const scope = activeScope(session.snapshot);
    if (!user || !scope) throw new ProductBoundaryError('auth_expired', AUTH_REQUIRED);
    const { organizationId } = scope;
    const organization = organizations.find(({ id }) => id === organizationId);
    if (!organization) throw new ProductBoundaryError('forbidden', AUTH_REQUIRED);
    this.people.remember(organizationId, user.id, user.displayName);
    return {
      membership: { organizationId, userId: user.id, role: 'member', status: 'active' },
      organizationId,
      organizationName: organization.name,
      scope,
      userId: user.id,
      userName: user.displayName,
    };
  }

  /** To be asked after a long wait, before anything is sent or answered in the member's name. Returns them as they are now. */
  async assertSameMember({
    userId,
    organizationId,
  }: Pick<ActiveMember, 'userId' | 'organizationId'>): Promise<ActiveMember> {
    const now = await this.active();
    const refusal = () => new ProductBoundaryError('auth_expired', 'The active account changed.');
    guardScope({ accountId: userId, organizationId }, () => now.scope, refusal).check();
    return now;
  }

  /** Whose organization is open here, also while the cloud does not confirm the sign-in. */
  openScope(): LocalDataScope | null {
    return activeScope(this.#options.session.snapshot);
  }

  readableLocalAccess(): LocalDataAccess {
    const { phase, cacheGenerationId } = this.#options.localData.snapshot;
    const readable =
      phase === 'fresh' || phase === 'stale' || (phase === 'refreshing' && cacheGenerationId !== null);
    const access = activeAccess(this.#options.localData, this.#options.session);
    if (access && readable) return access;
    throw new ProductBoundaryError('stale', 'Local product data is not available.', true);
  }

  /** A project with the member's own role in it. Null also when this device cannot tell. */
  knownProject(projectId: string): ProjectEntry | null {
    return this.read(`project:${projectId}`, () => {
      try {
        return mirrorProjectEntry(this.readableLocalAccess(), projectId);
      } catch {
        return null;
      }
    });
  }

  /** Changes whenever what is read from the local copy may differ, so that a read in steps can tell. */
  cacheGenerationKey(): string {
    const { accountId, organizationId } = this.readableLocalAccess().scope;
    const { cacheGenerationId, collectionRevisions } = this.#options.localData.snapshot;
    const automations = collectionRevisions?.['local_automations'] ?? 0;
    return JSON.stringify([accountId, organizationId, cacheGenerationId, automations]);
  }

  /** The member's records of this device, there as soon as the organization is open, loaded or not. */
  deviceState(expected?: LocalDataScope): SqliteDeviceStateRepository {
    const access = activeAccess(this.#options.localData, this.#options.session);
    if (!access) throw new ProductBoundaryError('stale', PRODUCT_DATA_UNAVAILABLE, true);
    const refusal = () => new ProductBoundaryError('auth_expired', ACCOUNT_CHANGED);
    if (expected) guardScope(expected, () => access.scope, refusal).check();
    return access.deviceState;
  }

  /** To be called after each committed write, before anything is read again. */
  async refreshAfterMutation(
    receipt?: CommitReceipt,
    targets?: CommitTargets,
    { awaitStore = false }: { readonly awaitStore?: boolean } = {},
  ): Promise<void> {
    const { commit, reads } = operationState();
    if (receipt && commit) commit.receipt = receipt;
    reads?.clear();
    const { scope } = await this.active();
    if (awaitStore) await this.sync.committed('product', scope, targets);
    else await this.sync.receipt('product', scope, targets);
  }

  refreshProductData(): Promise<ProductResult<null>> {
    return this.run(async () => {
      await this.active();
      const { phase } = await this.#options.localData.refresh(NEVER, { afterCurrent: true });
      if (phase === 'fresh') return null;
      throw new ProductBoundaryError('stale', 'The last authoritative refresh did not complete.', true);
    });
  }
}

/** The same command and write always have the same key. */
function productCommandKey(commandId: string, write: number): string {
  return nameBasedUuid(COMMAND_KEY_NAMESPACE, JSON.stringify([commandId, write]));
}

function memberChanged(before: DesktopSessionSnapshot, after: DesktopSessionSnapshot): boolean {
  return before.phase === 'authenticated' && !isSameMember(before, after);
}
