/*
 * Decides on and answers the requests of one preview. A request is first admitted by method,
 * address and type; the answer then depends on whether its address parses under this session's
 * random authority, which leads to the snapshot, or not, which leads to the remote transport. One
 * run budget is shared by both routes, while the document budget counts snapshot bodies only.
 * Refusals and failures on the local route are reported through onIssue as codes, and the page
 * sees just a status.
 */
import { randomUUID } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import type { PageRequest, Partition, PartitionsPort } from '../../../platform/ports.ts';
import { buildPreviewUrl, parseAllowedPreviewUrl } from '../policy/addresses.ts';
import { remoteResourceRule } from '../policy/allow-list.ts';
import { PreviewResourceBudget, PreviewRunBudget } from '../policy/budgets.ts';
import { previewResponseHeaders } from '../policy/headers.ts';
import { boundedRange } from '../policy/media-range.ts';
import { PreviewRemoteTransport, type PreviewNetwork } from '../policy/remote-transport.ts';
import type { PreviewDocument } from '../snapshots/document.ts';

const LOCAL_TYPES = ['stylesheet', 'script', 'image', 'font', 'media'];

export interface SessionOptions {
  readonly document: PreviewDocument;
  readonly partitions: PartitionsPort;
  readonly network: PreviewNetwork;
  readonly lifetime: AbortSignal;
  readonly onIssue: (code: string) => void;
}

/**
 * The world of one preview: a partition in memory with no network of its own. Every request is answered here, from the
 * snapshot or through the remote transport, or refused.
 */
export class PreviewSessionRuntime {
  readonly entryUrl: string;
  readonly partition: Partition;
  readonly #options: SessionOptions;
  readonly #authority = randomUUID();
  readonly #runBudget = new PreviewRunBudget();
  readonly #documentBudget: PreviewResourceBudget;

  constructor(options: SessionOptions) {
    const { document, partitions, network, lifetime, onIssue } = options;
    this.#options = options;
    this.#documentBudget = new PreviewResourceBudget(document.content.limits);
    this.entryUrl = buildPreviewUrl(this.#authority, document.content.entryPath);
    const remote = new PreviewRemoteTransport(network, { lifetime, onIssue, budget: this.#runBudget });
    this.partition = partitions.open({
      allowRequest: (request) => {
        const isAllowed = !lifetime.aborted && this.#admits(request);
        if (!isAllowed) onIssue('preview-resource-denied');
        return isAllowed;
      },
      answer: (request) => {
        const path = parseAllowedPreviewUrl(request.url, this.#authority);
        return path === null ? remote.fetch(request) : this.#serve(path, request);
      },
    });
  }

  #admits({ address, method, type }: PageRequest): boolean {
    const { document, network } = this.#options;
    if (method !== 'GET' && method !== 'HEAD') return false;
    const path = parseAllowedPreviewUrl(address, this.#authority);
    const isEntry = path === document.content.entryPath;
    // The main frame may load only the entry page, so neither a link nor a script can navigate the
    // preview elsewhere.
    if (type === 'main-frame') return isEntry;
    // Besides the main frame, a PDF gets only its own bytes, asked for under the type "other".
    if (document.content.kind === 'pdf') return isEntry && type === 'other';
    return path === null
      ? remoteResourceRule(network.hosts, address, type) !== null
      : LOCAL_TYPES.includes(type);
  }

  async #serve(path: string, { method, headers }: Request): Promise<Response> {
    const { document, network, lifetime, onIssue } = this.#options;
    try {
      this.#runBudget.admit(path);
      const resource = document.getResource(path, lifetime, {
        method,
        range: boundedRange(headers.get('range')),
      });
      if (!resource) {
        // A missing resource has a code of its own and returns normally, so the catch below does
        // not report it again.
        onIssue('preview-resource-unavailable');
        return new Response(null, { status: 404 });
      }
      const { body, status, contentLength } = resource;
      // Reserved before the body is read, so a refusal here spares the buffering. A response
      // without a body counts as 0.
      this.#documentBudget.reserve(body ? contentLength : 0);
      this.#runBudget.observe(body ? contentLength : 0);
      // The body is read to its end before a response exists. A stream that breaks halfway
      // therefore becomes an error status and not a truncated success.
      const bytes = body && (await buffer(body));
      return new Response(bytes, { status, headers: previewResponseHeaders(network.hosts, resource) });
    } catch {
      onIssue('preview-resource-load-failed');
      // Anything thrown above, by a budget as well as by a read, ends as 403, or as 499 when the
      // preview itself has ended.
      return new Response(null, { status: lifetime.aborted ? 499 : 403 });
    }
  }
}
