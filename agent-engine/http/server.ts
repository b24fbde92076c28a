/*
 * Serves the engine over loopback HTTP. Each request is first admitted by origin and credentials,
 * then routed to an engine call, a file search or an event stream. Failures on the way are thrown,
 * and one error handler turns them into a JSON answer with a name and a message.
 */
import type { IncomingMessage } from 'node:http';
import {
  ENGINE_CALL_PATH,
  ENGINE_CALLS,
  EngineRefusal,
  type EngineCallName,
} from '../../main/contracts/engine/calls.ts';
import { FOLDER_EVENTS_PATH, GLOBAL_EVENTS_PATH } from '../../main/contracts/engine/events.ts';
import { isStorageFull } from '../../main/local-data/sqlite.ts';
import { singleHeader } from '../../main/support/bearer.ts';
import { secretsMatch } from '../../main/support/digest.ts';
import {
  LoopbackServer,
  readRequestBody,
  sendJson,
  type LoopbackExchange,
} from '../../main/support/loopback-server.ts';
import type { Engine } from '../engine.ts';
import { logFailure } from '../log.ts';
import { streamEvents } from './event-stream.ts';
import { findInFiles } from './find.ts';

/** Twenty attachments of 12 MiB in base64. */
const MAX_BODY_BYTES = 352 * 1024 * 1024;
/** Longer than any client keeps an idle connection, so that none is closed under a request. */
const KEEP_ALIVE_MS = 120_000;

export interface ServerOptions {
  readonly port: number;
  readonly corsOrigin: string;
  /** The whole value of the header. */
  readonly authorization: string;
}

export function serveEngine(engine: Engine, options: ServerOptions): Promise<LoopbackServer> {
  return LoopbackServer.start({
    port: options.port,
    http: { keepAliveTimeout: KEEP_ALIVE_MS },
    // A preflight has been answered by `admit` already, so it must not reach the routes.
    handle: (exchange) => (admit(exchange, options) ? route(engine, exchange) : undefined),
    onError(error, { response, signal }) {
      // With the client gone or the headers sent, as on an event stream, no error answer can be
      // written any more.
      if (signal.aborted || response.headersSent) return;
      if (!(error instanceof EngineRefusal)) logFailure('call', error);
      const name = isStorageFull(error) ? 'StorageFullError' : 'UnknownError';
      // A refusal is passed on in its own words. Any other error is logged, and the client gets a
      // general message, so that internal details stay here.
      const refusal = error instanceof EngineRefusal ? error : new EngineRefusal(name, 'The call failed.');
      sendJson(response, refusal.status, { name: refusal.name, message: refusal.message });
    },
  });
}

/** False for a preflight, which is answered here. */
function admit(
  { request, response }: LoopbackExchange,
  { corsOrigin, authorization }: ServerOptions,
): boolean {
  // Browsers send this header across origins; a program that sends none goes straight to the
  // credentials.
  if (request.headers.origin !== undefined) {
    if (request.headers.origin !== corsOrigin)
      throw new EngineRefusal('ForbiddenError', 'The origin is not allowed.');
    response.setHeader('access-control-allow-origin', corsOrigin);
    // Browsers send a preflight without credentials, so it has to be answered before they are
    // checked.
    if (request.method === 'OPTIONS') {
      response.writeHead(204, { 'access-control-allow-headers': 'authorization, content-type' }).end();
      return false;
    }
  }
  // A missing header is compared as an empty string and takes the same path as a wrong one.
  if (secretsMatch(singleHeader(request, 'authorization') ?? '', authorization)) return true;
  throw new EngineRefusal('UnauthorizedError', 'The credentials are wrong.');
}

async function route(engine: Engine, exchange: LoopbackExchange): Promise<void> {
  const { request, response, signal } = exchange;
  const { pathname, searchParams } = new URL(request.url ?? '/', 'http://engine');
  // Resolved before the route is chosen, so a relative folder is refused on every path, the health
  // check included.
  const directory = engine.folder(searchParams.get('directory') ?? undefined);
  const answer = (value: unknown) => sendJson(response, 200, value);

  const name = pathname.slice(ENGINE_CALL_PATH.length);
  // The own-property test keeps inherited names such as 'toString' from passing as calls.
  if (
    request.method === 'POST' &&
    pathname.startsWith(ENGINE_CALL_PATH) &&
    Object.hasOwn(ENGINE_CALLS, name)
  ) {
    return answer(await engine.call(name as EngineCallName, await readJson(request), directory));
  }
  switch (`${request.method} ${pathname}`) {
    case 'GET /global/health':
      return answer(await engine.call('health', {}, directory));
    case 'GET /find':
      return answer(await findInFiles(directory, searchParams.get('pattern') ?? '', signal));
    case `GET ${GLOBAL_EVENTS_PATH}`:
      // Returns at once and leaves the response open; events are written as they come, each with
      // its folder.
      return streamEvents(engine.events, exchange, (event) => event);
    case `GET ${FOLDER_EVENTS_PATH}`:
      // An event without a folder goes to the readers of every folder. The others must match
      // exactly, and only the payload is sent.
      return streamEvents(engine.events, exchange, (event) =>
        (event.directory ?? directory) === directory ? event.payload : undefined,
      );
    default:
      throw new EngineRefusal('NotFoundError', 'There is no such route.');
  }
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const body = await readRequestBody(request, MAX_BODY_BYTES);
  if (!body) throw new EngineRefusal('BadRequestError', 'The body is too large.');
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new EngineRefusal('BadRequestError', 'The body is not JSON.');
  }
}
