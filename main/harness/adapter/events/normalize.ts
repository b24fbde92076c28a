// One transport event as harness events, keeping the chat's saved state in step with the engine.
import type { HarnessDeltaEvent, HarnessEvent } from '../../../contracts/harness/events.ts';
import { publicText } from '../../../contracts/safety/public-text.ts';
import type { TransportApprovalResolution, TransportDelta, TransportEvent } from '../../engine-transport.ts';
import { revokeApprovals, saveState } from '../chat-state.ts';
import { forgetChat } from '../chats/delete.ts';
import { toTodos } from '../chats/reads.ts';
import type { AdapterContext } from '../context.ts';
import { refreshInteractionState, toApproval, toQuestion } from '../interactions.ts';
import { canonicalTimestamp, mirrorOpenCodeSession } from '../session-records.ts';
import { harnessEvent, sessionUpserted } from './harness-event.ts';
import { normalizeMessage, normalizePart } from './message-events.ts';
import { failureReported, runStateReported } from './turn-ends.ts';

/**
 * For three kinds the chat id sits inside the session, message or question; the others carry it
 * themselves. The pump picks the lane by this id, so it also decides which events are handled in
 * order with one another.
 */
export function eventSessionId(event: TransportEvent): string {
  if (event.type === 'session.upserted') return event.session.id;
  if (event.type === 'message.upserted') return event.message.sessionId;
  return event.type === 'question.requested' ? event.question.sessionId : event.sessionId;
}

/** Yields nothing for a chat that is unbound, another organization's or still being created. */
export async function normalizeEvent(
  context: AdapterContext,
  event: TransportEvent,
): Promise<HarnessEvent[]> {
  const { questions, events } = context;
  const sessionId = eventSessionId(event);
  const delta = event.type === 'message.delta' ? toDelta(event) : undefined;
  // The binding was checked when this text's buffer opened: one read for each frame, not for each token.
  if (delta && events.buffering(delta)) {
    // This path returns before the call further down, so the chat has to be marked as observed
    // here too.
    questions.observe(sessionId);
    return [delta];
  }
  const binding = await context.bindings.find(sessionId);
  if (!binding || binding.creationPending) return [];
  questions.observe(sessionId);
  switch (event.type) {
    case 'message.delta':
      // An empty delta opens no buffer. One that arrives while its buffer is open has already been
      // returned above.
      return delta?.delta ? [delta] : [];
    case 'session.upserted': {
      // The mirror works on the record as it stands at the time of the update, and what follows
      // goes by the saved result, not by the event.
      const saved = await context.bindings.update(sessionId, (current) =>
        mirrorOpenCodeSession(current, event.session),
      );
      // An archived chat can no longer be answered for, so its approvals are revoked before the
      // new state is announced.
      if (saved.lifecycle === 'archived') await revokeApprovals(context, sessionId);
      return [sessionUpserted(saved)];
    }
    case 'session.deleted':
      await forgetChat(context, binding);
      return [];
    case 'session.state':
      return runStateReported(context, binding, event.state);
    case 'execution.failed':
      return failureReported(context, binding, event);
    case 'message.upserted':
      return normalizeMessage(context, binding, event.message, 'live');
    case 'message.removed':
      context.accounting.invalidate(sessionId);
      return [harnessEvent({ kind: event.type, sessionId, messageId: event.messageId })];
    case 'message.part.upserted':
      return normalizePart(context, binding, event.messageId, event.part);
    case 'message.part.removed':
      // Turns must drop the part as well, or it would still count towards the remembered answer.
      context.turns.forgetPart(sessionId, event.partId);
      return [
        harnessEvent({ kind: event.type, sessionId, messageId: event.messageId, partId: event.partId }),
      ];
    case 'approval.requested': {
      const approval = toApproval(context, binding, event);
      // The state is saved first and its event returned first, so listeners see the chat waiting
      // before the card arrives. The wait is dated from the card's creation, not from now.
      const saved = await saveState(context, sessionId, 'awaiting_approval', {
        waitingSince: approval.createdAt,
      });
      return [sessionUpserted(saved), harnessEvent({ kind: event.type, approval })];
    }
    case 'approval.resolved': {
      const { type: kind, approvalId } = event;
      // The engine's pair of fields becomes one decision here, and the event is validated before
      // attribution gets it.
      const resolved = harnessEvent({ kind, sessionId, approvalId, decision: decisionOf(event) });
      return [context.attribution.attribute(resolved)];
    }
    case 'question.requested': {
      const question = toQuestion(sessionId, event.question);
      // When request declines the question, the chat's state stays as it was and no card is shown.
      if (!questions.request(sessionId, question)) return [];
      const saved = await saveState(context, sessionId, 'awaiting_question', {
        waitingSince: question.createdAt,
      });
      return [sessionUpserted(saved), harnessEvent({ kind: event.type, question })];
    }
    case 'question.resolved': {
      const { type: kind, questionId, resolution, answers } = event;
      questions.resolve(sessionId, questionId);
      // Buffered text was written before the answer and must reach listeners first. The resolution
      // is then published directly, without waiting for the state refresh, whose failure is
      // ignored because the question is settled either way.
      events.flush();
      events.publish(harnessEvent({ kind, sessionId, questionId, resolution, answers }));
      await refreshInteractionState(context, sessionId).catch(() => undefined);
      return [];
    }
    case 'todo.updated': {
      const todo = toTodos(sessionId, event.items, event.revision, canonicalTimestamp(event.updatedAtMs));
      return [{ schemaVersion: 1, kind: event.type, todo }];
    }
    // Takes the kinds not named above. A null or empty error passes through unchanged; other text
    // is made public and limited to 2000.
    default: {
      const { type: kind, state, automatic, error } = event;
      return [harnessEvent({ kind, sessionId, state, automatic, error: error && publicText(error, 2000) })];
    }
  }
}

/** Not validated here: the coalescer cuts it into chunks, and each of those is. */
function toDelta({ type: kind, ...fields }: TransportDelta): HarnessDeltaEvent {
  return { schemaVersion: 1, kind, ...fields, sequence: 0 } as HarnessDeltaEvent;
}

/**
 * The persistent flag outranks the response, so persistent with "once" still gives allow_always.
 * Without it, "once" gives allow_once and "always" gives allow_session, which lasts less long than
 * allow_always. Anything else falls to deny, so an unfamiliar response never grants permission.
 */
function decisionOf({ persistent, response }: TransportApprovalResolution) {
  if (persistent) return 'allow_always';
  if (response === 'once') return 'allow_once';
  return response === 'always' ? 'allow_session' : 'deny';
}
