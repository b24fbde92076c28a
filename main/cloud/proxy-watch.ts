import { ListenerSet } from '../contracts/values/listeners.ts';
import { isCancellation, proxyRefusal } from '../support/operation-failure.ts';
import { discardBody, type HttpFetch } from '../support/response-body.ts';

/** These answer in JSON. A page comes from whatever stands in front of them. */
const API_PATH = /^\/(?:auth|functions|rest)\/v1\//;

/** Tells a proxy that refuses from a lost network: the one passes by itself, for the other somebody must be asked. */
export class ProxyWatch {
  readonly #isBehindProxy: (address: URL) => boolean;
  readonly #listeners = new ListenerSet<boolean>();
  #refuses = false;

  constructor(isBehindProxy: (address: URL) => boolean) {
    this.#isBehindProxy = isBehindProxy;
  }

  /** True from a refusal until a call gets through, or fails for another reason. */
  get refuses(): boolean {
    return this.#refuses;
  }

  subscribe(listener: () => void): () => void {
    return this.#listeners.add(listener);
  }

  /** The same fetch, for which an answer of the proxy itself is a lost connection and never the backend's word. */
  watched(fetcher: HttpFetch): HttpFetch {
    return async (url, init) => {
      try {
        const response = await fetcher(url, init);
        if (this.#isOfProxy(new URL(url), response)) {
          discardBody(response);
          const cause = new Error(`Proxy response (${response.status}) in place of the backend's answer.`);
          throw new TypeError('fetch failed', { cause });
        }
        this.#note(false);
        return response;
      } catch (error) {
        // A proxy that has no network itself answers with a status from 500 on.
        if (!isCancellation(error)) this.#note((proxyRefusal(error) ?? 500) < 500);
        throw error;
      }
    };
  }

  #isOfProxy(address: URL, { status, headers }: Response): boolean {
    const isPage = headers.get('content-type')?.startsWith('text/html') === true;
    const isForeign = status === 407 || (isPage && status < 500 && API_PATH.test(address.pathname));
    return isForeign && this.#isBehindProxy(address);
  }

  #note(refuses: boolean): void {
    if (this.#refuses === refuses) return;
    this.#refuses = refuses;
    this.#listeners.notify(refuses);
  }
}
