/*
 * Turns what commands and chats do into achievement unlocks in the signed-in member's local store.
 * Commands award through the function that `captureAward` returns, while prompts, harness events
 * and recovered history go to a `RunTracker`; both ways end in `#announce`, which republishes the
 * list and then sends the unlock notice. All of them go through `access`, so a change of account
 * or organization drops the old store and its tracker. After `start`, session and store changes
 * import replicated unlocks and publish again.
 */
import type { DesktopSessionController } from '../../cloud/session.ts';
import type { ProductAchievementKey, ProductCounterKind } from '../../contracts/achievements/keys.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import { INTERNAL_SESSION_AGENTS } from '../../contracts/harness/internal-agents.ts';
import type { AchievementView } from '../../contracts/product-api/achievements/achievements.ts';
import type { ReadMessages } from '../../contracts/product-api/application.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { AchievementAccess, ImportedUnlock } from '../../local-data/achievements.ts';
import { systemClock, timestamp, type Clock } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';
import type { ProductLocalData } from '../context/local-data.ts';
import type { AchievementDefinition } from './catalogue.ts';
import { RunTracker, type AcceptedPrompt } from './run-tracker.ts';

const MAX_REPLICATED_UNLOCKS = 100;
/**
 * Counts distinct chats, not runs: three runs in one chat take one place.
 */
const MAX_RECOVERED_CHATS = 16;

export type AchievementSession = Pick<DesktopSessionController, 'snapshot' | 'subscribe'>;
export type AchievementDiagnostic = (code: string, cause: unknown) => void;

interface AchievementOptions {
  readonly localData: Pick<ProductLocalData, 'achievementAccess' | 'access' | 'subscribe'>;
  readonly session: AchievementSession;
  readonly definitions: readonly AchievementDefinition[];
  readonly now?: Clock | undefined;
  readonly diagnostic?: AchievementDiagnostic | undefined;
}

interface AwardOptions {
  /** With the source and its revision it makes the event id, when none is given. */
  readonly kind?: string;
  readonly eventId?: string | undefined;
  readonly counter?: ProductCounterKind | undefined;
}

export interface UnlockNotice {
  readonly userId: string;
  readonly organizationId: string;
  readonly achievementKeys: readonly string[];
}

/** The signed-in member's achievements. Nothing that fails in here reaches the command or chat that it watches. */
export class LocalAchievementService {
  readonly #options: AchievementOptions;
  readonly #now: Clock;
  readonly #lists = new ListenerSet<readonly AchievementView[]>();
  readonly #unlocks = new ListenerSet<UnlockNotice>();
  readonly #activity = new ListenerSet<void>();
  #subscriptions: readonly (() => void)[] = [];
  #tracker: RunTracker | null = null;
  #recovered: AchievementAccess | null = null;
  /** The member's messages and answers that are on their way into a chat. */
  readonly #memberCalls = new Set<{ readonly sessionId: string }>();
  /**
   * A count, not a flag: with two commands under way, the end of the first leaves 1 and `busy`
   * stays true.
   */
  #foreground = 0;

  constructor(options: AchievementOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
  }

  /** The store, while it is that of the member who is signed in. */
  get access(): AchievementAccess | null {
    // Session and local data change separately, so for a while they can name different members.
    // Null then keeps the old store from being read or written for the new selection.
    const access = this.#options.localData.achievementAccess;
    const { phase, user, selectedOrganizationId } = this.#options.session.snapshot;
    if (!access || phase !== 'authenticated') return null;
    const { accountId, organizationId } = access.scope;
    return accountId === user?.id && organizationId === selectedOrganizationId ? access : null;
  }

  /** A command or a chat is still being judged. */
  get busy(): boolean {
    return this.#foreground > 0 || this.#tracker?.busy === true;
  }

  /**
   * To be called once before each `stop`: the array keeps only the latest pair of end functions.
   */
  start(): void {
    const { session, localData } = this.#options;
    const reconcile = () => this.#guarded(() => this.#reconcile());
    this.#subscriptions = [session.subscribe(reconcile), localData.subscribe(reconcile)];
  }

  stop(): void {
    for (const end of this.#subscriptions) end();
    this.#subscriptions = [];
    this.#tracker = null;
  }

  subscribe(listener: Listener<readonly AchievementView[]>): () => void {
    return this.#lists.add(listener);
  }

  subscribeUnlocked(listener: Listener<UnlockNotice>): () => void {
    return this.#unlocks.add(listener);
  }

  /** Tells of every change that may alter `busy` or what the store holds. */
  subscribeActivity(listener: () => void): () => void {
    return this.#activity.add(listener);
  }

  /**
   * Goes by the definitions, so a stored key without one is not shown. The `progress` field is
   * absent until the store holds progress for that key. Throws without a matching store, which is
   * why `publish` checks `access` first.
   */
  list(): readonly AchievementView[] {
    const { access } = this;
    if (!access) throw new Error('Achievement data is not available for this account.');
    const { unlocks, celebrations, progress } = access.repository.snapshot(access.scope);
    return this.#options.definitions.map((definition) => {
      const isThis = ({ achievementKey }: { achievementKey: string }) => achievementKey === definition.key;
      const reached = progress.find(isThis);
      return {
        ...definition,
        unlockedAt: unlocks.find(isThis)?.unlockedAt ?? null,
        pendingCelebration: celebrations.some(isThis),
        ...(reached && { progress: { value: reached.value, target: reached.target } }),
      };
    });
  }

  acknowledge(key: string): void {
    const { access } = this;
    if (!access) throw new Error('Achievement account is unavailable.');
    access.repository.acknowledgeCelebration(access.scope, key, timestamp(this.#now));
    this.publish();
  }

  publish(): void {
    if (!this.access) return;
    this.#lists.notify(this.list());
    this.#activity.notify();
  }

  /** To be called before a command; the result awards it once it is saved, unless the member has left meanwhile. */
  captureAward(
    scope: LocalDataScope,
    keys: readonly ProductAchievementKey[],
    { kind = 'action', eventId, counter }: AwardOptions = {},
  ): (sourceId: string, revision?: number) => void {
    // Store and start time are taken now, not when the result comes, so the award stays bound to
    // the member who began the command and covers its whole duration.
    const { access } = this;
    const started = this.#now();
    return (sourceId, revision = 0) =>
      this.#guarded(() => {
        // Identity catches a store that was replaced during the command; the scope check catches a
        // command made for another account or organization. Either way the award is dropped
        // without a diagnostic.
        if (!access || access !== this.access || !scopesEqual(scope, access.scope)) return;
        // A repeated report with the same kind, source and revision carries the same event id,
        // while a new revision gets its own. The zero characters keep the parts apart: kind `ab`
        // with source `c` differs from `a` with `bc`.
        const { newlyUnlocked } = access.repository.award(scope, {
          keys,
          sourceId,
          eventId: eventId ?? sha256(`${kind}\0${sourceId}\0${revision}`),
          startedAt: timestamp(() => started),
          occurredAt: timestamp(this.#now),
          counters: counter ? [{ kind: counter, sourceId }] : [],
        });
        this.#announce(newlyUnlocked);
      });
  }

  /**
   * The count changes before listeners are told, so they read the new `busy`. It also falls when
   * the operation rejects; otherwise `busy` would stay true for good.
   */
  async foreground<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#foreground += 1;
    this.#activity.notify();
    try {
      return await operation();
    } finally {
      this.#foreground -= 1;
      this.#activity.notify();
    }
  }

  /** A prompt that a chat takes while no such call is under way was sent by the runtime or by another chat. */
  async whileMemberWrites<Result>(sessionId: string, send: () => Promise<Result>): Promise<Result> {
    // A fresh object for each call, so two overlapping calls for one chat are two entries and the
    // end of one leaves the other in place.
    const call = { sessionId };
    this.#memberCalls.add(call);
    try {
      return await send();
    } finally {
      this.#memberCalls.delete(call);
    }
  }

  acceptedPrompt(scope: LocalDataScope, prompt: AcceptedPrompt, topLevel: boolean): void {
    // Nothing tells of the ends in the runtime's own chats.
    if (!topLevel || INTERNAL_SESSION_AGENTS.includes(prompt.selectedAgent ?? '')) return;
    // Holds only while `send` is pending: once it settles, the entry is gone and the prompt would
    // count as not written by the member.
    const isWrittenByMember = [...this.#memberCalls].some(({ sessionId }) => sessionId === prompt.sessionId);
    this.#guarded(() => {
      const tracker = this.#currentTracker();
      if (tracker && scopesEqual(scope, tracker.access.scope)) tracker.admit(prompt, isWrittenByMember);
    });
  }

  observe(event: HarnessEvent): void {
    if (event.kind !== 'message.delta') this.#guarded(() => this.#currentTracker()?.observe(event));
  }

  /** Agents load skills with the tool that loads everything else, so no event tells of it. */
  skillActivated(sessionId: string): void {
    this.#guarded(() => this.#currentTracker()?.gatherForChat(sessionId, { skillUsed: true }));
  }

  /** Settles the runs that an earlier process left unfinished from their chats' history, once for each opened store. */
  async recover(read: ReadMessages, signal: AbortSignal): Promise<void> {
    const { access } = this;
    if (!access || access === this.#recovered || signal.aborted) return;
    // Set before the first await, so an overlapping call for the same store returns at once and
    // does not settle the same runs again.
    this.#recovered = access;
    const unfinished = this.#guarded(() => access.repository.listPendingRuns(access.scope)) ?? [];
    // Repeats go before the cut: runs in chats a, a and b leave a and b, which fill two places.
    const chats = [...new Set(unfinished.map(({ sessionId }) => sessionId))].slice(0, MAX_RECOVERED_CHATS);
    for (const chatId of chats) {
      // A failed read gives null and leaves that chat's runs as they are, while the next chats are
      // still read.
      const messages = await read(chatId, signal).catch(() => null);
      // The member may have left during the read, and the messages must not be settled in another
      // store.
      if (signal.aborted || this.access !== access) return;
      const own = messages?.filter(({ sessionId }) => sessionId === chatId);
      if (own) this.#guarded(() => this.#currentTracker()?.settle(chatId, own));
    }
  }

  /**
   * Without a store, listeners get an empty list, which clears what they showed for the previous
   * member. Otherwise the import comes first, so the published list already holds it; imports
   * raise no unlock notice.
   */
  #reconcile(): void {
    const access = this.#currentTracker()?.access;
    if (!access) return this.#lists.notify([]);
    const imports = this.#replicatedUnlocks(access.scope);
    if (imports.length > 0) access.repository.importUnlocks(access.scope, imports, timestamp(this.#now));
    this.publish();
  }

  /** What is known of runs belongs to one opening of one store. */
  #currentTracker(): RunTracker | null {
    const { access } = this;
    // Both sides are null while no store fits, and then no tracker is built.
    if (access === (this.#tracker?.access ?? null)) return this.#tracker;
    this.#tracker =
      access &&
      new RunTracker({
        access,
        now: this.#now,
        onUnlocked: (keys) => this.#announce(keys),
        onActivity: () => this.#activity.notify(),
      });
    // The field is set before hydration, so a callback raised meanwhile would find the new
    // tracker.
    this.#tracker?.hydrate();
    return this.#tracker;
  }

  /** Older backends put the member's unlocks into the organization's copy. */
  #replicatedUnlocks(scope: LocalDataScope): readonly ImportedUnlock[] {
    const { access } = this.#options.localData;
    // This handle is separate from the achievement store and may belong to another scope, so it is
    // checked on its own.
    if (!access || !scopesEqual(access.scope, scope)) return [];
    const page = { scope, collection: 'user_achievements', after: null, limit: MAX_REPLICATED_UNLOCKS };
    return access.cache.listRecords(page).records.flatMap(({ payload }) => {
      if (!isPlainRecord(payload)) return [];
      const {
        user_id: userId,
        organization_id: organizationId,
        achievement_key: key,
        unlocked_at: at,
      } = payload;
      const isOwn = userId === scope.accountId && organizationId === scope.organizationId;
      if (!isOwn || typeof key !== 'string' || typeof at !== 'string') return [];
      // Times are rewritten in UTC: noon at +02:00 becomes 10:00:00.000Z. An unreadable time drops
      // its own row; without the check `toISOString` would throw and the whole import would be
      // lost.
      const time = new Date(at);
      return Number.isNaN(time.getTime()) ? [] : [{ achievementKey: key, unlockedAt: time.toISOString() }];
    });
  }

  #announce(achievementKeys: readonly string[]): void {
    const scope = this.access?.scope;
    if (achievementKeys.length === 0 || !scope) return;
    this.publish();
    this.#unlocks.notify({ userId: scope.accountId, organizationId: scope.organizationId, achievementKeys });
  }

  /**
   * Catches only what `step` throws while it runs; a promise that it returned could still reject.
   * Undefined stands for a failure, so callers need a default where they use the value.
   */
  #guarded<Value>(step: () => Value): Value | undefined {
    try {
      return step();
    } catch (error) {
      this.#options.diagnostic?.('achievement_local_unavailable', error);
      return undefined;
    }
  }
}
