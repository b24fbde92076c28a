// Decides from the engine's reports when a turn has ended and how, and announces that once.
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import type { HarnessEvent } from '../../../contracts/harness/events.ts';
import type { HarnessSessionState } from '../../../contracts/harness/sessions.ts';
import type { TransportEvent, TransportMessage, TransportRunState } from '../../engine-transport.ts';
import { sleep } from '../../../support/wait.ts';
import { saveState } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { readEngineInteractions, waitingState } from '../interactions.ts';
import { isWaiting } from '../session-records.ts';
import { finishTurn } from './finish-turn.ts';
import { sessionUpserted } from './harness-event.ts';
import { normalizeMessage } from './message-events.ts';
import type { TurnStatus } from './turns.ts';

const SAVE_RETRY_MS = 5_000;

export function runStateReported(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  state: TransportRunState,
): Promise<HarnessEvent[]> {
  if (state === 'idle') return idleReported(context, binding);
  context.turns.markBusy(binding.sessionId);
  return savedAs(context, binding.sessionId, state);
}

export async function failureReported(
  context: AdapterContext,
  { sessionId, cancelledMessageId }: HarnessSessionBinding,
  { failureKind, errorCode }: Extract<TransportEvent, { type: 'execution.failed' }>,
): Promise<HarnessEvent[]> {
  const { turns, questions } = context;
  await context.toolApprovals.clear(sessionId);
  // A recovery ahead of this event in the lane has announced the end.
  if (turns.ended(sessionId)) return [];
  const isManual =
    turns.isStopping(sessionId) ||
    turns.isSteered(sessionId) ||
    (cancelledMessageId !== undefined && cancelledMessageId === turns.promptId(sessionId));
  turns.markStopped(sessionId, undefined);
  turns.markSteered(sessionId, false);
  if (isManual) questions.finish(sessionId);
  else if (questions.pending(sessionId)) return parked(context, sessionId, 'awaiting_question');
  // A run that nobody stopped was not cancelled: it broke off.
  const status = isManual ? failureKind : 'failed';
  const finished = finishTurn(context, sessionId, status, { errorCode });
  return [...(await savedAtRest(context, sessionId, true)), finished];
}

async function idleReported(
  context: AdapterContext,
  binding: HarnessSessionBinding,
): Promise<HarnessEvent[]> {
  const { turns, questions, toolApprovals } = context;
  const { sessionId } = binding;
  // A send or a stop can come in at every wait below; then the next report decides.
  const pumpLasts = context.eventLifetime();
  const promptId = turns.promptId(sessionId);
  const isCurrent = () => pumpLasts() && turns.promptId(sessionId) === promptId;
  const isOpen = () =>
    (turns.ended(sessionId) ?? 'completed') === 'completed' && !turns.isStopping(sessionId);

  if (isOpen() && (isWaiting(binding.state) || toolApprovals.list(sessionId).length > 0)) {
    const waiting = await remainingWait(context, binding);
    if (!isCurrent()) return [];
    if (waiting && isOpen()) return parked(context, sessionId, waiting);
  }

  const isActive = !turns.ended(sessionId) && (binding.state !== 'idle' || promptId !== undefined);
  const namePrompt = !turns.answer(sessionId)?.ambiguous;
  const succeeded = () => turns.isCompacting(sessionId) || turns.isSuccessful(sessionId);
  let replayed: HarnessEvent[] = [];
  if (isOpen() && isActive && !succeeded()) {
    const read = await readBack(context, sessionId).catch(() => undefined);
    if (!isCurrent()) return [];
    if (read && read.state !== 'idle' && isOpen()) return savedAs(context, sessionId, read.state);
    if (read) replayed = await normalizeMessage(context, binding, read.message, 'replay').catch(() => []);
  }
  if (!isCurrent()) return [];

  const stopped = turns.isStopping(sessionId) || (turns.isAnswerCancelled(sessionId) && !succeeded());
  turns.markStopped(sessionId, undefined);
  if (!stopped && questions.pending(sessionId)) {
    return [...replayed, ...(await parked(context, sessionId, 'awaiting_question'))];
  }
  const announced = turns.ended(sessionId);
  if (announced || !(stopped || isActive)) {
    if (announced) questions.finish(sessionId);
    return [...replayed, ...(await savedAtRest(context, sessionId))];
  }
  const status = stopped ? 'cancelled' : succeeded() ? 'completed' : 'failed';
  // Marked before the waits below, so that a send that returns meanwhile does not save "running" over it.
  const finished = finishTurn(context, sessionId, status, { namePrompt });
  questions.finish(sessionId);
  await toolApprovals.clear(sessionId);
  return [...replayed, ...(await savedAtRest(context, sessionId, true)), finished];
}

/** An idle engine with an open approval or question has not ended its turn. */
async function remainingWait(context: AdapterContext, { sessionId, state }: HarnessSessionBinding) {
  const { approvals, questions } = await readEngineInteractions(context, sessionId);
  const open = [...context.toolApprovals.list(sessionId), ...(approvals ?? [])];
  const isUnknown = (!approvals || !questions) && isWaiting(state);
  return waitingState(open, questions ?? []) ?? (isUnknown ? state : undefined);
}

/** The latest answer as the engine holds it, for its last events may have been missed. */
async function readBack(
  { turns, transport }: AdapterContext,
  sessionId: string,
): Promise<{ message: TransportMessage; state: TransportRunState } | undefined> {
  const answer = turns.answer(sessionId);
  if (!answer) return undefined;
  const message = await transport.getMessage({ sessionId, messageId: answer.messageId });
  if (message.id !== answer.messageId || message.parentMessageId !== answer.promptId) return undefined;
  return { message, state: await transport.sessionState(sessionId) };
}

function restingState(status: TurnStatus | undefined): HarnessSessionState {
  return status === 'failed' ? 'failed' : 'idle';
}

function parked(context: AdapterContext, sessionId: string, state: HarnessSessionState) {
  context.turns.markParked(sessionId);
  return savedAs(context, sessionId, state);
}

async function savedAs(
  context: AdapterContext,
  sessionId: string,
  state: HarnessSessionState,
  finished = false,
): Promise<HarnessEvent[]> {
  return [sessionUpserted(await saveState(context, sessionId, state, { finished }))];
}

/** The member is told of a turn's end also when it cannot be saved, as on a full disk; that follows once it can. */
async function savedAtRest(
  context: AdapterContext,
  sessionId: string,
  finished = false,
): Promise<HarnessEvent[]> {
  const state = restingState(context.turns.ended(sessionId));
  try {
    return await savedAs(context, sessionId, state, finished);
  } catch (error) {
    context.report('saveState', error);
    const binding = await context.bindings.require(sessionId);
    if (finished) void saveRestLater(context, sessionId);
    return [sessionUpserted({ ...binding, state })];
  }
}

async function saveRestLater(context: AdapterContext, sessionId: string): Promise<void> {
  const pumpLasts = context.eventLifetime();
  for (;;) {
    await sleep(SAVE_RETRY_MS);
    const status = context.turns.ended(sessionId);
    // The next turn saves its own state, and the next connection repairs what is left.
    if (!status || !pumpLasts()) return;
    const onlyIf = () => context.turns.ended(sessionId) === status;
    const change = { finished: true, onlyIf };
    const saved = await saveState(context, sessionId, restingState(status), change).catch(() => undefined);
    if (saved) return context.events.push([sessionUpserted(saved)]);
  }
}
