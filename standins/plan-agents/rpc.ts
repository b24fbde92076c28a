/*
 * Carries JSON-RPC 2.0 over a pair of streams, and both ends may ask. An outgoing request waits in
 * a map under its id until a line with that id comes in. An incoming call goes to the handler,
 * whose return value or failure becomes the reply. The presence of a method alone decides whether
 * a line counts as a call or as a reply.
 */
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { z } from 'zod';

/**
 * Strict, so one unknown member makes the whole line garbage, as does a fractional id.
 */
const MessageSchema = z.strictObject({
  jsonrpc: z.literal('2.0'),
  id: z.union([z.string(), z.int()]).optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.strictObject({ code: z.int(), message: z.string() }).optional(),
});

interface RpcHandlers {
  /** Serves requests and notifications alike. */
  readonly handle: (method: string, params: unknown) => unknown;
  /** The other side sent something that is no JSON-RPC message. */
  readonly onGarbage: () => void;
}

/** One end of a JSON-RPC 2.0 connection with one message a line. */
export class RpcPeer {
  readonly #output: Writable;
  readonly #handlers: RpcHandlers;
  readonly #pending = new Map<unknown, PromiseWithResolvers<unknown>>();
  #requests = 0;

  constructor(input: Readable, output: Writable, handlers: RpcHandlers) {
    this.#output = output;
    this.#handlers = handlers;
    // Nothing waits for a line to be served before the next is read, so a slow handler's reply may
    // leave after that of a later request.
    createInterface({ input }).on('line', (line) => void this.#read(line));
  }

  request(method: string, params: object): Promise<unknown> {
    const id = `request-${(this.#requests += 1)}`;
    const reply = Promise.withResolvers<unknown>();
    this.#pending.set(id, reply);
    this.#send({ id, method, params });
    return reply.promise;
  }

  notify(method: string, params: object): void {
    this.#send({ method, params });
  }

  async #read(line: string): Promise<void> {
    let message;
    try {
      message = MessageSchema.parse(JSON.parse(line));
    } catch {
      return this.#handlers.onGarbage();
    }
    const { id, method, params, result, error } = message;
    if (method === undefined) {
      // A reply with an id that is not in the map changes nothing.
      if (error) this.#pending.get(id)?.reject(new Error(error.message));
      else this.#pending.get(id)?.resolve(result);
      return void this.#pending.delete(id);
    }
    try {
      const answer = await this.#handlers.handle(method, params);
      // JSON.stringify would drop an undefined result, hence the empty object. A notification has
      // no id and gets no reply, not even when it fails.
      if (id !== undefined) this.#send({ id, result: answer ?? {} });
    } catch (failure) {
      const text = failure instanceof z.ZodError ? z.prettifyError(failure) : (failure as Error).message;
      if (id !== undefined) this.#send({ id, error: { code: -32_600, message: text } });
    }
  }

  #send(message: object): void {
    if (this.#output.writable) this.#output.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }
}
