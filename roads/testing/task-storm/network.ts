/*
 * Stands between one computer and the backend as a local HTTP proxy whose line can fail on
 * command. Each request is read whole, perhaps delayed, forwarded and answered, and the shared
 * state is looked at twice on the way: before forwarding and before answering. That is how a call
 * can be lost either before or after it takes effect. open() must have finished before origin is
 * read, since the port is chosen then.
 */
import { once } from 'node:events';
import { createServer, request as forward, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';

/** Long enough for faults to fall into turns. */
const MAX_MODEL_DELAY_MS = 400;

/** Hears of each procedure that the backend carried out, whether or not its answer arrived. */
export type ProcedureListener = (name: string, input: any, result: any) => void;

/** One computer's line to the backend. */
export class Network {
  /** "deaf" lets calls take effect and loses their answers. */
  #state: 'up' | 'down' | 'deaf' = 'up';
  readonly #server = createServer((request, response) => {
    // A failed forward, unreadable JSON or a throwing listener all end here, and the caller sees a
    // broken connection.
    this.#pass(request, response).catch(() => response.destroy());
  });
  readonly #backend: string;
  readonly #onProcedure: ProcedureListener;

  constructor(backendOrigin: string, onProcedure: ProcedureListener) {
    this.#backend = backendOrigin;
    this.#onProcedure = onProcedure;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async open(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
  }

  cut(state: 'down' | 'deaf'): void {
    // Set before the connections close, so that a request still waiting in #pass finds the line
    // down.
    this.#state = state;
    if (state === 'down') this.#server.closeAllConnections();
  }

  mend(): void {
    this.#state = 'up';
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #pass(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url = '', method, headers } = request;
    const body = await buffer(request);
    // The delay comes before the check, so a cut during it stops the request from reaching the
    // backend.
    if (url.includes('/llm/')) await wait(Math.random() * MAX_MODEL_DELAY_MS);
    if (this.#state === 'down') return void response.destroy();
    const [answer] = (await once(
      forward(this.#backend + url, { method, headers }).end(body),
      'response',
    )) as [IncomingMessage];
    const { statusCode = 502 } = answer;
    const content = await buffer(answer);
    // The path /rest/v1/rpc/claim gives claim; a path without that part gives undefined and is not
    // reported.
    const [, procedure] = url.split('/rest/v1/rpc/');
    if (procedure && statusCode === 200) {
      // Told before the answer goes out, so a call whose answer is then lost is still counted.
      this.#onProcedure(procedure, JSON.parse(String(body)), JSON.parse(String(content)));
    }
    // The state is read afresh: a cut since the forward loses this answer, and a mend since then
    // lets it through.
    if (this.#state === 'up') response.writeHead(statusCode, answer.headers).end(content);
    else response.destroy();
  }
}
