import { systemScheduler, type Scheduler } from './deadline.ts';
import type { HttpFetch, HttpRequest } from './response-body.ts';
import { anySignal } from './wait.ts';

export const SILENCE_LIMIT_MS = 30_000;
/** For functions of the backend that ask others in turn, or work through a whole file. */
export const LONG_WORK_LIMIT_MS = 60_000;

const MiB = 1024 * 1024;

/** Slow lines get the time that they need, and a line that has stopped still ends. */
export const transferTimeoutMs = (bytes: number) => SILENCE_LIMIT_MS + 15_000 * Math.ceil(bytes / MiB);

/**
 * Ends a call on which no byte has come for too long. It fails in the HTTP client's own forms for a lost connection, so
 * that callers need to know no other.
 */
export function limitSilence(fetcher: HttpFetch, scheduler: Scheduler = systemScheduler): HttpFetch {
  return async (url, init) => {
    const silence = new AbortController();
    const within = async <Value>(limitMs: number, form: string, work: () => Promise<Value>) => {
      const cancel = scheduler.schedule(limitMs, () =>
        silence.abort(new DOMException('The connection timed out without an answer.', 'TimeoutError')),
      );
      try {
        return await work();
      } catch (error) {
        throw silence.signal.aborted ? new TypeError(form, { cause: silence.signal.reason }) : error;
      } finally {
        cancel();
      }
    };
    const signal = anySignal(silence.signal, init.signal ?? undefined);
    const { silenceLimitMs = SILENCE_LIMIT_MS } = init;
    const size = sizeOf(init);
    const answerLimitMs = size < MiB ? silenceLimitMs : Math.max(silenceLimitMs, transferTimeoutMs(size));
    const response = await within(answerLimitMs, 'fetch failed', () => fetcher(url, { ...init, signal }));
    return watchBody(response, (read) => within(silenceLimitMs, 'terminated', read));
  };
}

/** What goes up; a stream declares its size. */
function sizeOf({ body, headers }: HttpRequest): number {
  if (typeof body === 'string') return body.length;
  if (body instanceof Blob) return body.size;
  if (ArrayBuffer.isView(body)) return body.byteLength;
  return Number(new Headers(headers).get('content-length')) || 0;
}

type Read = ReadableStreamDefaultReader<Uint8Array>['read'];

/** Times only the wait for bytes, never the reader's own work between them. */
function watchBody(response: Response, timed: (read: Read) => ReturnType<Read>): Response {
  if (response.body === null) return response;
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  // The reply is held until it is read: the HTTP client drops the body of one that nobody holds.
  const open = () => (reader ??= response.body!.getReader());
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await timed(() => open().read());
        if (done) controller.close();
        else controller.enqueue(value);
      },
      cancel: (reason) => open().cancel(reason),
    },
    { highWaterMark: 0 },
  );
  return new Response(body, response);
}
