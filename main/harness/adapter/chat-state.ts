// The only ways in which a chat's saved state, last use and stop mark change.
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { HarnessMessageIdSchema } from '../../contracts/harness/identifiers.ts';
import { CHAT_MESSAGE_ID_PREFIX } from '../../contracts/harness/internal-agents.ts';
import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import type { HarnessSessionState } from '../../contracts/harness/sessions.ts';
import { UtcTimestampSchema, type UtcTimestamp } from '../../contracts/values/times.ts';
import type { AdapterContext } from './context.ts';
import { sessionUpserted } from './events/harness-event.ts';
import { isWaiting, isWorking, later, withWorkTimePauses } from './session-records.ts';

/** Each save waits for the disk, and a working chat is reported before every step. */
const WORKING_TIME_RESOLUTION_MS = 5000;

interface StateChange {
  /** Checked at the moment of writing; false saves nothing. */
  readonly onlyIf?: () => boolean;
  /** The time of the oldest request that the chat waits on. */
  readonly waitingSince?: UtcTimestamp | undefined;
  /** A turn ended: a stop moment even when the state stays the same. */
  readonly finished?: boolean;
}

export function now({ options }: AdapterContext): UtcTimestamp {
  return UtcTimestampSchema.parse(options.clock.now());
}

/** The chat list is sorted by the last stop moment: when a chat came to rest or began to wait. */
export function saveState(
  context: AdapterContext,
  sessionId: string,
  asked: HarnessSessionState,
  { onlyIf, waitingSince, finished = false }: StateChange = {},
): Promise<HarnessSessionBinding> {
  return context.bindings.update(sessionId, (binding) => {
    if (onlyIf?.() === false) return binding;
    const state = (isWorking(asked) && openWait(context, sessionId)) || asked;
    const updatedAt = now(context);
    const elapsed = Date.parse(updatedAt) - Date.parse(binding.updatedAt);
    if (isWorking(state) && state === binding.state && Math.abs(elapsed) < WORKING_TIME_RESOLUTION_MS)
      return binding;
    const stops = !isWorking(state) && (finished || state !== binding.state);
    const stoppedAt = waitingSince && isWaiting(state) && waitingSince < updatedAt ? waitingSince : updatedAt;
    return {
      ...withWorkTimePauses(binding, state, updatedAt, waitingSince),
      state,
      updatedAt,
      lastUsedAt: stops ? later(binding.lastUsedAt, stoppedAt) : binding.lastUsedAt,
    };
  });
}

function openWait({ toolApprovals, questions }: AdapterContext, sessionId: string) {
  if (toolApprovals.list(sessionId).length > 0) return 'awaiting_approval';
  return questions.pending(sessionId) ? 'awaiting_question' : undefined;
}

/** Returns a check that fails once an event of the chat has arrived: what was read before it is void. */
export function untilNextEvent({ questions }: AdapterContext, sessionId: string): () => boolean {
  const revision = questions.revision(sessionId);
  return () => questions.revision(sessionId) === revision;
}

export async function saveActivity(context: AdapterContext, message: HarnessMessage): Promise<void> {
  if (message.role === 'system') return;
  let isFirst = false;
  const saved = await context.bindings.update(message.sessionId, (binding) => {
    // A fork's copied prompts are older than the fork.
    const isMemberSend =
      message.role === 'user' &&
      !message.id.startsWith(CHAT_MESSAGE_ID_PREFIX) &&
      binding.createdAt <= message.createdAt;
    const lastUsedAt = isMemberSend ? later(binding.lastUsedAt, message.createdAt) : binding.lastUsedAt;
    isFirst = binding.hasMessages !== true;
    return isFirst || lastUsedAt !== binding.lastUsedAt
      ? { ...binding, hasMessages: true, lastUsedAt }
      : binding;
  });
  if (isFirst) context.events.publish(sessionUpserted(saved));
}

/**
 * Saves that the member stopped a prompt, before the engine is told: its events can arrive before its reply.
 * The function returned takes the mark back, unless a later stop has replaced it.
 */
export async function recordStop(
  { bindings }: AdapterContext,
  sessionId: string,
  promptId: string,
): Promise<() => Promise<unknown>> {
  const cancelledMessageId = HarnessMessageIdSchema.parse(promptId);
  let before: HarnessSessionBinding['cancelledMessageId'];
  await bindings.update(sessionId, (binding) => {
    before = binding.cancelledMessageId;
    return before === cancelledMessageId ? binding : { ...binding, cancelledMessageId };
  });
  return () =>
    bindings.update(sessionId, (binding) => {
      const { cancelledMessageId: current, ...rest } = binding;
      return current === cancelledMessageId
        ? { ...rest, ...(before && { cancelledMessageId: before }) }
        : binding;
    });
}

/** Ends what the member allowed for this chat, and every wait of it and its subagents. */
export async function revokeApprovals(context: AdapterContext, sessionId: string): Promise<void> {
  context.toolApprovals.revoke(sessionId);
  context.computerUse.revoke(sessionId);
  await context.toolApprovals.clear(sessionId, { descendants: true });
}
