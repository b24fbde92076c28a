// The vendors' model service. The local backend plays it, with the model that also answers the engine.
import { randomUUID } from 'node:crypto';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import { jsonBody, type Call, type Reply } from '../backend/http/calls.ts';
import type { Answer, Ending, Model, ModelRequest, Piece } from '../gateway/exchange.ts';
import { GatewayRefusal } from '../gateway/refusals.ts';

export const PLAN_VENDOR_PATH = '/plan-vendor/model';

export type FailureKind = 'limit' | 'signed-out' | 'overloaded' | 'context-full' | 'no-model' | 'other';

/** The vendor refused or broke off a request. */
export class VendorFailure extends Error {
  readonly kind: FailureKind;

  constructor(kind: FailureKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

const KINDS: Readonly<Record<number, FailureKind>> = {
  401: 'signed-out',
  404: 'no-model',
  413: 'context-full',
  429: 'limit',
  503: 'overloaded',
  529: 'overloaded',
};

/** Answers with one line of JSON for each piece, and a last one for the ending. */
export async function answerVendorCall(model: Model, call: Call): Promise<Reply> {
  // No web page may spend a configured model's credit.
  if (call.method !== 'POST' || call.headers.origin !== undefined) return { status: 403 };
  async function* lines(answer: Answer) {
    let next = await answer.next();
    for (; !next.done; next = await answer.next()) yield `${JSON.stringify(next.value)}\n`;
    yield `${JSON.stringify({ kind: 'ending', ...next.value })}\n`;
  }
  try {
    return {
      status: 200,
      stream: lines(await model(jsonBody(call) as unknown as ModelRequest, call.signal)),
    };
  } catch (error) {
    throw error instanceof GatewayRefusal ? error.toReply(randomUUID()) : error;
  }
}

/** Without a backend the practice model answers in this process. */
export const vendorModel: Model = async (request, signal) => {
  const backend = process.env['OSTREL_STANDIN_BACKEND'];
  if (!backend) return (await import('../gateway/practice/model.ts')).practiceModel(request, signal);
  const response = await fetch(backend + PLAN_VENDOR_PATH, {
    method: 'POST',
    body: JSON.stringify(request),
    signal,
  });
  if (!response.ok || !response.body) {
    throw new VendorFailure(
      KINDS[response.status] ?? 'other',
      `The request failed with status ${response.status}.`,
    );
  }
  return readAnswer(Readable.from(response.body));
};

async function* readAnswer(input: Readable): Answer {
  for await (const line of createInterface({ input })) {
    const piece = JSON.parse(line) as Piece | ({ kind: 'ending' } & Partial<Ending>);
    if (piece.kind === 'ending') return piece;
    yield piece;
  }
  throw new VendorFailure('other', 'The answer broke off.');
}
