import type { EngineGlobalEvent } from '../../main/contracts/engine/events.ts';
import type { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { LoopbackExchange } from '../../main/support/loopback-server.ts';

const HEARTBEAT_MS = 15_000;
/** Room for the largest prompt. A reader that falls further behind is cut off, and catches up when it reconnects. */
const MAX_BACKLOG_BYTES = 512 * 1024 * 1024;

/** Sends what `select` makes of each event, beginning with the greeting, until the reader leaves. */
export function streamEvents(
  events: ListenerSet<EngineGlobalEvent>,
  { response }: LoopbackExchange,
  select: (event: EngineGlobalEvent) => object | undefined,
): void {
  const send = (event: EngineGlobalEvent) => {
    const selected = select(event);
    if (selected) response.write(`data: ${JSON.stringify(selected)}\n\n`);
    if (response.writableLength > MAX_BACKLOG_BYTES) response.destroy();
  };
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' });
  send({ payload: { type: 'server.connected', properties: {} } });
  const unsubscribe = events.add(send);
  const heartbeat = setInterval(() => response.write(':\n\n'), HEARTBEAT_MS);
  response.once('close', () => {
    unsubscribe();
    clearInterval(heartbeat);
  });
}
