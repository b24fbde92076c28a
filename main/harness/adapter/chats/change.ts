// Each change asks the engine first, checks that it did what was asked, and mirrors its answer onto the binding.
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import { toOpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import { HarnessSessionIdSchema } from '../../../contracts/harness/identifiers.ts';
import { CompactHarnessSessionRequestSchema } from '../../../contracts/harness/prompts.ts';
import {
  ForkHarnessSessionRequestSchema,
  RenameHarnessSessionRequestSchema,
  RevertHarnessSessionRequestSchema,
  SetHarnessSessionLifecycleRequestSchema,
  UnrevertHarnessSessionRequestSchema,
  type HarnessSession,
} from '../../../contracts/harness/sessions.ts';
import type { TransportSession } from '../../engine-transport.ts';
import { now, revokeApprovals } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { harnessEvent } from '../events/harness-event.ts';
import { assertBoundary } from '../guards.ts';
import { stopSubagents } from '../prompts/stop.ts';
import { isAtRest, mirrorOpenCodeSession, toSession, withWorkTimePauses } from '../session-records.ts';

/**
 * No check is passed here, so the title that the engine answers with is accepted even if it
 * differs from the one requested.
 */
export function renameSession(context: AdapterContext, input: unknown): Promise<HarnessSession> {
  const { sessionId, title } = RenameHarnessSessionRequestSchema.parse(input);
  return change(context, sessionId, () => context.transport.renameSession({ sessionId, title }));
}

export async function setSessionLifecycle(context: AdapterContext, input: unknown): Promise<HarnessSession> {
  const { sessionId, lifecycle } = SetHarnessSessionLifecycleRequestSchema.parse(input);
  // Null tells the engine that the chat is not archived.
  const archivedAtMs = lifecycle === 'archived' ? Date.parse(now(context)) : null;
  // The last argument compares the mirrored lifecycle with the requested one. An engine that
  // answers without having made the change fails the check, and nothing is saved.
  const session = await change(
    context,
    sessionId,
    () => context.transport.setSessionLifecycle({ sessionId, archivedAtMs }),
    (binding) => binding.lifecycle === lifecycle,
  );
  // Comes after the save, so an archive that fails leaves the member's approvals as they were.
  if (lifecycle === 'archived') await revokeApprovals(context, sessionId);
  return session;
}

export async function revertSession(context: AdapterContext, input: unknown): Promise<HarnessSession> {
  const { sessionId, messageId, partId } = RevertHarnessSessionRequestSchema.parse(input);
  // A new message deletes for good what was taken back, and the result of a subagent would be one.
  await stopSubagents(context, sessionId);
  return revertTo(context, sessionId, messageId, () =>
    context.transport.revertSession({ sessionId, messageId, partId }),
  );
}

export async function unrevertSession(context: AdapterContext, input: unknown): Promise<HarnessSession> {
  const { sessionId } = UnrevertHarnessSessionRequestSchema.parse(input);
  // Null stands for "nothing is taken back": the check fails if the engine's answer still carries
  // a reverted message.
  const session = await revertTo(context, sessionId, null, () =>
    context.transport.unrevertSession({ sessionId }),
  );
  // Without a prompt nothing else would count the messages that are back.
  context.accounting.reconcile(sessionId);
  return session;
}

/**
 * The engine makes the copy, and the new binding starts from the source's, so fields not replaced
 * below, such as the task, carry over.
 */
export async function forkSession(context: AdapterContext, input: unknown): Promise<HarnessSession> {
  const { sessionId, messageId, title } = ForkHarnessSessionRequestSchema.parse(input);
  const { transport, options } = context;
  const source = await context.bindings.require(sessionId);
  const native = await transport.forkSession({ sessionId, messageId, title });
  const forkId = HarnessSessionIdSchema.parse(native.id);
  // A missing parent is taken to be this chat; any other parent is refused. The id must be unused,
  // or the save below would overwrite another chat. The store is asked directly because
  // `bindings.find` hides chats of other organizations.
  assertBoundary((native.parentId ?? sessionId) === sessionId && !(await options.bindings.get(forkId)));
  // The copy is idle even when its source is running. With `hasMessages` already true,
  // saveActivity does not take a copied message for the chat's first.
  const fork = mirrorOpenCodeSession(
    {
      ...withWorkTimePauses(source, 'idle', now(context)),
      sessionId: forkId,
      parentSessionId: sessionId,
      state: 'idle',
      lastUsedAt: null,
      hasMessages: true,
    },
    native,
  );
  try {
    await options.bindings.save(fork);
  } catch (error) {
    // A save can report an error after it has written. The engine's copy is deleted only when no
    // binding is found, so a stored fork keeps its chat.
    if (!(await options.bindings.get(forkId))) await transport.deleteSession({ sessionId: forkId });
    throw error;
  }
  return toSession(fork);
}

export async function compactSession(context: AdapterContext, input: unknown): Promise<void> {
  const { sessionId } = CompactHarnessSessionRequestSchema.parse(input);
  const { state } = await context.bindings.require(sessionId);
  // Marked before the request, because the engine's events can arrive before its reply. A chat
  // that is not at rest is marked false from the start.
  context.turns.markCompacting(sessionId, isAtRest(state));
  const publish = (state: 'failed' | 'running') =>
    context.events.publish(
      harnessEvent({ kind: 'compaction.updated', sessionId, state, automatic: false, error: null }),
    );
  // Before the request: the engine's "completed" can outrun its answer.
  publish('running');
  try {
    await context.transport.compactSession({ sessionId });
  } catch (error) {
    // The engine refuses a busy chat, and that run is an ordinary turn.
    if (toOpenCodeHarnessError(error).code === 'conflict') context.turns.markCompacting(sessionId, false);
    // Closes the "running" published above, so that the compaction does not seem to go on after a
    // refusal or an error.
    publish('failed');
    throw error;
  }
}

async function revertTo(
  context: AdapterContext,
  sessionId: string,
  messageId: string | null,
  ask: () => Promise<TransportSession>,
): Promise<HarnessSession> {
  // For a revert the mirrored message must be the one asked for; for an unrevert it must be null.
  const session = await change(context, sessionId, ask, (binding) => binding.revertedMessageId === messageId);
  context.accounting.invalidate(sessionId);
  return session;
}

/**
 * The engine is asked outside the chat's write queue. Inside it, a state change that arrives
 * meanwhile would have to wait for the engine's reply.
 */
async function change(
  { bindings }: AdapterContext,
  sessionId: string,
  ask: () => Promise<TransportSession>,
  isAsAsked: (binding: HarnessSessionBinding) => boolean = () => true,
): Promise<HarnessSession> {
  // Stops an unknown, foreign or still pending chat before the engine changes anything.
  await bindings.require(sessionId);
  const native = await ask();
  // `update` reads the binding again, so changes made during the request survive, and a chat
  // deleted meanwhile gives "not_found" instead of coming back.
  const saved = await bindings.update(sessionId, (current) => {
    const mirrored = mirrorOpenCodeSession(current, native);
    // Throwing inside the callback skips the save, which leaves the stored binding as it was.
    assertBoundary(isAsAsked(mirrored));
    return mirrored;
  });
  return toSession(saved);
}
