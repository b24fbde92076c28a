import { EventEmitter, once } from 'node:events';
import { connect, createServer, type AddressInfo, type Server, type Socket } from 'node:net';
import { BoundedSet } from '../../main/contracts/values/recent-map.ts';
import { LOOPBACK_HOST } from '../../main/support/loopback-server.ts';
import type { Endpoint, PartitionOptions, Route } from '../ports.ts';
import { openTunnel } from './tunnel.ts';

type Routing = NonNullable<PartitionOptions['connect']>;

interface Tunnel {
  readonly target: Endpoint;
  readonly browser: Socket;
  readonly site: Socket;
  /** For each hold, the count of bytes read at which the tunnel stops. */
  readonly limits: Map<symbol, number>;
}

const SOCKS_VERSION = 5;
const CONNECT_COMMAND = 1;
const HOST_NAME = 3;
const reply = (status: number) => Uint8Array.of(SOCKS_VERSION, status, 0, 1, 0, 0, 0, 0, 0, 0);
const CONNECTED = reply(0);
const REFUSED = reply(2);
const MAX_REQUESTED_HOSTS = 2_000;
const CONNECT_TIMEOUT_MS = 10_000;
/** A held connection may also carry the page's other requests, which should not stall at once. */
const HELD_ALLOWANCE_BYTES = 4 * 1024 * 1024;

/**
 * A SOCKS5 proxy through which every connection of a partition runs. Request interception misses WebSockets and knows
 * no IP addresses; here both are seen, and the address that was checked is the one connected to.
 */
export class PartitionProxy {
  readonly #forRequests = this.#createServer((host) => this.#whenRequested(host));
  readonly #forWebSockets = this.#createServer(async () => {});
  readonly #requestedHosts = new BoundedSet<string>(MAX_REQUESTED_HOSTS);
  readonly #hostRequested = new EventEmitter().setMaxListeners(0);
  readonly #route: Routing;
  readonly #sockets = new Set<Socket>();
  readonly #tunnels = new Set<Tunnel>();

  private constructor(route: Routing) {
    this.#route = route;
  }

  static async start(route: Routing): Promise<PartitionProxy> {
    const proxy = new PartitionProxy(route);
    for (const server of [proxy.#forRequests, proxy.#forWebSockets]) {
      await once(server.listen({ host: LOOPBACK_HOST, port: 0, exclusive: true }), 'listening');
    }
    return proxy;
  }

  /** In the browser's notation, where "socks" takes what has no entry of its own. */
  get rules(): string {
    const at = (server: Server) => `socks5://${LOOPBACK_HOST}:${(server.address() as AddressInfo).port}`;
    return `http=${at(this.#forRequests)};https=${at(this.#forRequests)};socks=${at(this.#forWebSockets)}`;
  }

  /** A page's request has passed the filter. Connections to other hosts are the browser's own, and are refused. */
  expect(address: string): void {
    const { host } = endpointOf(address);
    this.#requestedHosts.delete(host);
    this.#requestedHosts.add(host);
    this.#hostRequested.emit(`host ${host}`);
  }

  /** The browser cannot pause a download, so the connections now open to its host stop reading until released. */
  hold(address: string): () => void {
    const { host, port } = endpointOf(address);
    const key = Symbol();
    const held = [...this.#tunnels].filter(({ target }) => target.host === host && target.port === port);
    for (const { limits, site } of held) limits.set(key, site.bytesRead + HELD_ALLOWANCE_BYTES);
    return () => {
      for (const tunnel of held) {
        tunnel.limits.delete(key);
        regulate(tunnel);
      }
    };
  }

  close(): void {
    this.#forRequests.close();
    this.#forWebSockets.close();
    for (const socket of this.#sockets) socket.destroy();
  }

  #createServer(admit: (host: string) => Promise<void>): Server {
    return createServer({ noDelay: true }, (socket) => {
      this.#serve(this.#track(socket), admit).catch(() => socket.destroy());
    }).unref();
  }

  /** The browser connects ahead of a request, and would fail the request with that connection. */
  async #whenRequested(host: string): Promise<void> {
    if (this.#requestedHosts.has(host)) return;
    await once(this.#hostRequested, `host ${host}`, { signal: AbortSignal.timeout(CONNECT_TIMEOUT_MS) });
  }

  #track(socket: Socket): Socket {
    this.#sockets.add(socket);
    // An error is followed by "close".
    return socket.on('error', () => {}).once('close', () => this.#sockets.delete(socket));
  }

  async #serve(browser: Socket, admit: (host: string) => Promise<void>): Promise<void> {
    const target = await readTarget(browser);
    await admit(target.host);
    const site = await this.#connect(await this.#route(target).catch(() => []));
    if (site === null || browser.destroyed) {
      site?.destroy();
      browser.end(REFUSED);
      return;
    }
    const tunnel: Tunnel = { target, browser, site, limits: new Map() };
    this.#tunnels.add(tunnel);
    browser.write(CONNECTED);
    browser.pipe(site);
    site.on('data', (chunk) => {
      browser.write(chunk);
      regulate(tunnel);
    });
    browser.on('drain', () => regulate(tunnel));
    // A reset must not look like the end of a complete answer.
    site.once('close', (failed) =>
      failed && !browser.destroyed ? browser.resetAndDestroy() : browser.end(),
    );
    browser.once('close', () => {
      this.#tunnels.delete(tunnel);
      site.destroy();
    });
  }

  async #connect(routes: readonly Route[]): Promise<Socket | null> {
    for (const { proxy, ...endpoint } of routes) {
      const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
      if (proxy !== undefined) {
        const tunnel = await openTunnel(proxy, endpoint, signal).catch(() => null);
        if (tunnel) return this.#track(tunnel);
        continue;
      }
      const socket = this.#track(connect({ ...endpoint, noDelay: true }));
      try {
        await once(socket, 'connect', { signal });
        return socket;
      } catch {
        socket.destroy();
      }
    }
    return null;
  }
}

function endpointOf(address: string): Endpoint {
  const { hostname, port, protocol } = new URL(address);
  return { host: hostname.replace(/^\[|\]$/g, ''), port: Number(port || (protocol === 'https:' ? 443 : 80)) };
}

function regulate({ browser, site, limits }: Tunnel): void {
  const isHeld = limits.values().some((limit) => site.bytesRead >= limit);
  if (isHeld || browser.writableNeedDrain) site.pause();
  else site.resume();
}

/** The browser offers no authentication and always sends the host as text, IP addresses too. */
async function readTarget(socket: Socket): Promise<Endpoint> {
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const read = async (count: number): Promise<Buffer> => {
    for (;;) {
      const bytes = socket.read(count) as Buffer | null;
      if (bytes?.length === count) return bytes;
      if (bytes !== null) throw new Error('The SOCKS request is cut off.');
      await once(socket, 'readable', { signal });
    }
  };
  const [version, methods = 0] = await read(2);
  if (version !== SOCKS_VERSION) throw new Error('This is no SOCKS5 client.');
  await read(methods);
  socket.write(Uint8Array.of(SOCKS_VERSION, 0));
  const [, command, , addressType, length = 0] = await read(5);
  if (command !== CONNECT_COMMAND || addressType !== HOST_NAME) throw new Error('Unsupported SOCKS request.');
  const rest = await read(length + 2);
  return { host: rest.toString('latin1', 0, length), port: rest.readUInt16BE(length) };
}
