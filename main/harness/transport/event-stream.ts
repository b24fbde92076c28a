import { setImmediate } from 'node:timers/promises';
import type { EngineEvent } from '../../contracts/engine/events.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { anySignal, backoffDelay, sleep } from '../../support/wait.ts';
import type { TransportDelta, TransportEvent, TransportStreamEvent } from '../engine-transport.ts';
import { projectOpenCodeGlobalEvent } from '../projection/engine-events.ts';
import { deferSteps } from './deferred-events.ts';
import type { EngineClient } from './engine-client.ts';
import type { FailureReports } from './failure-reports.ts';

const MAX_PART_CHANNELS = 2_000;
const FIRST_PAUSE_MS = 250;
const MAX_PAUSE_MS = 5_000;

export type SubscribeEventReconnect = (listener: () => void) => () => void;
type PartChannels = Map<string, TransportDelta['channel']>;

/** The engine's events across reconnections, until the signal aborts or the consumer stops reading. */
export async function* streamEngineEvents(
  engine: EngineClient,
  reports: FailureReports,
  signal: AbortSignal,
  subscribeReconnect: SubscribeEventReconnect | undefined,
): AsyncGenerator<TransportStreamEvent> {
  let connection = new AbortController();
  const unsubscribe = subscribeReconnect?.(() => connection.abort());
  let reconnected = false;
  let failures = 0;
  try {
    while (!signal.aborted) {
      connection = new AbortController();
      const until = anySignal(signal, connection.signal);
      let channels: PartChannels | undefined;
      try {
        for await (const event of deferSteps(engine.globalEvents(until))) {
          if (until.aborted) break;
          if (!channels) {
            channels = new BoundedMap(MAX_PART_CHANNELS);
            failures = 0;
            yield { type: 'stream.connected', reconnected };
            reconnected = true;
            if (until.aborted) break;
          }
          for (const projected of project(event, reports)) yield withChannel(projected, channels);
          // An agent's own requests need the same thread, and hold up its turn. What the window hears can wait for them.
          if (event.type !== 'message.part.delta') await setImmediate();
        }
      } catch (error) {
        if (!until.aborted) reports.report('events', error);
      }
      failures += 1;
      // A request to reconnect ends the pause as it ends a connection.
      await sleep(backoffDelay(failures, FIRST_PAUSE_MS, MAX_PAUSE_MS), until).catch(() => undefined);
      connection.abort();
    }
  } finally {
    unsubscribe?.();
    connection.abort();
  }
}

function project(event: EngineEvent, reports: FailureReports): TransportEvent[] {
  try {
    const { type, properties } = event;
    if (type === 'session.error')
      reports.report(properties.sessionID ? 'session.error' : 'events', properties.error);
    if (type === 'message.updated') reports.observeMessage(properties.info);
    return projectOpenCodeGlobalEvent(event, Date.now());
  } catch {
    // One event that cannot be read must not end the stream of every chat.
    return [];
  }
}

/** A delta belongs to the channel that its part was announced with. */
function withChannel(event: TransportEvent, channels: PartChannels): TransportEvent {
  if (event.type === 'message.delta')
    return { ...event, channel: channels.get(event.partId) ?? event.channel };
  if (event.type === 'message.part.removed') channels.delete(event.partId);
  if (event.type === 'message.part.upserted') {
    if (event.part.type === 'text') channels.set(event.part.id, 'text');
    if (event.part.type === 'reasoning') channels.set(event.part.id, 'thinking');
  }
  return event;
}
