import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';

const MAX_SETTLED = 2000;

type Wait = 'permission' | 'question';

/** What an event says of its chat. Without a phase it only announces a prompt. */
export interface AttentionSignal {
  readonly phase?: Wait | 'running' | 'stopped';
  readonly questionId?: string | undefined;
  /** The open interaction that the phase stands for. */
  readonly waitKey?: string;
}

const RUNNING: AttentionSignal = { phase: 'running' };

/** Follows one chat through its turns, approvals and questions. */
export class ChatAttention {
  /** The task's chat that this one works for, once that is known. */
  root: string | undefined;
  /** "running" is accounted for in this turn. */
  active = false;
  latestPrompt: { readonly id: string; readonly createdAt: string } | undefined;
  answer: { readonly promptId: string; readonly messageId: string; readonly createdAt: string } | undefined;
  readonly #pending = new Map<string, Wait>();
  readonly #settled = new BoundedSet<string>(MAX_SETTLED);
  /** The prompt whose turn has finished; null when it is not known. */
  #stoppedPrompt: string | null | undefined;
  /** The engine is at work for a summary that the member asked for, which answers no prompt. */
  #isCompacting = false;

  get isWaiting(): boolean {
    return this.#pending.size > 0;
  }

  /** Further activity would tell the cloud nothing. */
  get isAccountedFor(): boolean {
    return this.active || this.#stoppedPrompt !== undefined;
  }

  get promptId(): string | undefined {
    return this.latestPrompt?.id ?? this.answer?.promptId;
  }

  waitsFor(key: string): boolean {
    return this.#pending.has(key);
  }

  /** The end of a compaction, or of a turn that a newer one has replaced. */
  endsNoTurn(event: HarnessEvent): boolean {
    if (event.kind !== 'execution.finished') return false;
    const { promptMessageId } = event;
    if (!promptMessageId) return this.#isCompacting;
    // A prompt that fails before its answer begins is the newest turn all the same.
    return (
      this.answer !== undefined &&
      promptMessageId !== this.answer.promptId &&
      promptMessageId !== this.latestPrompt?.id
    );
  }

  /** Null for an event that changes nothing for the task. */
  take(event: HarnessEvent): AttentionSignal | null {
    switch (event.kind) {
      case 'message.upserted':
        return event.observation === 'replay' ? null : this.#takeMessage(event.message);
      case 'approval.requested':
        return this.#open(`p:${event.approval.approvalId}`, 'permission');
      case 'question.requested':
        return this.#open(`q:${event.question.questionId}`, 'question');
      case 'approval.resolved':
        return this.#settle(`p:${event.approvalId}`) && event.decision !== 'deny' ? RUNNING : null;
      case 'question.resolved': {
        const { questionId, resolution } = event;
        if (this.#settled.has(`q:${questionId}`)) return null;
        this.#settle(`q:${questionId}`);
        return resolution === 'rejected' ? { phase: 'question', questionId } : null;
      }
      case 'interactions.reconciled':
        return this.#reconcile(event);
      case 'execution.finished':
        for (const key of this.#pending.keys()) this.#settle(key);
        this.#stoppedPrompt = event.promptMessageId ?? this.answer?.promptId ?? null;
        this.active = false;
        return { phase: 'stopped' };
      case 'compaction.updated':
        // Its end is not yet that of the engine's run. The next answer is.
        if (!event.automatic) this.#isCompacting = event.state !== 'failed';
        return null;
      case 'session.upserted':
        return event.session.state === 'running' || event.session.state === 'retrying'
          ? this.#activity()
          : null;
      default:
        return this.#activity();
    }
  }

  /** Output of the answer to the member's newest prompt, as opposed to the echo of an earlier one. */
  isFreshOutput(event: HarnessEvent): boolean {
    const { answer } = this;
    if (!answer || answer.promptId !== this.latestPrompt?.id) return false;
    if (event.kind === 'message.delta') return event.messageId === answer.messageId && event.delta !== '';
    return (
      event.kind === 'tool.activity' &&
      event.messageId === answer.messageId &&
      (event.promptMessageId ?? answer.promptId) === answer.promptId
    );
  }

  #activity(): AttentionSignal | null {
    return this.#isCompacting ? null : RUNNING;
  }

  #takeMessage({
    id,
    role,
    state,
    summary,
    createdAt,
    parentMessageId: promptId,
  }: HarnessMessage): AttentionSignal | null {
    if (role === 'user') {
      if (this.latestPrompt && createdAt < this.latestPrompt.createdAt) return null;
      this.latestPrompt = { id, createdAt };
      return {};
    }
    if (role !== 'assistant' || state !== 'streaming' || promptId === null) return null;
    if (summary && this.#isCompacting) return null;
    this.#isCompacting = false;
    const { answer } = this;
    const isSameTurn = answer?.promptId === promptId;
    if (answer && (createdAt < answer.createdAt || (createdAt === answer.createdAt && !isSameTurn)))
      return null;
    if (!isSameTurn) this.active = false;
    if (this.#stoppedPrompt !== promptId) this.#stoppedPrompt = undefined;
    this.answer = { promptId, messageId: id, createdAt };
    return RUNNING;
  }

  #open(key: string, phase: Wait): AttentionSignal | null {
    if (this.#pending.has(key) || this.#settled.has(key) || this.#stoppedPrompt !== undefined) return null;
    this.#pending.set(key, phase);
    return this.#waiting(key, phase);
  }

  #reconcile({ approvals, questions }: Extract<HarnessEvent, { kind: 'interactions.reconciled' }>) {
    const waits = [
      ...approvals.map(({ approvalId: id }) => [`p:${id}`, 'permission'] as const),
      ...questions
        .map(({ questionId }) => questionId)
        .toSorted(compareCodeUnits)
        .map((id) => [`q:${id}`, 'question'] as const),
    ].filter(([key]) => !this.#settled.has(key));
    this.#pending.clear();
    for (const [key, phase] of waits) this.#pending.set(key, phase);
    const [first] = waits;
    return first ? this.#waiting(first[0], first[1]) : null;
  }

  #waiting(waitKey: string, phase: Wait): AttentionSignal {
    this.active = false;
    return { phase, waitKey, questionId: phase === 'question' ? waitKey.slice(2) : undefined };
  }

  /** Returns whether it was open. */
  #settle(key: string): boolean {
    this.#settled.add(key);
    this.active = false;
    return this.#pending.delete(key);
  }
}
