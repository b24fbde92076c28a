/*
 * Keeps the open approvals and questions of all chats in one cell, fed by events and by reading
 * the lists of a single chat. Changes go through `#change`, which swaps one chat's share and marks
 * a running read of that chat as stale, so an old list cannot bring back what an event has
 * settled. An answer that succeeds removes its wait at once; one that fails has the chat read
 * again.
 */
import type {
  HarnessApprovalDecision,
  HarnessApprovalRequest,
} from '../../../../main/contracts/harness/approvals.ts';
import type { HarnessEvent } from '../../../../main/contracts/harness/events.ts';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessQuestionRequest } from '../../../../main/contracts/harness/questions.ts';
import { compareCodeUnits } from '../../../../main/contracts/values/text.ts';
import { Cell } from '../../../data/cell.ts';
import type { Relay, Result } from './relay.ts';

export type Wait = HarnessApprovalRequest | HarnessQuestionRequest;

export const isApproval = (wait: Wait): wait is HarnessApprovalRequest => 'approvalId' in wait;
export const waitId = (wait: Wait): string => (isApproval(wait) ? wait.approvalId : wait.questionId);

/** The approvals and questions of all chats that wait for the member, oldest first. */
export class Waits {
  readonly state = new Cell<readonly Wait[]>([]);
  readonly #relay: Relay;
  /** The chats being read, and whether an event has overtaken the read. */
  readonly #reads = new Map<string, { stale: boolean }>();

  constructor(relay: Relay) {
    this.#relay = relay;
  }

  has(id: string): boolean {
    return this.state.get().some((wait) => waitId(wait) === id);
  }

  apply(event: HarnessEvent): void {
    switch (event.kind) {
      case 'approval.requested':
        return this.#add(event.approval);
      case 'question.requested':
        return this.#add(event.question);
      case 'approval.resolved':
        return this.settle(event.sessionId, event.approvalId);
      case 'question.resolved':
        return this.settle(event.sessionId, event.questionId);
      // The event carries the chat's whole set, so a wait that it does not name disappears.
      case 'interactions.reconciled':
        return this.#change(event.sessionId, () => [...event.approvals, ...event.questions]);
      case 'session.deleted':
        return this.#change(event.sessionId, () => []);
      default:
    }
  }

  settle(sessionId: string, id: string): void {
    this.#change(sessionId, (waits) => waits.filter((wait) => waitId(wait) !== id));
  }

  async reload(sessionId: HarnessSessionId): Promise<void> {
    const running = this.#reads.get(sessionId);
    if (running) {
      // The running read is told to start over instead of a second one running beside it. This
      // caller returns at once, before the new lists are in.
      running.stale = true;
      return;
    }
    const read = { stale: false };
    this.#reads.set(sessionId, read);
    const [approvals, questions] = await Promise.all([
      this.#relay.call('approvals.list', { sessionId }),
      this.#relay.call('questions.list', { schemaVersion: 1, sessionId }),
    ]);
    // Must come before the lines below. A repeated `reload` would otherwise find this read still
    // running and return, and `#change` would mark it stale before the callback looks at
    // `read.stale`, which would discard the listed questions.
    this.#reads.delete(sessionId);
    // Two checks: the call itself may fail, and so may the list inside its answer.
    const listed = approvals.ok && approvals.value.ok ? approvals.value.value : null;
    // A failed read of approvals announces the open ones again, which must not start another read.
    if (read.stale && listed) return this.reload(sessionId);
    // Each kind falls back on its own. If approvals fail while questions arrive, the known
    // approvals stay and the questions are replaced, unless an event came in between: then the
    // known questions are newer and stay too.
    this.#change(sessionId, (known) => [
      ...(listed ?? known.filter(isApproval)),
      ...(questions.ok && !read.stale ? questions.value : known.filter((wait) => !isApproval(wait))),
    ]);
  }

  decide(approval: HarnessApprovalRequest, decision: HarnessApprovalDecision): Promise<Result<null>> {
    const { approvalId, sessionId } = approval;
    const request = { schemaVersion: 1, approvalId, sessionId, decision } as const;
    return this.#respond(approval, this.#relay.call('approvals.respond', request));
  }

  dismiss(question: HarnessQuestionRequest): Promise<Result<null>> {
    const { questionId, sessionId } = question;
    const request = { schemaVersion: 1, questionId, sessionId } as const;
    return this.#respond(question, this.#relay.call('questions.reject', request));
  }

  /** An agent that waits for an answer reads nothing else. */
  async dismissQuestions(sessionId: HarnessSessionId): Promise<void> {
    // A snapshot, since each dismissal changes the state. One that fails yields a result instead
    // of rejecting, so the others still finish.
    const asked = this.state.get().filter((wait) => !isApproval(wait) && wait.sessionId === sessionId);
    await Promise.all(asked.map((question) => this.dismiss(question as HarnessQuestionRequest)));
  }

  async #respond(wait: Wait, response: Promise<Result<null>>): Promise<Result<null>> {
    const result = await response;
    if (result.ok) this.settle(wait.sessionId, waitId(wait));
    // The answer may have arrived all the same; only a card that still waits offers another try.
    else await this.reload(wait.sessionId);
    return result;
  }

  #add(wait: Wait): void {
    // A wait announced again replaces its earlier copy, so an id appears once per chat.
    this.#change(wait.sessionId, (waits) => [...waits.filter((one) => waitId(one) !== waitId(wait)), wait]);
  }

  #change(sessionId: string, change: (waits: readonly Wait[]) => readonly Wait[]): void {
    // Marked even if nothing changes below: an event may settle a wait that only the running read
    // has seen.
    const read = this.#reads.get(sessionId);
    if (read) read.stale = true;
    const all = this.state.get();
    const before = all.filter((wait) => wait.sessionId === sessionId);
    const after = change(before);
    // Leaves the cell untouched, so its listeners hear nothing of chats without waits.
    if (before.length === 0 && after.length === 0) return;
    const others = all.filter((wait) => wait.sessionId !== sessionId);
    this.state.set([...others, ...after].toSorted((a, b) => compareCodeUnits(a.createdAt, b.createdAt)));
  }
}
