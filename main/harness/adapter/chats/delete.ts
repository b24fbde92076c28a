/*
 * Deletes a chat in the engine first and then clears what the adapter keeps about it, with the
 * binding removed last. deleteSession reads the binding, checks the optional conditions
 * onlyIfEmpty and unusedSince, and throws a conflict when one of them does not hold. A conditional
 * deletion runs inside the send fence, so that no fenced send can start between the check and the
 * removal. isAbandoned goes from the cheap stored facts to the engine's own messages before it
 * calls a chat empty.
 */
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import { DeleteHarnessSessionRequestSchema } from '../../../contracts/harness/sessions.ts';
import { now, revokeApprovals } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { harnessEvent, sessionUpserted } from '../events/harness-event.ts';
import { unlessNotFound } from '../guards.ts';
import { newestMessages } from '../messages.ts';
import { isAtRest, later } from '../session-records.ts';

const EMPTY_CHAT_GRACE_MS = 30 * 60_000;

export async function deleteSession(context: AdapterContext, input: unknown): Promise<void> {
  const { sessionId, onlyIfEmpty, unusedSince } = DeleteHarnessSessionRequestSchema.parse(input);
  const run = async () => {
    const binding = await context.bindings.require(sessionId);
    const lastUse = later(binding.lastUsedAt, later(binding.createdAt, binding.updatedAt));
    // The comparison is strict: a last use equal to unusedSince does not block the deletion, a
    // later one does. A chat that is not at rest blocks it whatever its times are.
    const isInUse = unusedSince !== undefined && (!isAtRest(binding.state) || lastUse > unusedSince);
    if (isInUse || (onlyIfEmpty && !(await isAbandoned(context, binding)))) {
      throw new OpenCodeHarnessError('conflict');
    }
    // A consolidation's folder is used once, so its engine instance can go too.
    const release = binding.generalWorkspace?.kind === 'memory' && { releaseLocation: true };
    // A session that the engine no longer has counts as deleted, so the clean-up below still runs.
    // When this call throws, the binding is still there and the deletion can be tried again. A
    // release that is false or undefined spreads to nothing.
    await unlessNotFound(context.transport.deleteSession({ sessionId, ...release }));
    await forgetChat(context, binding);
  };
  await (onlyIfEmpty || unusedSince ? context.sends.cleaningUp(sessionId, run) : run());
}

/** Runs for the operation and for the engine's event of the same deletion; whichever is first announces it. */
export async function forgetChat(
  context: AdapterContext,
  { organizationId, sessionId }: HarnessSessionBinding,
): Promise<void> {
  const { options } = context;
  const cleanUps: (() => Promise<unknown> | void)[] = [
    () => revokeApprovals(context, sessionId),
    () => options.toolDisplayHistory.deleteSession({ organizationId, sessionId }),
    () => options.promptSnapshots.deleteSession({ organizationId, sessionId }),
    () => context.questions.delete(sessionId),
    () => context.accounting.invalidate(sessionId),
  ];
  for (const cleanUp of cleanUps) {
    try {
      await cleanUp();
    } catch (error) {
      // The engine's copy is gone: keeping the binding would leave a chat that can be neither read nor deleted.
      context.report('deleteSession', error);
    }
  }
  context.turns.forget(sessionId);
  context.attribution.forget(sessionId);
  context.observedSessions.delete(sessionId);
  if (await context.bindings.remove(sessionId)) {
    context.events.push([harnessEvent({ kind: 'session.deleted', sessionId })]);
  }
}

async function isAbandoned(context: AdapterContext, binding: HarnessSessionBinding): Promise<boolean> {
  const { sessionId, state } = binding;
  const age = Date.parse(now(context)) - Date.parse(binding.createdAt);
  // An undefined hasMessages means unknown and does not count as empty. The limit is 1,800,000 ms:
  // a chat created 29 minutes ago is kept, one created exactly 30 minutes ago goes on to the
  // engine check.
  if (binding.hasMessages !== false || !isAtRest(state) || age < EMPTY_CHAT_GRACE_MS) return false;
  if ((await unlessNotFound(newestMessages(context, sessionId, 1)))?.length) {
    const corrected = await context.bindings.update(sessionId, (current) => ({
      ...current,
      hasMessages: true,
    }));
    context.events.publish(sessionUpserted(corrected));
    return false;
  }
  // The state may have changed while the messages were being read, so the binding is read again
  // and must still be empty and in the state seen at the start.
  const current = await context.bindings.require(sessionId);
  return current.hasMessages === false && current.state === state;
}
