// The only file of the harness that knows the engine's routes.
import { z } from 'zod';
import {
  ENGINE_CALL_PATH,
  ENGINE_CALLS,
  EngineRefusal,
  type EngineAnswer,
  type EngineCallName,
  type EngineInput,
} from '../../contracts/engine/calls.ts';
import {
  FOLDER_EVENTS_PATH,
  GLOBAL_EVENTS_PATH,
  type EngineEvent,
  type EngineGlobalEvent,
} from '../../contracts/engine/events.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { hasOnlyOriginAndPath } from '../../contracts/values/loopback-url.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { serverSentEvents } from '../../support/event-stream.ts';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';

/**
 * Applies when the caller of `withEngineDeadline` names no time, which includes each `read`.
 */
const ENGINE_DEADLINE_MS = 15_000;

export function engineConnectionSchema(...moreHosts: string[]) {
  // `URL.parse` gives null for malformed text, and that fails the first comparison. The port must
  // be written out and not be the default one: the parser drops `:80` from an HTTP address, which
  // leaves an empty port that counts as 0.
  const isEngineOrigin = (url: URL | null) =>
    url?.protocol === 'http:' &&
    [LOOPBACK_HOST, ...moreHosts].includes(url.hostname) &&
    Number(url.port) > 0 &&
    url.pathname === '/' &&
    hasOnlyOriginAndPath(url);
  return z.strictObject({
    baseUrl: z
      .string()
      .refine(
        (text) => text.length <= 2048 && isEngineOrigin(URL.parse(text)),
        'The engine endpoint must be loopback HTTP.',
      ),
    authorizationHeader: z
      .string()
      .min(16)
      .max(4096)
      .regex(/^Basic [A-Za-z0-9+/]+=*$/),
  });
}
export type EngineConnection = z.infer<ReturnType<typeof engineConnectionSchema>>;

/** One deadline for all the calls of a step. Its timer ends with the step. */
export async function withEngineDeadline<Value>(
  step: (signal: AbortSignal) => Promise<Value>,
  { milliseconds = ENGINE_DEADLINE_MS, signal }: { milliseconds?: number; signal?: AbortSignal } = {},
): Promise<Value> {
  const ended = new AbortController();
  try {
    // The `await` matters. Without it, `finally` would abort the signal while the step was still
    // running.
    return await step(deadlineSignal(milliseconds, signal ? [ended.signal, signal] : [ended.signal]));
  } finally {
    // Aborts whatever still listens to the signal, on success as on failure, so a step must not
    // hand out work that needs the signal afterwards.
    ended.abort();
  }
}

/**
 * Passes transport errors through unchanged and maps the rest by status. Whatever is no refusal
 * from the engine, such as a lost connection, an expired deadline or an answer of the wrong shape,
 * becomes `unavailable`.
 */
export function transportError(error: unknown): OpenCodeTransportError {
  if (error instanceof OpenCodeTransportError) return error;
  const status = error instanceof EngineRefusal ? error.status : undefined;
  if (status === 401) return new OpenCodeTransportError('unauthorized');
  if (status === 404) return new OpenCodeTransportError('not_found');
  if (status === 507) return new OpenCodeTransportError('storage_full');
  return new OpenCodeTransportError(status === 409 ? 'conflict' : 'unavailable');
}

/** Failures never hold the request: an observer would record the engine's password with it. */
export class EngineClient {
  readonly directory: string | undefined;
  readonly #connection: EngineConnection;

  constructor(connection: EngineConnection, directory?: string) {
    this.#connection = connection;
    this.directory = directory;
  }

  inFolder(directory: string): EngineClient {
    // The folder is fixed for each client, so another folder means another client on the same
    // connection.
    return new EngineClient(this.#connection, directory);
  }

  /** The client of the session's folder, looked up afresh. */
  async ofSession(sessionID: string): Promise<EngineClient> {
    return this.inFolder((await this.read('session.get', { sessionID })).directory);
  }

  /** The same, once the session is in this folder. One at work stays where it is until its turn has ended. */
  async ofMovedSession(sessionID: string, directory: string | undefined): Promise<EngineClient> {
    const client = await this.ofSession(sessionID);
    // Without a wanted folder, or when the session is already there, no move is requested.
    if (directory === undefined || directory === client.directory) return client;
    // Uses the folder from the engine's answer, not the requested one, because the two can differ.
    return this.inFolder((await client.read('session.move', { sessionID, directory })).directory);
  }

  async call<Name extends EngineCallName>(
    name: Name,
    input: EngineInput<Name>,
    signal?: AbortSignal,
  ): Promise<EngineAnswer<Name>> {
    const response = await this.#request(ENGINE_CALL_PATH + name, signal, JSON.stringify(input));
    // The answer is checked against the schema of its call, so a wrong shape throws here and does
    // not reach the caller as data.
    return ENGINE_CALLS[name].answer.parse(await response.json()) as EngineAnswer<Name>;
  }

  /** A call with a deadline of its own. */
  read<Name extends EngineCallName>(name: Name, input: EngineInput<Name>): Promise<EngineAnswer<Name>> {
    // Suits a single request. Steps with several calls share one signal through
    // `withEngineDeadline` and use `call`.
    return withEngineDeadline((signal) => this.call(name, input, signal));
  }

  folderEvents(signal: AbortSignal): AsyncGenerator<EngineEvent> {
    // Events are cast, not checked, unlike the answers of `call`. No deadline applies here either,
    // so the stream lasts until it ends, fails or the signal aborts.
    return this.#events(FOLDER_EVENTS_PATH, signal, (data) => data as EngineEvent);
  }

  globalEvents(signal: AbortSignal): AsyncGenerator<EngineEvent> {
    return this.#events(GLOBAL_EVENTS_PATH, signal, (data) => (data as EngineGlobalEvent).payload);
  }

  async *#events(
    path: string,
    signal: AbortSignal,
    unwrap: (data: unknown) => EngineEvent,
  ): AsyncGenerator<EngineEvent> {
    // As this is a generator, the request goes out with the first read, not when the method is
    // called.
    const { body } = await this.#request(path, signal);
    // A response without a body yields no events. Data that is not JSON throws and ends the stream
    // for its reader.
    for await (const { data } of serverSentEvents(body ?? [])) yield unwrap(JSON.parse(data));
  }

  /**
   * A body makes the request a POST, and without one it is a GET, as for the event streams. The
   * client's folder, if it has one, goes along as a query parameter.
   */
  async #request(path: string, signal: AbortSignal | undefined, body?: string): Promise<Response> {
    const url = new URL(path, this.#connection.baseUrl);
    if (this.directory !== undefined) url.searchParams.set('directory', this.directory);
    // A redirect is an error, so the authorization header is not carried on to another address.
    const response = await fetch(url, {
      headers: { authorization: this.#connection.authorizationHeader, 'content-type': 'application/json' },
      redirect: 'error',
      signal: signal ?? null,
      ...(body !== undefined && { method: 'POST', body }),
    });
    if (response.ok) return response;
    // The engine's own message is kept when it is a string. The status travels with the refusal,
    // and `transportError` chooses the failure code by it.
    const { message } = fieldsOf(parseJson(await response.text()));
    throw EngineRefusal.ofStatus(
      response.status,
      typeof message === 'string' ? message : 'The engine refused the call.',
    );
  }
}
