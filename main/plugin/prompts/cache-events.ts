/*
 * Keeps a small state for each chat and turns differences between successive observations into
 * named events. Observers store fingerprints of capabilities, project, date and message history,
 * and compare each new one with the last. Events gather in a set until they are taken, which
 * empties the set but keeps the fingerprints for later comparisons. The number of chats is
 * bounded.
 */
import type { PromptCachePluginEvent } from '../../contracts/agents/model-call-headers.ts';
import type { EngineMessage } from '../../contracts/engine/parts.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import type { CapabilityContext } from '../../governance/records.ts';
import { sha256 } from '../../support/digest.ts';

/**
 * A chat that has dropped out of the bounded map starts afresh, so its next observations are first
 * ones and raise no event.
 */
export const MAX_TRACKED_CHATS = 1024;

interface ChatState {
  readonly events: Set<PromptCachePluginEvent>;
  readonly seen: Map<string, string>;
  history?: { readonly count: number; readonly ids: string; readonly pruned: number };
}

const fingerprint = (value: unknown) => sha256(JSON.stringify(value));

/** Notes why a chat's prompt no longer begins as it did, so that the relay can explain a missed prompt cache. */
export class PromptCacheEvents {
  readonly #chats = new BoundedMap<string, ChatState>(MAX_TRACKED_CHATS);

  note(sessionId: string, event: PromptCachePluginEvent): void {
    this.#state(sessionId).events.add(event);
  }

  observeContext(sessionId: string, context: CapabilityContext): void {
    // The defaults make an absent field equal to an empty one, so a project going from undefined
    // to null is no change.
    const {
      connectorPrefixes,
      skillNames,
      productCapabilities = [],
      project = null,
      memory = null,
    } = context;
    // Sorted copies keep a mere change of order from counting as a change.
    const loaded = [connectorPrefixes, skillNames, productCapabilities].map((list) => list.toSorted());
    this.#observe(sessionId, 'capabilities', loaded, 'capabilities_changed');
    this.#observe(sessionId, 'project', [project, memory], 'project_changed');
  }

  observeSkillAuthoring(sessionId: string, loaded: boolean): void {
    // Has its own aspect although it raises the same event as the capability lists, so the two
    // values are not compared with each other.
    this.#observe(sessionId, 'skillAuthoring', loaded, 'capabilities_changed');
  }

  observeDate(sessionId: string, system: readonly string[]): void {
    const date = /Today's date: (.*)/.exec(system.join('\n'))?.[1]?.trim();
    // A prompt without a date line leaves the last known date in place.
    if (date !== undefined) this.#observe(sessionId, 'date', date, 'date_changed');
  }

  observeHistory(sessionId: string, messages: readonly EngineMessage[]): void {
    const state = this.#state(sessionId);
    const ids = messages.map(({ info }) => info.id);
    const pruned = messages
      .flatMap(({ parts }) => parts)
      .filter(
        (part) => part.type === 'tool' && part.state.status === 'completed' && part.state.time.compacted,
      ).length;
    const before = state.history;
    if (before && pruned > before.pruned) state.events.add('prune');
    // Compares as many leading ids as there were last time. After a, b, c the list a, b, c, d
    // still matches in its first three, while a, b or a, x, c does not and counts as rewound.
    if (before && fingerprint(ids.slice(0, before.count)) !== before.ids) state.events.add('history_rewound');
    state.history = { count: ids.length, ids: fingerprint(ids), pruned };
  }

  /** In the order in which they were first noted. */
  take(sessionId: string): PromptCachePluginEvent[] {
    // Reads the map directly, so asking about an unknown chat creates no state for it.
    const events = this.#chats.get(sessionId)?.events;
    const taken = [...(events ?? [])];
    events?.clear();
    return taken;
  }

  forget(sessionId: string): void {
    this.#chats.delete(sessionId);
  }

  #observe(sessionId: string, aspect: string, value: unknown, change: PromptCachePluginEvent): void {
    const { seen, events } = this.#state(sessionId);
    const now = fingerprint(value);
    // The first value of an aspect is compared with itself, so it sets the baseline without an
    // event.
    if ((seen.get(aspect) ?? now) !== now) events.add(change);
    seen.set(aspect, now);
  }

  #state(sessionId: string): ChatState {
    const state = this.#chats.get(sessionId) ?? { events: new Set(), seen: new Map() };
    this.#chats.set(sessionId, state);
    return state;
  }
}
