/*
 * Feeds the engine's stream and the plan's events into one queue, which a generator empties for
 * its reader. When the queue is empty the loop sleeps on a promise that a new event, the engine's
 * end or an abort resolves. Leaving the loop in any way stops both sources.
 */
import type { TransportStreamEvent } from '../../harness/engine-transport.ts';
import { anySignal } from '../../support/wait.ts';
import type { PlanTransport } from './transport.ts';

/** The events of both sides in the order they came. It ends, or fails, as the engine's stream does. */
export async function* mergeEvents(
  engineEvents: (signal: AbortSignal) => AsyncIterable<TransportStreamEvent>,
  plan: Pick<PlanTransport, 'subscribe' | 'patchSession'>,
  signal: AbortSignal,
): AsyncGenerator<TransportStreamEvent> {
  const queue: TransportStreamEvent[] = [];
  const left = new AbortController();
  let arrival = Promise.withResolvers<void>();
  const wake = () => arrival.resolve();
  const push = (event: TransportStreamEvent) => {
    queue.push(event);
    wake();
  };
  const unsubscribe = plan.subscribe(push);
  signal.addEventListener('abort', wake);
  const pump = (async () => {
    for await (const event of engineEvents(anySignal(signal, left.signal))) push(event);
  })();
  const engine = { hasEnded: false };
  // Never rejects, so the cleanup can await it; the failure itself surfaces through `pump` once
  // the queue is empty.
  const ended = pump
    .catch(() => undefined)
    .then(() => {
      engine.hasEnded = true;
      wake();
    });
  try {
    while (queue.length > 0 || !(engine.hasEnded || signal.aborted)) {
      if (queue.length === 0) {
        // Nothing is awaited between checking the queue and replacing the promise, so no wake-up
        // is lost.
        arrival = Promise.withResolvers();
        await arrival.promise;
      }
      // Empties the queue first, so events that arrive during a yield wait for the next round.
      for (const event of queue.splice(0)) {
        yield event.type === 'session.upserted'
          ? { ...event, session: await plan.patchSession(event.session) }
          : event;
      }
    }
    if (!signal.aborted) await pump;
  } finally {
    unsubscribe();
    signal.removeEventListener('abort', wake);
    left.abort();
    await ended;
  }
}
