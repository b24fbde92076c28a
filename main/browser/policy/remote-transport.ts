/*
 * Answers a preview's requests for remote resources. `fetch` looks up the rule for a URL and
 * answers from the cache or takes a slot. `#load` then sets the headers, `#follow` walks the
 * redirects, and status, version and body are checked before the page gets any bytes. The
 * validators and the cache last as long as the instance, which belongs to one run and shares that
 * run's lifetime and budget. Inner methods throw, and `fetch` turns the error into a 403 and an
 * issue code.
 */
import { lookup } from 'node:dns/promises';
import process from 'node:process';
import { deadlineSignal } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { discardBody, readBodyChunks } from '../../support/response-body.ts';
import { Slots } from '../../support/slots.ts';
import { proxyFor } from '../../support/system-network.ts';
import { raceSignal } from '../../support/wait.ts';
import { remoteResourceRule, type PreviewHosts, type RemoteResourceRule } from './allow-list.ts';
import type { PreviewRunBudget } from './budgets.ts';
import { boundedRange } from './media-range.ts';
import { pinnedRequest, type PinnedRequest } from './pinned-request.ts';
import { isPublicPreviewAddress } from './public-address.ts';

const MAX_CONCURRENT_FETCHES = 8;
const MAX_CACHE_BYTES = 32 * 1024 * 1024;
/**
 * The loop in `#follow` counts from 0 up to and including this, so a resource gets at most four
 * requests, and a fourth redirect fails.
 */
const MAX_REDIRECTS = 3;
/**
 * `#follow` starts this anew for each hop, so a chain of redirects can take longer in total.
 */
const TIMEOUT_MS = 30_000;
const MEDIA_TIMEOUT_MS = 600_000;
const REDIRECTS = [301, 302, 303, 307, 308];
/**
 * Must be lower case, because iterating `Headers` yields lower-case names. A header that is not
 * listed, such as Set-Cookie, does not reach the page.
 */
const PASSED_HEADERS = [
  'access-control-allow-origin',
  'access-control-expose-headers',
  'accept-ranges',
  'content-range',
  'content-length',
  'etag',
  'last-modified',
];

/** What previews may reach of the internet, and how. */
export interface PreviewNetwork {
  readonly hosts: PreviewHosts;
  readonly lookup: (host: string) => Promise<readonly string[]>;
  /** Whether a proxy makes the connection, and looks up the host. */
  readonly isProxied?: (url: URL) => boolean;
  readonly request: (request: PinnedRequest) => Promise<Response>;
}

export function previewNetwork(hosts: PreviewHosts): PreviewNetwork {
  return {
    hosts,
    // `all` returns each address, so that `#publicAddress` can judge them together. `verbatim`
    // keeps the resolver's order, and the first address is the one connected to.
    lookup: async (host) =>
      (await lookup(host, { all: true, order: 'verbatim' })).map(({ address }) => address),
    isProxied: (url) => proxyFor(url, process.env) !== null,
    request: pinnedRequest,
  };
}

interface Run {
  readonly lifetime: AbortSignal;
  readonly budget: PreviewRunBudget;
  readonly onIssue: (code: string) => void;
}

interface Answer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly bytes: Uint8Array<ArrayBuffer> | null;
}

/** Its message is the issue code. */
class Refusal extends Error {}

/** The only way from a preview to the internet: the allow-list, public addresses, and one version of each resource. */
export class PreviewRemoteTransport {
  readonly #network: PreviewNetwork;
  readonly #run: Run;
  readonly #slots = new Slots(MAX_CONCURRENT_FETCHES);
  readonly #cache = new Map<string, Answer>();
  /**
   * The first ETag or Last-Modified seen for each URL. It outlives the cached bytes, so images and
   * media, which are not cached, are held to one version too.
   */
  readonly #validators = new Map<string, string>();
  #cacheRoom = MAX_CACHE_BYTES;

  constructor(network: PreviewNetwork, run: Run) {
    this.#network = network;
    this.#run = run;
    run.lifetime.addEventListener('abort', () => this.#cache.clear(), { once: true });
  }

  /** Never rejects: a refusal is a bare 403 and an issue. */
  async fetch(request: Request): Promise<Response> {
    const { lifetime, budget, onIssue } = this.#run;
    try {
      const rule = remoteResourceRule(this.#network.hosts, request.url);
      if (!rule || !['GET', 'HEAD'].includes(request.method)) throw new Refusal('preview-resource-denied');
      // The page is sent to the rule's own spelling of the URL, which is also the key of the cache
      // and the validators. This comes before `admit`, so the detour is not charged to the budget.
      if (rule.url !== request.url) {
        // A module is requested with CORS, which its redirect must allow too.
        const headers = { Location: rule.url, 'Access-Control-Allow-Origin': '*' };
        return new Response(null, { status: 307, headers });
      }
      const signal = AbortSignal.any([lifetime, request.signal]);
      signal.throwIfAborted();
      budget.admit(rule.url);
      const isHead = request.method === 'HEAD';
      const cached = this.#cache.get(rule.url);
      // Bytes from the network are counted in `#readBody`, which a cached answer skips, so they
      // are counted here. A HEAD delivers none.
      if (cached?.bytes && !isHead) budget.observe(cached.bytes.length);
      const { bytes, ...head } =
        cached ?? (await this.#slots.run(() => this.#load(rule, request, signal), signal));
      return new Response(isHead ? null : bytes, head);
    } catch (error) {
      // Only a `Refusal` shows its own code. Plain errors, such as a bad address, a redirect or a
      // timeout, share the general one.
      onIssue(error instanceof Refusal ? error.message : 'preview-resource-load-failed');
      return new Response(null, { status: 403 });
    }
  }

  async #load(rule: RemoteResourceRule, request: Request, signal: AbortSignal): Promise<Answer> {
    const asked = rule.kind === 'media' ? boundedRange(request.headers.get('range')) : null;
    // One range at most: `bytes=0-1023` and `bytes=-500` pass, while `bytes=0-1,5-9` becomes null
    // and the whole file is requested.
    const range = asked !== null && /^bytes=\d*-\d*$/.test(asked) ? asked : null;
    const known = this.#validators.get(rule.url);
    const headers = {
      accept: rule.mimeTypes.join(', '),
      'accept-encoding': 'identity',
      ...(range !== null && { range, ...(known !== undefined && { 'if-range': known }) }),
    };
    const response = await this.#follow(rule, { method: request.method, headers, signal });
    try {
      // Must come before `acceptedHead`, which accepts only 200 and 206.
      if (response.status === 416) return unsatisfiedRange(rule, response);
      const head = acceptedHead(rule, response, range !== null);
      this.#assertSameVersion(rule.url, response.headers);
      // Returns before the cache is filled, so a later GET cannot be answered with an empty body.
      if (request.method === 'HEAD') return { ...head, bytes: null };
      const answer = { ...head, bytes: await this.#readBody(rule, response) };
      // The abort listener empties the cache once, so an answer that arrives after it must not be
      // stored.
      signal.throwIfAborted();
      // A 2 MiB script lowers the room from 32 to 30 MiB, and room is not given back. An answer
      // that does not fit is still returned, and loaded again next time.
      if (rule.kind !== 'image' && rule.kind !== 'media' && answer.bytes.length <= this.#cacheRoom) {
        this.#cacheRoom -= answer.bytes.length;
        this.#cache.set(rule.url, answer);
      }
      return answer;
    } finally {
      discardBody(response);
    }
  }

  async #follow(
    rule: RemoteResourceRule,
    request: Omit<PinnedRequest, 'url' | 'address'>,
  ): Promise<Response> {
    const network = this.#network;
    let url = new URL(rule.url);
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const signal = deadlineSignal(rule.kind === 'media' ? MEDIA_TIMEOUT_MS : TIMEOUT_MS, [request.signal]);
      // Each hop is looked up and checked again, and the checked address goes along with the
      // request. Under a proxy it is null, since the proxy resolves the host.
      const address = network.isProxied?.(url) ? null : await this.#publicAddress(url.hostname, signal);
      const response = await network.request({ ...request, url, address, signal });
      if (!REDIRECTS.includes(response.status)) return response;
      discardBody(response);
      const location = response.headers.get('location');
      const target = location === null ? null : URL.parse(location, url.href);
      if (target?.origin !== url.origin || !remoteResourceRule(network.hosts, target.href, rule.kind)) break;
      url = target;
    }
    throw new Error('preview-resource-redirect');
  }

  async #publicAddress(host: string, signal: AbortSignal): Promise<string> {
    const addresses = await raceSignal(this.#network.lookup(host), signal);
    const [address] = addresses;
    // `every` is true for an empty list, hence the test of the first address. A single address
    // that is not public refuses the host.
    if (address && addresses.every(isPublicPreviewAddress)) return address;
    throw new Error('preview-resource-address');
  }

  #assertSameVersion(url: string, headers: Headers): void {
    const validator = headers.get('etag') ?? headers.get('last-modified');
    const known = this.#validators.get(url);
    // A response that no longer sends a validator counts as changed too.
    if (known !== undefined && validator !== known) throw new Refusal('preview-resource-changed');
    if (validator !== null) this.#validators.set(url, validator);
  }

  async #readBody({ maxBytes, hash }: RemoteResourceRule, response: Response) {
    if (!response.body) throw new Refusal('preview-resource-denied');
    const chunks: Uint8Array[] = [];
    // Chunks are counted as they arrive, so a body that breaks off has still used up budget.
    const broken = await readBodyChunks(response, { maxBytes }, (chunk) => {
      this.#run.budget.observe(chunk.length);
      chunks.push(chunk);
    });
    if (broken) throw new Error('preview-resource-limit');
    const bytes = Buffer.concat(chunks);
    const declared = response.headers.get('content-length');
    if (declared !== null && Number(declared) !== bytes.length) throw new Error('preview-resource-length');
    if (hash !== undefined && sha256(bytes) !== hash) throw new Refusal('preview-resource-integrity');
    return bytes;
  }
}

function unsatisfiedRange({ kind, maxBytes }: RemoteResourceRule, { headers }: Response): Answer {
  const size = Number(/^bytes \*\/(\d+)$/.exec(headers.get('content-range') ?? '')?.[1]);
  // Written as a negation because a missing or malformed header makes `size` NaN, and every
  // comparison with NaN is false.
  if (kind !== 'media' || !(size <= maxBytes)) throw new Refusal('preview-resource-range');
  return {
    status: 416,
    headers: { 'Content-Range': `bytes */${size}`, 'Cache-Control': 'no-store' },
    bytes: null,
  };
}

/** Checks the status and headers, and keeps only those that the page needs. */
function acceptedHead(
  { mimeTypes, maxBytes }: RemoteResourceRule,
  { status, headers }: Response,
  isRange: boolean,
) {
  const mediaType = headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
  const length = headers.get('content-length');
  const isAccepted =
    (status === 200 || status === 206) &&
    mimeTypes.includes(mediaType) &&
    (length === null || (/^\d+$/.test(length) && Number(length) <= maxBytes)) &&
    (headers.get('content-encoding') ?? 'identity') === 'identity';
  if (!isAccepted) throw new Refusal('preview-resource-type');
  if (status === 206) {
    const found = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(headers.get('content-range') ?? '');
    // `bytes 0-1023/5000` needs a length of 1023 - 0 + 1 = 1024, if one is declared, and an end
    // below 5000. Without a match all three are NaN, and the check below refuses.
    const [start = NaN, end = NaN, size = NaN] = found?.slice(1).map(Number) ?? [];
    const fitsLength = length === null || Number(length) === end - start + 1;
    if (!(isRange && fitsLength && start <= end && end < size && size <= maxBytes)) {
      throw new Refusal('preview-resource-range');
    }
  }
  return {
    status,
    headers: {
      ...Object.fromEntries([...headers].filter(([name]) => PASSED_HEADERS.includes(name))),
      'Content-Type': mediaType,
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    },
  };
}
