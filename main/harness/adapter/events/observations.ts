/*
 * Remembers search progress and the child chats of subagents, and merges them into the message
 * parts they belong to. Part and observation may arrive in either order: each is stored under its
 * tool call, and the one that comes second yields the merged part. Two bounded maps hold this
 * state, so an entry may be gone by the time its counterpart arrives.
 */
import type { LocalSearchObservation } from '../../../contracts/agents/search-progress.ts';
import type { HarnessSessionId } from '../../../contracts/harness/identifiers.ts';
import { PROGRESS_STATES } from '../../../contracts/harness/limits.ts';
import type { HarnessMessagePart, HarnessToolPart } from '../../../contracts/harness/messages.ts';
import { BoundedMap } from '../../../contracts/values/recent-map.ts';

const MAX_CALLS = 512;

type SubagentPart = Extract<HarnessMessagePart, { kind: 'subagent' }>;

export interface ToolCallAddress {
  readonly sessionId: string;
  readonly messageId: string;
  readonly callId: string;
}

interface Search {
  part?: HarnessToolPart;
  observation?: LocalSearchObservation;
  /** A finished search is never shown as running again. */
  terminal?: boolean;
}

/** Progress that the engine plugin reports beside the event stream, laid over the parts it belongs to. */
export class PartObservations {
  readonly #searches = new BoundedMap<string, Search>(MAX_CALLS);
  readonly #subagents = new BoundedMap<string, { part?: SubagentPart; child?: HarnessSessionId }>(MAX_CALLS);

  part(sessionId: string, messageId: string, part: HarnessMessagePart): HarnessMessagePart {
    if (part.kind === 'tool' && (part.nativeTool === 'grep' || part.nativeTool === 'glob')) {
      const search = entry(this.#searches, { sessionId, messageId, callId: part.toolCallId });
      search.part = part;
      // This sticks: after a part in a state outside PROGRESS_STATES, a late part in a running
      // state gets no progress either.
      search.terminal ||= !PROGRESS_STATES.has(part.state);
      const { observation, terminal } = search;
      // With nothing to add, the same object comes back. The publisher compares by identity to
      // tell whether an event changed and needs validating again.
      return observation && !terminal ? { ...part, searchProgress: observation.progress } : part;
    }
    // A part that already names its child needs nothing laid over it and is not stored.
    if (part.kind !== 'subagent' || part.toolCallId === null || part.childSessionId !== null) return part;
    const subagent = entry(this.#subagents, { sessionId, messageId, callId: part.toolCallId });
    subagent.part = part;
    return subagent.child ? { ...part, childSessionId: subagent.child } : part;
  }

  childOf(sessionId: string, messageId: string, callId: string | null): string | undefined {
    return callId === null ? undefined : entry(this.#subagents, { sessionId, messageId, callId }).child;
  }

  /** Returns the part to publish again, if it is known and this is news. */
  observeSearch(observation: LocalSearchObservation): HarnessMessagePart | undefined {
    const search = entry(this.#searches, observation);
    // No observation yet counts as sequence 0, so the first must be 1 or higher. After 3, another
    // 3 or a late 2 is dropped.
    if (search.terminal || observation.sequence <= (search.observation?.sequence ?? 0)) return undefined;
    search.observation = observation;
    // Undefined while the part is unknown, but the observation is kept and appears once the part
    // arrives.
    return search.part && { ...search.part, searchProgress: observation.progress };
  }

  observeSubagent(call: ToolCallAddress, child: HarnessSessionId): HarnessMessagePart | undefined {
    const subagent = entry(this.#subagents, call);
    if (subagent.child === child) return undefined;
    subagent.child = child;
    return subagent.part && { ...subagent.part, childSessionId: child };
  }
}

function entry<Entry>(entries: Map<string, Partial<Entry>>, call: ToolCallAddress): Partial<Entry> {
  // Encoding the ids as an array keeps their borders, so "a", "bc" and "ab", "c" cannot share a
  // key.
  const key = JSON.stringify([call.sessionId, call.messageId, call.callId]);
  const found = entries.get(key) ?? {};
  entries.set(key, found);
  // Callers write to this object directly, so it must be the stored one and not a copy.
  return found;
}
