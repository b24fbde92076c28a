// What the engine plugin reports of running tool calls.
import { LocalSearchObservationSchema } from '../../../contracts/agents/search-progress.ts';
import type { AdapterContext } from '../context.ts';
import { isChildOf } from '../parts.ts';
import { harnessEvent, sessionUpserted } from './harness-event.ts';
import type { ToolCallAddress } from './observations.ts';

export interface SubagentChatObservation extends ToolCallAddress {
  readonly childSessionId: string;
}

export async function observeLocalSearchProgress(
  { bindings, turns, observations, events }: AdapterContext,
  input: unknown,
  signal: AbortSignal,
): Promise<void> {
  // The input is unknown until parsed, and a malformed report throws before anything is stored.
  const observation = LocalSearchObservationSchema.parse(input);
  const { sessionId, messageId } = observation;
  const { lifecycle } = await bindings.require(sessionId);
  // The lookup takes time. A call aborted meanwhile must not leave an observation behind.
  signal.throwIfAborted();
  if (lifecycle !== 'active' || turns.isStopping(sessionId)) return;
  const part = observations.observeSearch(observation);
  // There is no part for stale or finished progress, nor for a call whose part has not been seen
  // yet.
  if (part) events.publish(harnessEvent({ kind: 'message.part.upserted', sessionId, messageId, part }));
}

export async function observeSubagentChat(
  { bindings, observations, events }: AdapterContext,
  call: SubagentChatObservation,
  signal: AbortSignal,
): Promise<void> {
  const { sessionId, messageId } = call;
  const parent = await bindings.require(sessionId);
  const child = await bindings.find(call.childSessionId);
  signal.throwIfAborted();
  // The reported link counts only if the bindings bear it out, so a report cannot tie an unrelated
  // chat to this parent.
  if (parent.lifecycle !== 'active' || !child || !isChildOf(parent, child)) return;
  const part = observations.observeSubagent(call, child.sessionId);
  // Either the child was known already or its part has yet to arrive, in which case the stored
  // child is added then.
  if (!part) return;
  // The window must know the chat before a part links to it.
  events.publish(sessionUpserted(child));
  events.publish(harnessEvent({ kind: 'message.part.upserted', sessionId, messageId, part }));
}
