import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { raceSignal, sleep } from '../../main/support/wait.ts';
import type { Answer, Model, ModelRequest } from './exchange.ts';
import { newestPrompt, purposeOf, PURPOSES, type Purpose } from './purpose.ts';
import { providerRefusal } from './refusals.ts';

const MAX_SEEN_REQUESTS = 200;

const step = z.union([
  z.string().transform((text) => ({ text })),
  z.strictObject({ reasoning: z.string() }),
  /** A text as `input` is sent as it stands, also when it is no JSON. */
  z.strictObject({
    call: z.string(),
    input: z.union([z.string(), z.looseObject({})]).default({}),
    id: z.string().optional(),
  }),
  z.strictObject({ waitMs: z.int().min(0) }),
  /** Stays silent until the test releases it or the caller leaves. */
  z.strictObject({ hold: z.literal(true) }),
  /** Breaks the connection. */
  z.strictObject({ cut: z.literal(true) }),
]);

const queuedAnswer = z.strictObject({
  for: z.enum(PURPOSES).default('chat'),
  /** Only for a request whose newest prompt contains this. */
  when: z.string().default(''),
  times: z.int().min(1).default(1),
  steps: z.array(step).default([]),
  reason: z.enum(['stop', 'length', 'content-filter']).optional(),
  usage: z.strictObject({ input: z.int().min(0), output: z.int().min(0) }).optional(),
  /** The provider refuses instead. */
  refuse: z
    .strictObject({
      status: z.int().min(400).max(599),
      message: z.string().default('The provider refused the request.'),
      headers: z.record(z.string(), z.string()).optional(),
    })
    .optional(),
});

export type QueuedAnswer = z.input<typeof queuedAnswer>;
export type SeenModelRequest = ModelRequest & { readonly purpose: Purpose };

/** Exact answers and faults that tests order. A request for which none is queued goes to the model behind. */
export class QueuedAnswers {
  readonly requests: SeenModelRequest[] = [];
  #queue: z.output<typeof queuedAnswer>[] = [];
  #released = Promise.withResolvers<void>();

  add(answers: unknown): void {
    this.#queue.push(...z.array(queuedAnswer).parse(answers));
  }

  /** Lets the answers go on that are holding now. */
  release(): void {
    this.#released.resolve();
    this.#released = Promise.withResolvers();
  }

  clear(): void {
    this.#queue = [];
    this.requests.length = 0;
  }

  before(model: Model): Model {
    return async (request, signal) => {
      const purpose = purposeOf(request);
      if (this.requests.push({ ...request, purpose }) > MAX_SEEN_REQUESTS) this.requests.shift();
      const { text } = newestPrompt(request);
      const queued = this.#queue.find((answer) => answer.for === purpose && text.includes(answer.when));
      if (!queued) return model(request, signal);
      queued.times -= 1;
      if (queued.times === 0) this.#queue.splice(this.#queue.indexOf(queued), 1);
      if (queued.refuse)
        throw providerRefusal(queued.refuse.status, queued.refuse.message, queued.refuse.headers);
      // A test may release as soon as it sees the request, or the step in front of a hold.
      return this.#play(queued, signal, this.#released.promise);
    };
  }

  async *#play(
    { steps, reason, usage }: z.output<typeof queuedAnswer>,
    signal: AbortSignal,
    released: Promise<void>,
  ): Answer {
    for (const step of steps) {
      if ('text' in step) yield { kind: 'text', text: step.text };
      else if ('reasoning' in step) yield { kind: 'reasoning', text: step.reasoning };
      else if ('waitMs' in step) await sleep(step.waitMs, signal);
      else if ('cut' in step) throw new Error('The stream was cut by order.');
      else if ('hold' in step) {
        await raceSignal(released, signal);
        released = this.#released.promise;
      } else {
        const input = typeof step.input === 'string' ? step.input : JSON.stringify(step.input);
        yield { kind: 'call', id: step.id ?? `call_${randomUUID()}`, name: step.call, input };
      }
    }
    return { ...(reason && { reason }), ...(usage && { usage }) };
  }
}
