import type { ToolApprovalWaitResult } from '../../contracts/agents/approval-requests.ts';
import { isAskedByAnotherChat } from '../../contracts/harness/internal-agents.ts';
import { raceSignal } from '../../support/wait.ts';

export interface CurrentRun {
  readonly rootSessionId: string;
  readonly promptMessageId: string;
}

interface Consent {
  run: string;
  forSession: boolean;
  readonly decision: Promise<ToolApprovalWaitResult>;
  /** The call that opened the card was aborted before the member answered. */
  withdrawn: boolean;
  readonly revision: number;
}

/** The member decides on computer use once for each run, or once for the whole chat. */
export class ComputerUseConsent {
  readonly #consents = new Map<string, Consent>();
  /** For runs that another chat's message began. They leave the chat's own consent as it is. */
  readonly #foreignConsents = new Map<string, Consent>();
  #revision = 0;

  async authorize(
    currentRun: () => Promise<CurrentRun>,
    approve: () => Promise<ToolApprovalWaitResult>,
    signal: AbortSignal,
  ): Promise<ToolApprovalWaitResult> {
    signal.throwIfAborted();
    const { rootSessionId: chat, promptMessageId: run } = await currentRun();
    const isForeign = isAskedByAnotherChat(run);
    const consents = isForeign ? this.#foreignConsents : this.#consents;
    let consent = consents.get(chat);
    if (consent?.forSession && !isForeign) {
      consent.run = run;
      return { allowed: true, computerSession: true };
    }
    if (consent?.run !== run) consent = this.#ask(consents, chat, run, approve, signal);
    const decision = await raceSignal(consent.decision, signal);
    signal.throwIfAborted();
    // The card went with the call that opened it; this call has had no answer yet.
    if (consent.withdrawn) return this.authorize(currentRun, approve, signal);
    const now = await currentRun();
    if (now.rootSessionId !== chat || now.promptMessageId !== run || consents.get(chat) !== consent) {
      throw new Error('Computer-use approval no longer belongs to the current run.');
    }
    if (decision.computerSession && consent.revision === this.#revision) consent.forSession = true;
    return decision;
  }

  revoke(sessionId: string): void {
    this.#consents.delete(sessionId);
    this.#foreignConsents.delete(sessionId);
  }

  clear(): void {
    this.#consents.clear();
    this.#foreignConsents.clear();
  }

  /** A run that was allowed goes on; later runs ask again. */
  forgetSessions(): void {
    this.#revision += 1;
    for (const consent of this.#consents.values()) consent.forSession = false;
  }

  #ask(
    consents: Map<string, Consent>,
    chat: string,
    run: string,
    approve: () => Promise<ToolApprovalWaitResult>,
    signal: AbortSignal,
  ): Consent {
    // An abort or a failure is not the member's refusal, so the run's next call asks again.
    const forget = () => consents.get(chat) === consent && consents.delete(chat);
    const withdraw = () => {
      consent.withdrawn = true;
      forget();
    };
    signal.addEventListener('abort', withdraw, { once: true });
    const decision = approve()
      .catch((error: unknown) => {
        forget();
        throw error;
      })
      .finally(() => signal.removeEventListener('abort', withdraw));
    const consent: Consent = { run, forSession: false, withdrawn: false, decision, revision: this.#revision };
    consents.set(chat, consent);
    return consent;
  }
}
