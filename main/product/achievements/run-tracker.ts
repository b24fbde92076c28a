/*
 * Turns engine events into achievement runs, one for each admitted prompt, and follows them until
 * they end. `admit` opens a run, `observe` sorts events into evidence for `#gather` and ends for
 * `#finish`, and `settle` closes runs by a chat's history. Events that come before the admission
 * wait in `#pending` until `admit` merges them. `#runs` holds the open runs, and `#record` writes
 * their changes to the store, from which `hydrate` refills the map after a restart.
 */
import { isDeepStrictEqual } from 'node:util';
import { mergeFacts, type AchievementRun, type RunFacts } from '../../contracts/achievements/runs.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import type { HarnessPromptSnapshot } from '../../contracts/harness/prompts.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import type { AchievementAccess } from '../../local-data/achievements.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { endInHistory, isFailedCall, successfulAssistant, toolFacts } from './evidence.ts';

const MAX_PENDING_RUNS = 32;
const MAX_FAILED_CALLS = 100;
const BUSY_STATES: ReadonlySet<string> = new Set([
  'running',
  'retrying',
  'awaiting_approval',
  'awaiting_question',
]);

type End = 'completed' | 'failed' | 'cancelled';

export type AcceptedPrompt = Pick<
  HarnessPromptSnapshot,
  'sessionId' | 'messageId' | 'selectedModelId' | 'selectedAgent' | 'attachmentHandleIds' | 'skillSelections'
>;

/** Evidence that overtook the admission of its run. */
interface Pending {
  facts: Partial<RunFacts>;
  end?: End;
}

interface TrackerOptions {
  readonly access: AchievementAccess;
  readonly now: Clock;
  readonly onUnlocked: (keys: readonly string[]) => void;
  readonly onActivity: () => void;
}

/**
 * The chat comes first, so that `#forgetChat` can find a chat's entries by their prefix and
 * `settle` can cut it off.
 */
const runIdOf = (sessionId: string, promptId: string) => `${sessionId}:${promptId}`;

/** Follows the prompts of one scope's chats from their admission to their end. */
export class RunTracker {
  readonly #options: TrackerOptions;
  /**
   * Insertion order matters, as `#finishEarlier` ends the runs that stand before a given one.
   * Replacing a run under its id keeps its place.
   */
  readonly #runs = new Map<string, AchievementRun>();
  readonly #pending = new Map<string, Pending>();
  /** By their parts. The activity that follows a part does not tell the failure. */
  readonly #failedCalls = new BoundedSet<string>(MAX_FAILED_CALLS);
  /**
   * While a chat is listed here, its evidence is dropped and an end only clears its busy mark.
   */
  readonly #subagents = new Set<string>();
  readonly #busyChats = new Set<string>();
  /** Admitted by this process, and not yet ended. */
  readonly #admitted = new Set<string>();

  constructor(options: TrackerOptions) {
    this.#options = options;
  }

  get access(): AchievementAccess {
    return this.#options.access;
  }

  /**
   * Runs taken up by `hydrate` do not count, since they are not in `#admitted`.
   */
  get busy(): boolean {
    return this.#busyChats.size > 0 || this.#admitted.size > 0;
  }

  /** Takes up what an earlier process left unfinished. */
  hydrate(): void {
    const { repository, scope } = this.access;
    // The earlier process may have stored both halves of a success without recording the finish,
    // so such a run is finished now.
    for (const run of repository.listPendingRuns(scope)) {
      this.#runs.set(run.runId, run);
      if (run.assistantCompleted && run.terminalCompleted)
        this.#finish(run.sessionId, run.runId, 'completed');
    }
  }

  /** Only what the member wrote can earn something; the end of every other prompt still ends those before it. */
  admit(
    { sessionId, messageId, selectedModelId, attachmentHandleIds, skillSelections }: AcceptedPrompt,
    isWrittenByMember: boolean,
  ): void {
    const { repository, scope } = this.access;
    const runId = runIdOf(sessionId, messageId);
    const stored = repository.loadRun(scope, runId);
    // A prompt that is reported again after its end must not reopen the run.
    if (stored && stored.status !== 'running') return;
    const early = this.#pending.get(runId);
    this.#pending.delete(runId);
    const own = { uploadAccepted: attachmentHandleIds.length > 0, skillUsed: skillSelections.length > 0 };
    const now = timestamp(this.#options.now);
    // A run already stored as running keeps its start, its `userInitiated` and its facts. The
    // prompt's own facts are merged into those, and the early evidence comes last.
    const run: AchievementRun = {
      ...stored,
      runId,
      sessionId,
      initiatorUserId: scope.accountId,
      userInitiated: stored?.userInitiated ?? isWrittenByMember,
      topLevel: true,
      startedAt: stored?.startedAt ?? now,
      occurredAt: now,
      status: 'running',
      ...(selectedModelId !== null && { selectedModelId }),
      ...mergeFacts(mergeFacts(stored ?? {}, own), early?.facts ?? {}),
    };
    this.#record(run);
    this.#runs.set(runId, run);
    this.#admitted.add(runId);
    this.#busyChats.add(sessionId);
    // An early end is replayed now that the run exists. If it says 'completed' and no successful
    // reply is known, `#finish` only notes it and the run stays open.
    const end = early?.end ?? (run.assistantCompleted && run.terminalCompleted ? 'completed' : undefined);
    if (end) this.#finish(sessionId, runId, end);
    this.#options.onActivity();
  }

  observe(event: HarnessEvent): void {
    if (event.kind === 'session.upserted') return this.#followChat(event.session);
    if (event.kind === 'session.deleted') return this.#forgetChat(event.sessionId);
    if (event.kind === 'message.upserted') {
      const { sessionId, parentMessageId } = event.message;
      if (parentMessageId === null || !successfulAssistant(event.message)) return;
      return this.#gather(sessionId, runIdOf(sessionId, parentMessageId), { assistantCompleted: true });
    }
    if (event.kind === 'message.part.upserted') {
      if (isFailedCall(event.part)) this.#failedCalls.add(event.part.id);
      return;
    }
    // The runtime's own approval cards name no prompt.
    if (event.kind === 'approval.resolved' && event.promptMessageId === undefined)
      return this.gatherForChat(event.sessionId, { permissionResolved: true });
    if (!('promptMessageId' in event) || event.promptMessageId === undefined) return;
    const { sessionId } = event;
    const runId = runIdOf(sessionId, event.promptMessageId);
    if (event.kind === 'execution.finished') return this.#finish(sessionId, runId, event.status);
    if (event.kind === 'approval.resolved')
      return this.#gather(sessionId, runId, { permissionResolved: true });
    // What is left here is tool activity. A failed part has to be observed before its activity, or
    // the call would count as a use.
    if (event.state !== 'completed' || this.#failedCalls.has(event.partId)) return;
    const facts = toolFacts(event);
    if (facts) this.#gather(sessionId, runId, facts);
  }

  /** Evidence that names no prompt belongs to what the chat is working on. */
  gatherForChat(sessionId: string, facts: Partial<RunFacts>): void {
    for (const { runId } of this.#runsOf(sessionId)) {
      if (this.#admitted.has(runId)) this.#gather(sessionId, runId, facts);
    }
  }

  /** Ends the unfinished runs of a chat by what its newest messages prove. */
  settle(sessionId: string, messages: readonly HarnessMessage[]): void {
    for (const { runId } of this.#runsOf(sessionId)) {
      // Cuts off the chat and the colon: for the chat 'chat', `slice(5)` turns 'chat:prompt' into
      // 'prompt'.
      const end = endInHistory(runId.slice(sessionId.length + 1), messages);
      // A proven success may end any run. A failure or cancellation is taken from history only for
      // a run of an earlier process in an idle chat, since a live run still waits for its own end
      // event. If `#gather` has already finished the run, the `#finish` below finds it ended in
      // the store and changes nothing.
      if (end === 'completed') this.#gather(sessionId, runId, { assistantCompleted: true });
      else if (end === null || this.#admitted.has(runId) || this.#busyChats.has(sessionId)) continue;
      this.#finish(sessionId, runId, end);
    }
  }

  #followChat(chat: Extract<HarnessEvent, { kind: 'session.upserted' }>['session']): void {
    if (chat.organizationId !== this.access.scope.organizationId) return;
    if (chat.parentSessionId !== null) this.#subagents.add(chat.id);
    if (BUSY_STATES.has(chat.state)) this.#busyChats.add(chat.id);
    else this.#busyChats.delete(chat.id);
    this.#options.onActivity();
  }

  #forgetChat(sessionId: string): void {
    this.#busyChats.delete(sessionId);
    // Recorded as cancelled, because a run left as running in the store would have no event left
    // to end it.
    for (const run of this.#runsOf(sessionId)) {
      this.#runs.delete(run.runId);
      this.#admitted.delete(run.runId);
      this.#record({ ...run, status: 'cancelled' });
    }
    for (const runId of this.#pending.keys()) {
      // The colon keeps the chat 'a' from matching the entries of a chat 'ab'.
      if (runId.startsWith(`${sessionId}:`)) this.#pending.delete(runId);
    }
    this.#subagents.delete(sessionId);
    this.#options.onActivity();
  }

  #gather(sessionId: string, runId: string, facts: Partial<RunFacts>): void {
    if (this.#subagents.has(sessionId)) return;
    const known = this.#runs.get(runId);
    if (!known) {
      const early = this.#keepForLater(runId);
      if (early) early.facts = mergeFacts(early.facts, facts);
      return;
    }
    const run = { ...known, ...mergeFacts(known, facts) };
    // A replayed message brings no new fact, and is not written again.
    if (isDeepStrictEqual(run, known)) return;
    this.#record(run);
    this.#runs.set(runId, run);
    if (run.assistantCompleted && run.terminalCompleted) this.#finish(sessionId, runId, 'completed');
  }

  /** A success needs both the engine's end and a successful reply, in either order. */
  #finish(sessionId: string, runId: string, end: End): void {
    const { onActivity, onUnlocked } = this.#options;
    if (this.#subagents.has(sessionId)) {
      this.#busyChats.delete(sessionId);
      return onActivity();
    }
    const run = this.#runs.get(runId);
    if (!run) {
      const early = this.#keepForLater(runId);
      if (early) early.end = end;
      return;
    }
    // Must come before this run leaves `#runs`. `#finishEarlier` looks up its position there, and
    // for a missing run the index -1 would make the slice take all but the chat's last run.
    this.#finishEarlier(run);
    this.#admitted.delete(runId);
    this.#busyChats.delete(sessionId);
    const isCompleted = end === 'completed';
    // The engine is done, but no successful reply has been seen. The run stays open with that
    // noted, and a later reply finishes it through `#gather`. The chat is already marked as free,
    // so the wait does not keep the tracker busy.
    if (isCompleted && !run.assistantCompleted) {
      this.#gather(sessionId, runId, { terminalCompleted: true });
      return onActivity();
    }
    const { repository, scope } = this.access;
    // Read before recording, as this run's own success could otherwise be the last one. Without an
    // earlier success the run is compared with itself: a first 'fast' is no change, and a 'deep'
    // after it is one.
    const modelBefore = repository.lastSuccessfulModel(scope, sessionId) ?? run.selectedModelId;
    const unlocked = this.#record({
      ...run,
      status: isCompleted ? 'succeeded' : end,
      terminalCompleted: isCompleted,
      modelChanged: isCompleted && run.selectedModelId !== undefined && run.selectedModelId !== modelBefore,
    });
    this.#runs.delete(runId);
    onUnlocked(unlocked);
    onActivity();
  }

  /** A message into a running answer is answered together with the one before it, and only its own end is told. */
  #finishEarlier({ sessionId, runId }: AchievementRun): void {
    // With first, correction and queued open in this order, the end of correction takes only first
    // with it.
    const runs = this.#runsOf(sessionId);
    const earlier = runs.slice(
      0,
      runs.findIndex((run) => run.runId === runId),
    );
    for (const run of earlier) {
      this.#finish(sessionId, run.runId, run.assistantCompleted ? 'completed' : 'cancelled');
    }
  }

  /** Null for a run that has ended. Old messages are replayed when a chat is read, so the oldest entry makes room. */
  #keepForLater(runId: string): Pending | null {
    const { repository, scope } = this.access;
    // A run that the store does not know counts as running, so evidence from before the admission
    // is kept.
    if ((repository.loadRun(scope, runId)?.status ?? 'running') !== 'running') return null;
    const entry = this.#pending.get(runId) ?? { facts: {} };
    this.#pending.set(runId, entry);
    // Setting a known id again keeps its place in the map. A 33rd entry pushes out the first,
    // never the one just added, which the caller goes on to fill.
    const [oldest] = this.#pending.keys();
    if (this.#pending.size > MAX_PENDING_RUNS && oldest !== undefined) this.#pending.delete(oldest);
    return entry;
  }

  #record(run: AchievementRun): readonly string[] {
    const { repository, scope } = this.access;
    // A clock that was set back must not keep the run from ending.
    const now = timestamp(this.#options.now);
    // With a start of 10:05 and a clock set back to 10:00, the run is recorded at 10:05.
    const occurredAt = now < run.startedAt ? run.startedAt : now;
    return repository.recordRun(scope, { ...run, occurredAt }).newlyUnlocked;
  }

  #runsOf(sessionId: string): readonly AchievementRun[] {
    // A fresh list in the order of the map, so callers can remove runs from the map while they
    // loop.
    return [...this.#runs.values()].filter((run) => run.sessionId === sessionId);
  }
}
