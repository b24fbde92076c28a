/*
 * Accepts queries over HTTP, passes them to the broker and writes each answer as one line of JSON.
 * A request goes through checks of path, type and size before the broker sees its token and body.
 * The handler reports a refusal by throwing, and the error callback turns that into a status and a
 * fixed message. The server exists only between a completed listen and a close.
 */
import type { ServerResponse } from 'node:http';
import {
  AgentDataBrokerError,
  BROKER_ERRORS,
  DATA_QUERY_PATH,
  throwIfCancelled,
  type AgentDataBrokerLimits,
  type BrokerErrorCode,
} from '../../contracts/agents/data-broker.ts';
import { BrokerAnswerSchema } from '../../contracts/agents/data-queries.ts';
import { bearerToken, singleHeader } from '../../support/bearer.ts';
import { LoopbackServer, readRequestBody, type LoopbackExchange } from '../../support/loopback-server.ts';
import type { AgentDataBroker } from './broker.ts';

/**
 * Accepts application/json alone or followed by parameters, in any case. A longer name such as
 * application/jsonp does not match.
 */
const JSON_TYPE = /^application\/json(?:\s*;|$)/i;

/** Puts the broker on the loopback interface. It logs nothing: neither requests, nor capabilities, nor failures. */
export class AgentDataBrokerServer {
  readonly #broker: AgentDataBroker;
  readonly #limits: AgentDataBrokerLimits;
  #server: LoopbackServer | null = null;

  constructor(broker: AgentDataBroker, limits: AgentDataBrokerLimits) {
    this.#broker = broker;
    this.#limits = limits;
  }

  /** Returns the origin, with its final slash. */
  async listen(signal: AbortSignal): Promise<string> {
    throwIfCancelled(signal);
    const server = await LoopbackServer.start({
      handle: (exchange) => this.#handle(exchange),
      refuseHost: ({ response }) => refuse(response, 'unauthenticated'),
      // Errors that are not the broker's own become internal, so their text does not reach the
      // caller.
      onError: (error, { response }) =>
        refuse(response, error instanceof AgentDataBrokerError ? error.code : 'internal'),
    }).catch((cause: unknown) => {
      throw new AgentDataBrokerError('unavailable', { cause });
    });
    // The signal may be aborted while the server starts. It is then closed before the error is
    // thrown, since no field refers to it yet and close could not reach it.
    if (signal.aborted) await server.close();
    throwIfCancelled(signal);
    this.#server = server;
    return `${server.origin}/`;
  }

  async close(): Promise<void> {
    const server = this.#server;
    // Cleared before the wait, so a second close finds nothing to do.
    this.#server = null;
    await server?.close();
  }

  async #handle({ request, response, signal }: LoopbackExchange): Promise<void> {
    // The address is compared whole, so even a query string after the right path gives not_found.
    if (request.method !== 'POST' || request.url !== DATA_QUERY_PATH)
      throw new AgentDataBrokerError('not_found');
    if (!JSON_TYPE.test(singleHeader(request, 'content-type') ?? ''))
      throw new AgentDataBrokerError('invalid_request');
    const body = await readRequestBody(request, this.#limits.maximumRequestBytes);
    if (body === null) throw new AgentDataBrokerError('resource_exhausted');
    const answer = await this.#broker.execute(bearerToken(request), parseJson(body), signal);
    // Schema and size are both checked before anything is written, because once the headers are
    // out a failure could no longer become an error answer.
    const line = jsonLine(BrokerAnswerSchema.parse(answer));
    if (line.byteLength > this.#limits.maximumResponseBytes)
      throw new AgentDataBrokerError('resource_exhausted');
    send(response, 200, line);
  }
}

function parseJson(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new AgentDataBrokerError('invalid_request');
  }
}

function refuse(response: ServerResponse, code: BrokerErrorCode): void {
  // Status and message depend on the code alone, so a cause attached to the error is not passed
  // on.
  const { status, message } = BROKER_ERRORS[code];
  send(response, status, jsonLine({ schemaVersion: 1, ok: false, error: { code, message } }));
}

function jsonLine(value: unknown): Buffer {
  return Buffer.from(`${JSON.stringify(value)}\n`);
}

function send(response: ServerResponse, status: number, body: Buffer): void {
  response
    .writeHead(status, {
      'cache-control': 'no-store',
      'content-length': body.byteLength,
      'content-type': 'application/json; charset=utf-8',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
    })
    .end(body);
}
