import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord } from '../contracts/values/records.ts';
import { deadlineSignal } from '../support/deadline.ts';
import { replacePrivateFile } from '../support/private-file.ts';
import { discardBody, readBodyChunks, type HttpFetch } from '../support/response-body.ts';
import { isStableVersion } from '../contracts/desktop/versions.ts';

const POLICY_PATH = '/desktop/minimum-version.json';
const MAX_POLICY_BYTES = 4096;
const ATTEMPT_TIMEOUT_MS = 10_000;

interface Policy {
  readonly minimumVersion: string | null;
}

export function parseMinimumVersionPolicy(value: unknown): string | null {
  if (
    !isPlainRecord(value) ||
    Object.keys(value).toSorted().join() !== 'minimumVersion,schemaVersion' ||
    value['schemaVersion'] !== 1
  ) {
    throw new Error('Invalid desktop version policy');
  }
  const { minimumVersion } = value;
  if (minimumVersion === null || isStableVersion(minimumVersion)) return minimumVersion;
  throw new Error('Invalid minimum desktop version');
}

/** The oldest version that the feed still admits. The last good answer is kept for starts without a network. */
export class PublicDesktopMinimumVersion {
  readonly #url: string;
  readonly #cachePath: string;
  readonly #fetchers: readonly HttpFetch[];
  #fetched: Policy | null = null;

  /** The fetchers are tried in their order. */
  constructor(feedUrl: string, cachePath: string, fetchers: readonly HttpFetch[] = [fetch]) {
    if (fetchers.length === 0) throw new Error('A policy fetch is required');
    this.#url = new URL(POLICY_PATH, feedUrl).href;
    this.#cachePath = cachePath;
    this.#fetchers = fetchers;
  }

  /** Null when there is no minimum. */
  async load(signal: AbortSignal): Promise<string | null> {
    const known = this.#fetched ?? (await this.#readCache());
    signal.throwIfAborted();
    let failure: unknown;
    for (const fetcher of this.#fetchers) {
      try {
        return await this.#attempt(fetcher, known !== null, signal);
      } catch (error) {
        signal.throwIfAborted();
        failure = error;
      }
    }
    if (known) return known.minimumVersion;
    throw failure;
  }

  async #attempt(fetcher: HttpFetch, isKnown: boolean, signal: AbortSignal): Promise<string | null> {
    const response = await fetcher(this.#url, {
      signal: deadlineSignal(ATTEMPT_TIMEOUT_MS, [signal]),
      cache: 'no-store',
      credentials: 'omit',
      redirect: 'error',
    });
    if (!response.ok || !response.body || Number(response.headers.get('content-length')) > MAX_POLICY_BYTES) {
      discardBody(response);
      // A policy that was there once does not go away by a missing file.
      if (response.status === 404 && !isKnown) return null;
      throw new Error('Desktop version policy unavailable');
    }
    const chunks: Uint8Array[] = [];
    if (await readBodyChunks(response, { maxBytes: MAX_POLICY_BYTES }, (chunk) => chunks.push(chunk))) {
      throw new Error('Desktop version policy too large');
    }
    const minimumVersion = parseMinimumVersionPolicy(JSON.parse(Buffer.concat(chunks).toString()));
    signal.throwIfAborted();
    this.#fetched = { minimumVersion };
    const cache = JSON.stringify({ url: this.#url, policy: { schemaVersion: 1, minimumVersion } });
    const temporaryName = `${path.basename(this.#cachePath)}.tmp`;
    await replacePrivateFile(this.#cachePath, cache, { temporaryName }).catch(() => undefined);
    return minimumVersion;
  }

  async #readCache(): Promise<Policy | null> {
    try {
      const { url, policy } = JSON.parse(await readFile(this.#cachePath, 'utf8'));
      return url === this.#url ? { minimumVersion: parseMinimumVersionPolicy(policy) } : null;
    } catch {
      return null;
    }
  }
}
