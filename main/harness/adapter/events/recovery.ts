// Events are lost while the stream is down or nobody listens. Each connection rebuilds the chats that may be stale.
import {
  HarnessSessionBindingSchema,
  type HarnessSessionBinding,
} from '../../../contracts/harness/bindings.ts';
import type { HarnessEvent } from '../../../contracts/harness/events.ts';
import { HarnessSessionIdSchema } from '../../../contracts/harness/identifiers.ts';
import { publicText } from '../../../contracts/safety/public-text.ts';
import type { RecoverableSessionPage, TransportMessage } from '../../engine-transport.ts';
import { saveState } from '../chat-state.ts';
import { lacksSubagentFlag, repairSubagentFlag } from '../chats/list.ts';
import type { AdapterContext } from '../context.ts';
import { assertBoundary } from '../guards.ts';
import {
  approvalCards,
  earliestRequest,
  readEngineInteractions,
  republishPolicyCards,
  toQuestion,
  waitingState,
} from '../interactions.ts';
import { isManualInterruption, newestMessages } from '../messages.ts';
import {
  canonicalTimestamp,
  isAtRest,
  isWaiting,
  MAX_TITLE_LENGTH,
  optionalTimestamp,
} from '../session-records.ts';
import { finishTurn } from './finish-turn.ts';
import { harnessEvent, sessionUpserted } from './harness-event.ts';
import type { SessionEventQueue } from './lanes.ts';
import { normalizeMessage } from './message-events.ts';
import type { TurnStatus } from './turns.ts';

const REPLAYED_MESSAGES = 100;

/**
 * Picks the chats to rebuild, queues each one and then adopts engine sessions that have no
 * binding. Targets are the observed chats, active ones at work, and those whose binding lacks
 * hasMessages or the subagent flag. Using the chat's lane keeps a rebuild from running at the same
 * time as its live events.
 */
export async function recoverHistory(
  context: AdapterContext,
  lanes: SessionEventQueue,
  signal: AbortSignal,
): Promise<void> {
  const targets = new Set(context.observedSessions);
  const known = new Set<string>();
  for await (const binding of context.bindings.all()) {
    signal.throwIfAborted();
    // Holds each binding, target or not, so that adoption can pass over all chats that are already
    // bound.
    known.add(binding.sessionId);
    const wasAtWork = binding.lifecycle === 'active' && isAtWork(context, binding);
    if (wasAtWork || binding.hasMessages === undefined || lacksSubagentFlag(binding)) {
      targets.add(binding.sessionId);
    }
  }
  for (const sessionId of targets) {
    // A later pass or event repairs what this one cannot.
    lanes.enqueue(sessionId, {
      run: () => recoverSession(context, sessionId, signal).catch(() => undefined),
    });
  }
  await adoptUnboundSessions(context, known, signal);
}

/** A listing may have saved "idle" for a turn whose end nobody has announced. */
function isAtWork({ turns }: AdapterContext, { sessionId, state }: HarnessSessionBinding): boolean {
  return !isAtRest(state) || turns.isOpen(sessionId);
}

/**
 * Rebuilds one chat: open cards first, then the newest messages, then the run state. From these it
 * decides whether the chat waits, its turn has ended or it still runs, saves that, and publishes
 * the result with a call to read the chat again.
 */
async function recoverSession(
  context: AdapterContext,
  sessionId: string,
  signal: AbortSignal,
): Promise<void> {
  const { events, turns, bindings } = context;
  const before = await bindings.require(sessionId);
  // Taken before the replay, which can itself make a prompt current and so blur whether the chat
  // was at work.
  const wasAtWork = isAtWork(context, before);
  const open = await recoverInteractions(context, before, signal);

  const messages = await newestMessages(context, sessionId, REPLAYED_MESSAGES);
  signal.throwIfAborted();
  context.questions.observe(sessionId);
  for (const message of messages) {
    for (const event of await normalizeMessage(context, before, message, 'replay')) events.publish(event);
  }
  // The replay may show that a question listed as open was answered meanwhile, and rememberPart
  // has then settled it. If questions were listed but none is pending, the chat no longer waits
  // for one.
  const answered = open.questions.length > 0 && !context.questions.pending(sessionId);
  const waiting = open.waiting === 'awaiting_question' && answered ? undefined : open.waiting;

  const runState = await context.transport.sessionState(sessionId);
  signal.throwIfAborted();
  // Only an unknown hasMessages is filled in. No messages but a set lastUsedAt still gives true,
  // as the chat was used once.
  let binding = await bindings.update(sessionId, (current) =>
    current.hasMessages === undefined
      ? { ...current, hasMessages: messages.length > 0 || current.lastUsedAt !== null }
      : current,
  );
  binding = await repairSubagentFlag(context, binding);

  // Only an idle engine can have finished its turn. In any other run state there is no status and
  // the turn stays open.
  const answer = runState === 'idle' ? answerToLatestPrompt(messages) : undefined;
  const status = answer && turnStatus(context, binding, answer);
  let finished: HarnessEvent | undefined;
  // The engine rests because a card awaits the user, so the turn is parked instead of ended.
  if (waiting && runState === 'idle') turns.markParked(sessionId);
  else if (status && open.complete && turns.promptId(sessionId) === answer.parentMessageId) {
    // Also for a chat at rest: the replay made that prompt current, and would leave its turn open.
    finished = finishTurn(context, sessionId, status);
  }
  // A wait outranks a failure, and a failure outranks the run state. With no wait and an idle
  // engine, "failed" is saved as failed, while "completed" is saved as idle.
  const saved = await saveState(context, sessionId, waiting ?? (status === 'failed' ? 'failed' : runState), {
    waitingSince: earliestRequest([...open.approvals, ...open.questions]),
  });
  events.publish(sessionUpserted(saved));
  // The turn of a chat at rest is closed above without a word, or each reconnect would announce an
  // old turn anew.
  if (finished && wasAtWork) events.publish(finished);
  // Comes last, so that a listener who reads the chat again finds the state saved above.
  events.publish(harnessEvent({ kind: 'session.invalidated', sessionId }));
}

/** As for a live report, an idle engine without a final answer has failed. */
function turnStatus(
  { turns }: AdapterContext,
  binding: HarnessSessionBinding,
  answer: TransportMessage,
): TurnStatus {
  // Asked first, because a stopped answer that is not successful would otherwise be reported as
  // failed.
  if (isManualInterruption(binding, answer)) return 'cancelled';
  return turns.isSuccessful(binding.sessionId) ? 'completed' : 'failed';
}

/**
 * Reads the engine's open approvals and questions; a list that could not be read is undefined,
 * which is not the same as empty. Only when both are there is the full set of cards reconciled and
 * published. Otherwise just the policy cards go out again, so no card is closed on partial
 * knowledge.
 */
async function recoverInteractions(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  signal: AbortSignal,
) {
  const { sessionId } = binding;
  const read = await readEngineInteractions(context, sessionId);
  signal.throwIfAborted();
  // No wait from here to the publication: policy cards open and close outside the lane.
  const complete = read.approvals !== undefined && read.questions !== undefined;
  const approvals = approvalCards(context, binding, read.approvals ?? []);
  let questions = (read.questions ?? []).map((question) => toQuestion(sessionId, question));
  if (complete) {
    questions = context.questions.reconcile(sessionId, questions);
    context.events.publish(
      harnessEvent({ kind: 'interactions.reconciled', sessionId, approvals, questions }),
    );
  } else republishPolicyCards(context, binding);
  // With approvals read as empty and questions unread, a chat saved as awaiting_question keeps
  // that state, since the unread list may hold its card.
  const unconfirmed = !complete && isWaiting(binding.state) ? binding.state : undefined;
  return { complete, approvals, questions, waiting: waitingState(approvals, questions) ?? unconfirmed };
}

/** Undefined when the latest prompt has no answer, or a tie in time leaves the latest of either in doubt. */
function answerToLatestPrompt(messages: readonly TransportMessage[]): TransportMessage | undefined {
  const latest = (role: TransportMessage['role']) => {
    // Newest first, without summaries. Times 300 and 200 give the message at 300; 300 and 300 give
    // undefined, as does an empty list.
    const [first, second] = messages
      .filter((message) => message.role === role && !message.summary)
      .toSorted((left, right) => right.createdAtMs - left.createdAtMs);
    return first?.createdAtMs === second?.createdAtMs ? undefined : first;
  };
  const answer = latest('assistant');
  // If a newer prompt follows the answer, the parent id does not match, and the chat is not taken
  // as finished.
  return answer?.parentMessageId === latest('user')?.id ? answer : undefined;
}

async function adoptUnboundSessions(context: AdapterContext, known: Set<string>, signal: AbortSignal) {
  const { transport } = context;
  if (!transport.listRecoverableSessions) return;
  const cursors = new Set<string | null>();
  let cursor: string | null = null;
  do {
    // A cursor that comes back a second time would make this loop endless, so it is treated as a
    // broken boundary.
    assertBoundary(!cursors.has(cursor));
    cursors.add(cursor);
    const page: RecoverableSessionPage = await transport.listRecoverableSessions(cursor, signal);
    for (const listed of page.sessions) {
      signal.throwIfAborted();
      // One session that cannot be adopted does not keep the others from their turn.
      if (!known.has(listed.session.id)) await adopt(context, listed, signal).catch(() => undefined);
    }
    cursor = page.next;
  } while (cursor !== null);
}

async function adopt(
  context: AdapterContext,
  { session: listed, location }: RecoverableSessionPage['sessions'][number],
  signal: AbortSignal,
): Promise<void> {
  const { transport, options, events } = context;
  const sessionId = HarnessSessionIdSchema.parse(listed.id);
  // The chat may have been bound since the known ids were collected, so the store is asked again.
  if (await options.bindings.get(sessionId)) return;
  // The listed session is used when the transport has no readSession or it yields undefined. One
  // message is enough to tell whether the chat has any.
  const [session = listed, messages, state] = await Promise.all([
    transport.readSession?.(sessionId),
    newestMessages(context, sessionId, 1),
    transport.sessionState(sessionId),
  ]);
  signal.throwIfAborted();
  const updatedAt = canonicalTimestamp(session.updatedAtMs);
  // Parsing checks the whole proposal before it is handed over. A title that is blank after
  // trimming becomes "Recovered chat", and the last use is dated by the session's update time only
  // if it has messages.
  const proposal = HarnessSessionBindingSchema.parse({
    sessionId,
    organizationId: options.organizationId,
    taskId: null,
    workspaceHandleId: null,
    parentSessionId: session.parentId,
    isSubagent: session.parentId !== null,
    title: publicText(session.title, MAX_TITLE_LENGTH).trim() || 'Recovered chat',
    state,
    lifecycle: session.archivedAtMs === null ? 'active' : 'archived',
    revertedMessageId: session.revertedMessageId,
    createdAt: canonicalTimestamp(session.createdAtMs),
    updatedAt,
    lastUsedAt: messages.length > 0 ? updatedAt : null,
    hasMessages: messages.length > 0,
    archivedAt: optionalTimestamp(session.archivedAtMs),
  });
  // The host may return no binding, and then the session stays unannounced.
  const binding = await options.recoverBinding({ binding: proposal, location });
  if (!binding) return;
  // The chat has to be known to listeners before they are told to read it again.
  events.publish(sessionUpserted(binding));
  events.publish(harnessEvent({ kind: 'session.invalidated', sessionId }));
}
