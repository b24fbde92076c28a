/*
 * Decides tool approvals: a call goes through if a saved or a session grant covers it, and
 * otherwise waits on a card until someone replies or the call is withdrawn. Calls enter through
 * wait, directly or by way of the protocol, and reads of one place can share a card. Answers enter
 * through reply, which settles the card, may record a grant and then releases other open cards
 * that the grant covers. Revoking session grants leaves the persistent store untouched.
 */
import type {
  ToolApprovalProtocolRequest,
  ToolApprovalResponse,
  ToolApprovalWaitRequest,
  ToolApprovalWaitResult,
} from '../../contracts/agents/approval-requests.ts';
import { readKey, type HarnessApprovalDecision } from '../../contracts/harness/approvals.ts';
import { isAskedByAnotherChat } from '../../contracts/harness/internal-agents.ts';
import type { Clock } from '../../support/clock.ts';
import type { TransportApproval } from '../engine-transport.ts';
import type { ApprovalDiagnostic, PersistentApprovalStore } from '../ports.ts';
import { ApprovalCard, type ApprovalEvent, type Caller, type Verdict } from './cards.ts';
import { coversRead, describeGrants, grantsFor, isGranted, savedReads, withOfferedGrants } from './grants.ts';
import { ApprovalProtocol } from './protocol.ts';
import { foreignTurnScope, SessionGrants } from './session-grants.ts';

const MAX_CARDS = 100;
const MAX_READ_CALLS = 128;
const MAX_REPLIES = 1024;
const REFUSED: Verdict = { allowed: false };

interface WaitsOptions {
  /** Resolves once the event has been published. */
  readonly emit: (event: ApprovalEvent) => Promise<void>;
  readonly persistentStore: PersistentApprovalStore;
  readonly diagnostic: (diagnostic: ApprovalDiagnostic) => void;
  readonly now: Clock;
  /** The prompt that a chat is working on. */
  readonly promptId: (sessionId: string) => string | undefined;
}

interface Reply {
  readonly sessionId: string;
  readonly decision: HarnessApprovalDecision;
  readonly done: Promise<void>;
  settled: boolean;
}

/** Every approval that the tool policy asks for. A call's scope is the root chat of its subagent tree. */
export class ToolApprovalWaits {
  readonly #options: WaitsOptions;
  readonly #protocol: ApprovalProtocol;
  readonly #grants = new SessionGrants();
  readonly #cards = new Map<string, ApprovalCard>();
  /**
   * An index by read key over cards that are also in #cards. A card's onClosed removes both
   * entries, else a new read could join a closed card.
   */
  readonly #sharedCards = new Map<string, ApprovalCard>();
  /** Each waiting call, with the function that withdraws it. */
  readonly #waiting = new Map<
    Caller,
    { readonly card: ApprovalCard; readonly withdraw: () => Promise<void> }
  >();
  readonly #replies = new Map<string, Reply>();

  constructor(options: WaitsOptions) {
    this.#options = options;
    this.#protocol = new ApprovalProtocol((...wait) => this.wait(...wait), options.diagnostic);
  }

  protocol(
    request: ToolApprovalProtocolRequest,
    observer: AbortSignal,
    owner: AbortSignal,
    scope: string,
  ): Promise<ToolApprovalResponse> {
    return this.#protocol.step(request, observer, owner, scope);
  }

  async wait(
    asked: ToolApprovalWaitRequest,
    signal: AbortSignal,
    scope: string,
  ): Promise<ToolApprovalWaitResult> {
    // Nothing is awaited between this check and the abort listener in #waitOn, so an abort cannot
    // slip by in between.
    signal.throwIfAborted();
    this.#grants.own(asked.sessionId, scope);
    const request = withOfferedGrants(asked);
    if (isGranted(request, this.#options.persistentStore.list())) return { allowed: true };
    const grantScope = this.#grantScope(scope);
    if (this.#grants.covers(grantScope, request.sessionRead)) return { allowed: true };
    const card = this.#cardFor(request, scope, grantScope);
    const { allowed, forSession } = await this.#waitOn(card, request, signal);
    if (!allowed || signal.aborted) return { allowed: false };
    // If grants were reset while the card was open, this one call stays allowed but is not
    // reported as covering the session.
    if (!forSession || !this.#grants.isCurrent(grantScope, card.epoch)) return { allowed };
    if (request.computerRun) return { allowed, computerSession: true };
    return request.browserRun ? { allowed, browserSession: true } : { allowed };
  }

  /** The same reply again shares the first one's outcome; one that failed may be corrected. */
  async reply(sessionId: string, approvalId: string, decision: HarnessApprovalDecision): Promise<void> {
    const earlier = this.#replies.get(approvalId);
    if (earlier?.sessionId === sessionId && earlier.decision === decision) return earlier.done;
    if (earlier) throw new Error('The approval already has another decision.');
    if (this.#replies.size >= MAX_REPLIES) {
      // A Map keeps insertion order, so the first settled entry is the oldest. Pending ones are
      // kept, because a repeat of them has to share their outcome.
      const oldest = [...this.#replies].find(([, { settled }]) => settled);
      if (!oldest) throw new Error('Too many approval replies are pending.');
      this.#replies.delete(oldest[0]);
    }
    // #apply starts here and the reply is recorded before anything is awaited, so a second click
    // finds it and does not apply the decision twice.
    const reply = { sessionId, decision, settled: false, done: this.#apply(sessionId, approvalId, decision) };
    this.#replies.set(approvalId, reply);
    try {
      await reply.done;
      reply.settled = true;
    } catch (error) {
      this.#replies.delete(approvalId);
      throw error;
    }
  }

  /** Refuses what the chat waits for, and with `descendants` what its subagents wait for. */
  clear(
    sessionId: string,
    {
      descendants = false,
      reason = 'cancelled',
    }: { descendants?: boolean; reason?: 'cancelled' | 'denied' } = {},
  ): Promise<void> {
    return this.#clear(
      (caller, scope) => caller === sessionId || (descendants && scope === sessionId),
      reason,
    );
  }

  clearAll(): Promise<void> {
    this.#grants.revokeAll();
    this.#replies.clear();
    return this.#clear(() => true, 'cancelled');
  }

  revoke(sessionId: string): void {
    this.#grants.revoke(sessionId);
  }

  /**
   * Open cards keep waiting, unlike in clearAll, but they hold the old epoch, so a session answer
   * to them grants nothing for later calls.
   */
  forgetGrants(): void {
    this.#grants.revokeAll();
  }

  list(sessionId: string): TransportApproval[] {
    return [...this.#cards.values()].filter((card) => card.sessionId === sessionId).map(({ event }) => event);
  }

  /** What an "Always allow" of this card would cover, or why it offers none. */
  lastingGrant(approvalId: string): ReturnType<typeof describeGrants> {
    const card = this.#cards.get(approvalId);
    return card ? describeGrants(card.request) : {};
  }

  /**
   * Gives a turn that another chat began its own grant scope, so it neither uses the chat's
   * session grants nor adds to them. Saved grants are checked earlier, in wait, and still apply.
   */
  #grantScope(scope: string): string {
    const promptId = this.#options.promptId(scope);
    return promptId !== undefined && isAskedByAnotherChat(promptId)
      ? foreignTurnScope(scope, promptId)
      : scope;
  }

  #cardFor(request: ToolApprovalWaitRequest, scope: string, grantScope: string): ApprovalCard {
    const key = request.sessionRead && readKey(grantScope, request.sessionRead);
    const shared = key === undefined ? undefined : this.#sharedCards.get(key);
    const waiting = [...this.#waiting];
    // Joining a shared card needs no free card slot: with 100 cards open, a read that matches one
    // can still get in while a new card is refused. Once 128 calls wait on shared cards, further
    // session reads are refused as well.
    const isFull =
      (!shared && this.#cards.size >= MAX_CARDS) ||
      (key !== undefined && waiting.filter(([, { card }]) => card.isShared).length >= MAX_READ_CALLS);
    const isRepeat = waiting.some(
      ([{ sessionId, callId }, { card }]) =>
        sessionId === request.sessionId && callId === request.callId && this.#cards.has(card.id),
    );
    if (isFull || isRepeat) throw new Error('Tool approval is already pending or at capacity.');
    if (shared) return shared;
    const card: ApprovalCard = new ApprovalCard({
      request,
      scope,
      epoch: this.#grants.epoch(grantScope),
      createdAtMs: this.#options.now(),
      emit: this.#options.emit,
      onClosed: () => {
        this.#cards.delete(card.id);
        if (key !== undefined) this.#sharedCards.delete(key);
      },
    });
    this.#cards.set(card.id, card);
    if (key !== undefined) this.#sharedCards.set(key, card);
    return card;
  }

  async #waitOn(card: ApprovalCard, { sessionId, callId }: Caller, signal: AbortSignal): Promise<Verdict> {
    const caller = { sessionId, callId };
    const withdrawn = Promise.withResolvers<Verdict>();
    let leaving: Promise<void> | undefined;
    // Does its work once however often it is called, so an abort and a clear share one promise. A
    // failing leave is swallowed, since the caller has to be released in any case.
    const withdraw = () =>
      (leaving ??= card
        .leave(caller)
        .catch(() => undefined)
        .then(() => withdrawn.resolve(REFUSED)));
    const onAbort = () => void withdraw();
    signal.addEventListener('abort', onAbort, { once: true });
    this.#waiting.set(caller, { card, withdraw });
    card.join(caller);
    try {
      const verdict = await Promise.race([card.verdict, withdrawn.promise]);
      // Once leaving has begun the answer is a refusal, even if the card's verdict won the race.
      return leaving ? REFUSED : verdict;
    } finally {
      signal.removeEventListener('abort', onAbort);
      this.#waiting.delete(caller);
    }
  }

  async #clear(matches: (sessionId: string, scope: string) => boolean, reason: 'cancelled' | 'denied') {
    this.#protocol.clear(matches, reason);
    const cleared = [...this.#waiting].filter(([{ sessionId }, { card }]) => matches(sessionId, card.scope));
    await Promise.all(cleared.map(([, { withdraw }]) => withdraw()));
  }

  async #apply(sessionId: string, approvalId: string, decision: HarnessApprovalDecision): Promise<void> {
    const card = this.#cards.get(approvalId);
    if (card?.sessionId !== sessionId)
      throw new Error('The single-use tool approval is unavailable in this chat.');
    const { browserRun, computerRun, sessionRead } = card.request;
    // Denying browser or computer access settles this card alone. Other calls of the chat keep
    // waiting, unlike after a denial in the switch below.
    if (browserRun || computerRun) {
      if (decision === 'allow_once' || decision === 'allow_always') {
        throw new Error('This access requires a run or session decision.');
      }
      return card.settle({ allowed: decision !== 'deny', forSession: decision === 'allow_session' });
    }
    switch (decision) {
      case 'allow_run':
        throw new Error('This is not a run approval.');
      case 'allow_once':
        return card.settle({ allowed: true });
      case 'allow_always':
        return this.#allowAlways(card);
      case 'allow_session':
        if (!sessionRead) throw new Error('Session approval is unavailable for this action.');
        // Remembered before the first await, so a read that arrives while the card settles is
        // already covered. The sweep afterwards is limited to open cards of the same epoch.
        this.#grants.remember(card.epoch, sessionRead);
        await card.settle({ allowed: true });
        return this.#allowOpen(
          ({ epoch, request }) => epoch === card.epoch && coversRead(epoch.reads, request.sessionRead),
        );
      default:
        // Session grants go first, so later calls cannot lean on them. This card is not settled
        // directly: its callers are withdrawn along with the other waiting calls of the tree.
        this.revoke(sessionId);
        return this.clear(sessionId, { descendants: true, reason: 'denied' });
    }
  }

  async #allowAlways(card: ApprovalCard): Promise<void> {
    const store = this.#options.persistentStore;
    const grants = grantsFor(card.request);
    const [first] = grants;
    if (!first) throw new Error('Persistent approval is unavailable for this action.');
    // Saved before the card settles. If saving throws, the card stays open, and reply forgets the
    // failed decision so that it can be given again. Joined commands rm and ls give two grants.
    for (const grant of grants) store.save(grant);
    await card.settle({ allowed: true, persistent: true });
    if (first.kind === 'exact') return;
    const saved = store.list();
    // Saved grants are not bound to a chat, so this looks at the open cards of all chats. With rm
    // saved, a waiting rm is released, while rm joined with git waits on.
    await this.#allowOpen(({ request }) =>
      first.kind === 'read' ? coversRead(savedReads(saved), request.sessionRead) : isGranted(request, saved),
    );
  }

  async #allowOpen(isCovered: (card: ApprovalCard) => boolean): Promise<void> {
    await Promise.all(
      [...this.#cards.values()].filter(isCovered).map((card) => card.settle({ allowed: true })),
    );
  }
}
