/*
 * Serves one preview document over a loopback HTTP server to requests that carry a random key. A
 * request passes the tab check, has its path normalised and charged to the run budget, and is then
 * answered from the document with the preview headers. Remote loads go through a transport that
 * shares the same budget and lifetime, so closing the server aborts them too. A server ends either
 * by closing its document or by suspending, which hands the document on to a successor.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { encodeVirtualPath } from '../../contracts/values/virtual-path.ts';
import { singleHeader } from '../../support/bearer.ts';
import { secretsMatch } from '../../support/digest.ts';
import { LoopbackServer, type LoopbackExchange } from '../../support/loopback-server.ts';
import type { PreviewDocument } from '../snapshots/document.ts';
import { normalizePreviewResourcePath } from './addresses.ts';
import { PreviewRunBudget } from './budgets.ts';
import { previewResponseHeaders } from './headers.ts';
import { PreviewRemoteTransport, type PreviewNetwork } from './remote-transport.ts';

export const PREVIEW_KEY_HEADER = 'x-ostrel-preview-key';
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_REQUEST_HEADERS = 32;

const forbid = ({ response }: LoopbackExchange) =>
  void response.writeHead(403, { 'Cache-Control': 'no-store' }).end();

/** Serves a snapshot to the one browser tab that knows its key. */
export class BrowserPreviewServer {
  readonly key = randomBytes(32).toString('hex');
  readonly remote: PreviewRemoteTransport;
  readonly #document: PreviewDocument;
  readonly #network: PreviewNetwork;
  readonly #budget = new PreviewRunBudget();
  readonly #lifetime = new AbortController();
  readonly #remoteIssues = new Set<string>();
  #listener: LoopbackServer | undefined;
  #closed: Promise<void> | undefined;
  /**
   * Read by #close once the listener has ended, to decide whether the document is closed as well.
   */
  #keepsDocument = false;

  private constructor(document: PreviewDocument, network: PreviewNetwork) {
    this.#document = document;
    this.#network = network;
    this.remote = new PreviewRemoteTransport(network, {
      lifetime: this.#lifetime.signal,
      budget: this.#budget,
      onIssue: (code) => this.#remoteIssues.add(code),
    });
  }

  /** From then on the server owns the document. A failed start leaves it open. */
  static async serve(document: PreviewDocument, network: PreviewNetwork, signal: AbortSignal) {
    const server = new BrowserPreviewServer(document, network);
    const listener = await LoopbackServer.start({
      http: { requestTimeout: REQUEST_TIMEOUT_MS, headersTimeout: REQUEST_TIMEOUT_MS },
      handle: (exchange) => server.#answer(exchange),
      refuseHost: forbid,
      // A budget that throws while a request is answered ends here as a 404, provided no headers
      // are out yet.
      onError: (_error, { response }) => {
        if (!response.headersSent) response.writeHead(404).end();
      },
    });
    listener.http.unref().maxHeadersCount = MAX_REQUEST_HEADERS;
    server.#listener = listener;
    // An abort during the start suspends rather than closes, so the caller still has an open
    // document when the next line throws.
    if (signal.aborted) await server.suspend();
    signal.throwIfAborted();
    return server;
  }

  get origin(): string {
    return this.#listener?.origin ?? '';
  }

  get url(): string {
    return this.origin + encodeVirtualPath(this.#document.content.entryPath);
  }

  get issues(): readonly string[] {
    return [...new Set([...this.#document.content.issues, ...this.#remoteIssues])];
  }

  permits(address: string): boolean {
    const url = URL.parse(address);
    // #closed is set as soon as closing begins, so addresses stop being permitted before the
    // listener is down.
    return !this.#closed && url?.origin === this.origin && !url.username && !url.password;
  }

  close(): Promise<void> {
    return (this.#closed ??= this.#close());
  }

  /** Stops serving and hands the document back, for a tab that goes to sleep. */
  async suspend(): Promise<PreviewDocument> {
    // The flag must be set before close() is called. If closing had already begun without it, the
    // document is lost and this method throws after waiting.
    this.#keepsDocument ||= !this.#closed;
    await this.close();
    if (!this.#keepsDocument) throw new Error('Preview ended');
    return this.#document;
  }

  async #close(): Promise<void> {
    this.#lifetime.abort();
    await this.#listener?.close();
    if (!this.#keepsDocument) await this.#document.close();
  }

  async #answer(exchange: LoopbackExchange): Promise<void> {
    const { request, response, signal } = exchange;
    if (!this.#isOwnTab(request)) return forbid(exchange);
    const { method = '', url = '' } = request;
    const path = normalizePreviewResourcePath(url.replace(/\?.*/s, ''));
    // Charged before the lookup, so paths that do not exist use up the budget too. A malformed
    // path costs nothing.
    if (path !== null) this.#budget.admit(path);
    const range = singleHeader(request, 'range') ?? null;
    const resource = path === null ? null : this.#document.getResource(path, signal, { method, range });
    if (!resource) return void response.writeHead(404).end();
    // Counted before the headers are written, while an overrun can still be turned into a 404.
    if (resource.body) this.#budget.observe(resource.contentLength);
    response.writeHead(resource.status, previewResponseHeaders(this.#network.hosts, resource));
    await pipeline(resource.body ?? [], response);
  }

  #isOwnTab(request: IncomingMessage): boolean {
    // Browsers omit Origin on plain navigations, so a missing header counts as acceptable here;
    // the key is still required.
    const { origin = this.origin, 'sec-fetch-site': site = 'none' } = request.headers;
    return (
      secretsMatch(singleHeader(request, PREVIEW_KEY_HEADER) ?? '', this.key) &&
      origin === this.origin &&
      (site === 'same-origin' || site === 'none') &&
      (request.method === 'GET' || request.method === 'HEAD')
    );
  }
}
