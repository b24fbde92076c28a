/*
 * Runs one loopback HTTP server that many chat sessions share, and routes an MCP request to the
 * session whose bearer token it carries. Opening a session checks that a generation for the
 * organization is ready, starts the server if none runs yet, registers the session and waits until
 * its folder is ready. The sessions share one folder pool and one set of refusal listeners.
 * Closing sets a flag first, which bars new sessions, then closes the open ones and last the
 * server.
 */
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { bearerToken } from '../../support/bearer.ts';
import { sha256 } from '../../support/digest.ts';
import {
  LoopbackServer,
  sendJson,
  type LoopbackExchange,
  type LoopbackServerOptions,
} from '../../support/loopback-server.ts';
import { raceSignal } from '../../support/wait.ts';
import type { PlanHistorySource } from './engine-client.ts';
import { FolderPool } from './folder-pool.ts';
import type { PlanToolGeneration } from './generation.ts';
import type { PlanToolRefusal } from './refusals.ts';
import { HostedToolSession } from './session.ts';
import { PlanToolHostError, type PlanToolSession, type PlanToolSessionRequest } from './types.ts';

const MCP_PATH = '/mcp';
const MAX_HEADER_BYTES = 16_384;
const MAX_CONNECTIONS = 64;
/**
 * The id is null because the token is checked before the body is read.
 */
const UNAUTHORIZED = { jsonrpc: '2.0', error: { code: -32_001, message: 'Unauthorized' }, id: null };

export interface PlanToolHostOptions {
  /** Null while no governed engine is ready. */
  readonly generation: () => PlanToolGeneration | null;
  readonly planHistory: PlanHistorySource;
  readonly onRefusal?: (refusal: PlanToolRefusal) => void;
  readonly startServer?: (options: LoopbackServerOptions) => Promise<LoopbackServer>;
}

/** Serves the product's tools to the outside agents over MCP, and judges their built-in calls by the same policy. */
export class LoopbackPlanToolHost {
  readonly #options: PlanToolHostOptions;
  readonly #folders: FolderPool;
  readonly #refusals = new ListenerSet<PlanToolRefusal>();
  /** By the digest of their token, so that the time of a look-up tells nothing about a token. */
  readonly #sessions = new Map<string, HostedToolSession>();
  #server: Promise<LoopbackServer> | undefined;
  #closed = false;

  constructor(options: PlanToolHostOptions) {
    this.#options = options;
    this.#folders = new FolderPool(options.planHistory);
    if (options.onRefusal) this.#refusals.add(options.onRefusal);
  }

  async openSession(request: PlanToolSessionRequest, signal: AbortSignal): Promise<PlanToolSession> {
    const generation = () => this.#generationOf(request.organizationId);
    // Fails early, before a server is started for a session that could not work. The session gets
    // the same function and asks again later.
    generation();
    // The signal ends only this wait, not the start itself, which other callers may share.
    const { origin } = await raceSignal(this.#listen(), signal);
    // The constructor asks for the generation again, so a host that was closed during the wait
    // above throws here, before anything is registered.
    const session: HostedToolSession = new HostedToolSession({
      ...request,
      url: origin + MCP_PATH,
      folders: this.#folders,
      generation,
      refusals: this.#refusals,
      onClosed: () => this.#sessions.delete(sha256(session.bearerToken)),
    });
    // Registered before it is ready, so that a close of the host in the meantime finds this
    // session too.
    this.#sessions.set(sha256(session.bearerToken), session);
    try {
      await session.ready(signal);
    } catch (error) {
      // Also removes the map entry, through `onClosed`.
      await session.close();
      throw error;
    }
    return session;
  }

  async close(): Promise<void> {
    this.#closed = true;
    // Works on a copy, because a closing session deletes its own entry from the map.
    await Promise.all([...this.#sessions.values()].map((session) => session.close()));
    // A start that failed counts as no server.
    await (await this.#server?.catch(() => undefined))?.close();
  }

  #generationOf(organizationId: string): PlanToolGeneration {
    if (this.#closed) throw new PlanToolHostError('closed');
    const generation = this.#options.generation();
    if (!generation) throw new PlanToolHostError('unavailable');
    if (generation.organizationId.toLowerCase() !== organizationId.toLowerCase()) {
      throw new PlanToolHostError('scope_mismatch');
    }
    return generation;
  }

  #listen(): Promise<LoopbackServer> {
    const { startServer = (options) => LoopbackServer.start(options) } = this.#options;
    // Stores the promise, not the server, so that simultaneous calls share one start.
    this.#server ??= startServer({
      handle: (exchange) => this.#handle(exchange),
      http: { maxHeaderSize: MAX_HEADER_BYTES },
    }).then(
      (server) => {
        server.http.maxConnections = MAX_CONNECTIONS;
        return server;
      },
      (error: unknown) => {
        // Forgets the failed start, so that the next session tries again.
        this.#server = undefined;
        throw error;
      },
    );
    return this.#server;
  }

  /**
   * The query does not count for the path: "/mcp?x=1" passes, "/mcp/x" gets 404.
   */
  async #handle(exchange: LoopbackExchange): Promise<void> {
    const { request, response } = exchange;
    // Only a web page sends an origin.
    if (request.url?.split('?', 1)[0] !== MCP_PATH || request.headers.origin !== undefined) {
      return void response.writeHead(404).end();
    }
    const session = this.#sessions.get(sha256(bearerToken(request) ?? ''));
    if (session) await session.clients.handle(exchange);
    else sendJson(response, 401, UNAUTHORIZED);
  }
}
