/*
 * Lists chats from the stored bindings and brings each up to date with the engine on the way.
 * Every listed binding passes through refreshed, which fills in a missing subagent flag, then a
 * missing message flag, then updates the state, each step working on the result of the one before.
 * The exception is the chat named by verifyNativeSessionId when the engine does not have it: that
 * one is returned as stored and marked missing.
 */
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import {
  ListHarnessSessionsRequestSchema,
  type HarnessSession,
} from '../../../contracts/harness/sessions.ts';
import type { TransportSession } from '../../engine-transport.ts';
import { saveState, untilNextEvent } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { assertBoundary, assertOrganization, unlessNotFound } from '../guards.ts';
import { refreshInteractionState } from '../interactions.ts';
import { newestMessages } from '../messages.ts';
import { isWaiting, isWorking, toSession } from '../session-records.ts';

export async function listSessions(context: AdapterContext, input: unknown): Promise<HarnessSession[]> {
  const {
    schemaVersion: _,
    verifyNativeSessionId,
    ...filter
  } = ListHarnessSessionsRequestSchema.parse(input);
  assertOrganization(context.options, filter);
  const page = await context.options.bindings.list(filter);
  return Promise.all(
    page.map(async (binding): Promise<HarnessSession> => {
      // The filter was checked above; this checks what the store actually returned, and one
      // binding that fails rejects the whole list.
      assertOrganization(context.options, binding);
      if (binding.sessionId !== verifyNativeSessionId) return toSession(await refreshed(context, binding));
      return (await isInEngine(context, binding))
        ? { ...toSession(await refreshed(context, binding)), nativePresence: 'present' }
        : { ...toSession(binding), nativePresence: 'missing' };
    }),
  );
}

export async function isInEngine(context: AdapterContext, binding: HarnessSessionBinding): Promise<boolean> {
  // Null stands for a session that was not found. A failed boundary check in readNativeSession is
  // a different error and is not an answer about presence.
  return (await unlessNotFound(readNativeSession(context, binding))) !== null;
}

export function lacksSubagentFlag({ parentSessionId, isSubagent }: HarnessSessionBinding): boolean {
  return parentSessionId !== null && isSubagent === undefined;
}

/** Only the engine can tell a subagent from a fork. */
export async function repairSubagentFlag(
  context: AdapterContext,
  binding: HarnessSessionBinding,
): Promise<HarnessSessionBinding> {
  // Without readSession the flag stays undefined and the binding is returned unchanged, since
  // readNativeSession would throw.
  if (!lacksSubagentFlag(binding) || !context.transport.readSession) return binding;
  const { parentId } = await readNativeSession(context, binding);
  // A chat with a stored parent for which the engine reports parentId null gets isSubagent false,
  // so it is a fork; with a parentId it gets true.
  return context.bindings.update(binding.sessionId, (current) => ({
    ...current,
    isSubagent: parentId !== null,
  }));
}

async function readNativeSession(
  { transport }: AdapterContext,
  { sessionId, parentSessionId }: HarnessSessionBinding,
): Promise<TransportSession> {
  if (!transport.readSession) throw new OpenCodeHarnessError('harness_unavailable');
  const native = await transport.readSession(sessionId);
  // The engine may leave the parent out, but it must not name one other than the stored parent,
  // nor answer with another session.
  assertBoundary(
    native.id === sessionId && (native.parentId === null || native.parentId === parentSessionId),
  );
  return native;
}

/** A chat that cannot be brought up to date is still listed as it stands. */
async function refreshed(
  context: AdapterContext,
  listed: HarnessSessionBinding,
): Promise<HarnessSessionBinding> {
  let binding = listed;
  for (const step of [repairSubagentFlag, repairMessageFlag, refreshState]) {
    // A step that throws or yields nothing leaves the binding from the step before, so a failed
    // flag repair does not keep the state from being refreshed.
    binding = (await step(context, binding).catch(() => undefined)) ?? binding;
  }
  return binding;
}

async function repairMessageFlag(context: AdapterContext, binding: HarnessSessionBinding) {
  if (binding.hasMessages !== undefined) return binding;
  const { sessionId, lastUsedAt } = binding;
  // A recorded use already proves that there are messages, so the engine is asked for one message
  // only when lastUsedAt is null.
  const hasMessages = lastUsedAt !== null || (await newestMessages(context, sessionId, 1)).length > 0;
  // current is spread last, so a hasMessages value stored while the engine was being read wins
  // over this one.
  return context.bindings.update(sessionId, (current) => ({ hasMessages, ...current }));
}

async function refreshState(context: AdapterContext, binding: HarnessSessionBinding) {
  const { sessionId, state } = binding;
  if (isWaiting(state)) return refreshInteractionState(context, sessionId);
  if (!isWorking(state)) return binding;
  // Taken before the engine is asked, so that the condition passed to saveState covers the wait
  // for the answer. Created afterwards, it could not account for an event that arrived meanwhile.
  const onlyIf = untilNextEvent(context, sessionId);
  const runState = await context.transport.sessionState(sessionId);
  return runState === state ? binding : saveState(context, sessionId, runState, { onlyIf });
}
