import type { EngineEvent } from '../../contracts/engine/events.ts';
import { monotonicClock } from '../../support/clock.ts';
import { settlesWithin } from '../../support/wait.ts';

/** An agent's next request has usually gone out to its model by then, and no member notices the delay. */
const MAX_DELAY_MS = 50;

/** They tell of an agent's steps, several for each. */
const DEFERRED: ReadonlySet<EngineEvent['type']> = new Set([
  'message.updated',
  'message.part.updated',
  'session.updated',
]);

function canWait(event: EngineEvent): boolean {
  const begins = event.type === 'session.status' && event.properties.status.type === 'busy';
  return begins || DEFERRED.has(event.type);
}

/**
 * Handling the news of an agent's step takes the thread that the agent's next request needs. So it is held back for a
 * moment, or until something comes that a member waits for, such as text or a question. The order stays.
 *
 * Whoever stops reading must also end the source: one read of it is always open.
 */
export async function* deferSteps(source: AsyncGenerator<EngineEvent>): AsyncGenerator<EngineEvent> {
  const held: EngineEvent[] = [];
  let deadline = 0;
  const read = () => {
    const event = source.next();
    // The stream may fail while the consumer is busy, long before the failure is awaited here.
    event.catch(() => undefined);
    return event;
  };
  let next = read();
  const release = () => held.splice(0);
  try {
    for (;;) {
      const left = Math.max(0, deadline - monotonicClock());
      if (held.length > 0 && !(await settlesWithin(next, left))) yield* release();
      const { done, value } = await next;
      if (done) break;
      next = read();
      if (held.length === 0) deadline = monotonicClock() + MAX_DELAY_MS;
      held.push(value);
      if (!canWait(value)) yield* release();
    }
    yield* release();
  } catch (error) {
    yield* release();
    throw error;
  }
}
