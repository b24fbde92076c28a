// What a chat waits for: its approval cards and its questions.
import { TaskApprovalFactsSchema } from '../../contracts/agents/approval-card.ts';
import { ToolApprovalWaitRequestSchema } from '../../contracts/agents/approval-requests.ts';
import {
  AutomationApprovalFactsSchema,
  ProjectApprovalFactsSchema,
} from '../../contracts/automations/approval.ts';
import { QUESTION_TEXT_MAX_LENGTH } from '../../contracts/chat/question-text.ts';
import {
  HarnessApprovalRequestSchema,
  isSingleUseApproval,
  type HarnessApprovalRequest,
} from '../../contracts/harness/approvals.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import {
  HarnessQuestionRequestSchema,
  type HarnessQuestionRequest,
} from '../../contracts/harness/questions.ts';
import {
  redactCredentialLikeContent,
  redactCredentialLikeValues,
} from '../../contracts/safety/credentials.ts';
import { cutText } from '../../contracts/values/text.ts';
import type { UtcTimestamp } from '../../contracts/values/times.ts';
import { DOWNLOAD_TEXTS, projectApprovalRequestDetails } from '../approvals/details.ts';
import type { TransportApproval, TransportQuestion } from '../engine-transport.ts';
import { defined, recordOf } from '../projection/fields.ts';
import { recordStop, saveState, untilNextEvent } from './chat-state.ts';
import type { AdapterContext } from './context.ts';
import { finishTurn } from './events/finish-turn.ts';
import { harnessEvent, sessionUpserted } from './events/harness-event.ts';
import { assertBoundary, assertInChat } from './guards.ts';
import { newestMessages } from './messages.ts';
import { canonicalTimestamp } from './session-records.ts';

/**
 * Keyed by the approval's action and spread into the card by toApproval after the general details,
 * so the label and rationale here replace any given there. An action without an entry yields
 * undefined, and spreading that adds nothing.
 */
const RUN_CARDS: ReadonlyMap<string, object> = new Map([
  [
    'ostrel_browser_run',
    {
      browserRun: true,
      capabilityLabel: 'Browser access',
      rationale:
        'Use the embedded browser for this run or this chat session. Website logins are shared within your account and organization. Stop browser access revokes either choice.',
    },
  ],
  [
    'ostrel_computer_run',
    {
      computerRun: true,
      capabilityLabel: 'Computer use',
      rationale: 'Use desktop apps for this run or this chat session.',
    },
  ],
]);

/**
 * Turns an engine permission or a policy card into the contract's approval. An approval of another
 * chat throws, and so does a result that the schema refuses.
 */
export function toApproval(
  { attribution, toolApprovals }: AdapterContext,
  binding: HarnessSessionBinding,
  approval: TransportApproval,
): HarnessApprovalRequest {
  const { approvalId, messageId, action } = approval;
  assertInChat(binding.sessionId, [approval]);
  if (messageId !== null) attribution.rememberApproval(binding.sessionId, approvalId, messageId);
  const metadata = recordOf(approval.metadata);
  // safeParse gives undefined for an absent or malformed argument instead of throwing, so the card
  // is still built, only without its download fields.
  const download = ToolApprovalWaitRequestSchema.shape.browserDownload.safeParse(
    recordOf(recordOf(metadata?.mcp)?.arguments)?.browserDownload,
  ).data;
  // Later spreads win: the run cards' texts replace the general details, and DOWNLOAD_TEXTS
  // replaces both. The automation, project and task facts are each read with safeParse, so a
  // malformed one drops out without costing the member the whole card.
  return HarnessApprovalRequestSchema.parse({
    schemaVersion: 1,
    approvalId,
    sessionId: binding.sessionId,
    messageId,
    toolCallId: approval.callId,
    ...projectApprovalRequestDetails(approval),
    onceOnly: isSingleUseApproval(action),
    ...RUN_CARDS.get(action),
    // An agent can give any tool an argument of that name; it must not relabel a command as a download.
    ...(download &&
      approval.title === 'browser.download' && {
        browserDownload: redactCredentialLikeContent(download),
        ...DOWNLOAD_TEXTS,
      }),
    ...defined({
      members: approval.members?.map(({ sessionId, callId }) => ({ sessionId, toolCallId: callId })),
      automation: AutomationApprovalFactsSchema.safeParse(metadata?.automation).data,
      project: ProjectApprovalFactsSchema.safeParse(metadata?.project).data,
      task: TaskApprovalFactsSchema.safeParse(redactCredentialLikeContent(metadata?.task)).data,
      ...toolApprovals.lastingGrant(approvalId),
    }),
    workspaceHandleId: binding.workspaceHandleId,
    createdAt: canonicalTimestamp(approval.createdAtMs),
  });
}

/**
 * Redaction runs before the cut, because a credential split at the length limit might no longer be
 * recognised as one.
 */
export function toQuestion(sessionId: string, asked: TransportQuestion): HarnessQuestionRequest {
  assertInChat(sessionId, [asked]);
  // A card that the boundary refuses would leave the run waiting for an answer that nobody can give.
  const shown = (text: string) => cutText(redactCredentialLikeValues(text), QUESTION_TEXT_MAX_LENGTH);
  return HarnessQuestionRequestSchema.parse({
    schemaVersion: 1,
    questionId: asked.id,
    sessionId,
    messageId: asked.messageId,
    toolCallId: asked.callId,
    questions: asked.questions.map(({ header, question, options, multiple, custom }) => ({
      header: shown(header),
      question: shown(question),
      options: options.map(({ label, description }) => ({
        label: shown(label),
        description: shown(description),
      })),
      multiple,
      allowCustomAnswer: custom,
    })),
    createdAt: canonicalTimestamp(asked.createdAtMs),
  });
}

export async function engineApprovals(
  { transport }: AdapterContext,
  sessionId: string,
): Promise<readonly TransportApproval[]> {
  // A transport without this method counts as having no open approvals, not as unreadable. A
  // failed read still rejects, and the caller decides what that means.
  return (await transport.listPendingApprovals?.(sessionId)) ?? [];
}

/** The engine's open approvals and questions; a list that could not be read is undefined. */
export async function readEngineInteractions(context: AdapterContext, sessionId: string) {
  // Each read has its own catch, so one failure does not discard the other list. The difference
  // between undefined and empty matters to remainingWait: with no cards open, a chat saved as
  // 'awaiting_approval' keeps that state when approvals are undefined, but stops waiting when both
  // lists come back empty.
  const [approvals, questions] = await Promise.all([
    engineApprovals(context, sessionId).catch(() => undefined),
    context.transport.listQuestions({ sessionId }).catch(() => undefined),
  ]);
  return { approvals, questions };
}

/** The engine's permissions, then the policy's open cards. */
export function approvalCards(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  fromEngine: readonly TransportApproval[],
): HarnessApprovalRequest[] {
  return [...fromEngine, ...context.toolApprovals.list(binding.sessionId)].map((approval) =>
    toApproval(context, binding, approval),
  );
}

/** Keeps the policy's cards in sight while the engine cannot list its own. */
export function republishPolicyCards(context: AdapterContext, binding: HarnessSessionBinding): void {
  // The empty list stands for "unknown", not "none". Hence single requests are published here and
  // not 'interactions.reconciled', which carries the full lists.
  for (const approval of approvalCards(context, binding, [])) {
    context.events.publish(harnessEvent({ kind: 'approval.requested', approval }));
  }
}

/**
 * Approvals take precedence: one approval and two questions give 'awaiting_approval', and the same
 * questions alone give 'awaiting_question'. With nothing open the result is undefined, so that
 * callers can fall back to another state.
 */
export function waitingState(approvals: readonly unknown[], questions: readonly unknown[]) {
  if (approvals.length > 0) return 'awaiting_approval';
  return questions.length > 0 ? 'awaiting_question' : undefined;
}

/**
 * Sorts the timestamps as text, which is time order only while they share one uniform UTC form;
 * both card builders use canonicalTimestamp for that. An empty list gives undefined.
 */
export function earliestRequest(requests: readonly { readonly createdAt: UtcTimestamp }[]) {
  return requests.map(({ createdAt }) => createdAt).toSorted()[0];
}

/** Publishes all that the chat waits for and saves its state, unless an event overtook the engine's answer. */
export async function refreshInteractionState(
  context: AdapterContext,
  sessionId: string,
): Promise<HarnessSessionBinding> {
  const { transport, events, turns } = context;
  // Taken before the reads, so that an event arriving during them is noticed.
  const isCurrent = untilNextEvent(context, sessionId);
  // Unlike in readEngineInteractions, a failed read rejects the whole refresh, so nothing is
  // published or saved from partial data.
  const [permissions, asked, runState] = await Promise.all([
    engineApprovals(context, sessionId),
    transport.listQuestions({ sessionId }),
    transport.sessionState(sessionId),
  ]);
  const binding = await context.bindings.require(sessionId);
  // Nothing is awaited between this check and the call to saveState, so the cards, the marks and
  // the published lists all rest on the same moment.
  if (!isCurrent()) return binding;
  const approvals = approvalCards(context, binding, permissions);
  const cards = asked.map((question) => toQuestion(sessionId, question));
  const questions = context.questions.reconcile(sessionId, cards);
  events.publish(harnessEvent({ kind: 'interactions.reconciled', sessionId, approvals, questions }));
  const waiting = waitingState(approvals, questions);
  // The mark outlives this call and is what a later refresh goes by. Say an idle engine has one
  // open question: the turn is parked. Once that is dismissed, the next refresh finds no cards, an
  // idle engine and a parked turn, and ends it as cancelled.
  if (waiting && runState === 'idle') turns.markParked(sessionId);
  // The member dismissed or stopped what an idle engine had left open.
  const isAbandoned = !waiting && runState === 'idle' && turns.isParked(sessionId);
  const finished = isAbandoned && finishTurn(context, sessionId, 'cancelled');
  // An idle report does not tell that the last run failed; only the saved state does. Without
  // this, a refresh would overwrite 'failed' with 'idle'.
  const hasFailed = runState === 'idle' && binding.state === 'failed';
  // Open cards decide first, then an earlier failure, then the engine's own state. The new guard
  // covers the wait of the save itself.
  const saved = await saveState(context, sessionId, waiting ?? (hasFailed ? 'failed' : runState), {
    onlyIf: untilNextEvent(context, sessionId),
    waitingSince: earliestRequest([...approvals, ...questions]),
  });
  // The chat's state goes out before the turn's end, the same order in which turn-ends.ts returns
  // them.
  events.publish(sessionUpserted(saved));
  if (finished) events.publish(finished);
  return saved;
}

/** A denial or a dismissed question stops the run from the member's side, so its end does not read as a failure. */
export async function recordInteractionStop(
  context: AdapterContext,
  sessionId: string,
): Promise<() => Promise<unknown>> {
  let promptId = context.turns.promptId(sessionId);
  if (promptId === undefined) {
    // Turns knows no prompt for this chat, so it is worked out from the latest messages. Summaries
    // are left out, as rememberAnswer does, and sorting oldest first lets findLast pick the
    // newest.
    const messages = (await newestMessages(context, sessionId, 100))
      .filter(({ summary }) => !summary)
      .toSorted((left, right) => left.createdAtMs - right.createdAtMs);
    // The newest answer's parent comes before the newest user message, which may still be queued.
    // With prompt u1, its answer a1 and then prompt u2, the stop goes to u1. Without an answer
    // that names a parent, u2 is taken.
    promptId =
      messages.findLast(({ role }) => role === 'assistant')?.parentMessageId ??
      messages.findLast(({ role }) => role === 'user')?.id;
  }
  // With no prompt to name, this throws before any stop is recorded.
  assertBoundary(promptId);
  const undoStop = await recordStop(context, sessionId, promptId);
  // For a repeated refusal of the same prompt, markRefused keeps the first undo, while the caller
  // still receives the one from its own call.
  context.turns.markRefused(sessionId, promptId, undoStop);
  return undoStop;
}
