// Two kinds of approval meet in a chat: the engine's own permissions, and the tool policy's, which wait here.
import {
  ToolApprovalProtocolRequestSchema,
  ToolApprovalWaitRequestSchema,
  type ToolApprovalResponse,
  type ToolApprovalWaitResult,
} from '../../contracts/agents/approval-requests.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import {
  assertSessionApprovalAllowed,
  RespondToHarnessApprovalRequestSchema,
  TOOL_APPROVAL_PREFIX,
  type HarnessApprovalRequest,
  type RespondToHarnessApprovalRequest,
} from '../../contracts/harness/approvals.ts';
import { ReadHarnessSessionInteractionRequestSchema } from '../../contracts/harness/prompts.ts';
import type { ApprovalEvent } from '../approvals/cards.ts';
import type { CurrentRun } from '../approvals/computer-use.ts';
import { revokeApprovals, saveState } from './chat-state.ts';
import type { AdapterContext } from './context.ts';
import { sessionUpserted } from './events/harness-event.ts';
import { normalizeEvent } from './events/normalize.ts';
import { assertVersions } from './guards.ts';
import { isWaiting, isWorking } from './session-records.ts';
import {
  approvalCards,
  engineApprovals,
  readEngineInteractions,
  recordInteractionStop,
  republishPolicyCards,
} from './interactions.ts';

const INACTIVE_CHAT = 'The tool call no longer belongs to an active chat.';
const OWNERSHIP_CYCLE = 'Invalid subagent approval ownership.';
/**
 * Covers just the decisions that the engine can take. `answerEngine` refuses `allow_always` and
 * `allow_run` first, which also narrows the type enough for the lookup.
 */
const ENGINE_REPLIES = { allow_once: 'once', allow_session: 'always', deny: 'reject' } as const;

/**
 * Opens a card and waits for its decision. The wait is scoped to the root chat, so a subagent's
 * call is handled under the chat that started it.
 */
export async function requestToolApproval(
  context: AdapterContext,
  input: unknown,
  signal: AbortSignal,
): Promise<ToolApprovalWaitResult> {
  const request = ToolApprovalWaitRequestSchema.parse(input);
  // The walk begins at the calling chat and goes up, so the message tells whether that chat itself
  // or one above it is inactive.
  const scope = await rootChat(context, request.sessionId, OWNERSHIP_CYCLE, (sessionId, isActive) => {
    if (isActive) return;
    throw new Error(sessionId === request.sessionId ? INACTIVE_CHAT : 'The parent chat is no longer active.');
  });
  // The walk awaits the bindings, and the call may have been aborted meanwhile. Without this check
  // a card could open for a call that is already gone.
  signal.throwIfAborted();
  const wait = () => context.toolApprovals.wait(request, signal, scope);
  if (!request.computerRun) return wait();
  // Both the run and the wait are passed as functions, which leaves it to `authorize` when to look
  // up the run and whether to open a card.
  return context.computerUse.authorize(
    () => browserRunContext(context, request.sessionId, signal),
    wait,
    signal,
  );
}

export async function observeToolApproval(
  context: AdapterContext,
  input: unknown,
  observer: AbortSignal,
  owner: AbortSignal,
): Promise<ToolApprovalResponse> {
  const request = ToolApprovalProtocolRequestSchema.parse(input);
  const scope = await rootChat(context, request.sessionId, OWNERSHIP_CYCLE, (_, isActive) => {
    // Releasing grants nothing, and follows every stop.
    if (!isActive && request.action !== 'approval.release') throw new Error(INACTIVE_CHAT);
  });
  return context.toolApprovals.protocol(request, observer, owner, scope);
}

/** The run is the one that the adapter knows; no caller can choose it. */
export async function browserRunContext(
  context: AdapterContext,
  sessionId: string,
  signal: AbortSignal,
): Promise<CurrentRun> {
  const rootSessionId = await rootChat(context, sessionId, 'Invalid browser ownership.', (chat, isActive) => {
    // Has to come first: a stopping chat also counts as inactive, so the next line would turn a
    // cancellation into a plain error.
    if (context.turns.isStopping(chat)) throw new CapabilityFailure('cancelled');
    if (!isActive || context.turns.ended(chat)) throw new Error('Browser run is no longer active.');
  });
  signal.throwIfAborted();
  // The prompt is the root chat's, even when a subagent makes the call, because the run belongs to
  // the root.
  const promptMessageId = context.turns.promptId(rootSessionId);
  if (promptMessageId === undefined) throw new Error('Browser requires a current native execution.');
  return { rootSessionId, promptMessageId };
}

/** A subagent's calls belong to the chat that started it. `check` sees every chat on the way there. */
async function rootChat(
  { bindings, turns }: AdapterContext,
  start: string,
  cycleMessage: string,
  check: (sessionId: string, isActive: boolean) => void,
): Promise<string> {
  const visited = new Set<string>();
  // Goes from parent to parent until a root returns, or leaves the loop when an id comes up again.
  // With A under B and B under A, it visits A and B, meets A once more and throws.
  for (let sessionId = start; !visited.has(sessionId);) {
    visited.add(sessionId);
    const { lifecycle, isSubagent, parentSessionId } = await bindings.require(sessionId);
    check(sessionId, lifecycle === 'active' && !turns.isStopping(sessionId));
    // Having a parent is not enough: a fork has one too, but is no subagent, so it is its own
    // root.
    if (!isSubagent || parentSessionId === null) return sessionId;
    sessionId = parentSessionId;
  }
  throw new Error(cycleMessage);
}

export async function listApprovals(
  context: AdapterContext,
  input: unknown,
): Promise<HarnessApprovalRequest[]> {
  const { sessionId } = ReadHarnessSessionInteractionRequestSchema.parse(input);
  const binding = await context.bindings.require(sessionId);
  const snapshot = (complete: boolean, { length: count }: readonly unknown[]) =>
    context.approvalDiagnostic({ phase: 'snapshot', sessionId, complete, count });
  // When the engine cannot be read, the policy cards are still known. They are counted in an
  // incomplete snapshot and published again, and then the error goes on to the caller.
  const permissions = await engineApprovals(context, sessionId).catch((error: unknown) => {
    snapshot(false, context.toolApprovals.list(sessionId));
    republishPolicyCards(context, binding);
    throw error;
  });
  const cards = approvalCards(context, binding, permissions);
  snapshot(true, cards);
  return cards;
}

export async function respondToApproval(context: AdapterContext, input: unknown): Promise<void> {
  const request = RespondToHarnessApprovalRequestSchema.parse(input);
  const { sessionId, approvalId, decision } = request;
  assertVersions(context.options);
  await context.bindings.require(sessionId);
  // A denial counts as stopping the run, except in a chat with a recorded resting state, where the
  // card opened while no agent was working.
  const stopsRun = decision === 'deny' && !context.restingStates.has(sessionId);
  // The stop is recorded before the reply goes out. If the reply fails, it is undone, so the chat
  // is not left marked as stopped over a decision that never arrived.
  const undoStop = stopsRun ? await recordInteractionStop(context, sessionId) : undefined;
  try {
    // The id's prefix alone decides whether the policy or the engine gets the answer.
    await (approvalId.startsWith(TOOL_APPROVAL_PREFIX) ? answerPolicy : answerEngine)(context, request);
  } catch (error) {
    await undoStop?.();
    throw error;
  }
}

async function answerPolicy(
  context: AdapterContext,
  request: RespondToHarnessApprovalRequest,
): Promise<void> {
  const { sessionId, decision } = request;
  await context.toolApprovals.reply(sessionId, request.approvalId, decision);
  if (decision !== 'deny') return;
  // A denied policy card also rejects the engine's own pending permissions in this chat, one after
  // the other. Other decisions leave those open.
  for (const { approvalId } of await engineApprovals(context, sessionId)) {
    await context.transport.replyToApproval({ sessionId, approvalId, reply: 'reject' });
  }
}

async function answerEngine(
  context: AdapterContext,
  request: RespondToHarnessApprovalRequest,
): Promise<void> {
  const { sessionId, approvalId, decision } = request;
  if (decision === 'allow_always' || decision === 'allow_run') {
    throw new Error('Persistent approval is unavailable for this runtime request.');
  }
  // Earlier approvals are revoked before the engine hears the refusal, so they are gone by the
  // time it reacts.
  if (decision === 'deny') await revokeApprovals(context, sessionId);
  if (decision === 'allow_session') {
    // The action is looked up in the engine's pending list by id and not taken from the caller,
    // since it decides whether a session-wide approval is allowed.
    const pending = await engineApprovals(context, sessionId);
    assertSessionApprovalAllowed(pending.find((approval) => approval.approvalId === approvalId)?.action);
  }
  await context.transport.replyToApproval({ sessionId, approvalId, reply: ENGINE_REPLIES[decision] });
}

/** Publishes the opening or closing of a policy card like the engine's own. */
export async function publishApprovalEvent(context: AdapterContext, event: ApprovalEvent): Promise<void> {
  const { sessionId, approvalId } = event;
  if (event.type === 'approval.requested') {
    // Remembers what a resting chat goes back to, and must run before the event is published as a
    // waiting state. Working and waiting states are not recorded, so a second card does not
    // overwrite what the first one saved.
    const state = (await context.bindings.find(sessionId))?.state;
    if (state && !isWorking(state) && !isWaiting(state)) context.restingStates.set(sessionId, state);
  }
  for (const normalized of await normalizeEvent(context, event)) context.events.publish(normalized);
  if (event.type === 'approval.requested') {
    context.approvalDiagnostic({
      phase: 'projection',
      sessionId,
      approvalId,
      count: event.members?.length ?? 1,
    });
  } else if (!(await restAfterApproval(context, sessionId))) {
    // After a refusal too: the agent reads it and goes on.
    await resumeAfterApproval(context, sessionId);
  }
}

/** Returns false when an agent works in the chat. */
async function restAfterApproval(context: AdapterContext, sessionId: string): Promise<boolean> {
  // Puts a chat back to the state it had before its first card, for example from awaiting approval
  // to idle. While other cards are open the record stays for the last one to use.
  const state = context.restingStates.get(sessionId);
  if (!state || context.toolApprovals.list(sessionId).length > 0) return false;
  // Removed before the first await, so that two cards closing together cannot both restore the
  // state.
  context.restingStates.delete(sessionId);
  const isResting = (await context.transport.sessionState(sessionId)) === 'idle';
  // Either the engine has started working or something else has changed the chat's state; in both
  // cases the remembered state is out of date.
  if (!isResting || (await context.bindings.find(sessionId))?.state !== 'awaiting_approval') return false;
  // A turn may open during the awaits above, so the condition goes along with the save instead of
  // being tested here.
  const onlyIf = () => !context.turns.isOpen(sessionId);
  context.events.publish(sessionUpserted(await saveState(context, sessionId, state, { onlyIf })));
  return true;
}

/** The engine knows nothing of policy cards, so it sends no word when the last one closes. */
async function resumeAfterApproval(context: AdapterContext, sessionId: string): Promise<void> {
  // A function and not a value, because it is asked again after the awaits, when a new card may
  // have opened.
  const hasCards = () => context.toolApprovals.list(sessionId).length > 0;
  if (hasCards()) return;
  const { approvals, questions } = await readEngineInteractions(context, sessionId);
  // A missing approvals list also ends here, since undefined is not 0. Without a full answer from
  // the engine the chat's state is left alone.
  if (approvals?.length !== 0 || !questions) return;
  if ((await context.bindings.find(sessionId))?.state !== 'awaiting_approval' || hasCards()) return;
  // An open question still blocks the agent, so the chat moves on to waiting for that. It counts
  // as running just when nothing is left to answer.
  const state = questions.length > 0 ? 'awaiting_question' : 'running';
  // Keeps a turn that ended in the meantime from being marked as running again.
  const onlyIf = () => !context.turns.ended(sessionId);
  context.events.publish(sessionUpserted(await saveState(context, sessionId, state, { onlyIf })));
}
