import { createSecureContext, getCACertificates, type SecureContext } from 'node:tls';
import { raceSignal } from '../../../support/wait.ts';
import type { ConnectorRequest } from '../../api/send.ts';
import { Connection, toResponse } from './connection.ts';
import { assertDesktopReachable } from './destination.ts';
import type { WindowsLogin } from './ntlm.ts';
import type { NetworkRoutes } from './routes.ts';
import { exchangeWithWindowsLogin } from './windows-login.ts';

const MAX_IDLE_CONNECTIONS = 6;

/** The traffic of one member with one connector: connections of its own, no proxy, no cookies and no cache. */
export class LocalConnectorSession {
  readonly #routes: NetworkRoutes;
  readonly #trust: () => SecureContext;
  readonly #connections = new Set<Connection>();
  readonly #idle: Connection[] = [];
  #isForgotten = false;

  constructor(routes: NetworkRoutes, trust: () => SecureContext) {
    this.#routes = routes;
    this.#trust = trust;
  }

  /** Checks the destination first, by name and by every address. */
  async send(request: ConnectorRequest, login: WindowsLogin | null, signal: AbortSignal): Promise<Response> {
    signal.throwIfAborted();
    const { url } = request;
    const resolve = (hostname: string) => raceSignal(this.#routes.resolve(hostname), signal);
    const addresses = await assertDesktopReachable(url, resolve, signal);
    const port = Number(url.port || (url.protocol === 'https:' ? 443 : 80));
    const endpoint = this.#routes.route({ addresses, port });

    const connection = this.#idle.pop() ?? new Connection(this.#trust);
    this.#connections.add(connection);
    const exchange = async (authorization?: string) => {
      // Forgotten during the lookup or in the middle of a login: the old password must not open a new socket.
      if (this.#isForgotten) throw new Error('connector_session_forgotten');
      const headers = authorization ? { ...request.headers, authorization } : request.headers;
      return connection.exchange({ ...request, headers }, endpoint, signal);
    };
    try {
      const message = await (login ? exchangeWithWindowsLogin(exchange, login) : exchange());
      const response = toResponse(message);
      message.once('close', () => this.#release(connection));
      return response;
    } catch (error) {
      this.#close(connection);
      throw error;
    }
  }

  /** Closes every connection, and with it every login. Requests under way fail, and so do later ones. */
  forget(): void {
    this.#isForgotten = true;
    for (const connection of this.#connections) this.#close(connection);
    this.#idle.length = 0;
  }

  #release(connection: Connection): void {
    if (this.#connections.has(connection) && this.#idle.length < MAX_IDLE_CONNECTIONS)
      this.#idle.push(connection);
    else this.#close(connection);
  }

  #close(connection: Connection): void {
    this.#connections.delete(connection);
    connection.close();
  }
}

/** Services inside an organization often have certificates of its own authority, which only the system knows. */
function systemCertificates(): string[] {
  return [...getCACertificates('default'), ...getCACertificates('system')];
}

export class LocalConnectorSessions {
  readonly #routes: NetworkRoutes;
  readonly #certificates: () => string[];
  readonly #sessions = new Map<string, LocalConnectorSession>();
  #trust: SecureContext | undefined;

  constructor(routes: NetworkRoutes, certificates = systemCertificates) {
    this.#routes = routes;
    this.#certificates = certificates;
  }

  open(key: string): LocalConnectorSession {
    const trust = () => (this.#trust ??= createSecureContext({ ca: this.#certificates() }));
    const session = this.#sessions.get(key) ?? new LocalConnectorSession(this.#routes, trust);
    this.#sessions.set(key, session);
    return session;
  }

  /** Forgets every session whose key begins so. Calls that come later get new ones. */
  forget(prefix: string): void {
    for (const [key, session] of this.#sessions) {
      if (!key.startsWith(prefix)) continue;
      this.#sessions.delete(key);
      session.forget();
    }
  }
}
