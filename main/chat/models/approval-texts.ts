/*
 * Writes a short explanation of a pending approval with a model, and falls back to null when that
 * fails or takes too long. Calls go through a bounded map of promises keyed by account, approval
 * and locale. A miss starts one run that finds the approval, gathers context, asks the model and
 * filters its output. That run shares a mutable progress object with its caller, so the diagnostic
 * can name the stage reached even after a failure.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { HarnessApprovalRequest } from '../../contracts/harness/approvals.ts';
import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import { approvalTextEligible } from '../../contracts/product-api/chat/approvals.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { monotonicClock } from '../../support/clock.ts';
import { deadlineSignal, type Scheduler } from '../../support/deadline.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { raceSignal } from '../../support/wait.ts';
import type { UsageLookup } from '../usage/attribution.ts';
import { approvalTextInput, approvalTextInstructions, plainApprovalText } from './approval-prompt.ts';
import { MemoryModelTextError, type MemoryModelText } from './one-shot.ts';

/**
 * Covers the whole run, lookups included, not just the model request.
 */
const APPROVAL_TEXT_DEADLINE_MS = 10_000;
const APPROVAL_TEXT_MAX_TOKENS = 1024;
const CACHED_TEXTS = 100;

interface ApprovalTextOptions {
  readonly text: Pick<MemoryModelText, 'request'>;
  readonly pendingApprovals: (sessionId: string) => Promise<readonly HarnessApprovalRequest[]>;
  /** The chat's latest messages, oldest first. */
  readonly messages: (sessionId: string) => Promise<readonly HarnessMessage[]>;
  readonly chatTask: UsageLookup;
  readonly record: RecordDiagnostic;
  readonly scheduler?: Scheduler;
}

interface ApprovalTextRequest {
  readonly sessionId: string;
  readonly approvalId: string;
  readonly locale: string;
}

/**
 * The text is null for each reason other than 'generated'.
 */
interface Outcome {
  readonly text: string | null;
  readonly reason: string;
}

/** How far the writing of one text has come, for its diagnostic. */
type Progress = { stage: 'approval' | 'context' | 'inference'; category?: string; modelId?: string };

/** Explains a waiting action in the member's language. The card shows the text beside the action, never in its place. */
export class ApprovalTextWriter {
  readonly #options: ApprovalTextOptions;
  /** Holds promises, so that concurrent calls for one approval share one model request. */
  readonly #texts = new BoundedMap<string, Promise<Outcome>>(CACHED_TEXTS);

  constructor(options: ApprovalTextOptions) {
    this.#options = options;
  }

  /** Never rejects: null only means that there is no text to show. */
  async describe(scope: LocalDataScope, request: ApprovalTextRequest): Promise<string | null> {
    // Takes effect only if this call starts the run. A call that joins a run seven seconds old
    // waits three more at most.
    const signal = deadlineSignal(APPROVAL_TEXT_DEADLINE_MS, [], this.#options.scheduler);
    // The separator keeps neighbouring parts from running together into the same key.
    const key = [scope.organizationId, scope.accountId, request.approvalId, request.locale].join('\0');
    // No await may come between this lookup and the set below, or two concurrent calls could both
    // start a run.
    const outcome = this.#texts.get(key) ?? this.#writeAndRecord(scope, request, signal);
    this.#texts.set(key, outcome);
    // Other outcomes, a timeout included, stay in the map and answer later calls. The comparison
    // with outcome keeps a late caller from deleting a newer run's entry.
    const { text, reason } = await outcome;
    // An approval that is not listed yet may be by the next call.
    if (reason === 'not_found' && this.#texts.get(key) === outcome) this.#texts.delete(key);
    return text;
  }

  async #writeAndRecord(
    scope: LocalDataScope,
    request: ApprovalTextRequest,
    signal: AbortSignal,
  ): Promise<Outcome> {
    const startedAt = monotonicClock();
    // A rejected promise can't tell how far it got, so #write notes its stage here as it goes.
    const progress: Progress = { stage: 'approval' };
    // The race is needed because the lookups receive no signal and could outlast the deadline.
    const outcome = await raceSignal(this.#write(scope, request, signal, progress), signal).catch(
      (error: unknown) => {
        const known = error instanceof MemoryModelTextError ? error : undefined;
        if (known?.details) progress.modelId = known.details.modelId;
        // The signal is asked first, since an abort can surface as any kind of error.
        return { text: null, reason: signal.aborted ? 'timeout' : (known?.reason ?? 'request_failed') };
      },
    );
    const { text, reason } = outcome;
    // Recorded once per run, not per call. An ineligible approval is an expected result and stays
    // at info level.
    emitOperationDiagnostic(this.#options.record, {
      component: 'approval-text',
      code: 'generation.finished',
      level: text === null && reason !== 'ineligible' ? 'warning' : 'info',
      attributes: {
        ...progress,
        outcome: text === null ? 'fallback' : 'generated',
        reason,
        durationMs: Math.round(monotonicClock() - startedAt),
      },
    });
    return outcome;
  }

  async #write(
    scope: LocalDataScope,
    { sessionId, approvalId, locale }: ApprovalTextRequest,
    signal: AbortSignal,
    progress: Progress,
  ): Promise<Outcome> {
    const { pendingApprovals, messages, chatTask, text: model } = this.#options;
    // A failure of this lookup is not caught here and ends the run as request_failed, still in the
    // approval stage.
    const approval = (await pendingApprovals(sessionId)).find((pending) => pending.approvalId === approvalId);
    if (!approval) return { text: null, reason: 'not_found' };
    progress.category = approval.display?.category ?? approval.kind;
    // Stops before the chat is read or a model is asked.
    if (!approvalTextEligible(approval)) return { text: null, reason: 'ineligible' };
    progress.stage = 'context';
    // Both are optional extras: without messages the prompt says that the conversation is not
    // available, and without a task the usage has none.
    const [conversation, taskId] = await Promise.all([
      messages(sessionId).catch(() => []),
      chatTask(scope, sessionId).catch(() => null),
    ]);
    // The race has already answered the caller by then, but this run would go on and make a model
    // request that nobody waits for.
    signal.throwIfAborted();
    progress.stage = 'inference';
    const output = await model.request({
      scope,
      signal,
      instructions: approvalTextInstructions(locale),
      text: approvalTextInput(approval, conversation),
      system: true,
      appSessionId: `approval-text.${sessionId.replaceAll('_', '-')}`,
      taskId: taskId ?? null,
      maxTokens: APPROVAL_TEXT_MAX_TOKENS,
    });
    const text = plainApprovalText(output);
    // A reply that is not one plain line counts as a failure of its own, apart from request
    // errors.
    return { text, reason: text === null ? 'invalid_text' : 'generated' };
  }
}
