/*
 * Carries requests, replies and notifications between this process and an app server. `request`
 * files a promise under a fresh id, and `#readChunk` joins the output into lines and hands each
 * message to `#dispatch`, which settles that promise or calls a handler. Once closed, by the
 * caller, a write error, an overlong line or a failing notification handler, the connection
 * neither reads nor sends.
 */
import type { Readable, Writable } from 'node:stream';
import { parseJson } from '../../../contracts/values/json.ts';
import { reportListenerFailure } from '../../../contracts/values/listeners.ts';
import { fieldsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { failureText, scalar } from '../fields.ts';

const HANDLER_FAILED = -32_000;
/** Far above any real message. Without a bound, a server that never ends its line would exhaust the memory. */
const MAX_LINE_LENGTH = 64 * 1024 * 1024;

export interface AppServerHandlers {
  onNotification(method: string, params: PlainRecord): void;
  onRequest(method: string, params: PlainRecord): Promise<unknown>;
}

/** JSON-RPC 2.0 over the pipes of an app server, one message a line. */
export class AppServerConnection {
  readonly #input: Writable;
  readonly #handlers: AppServerHandlers;
  readonly #signal: AbortSignal;
  readonly #pending = new Map<number, PromiseWithResolvers<PlainRecord>>();
  readonly #closing = Promise.withResolvers<void>();
  #nextId = 1;
  #closed = false;
  #partialLine = '';

  /** `signal` cancels every request that does not opt out. */
  constructor(input: Writable, output: Readable, handlers: AppServerHandlers, signal: AbortSignal) {
    this.#input = input;
    this.#handlers = handlers;
    this.#signal = signal;
    output.setEncoding('utf8').on('data', (chunk: string) => this.#readChunk(chunk));
    // Ends a last line that came without a line break, so that its message is still read.
    output.on('end', () => this.#readChunk('\n'));
    input.on('error', () => this.close());
  }

  get closed(): Promise<void> {
    return this.#closing.promise;
  }

  /**
   * Leaving `signal` out uses the connection's own; passing null makes the request impossible to
   * cancel.
   */
  async request(
    method: string,
    params: object,
    signal: AbortSignal | null = this.#signal,
  ): Promise<PlainRecord> {
    if (this.#closed) throw closedError();
    if (signal?.aborted) throw new Error('cancelled');
    const id = this.#nextId++;
    const reply = Promise.withResolvers<PlainRecord>();
    // Cancelling just ends the wait here. The server is not told, and a reply that comes later
    // finds no pending id and is ignored.
    const cancel = () => reply.reject(new Error('cancelled'));
    this.#pending.set(id, reply);
    signal?.addEventListener('abort', cancel);
    this.#send({ id, method, params });
    try {
      return await reply.promise;
    } finally {
      this.#pending.delete(id);
      signal?.removeEventListener('abort', cancel);
    }
  }

  notify(method: string): void {
    this.#send({ method });
  }

  /** Fails every pending and later request; nothing that still arrives is read. */
  close(): void {
    this.#closed = true;
    this.#partialLine = '';
    for (const reply of this.#pending.values()) reply.reject(closedError());
    this.#closing.resolve();
  }

  #readChunk(chunk: string): void {
    const pieces = chunk.split(/[\r\n]/);
    for (const [index, piece] of pieces.entries()) {
      // Checked for each piece, because a handler called for an earlier line may have closed the
      // connection.
      if (this.#closed) return;
      this.#partialLine += piece;
      if (this.#partialLine.length > MAX_LINE_LENGTH) return this.close();
      // The last piece has no line end yet, so it stays in `#partialLine` for the next chunk. With
      // `\r\n` an empty line arises between the two characters, which dispatches nothing.
      if (index === pieces.length - 1) return;
      const message = fieldsOf(parseJson(this.#partialLine));
      this.#partialLine = '';
      this.#dispatch(message);
    }
  }

  #dispatch({ id, method, params, result, error }: PlainRecord): void {
    // A method with an id is a request that needs an answer, and one without is a notification. No
    // method and a numeric id mean a reply to one of our requests.
    if (typeof method === 'string') {
      if (id === undefined) this.#notice(method, fieldsOf(params));
      else void this.#answer(id, method, fieldsOf(params));
    } else if (typeof id === 'number') {
      const reply = this.#pending.get(id);
      if (error) reply?.reject(new Error(scalar(fieldsOf(error)['message']) || 'Codex request failed'));
      else reply?.resolve(fieldsOf(result));
    }
  }

  /** A handler that throws fails this call, not the whole process. */
  #notice(method: string, params: PlainRecord): void {
    try {
      this.#handlers.onNotification(method, params);
    } catch (error) {
      reportListenerFailure(error);
      this.close();
    }
  }

  async #answer(id: unknown, method: string, params: PlainRecord): Promise<void> {
    try {
      // The id goes back exactly as it came, whatever its type. A handler that throws is answered
      // with an error, so the server is not left waiting.
      this.#send({ id, result: await this.#handlers.onRequest(method, params) });
    } catch (error) {
      this.#send({ id, error: { code: HANDLER_FAILED, message: failureText(error) || 'Refused' } });
    }
  }

  #send(message: object): void {
    if (this.#closed || this.#input.writableEnded) return;
    this.#input.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }
}

const closedError = () => new Error('Codex app server closed');
