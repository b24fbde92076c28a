import { createParser, type EventSourceMessage } from 'eventsource-parser';

/** The events of a "text/event-stream" body as they arrive. One without data, as servers send to open a stream, is skipped. */
export async function* serverSentEvents(
  chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
): AsyncGenerator<EventSourceMessage, void> {
  const decoder = new TextDecoder();
  const arrived: EventSourceMessage[] = [];
  const parser = createParser({ onEvent: (event) => arrived.push(event) });
  for await (const chunk of chunks) {
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield* arrived.splice(0).filter(({ data }) => data.trim() !== '');
  }
}
