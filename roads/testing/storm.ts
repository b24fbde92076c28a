import { setTimeout as wait } from 'node:timers/promises';
import type { HttpFetch } from '../../main/support/response-body.ts';

/** How many of all requests go wrong. */
const SHARE = 0.2;

const refused = () =>
  new TypeError('fetch failed', {
    cause: Object.assign(new Error('connect ECONNREFUSED'), { code: 'ECONNREFUSED', syscall: 'connect' }),
  });
const cut = () => new TypeError('terminated', { cause: new Error('other side closed') });
const answer = (status: number, headers: Record<string, string> = {}) =>
  Response.json({ message: 'Not now.' }, { status, headers });

/** What a bad network and a busy backend do to a request. */
const FAULTS: readonly ((send: () => Promise<Response>) => Promise<Response>)[] = [
  async function late(send) {
    await wait(100);
    return send();
  },
  () => Promise.reject(refused()),
  async function loseReply(send) {
    await send();
    throw cut();
  },
  async function cutReply(send) {
    const { body, status, headers } = await send();
    const half = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        controller.enqueue(piece.subarray(0, piece.length >> 1));
        controller.error(cut());
      },
    });
    return new Response(body && body.pipeThrough(half), { status, headers });
  },
  async function double(send) {
    const [first] = await Promise.all([send(), send()]);
    return first;
  },
  () => Promise.resolve(answer(429, { 'retry-after': '1' })),
  () => Promise.resolve(answer(503)),
];

/** The same row of numbers from 0 to 1 for the same seed. */
function numbersFrom(seed: number): () => number {
  let state = seed * 7_919;
  return () => {
    state = (state * 1_103_515_245 + 12_345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}

/** A network on which many requests go wrong. */
export class Storm {
  /** The same network when it is over. */
  readonly calm: HttpFetch;
  readonly #next: () => number;
  requests = 0;

  constructor(network: HttpFetch, seed: number) {
    this.calm = network;
    this.#next = numbersFrom(seed);
  }

  readonly fetch: HttpFetch = (url, init) => {
    this.requests += 1;
    const send = () => this.calm(url, init);
    const fault = this.#next() < SHARE ? FAULTS[Math.floor(this.#next() * FAULTS.length)] : undefined;
    return fault ? fault(send) : send();
  };
}
