/*
 * Delivers harness events to the listeners and paces streamed content. Pushed events pass through
 * the coalescer, and a timer sends out what it still holds; published events leave at once, after
 * the tool events they must follow. Both ways end in #emitAll, which lays observations over parts,
 * validates what needs it and notifies. The coalescer and the timer handle are shared state: while
 * anything is pending after a push, one timer is set.
 */
import {
  HarnessEventSchema,
  isDelta,
  type HarnessDeltaEvent,
  type HarnessEvent,
} from '../../../contracts/harness/events.ts';
import { ListenerSet } from '../../../contracts/values/listeners.ts';
import type { EventScheduler } from '../../ports.ts';
import type { ChatBindings } from '../bindings.ts';
import { HarnessEventCoalescer, sessionOf } from './coalescer.ts';
import { harnessEvent } from './harness-event.ts';
import type { PartObservations } from './observations.ts';

const FLUSH_DELAY_MS = 16;

/**
 * schedule returns its own cancel function. A scheduler passed in must do the same, because
 * #stopTimer relies on it.
 */
const frameScheduler: EventScheduler = {
  schedule: (flush) => {
    const timer = setTimeout(flush, FLUSH_DELAY_MS);
    return () => clearTimeout(timer);
  },
};

/** The two doors to the adapter's listeners: `push` through the coalescer, `publish` past it. */
export class EventPublisher {
  readonly listeners = new ListenerSet<HarnessEvent>();
  readonly #coalescer = new HarnessEventCoalescer();
  readonly #bindings: ChatBindings;
  readonly #observations: PartObservations;
  readonly #scheduler: EventScheduler;
  #cancelFlush: (() => void) | undefined;

  constructor(bindings: ChatBindings, observations: PartObservations, scheduler = frameScheduler) {
    this.#bindings = bindings;
    this.#observations = observations;
    this.#scheduler = scheduler;
  }

  buffering(delta: HarnessDeltaEvent): boolean {
    return this.#coalescer.buffering(delta);
  }

  push(events: readonly HarnessEvent[]): void {
    for (const event of events) this.#emitAll(this.#coalescer.push(event));
    // A running timer is never restarted, so a long burst still goes out every frame.
    if (this.#coalescer.hasPending) this.#cancelFlush ??= this.#scheduler.schedule(() => this.flush());
    else this.#stopTimer();
  }

  publish(event: HarnessEvent): void {
    this.#emitAll([...this.#coalescer.flushToolsBefore(event), event]);
  }

  flush(): void {
    // Needed even when the timer itself called this: the old handle would otherwise keep push from
    // scheduling the next flush.
    this.#stopTimer();
    this.#emitAll(this.#coalescer.flush());
  }

  dropPending(): void {
    this.#stopTimer();
    // The flushed events are thrown away on purpose; this only empties the coalescer.
    this.#coalescer.flush();
  }

  /** Tells the listeners that they may have missed something of the chat and must read it again. */
  invalidate(sessionId: string): void {
    // Nothing waits for this lookup. A chat without a binding gets no event, and a failed lookup
    // is ignored.
    this.#bindings
      .find(sessionId)
      .then((binding) => binding && this.publish(harnessEvent({ kind: 'session.invalidated', sessionId })))
      .catch(() => undefined);
  }

  #stopTimer(): void {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
  }

  #emitAll(events: readonly HarnessEvent[]): void {
    for (const event of events) {
      const shown = this.#withObservations(event);
      // Every other event was validated where it was made.
      const valid = shown === event && !isDelta(event) ? event : HarnessEventSchema.safeParse(shown).data;
      // An event that fails validation is withheld, and its chat is invalidated so that listeners
      // read it again instead of missing the change unawares.
      if (valid) this.listeners.notify(valid);
      else this.invalidate(sessionOf(event) ?? '');
    }
  }

  #withObservations(event: HarnessEvent): HarnessEvent {
    if (event.kind === 'message.part.upserted') {
      const part = this.#observations.part(event.sessionId, event.messageId, event.part);
      return part === event.part ? event : { ...event, part };
    }
    if (event.kind !== 'message.upserted') return event;
    const { message } = event;
    const parts = message.parts.map((part) => this.#observations.part(message.sessionId, message.id, part));
    // Keeping the original event when no part changed spares a whole message a second validation.
    const unchanged = parts.every((part, index) => part === message.parts[index]);
    return unchanged ? event : { ...event, message: { ...message, parts } };
  }
}
