/*
 * Fetches website icons, keeps them on disk and serves them to a session under their own scheme. A
 * request's address yields a domain, the domain a lookup URL, and that URL's hash the file name. A
 * fresh file is answered directly; otherwise the icon is fetched, checked, saved and the folder
 * trimmed. Failures end as null within the cache and as a 404 at the protocol, and a stale icon is
 * preferred to none.
 */
import { lstat, readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  CACHED_FAVICON_PREFIX,
  googleFaviconUrl,
  normalizeCompanyDomain,
} from '../../contracts/links/favicon.ts';
import type { Clock } from '../../support/clock.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { discardBody, readBodyWithin } from '../../support/response-body.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import type { WebSession } from '../../../platform/ports.ts';
import { CONNECTOR_FAVICON_SCHEME } from './app-scheme.ts';

const MAX_BYTES = 65_536;
const MAX_FILES = 256;
/**
 * Seven days: 7 × 86,400,000 ms.
 */
const FRESH_MS = 604_800_000;
const MAX_LOADS = 64;
const FETCH_DEADLINE_MS = 10_000;
const MAX_SIDE_PIXELS = 256;

/**
 * Width and height fill bytes 16 to 23, so 24 bytes is the least for which both can be read.
 */
const MIN_PNG_BYTES = 24;
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/**
 * Trimming goes by this pattern, so other files in the folder are neither counted nor removed.
 */
const ICON_FILE = /^[0-9a-f]{64}\.png$/;

type Icon = Uint8Array<ArrayBuffer>;

export interface FaviconCacheOptions {
  readonly folder: string;
  readonly endpoint: string;
  readonly fetch?: typeof globalThis.fetch;
  readonly now?: Clock;
}

/** The domain that an icon's address names. Each icon has one address only: no other form of it counts. */
function connectorFaviconDomain(address: string): string | null {
  if (!address.startsWith(CACHED_FAVICON_PREFIX)) return null;
  const domain = address.slice(CACHED_FAVICON_PREFIX.length);
  // The domain must already be in its normal form: "FILES.example" is refused, not corrected.
  return normalizeCompanyDomain(domain) === domain ? domain : null;
}

/** The websites' icons of connectors, kept on disk so that the window needs no network to show them. */
export class ConnectorFaviconDiskCache {
  readonly #options: FaviconCacheOptions;
  readonly #loads = new Map<string, Promise<Icon | null>>();
  readonly #writes = new SerialQueue();

  constructor(options: FaviconCacheOptions) {
    this.#options = options;
  }

  /** Null when there is no icon to be had; it never fails. */
  load(domain: string): Promise<Icon | null> {
    const url = googleFaviconUrl(domain, this.#options.endpoint);
    if (url === null) return Promise.resolve(null);
    // Callers that ask for the same icon at once share one promise, and so one fetch and one array
    // of bytes.
    const running = this.#loads.get(url);
    if (running) return running;
    // A further icon is answered with null at once, not queued; a later request may try again.
    if (this.#loads.size >= MAX_LOADS) return Promise.resolve(null);
    // The catch makes the shared promise resolve for all its callers. The entry is removed in a
    // later microtask, so the removal cannot run before the set below.
    const load = this.#load(url)
      .catch(() => null)
      .finally(() => this.#loads.delete(url));
    this.#loads.set(url, load);
    return load;
  }

  async #load(url: string): Promise<Icon | null> {
    const file = path.join(this.#options.folder, `${sha256(url)}.png`);
    // A missing file makes lstat reject, which here just means that nothing is saved.
    const saved = await readSaved(file).catch(() => null);
    const { now = Date.now } = this.#options;
    // A file exactly seven days old is already stale.
    if (saved && now() - saved.savedAt < FRESH_MS) return saved.icon;
    const icon = await this.#fetch(url).catch(() => null);
    // The old file keeps its time, so the next load tries the network again.
    if (!icon) return saved?.icon ?? null;
    // A failed save costs only the cached copy; the caller still gets the icon.
    await this.#writes.run(() => this.#save(file, icon)).catch(() => undefined);
    return icon;
  }

  async #fetch(url: string): Promise<Icon | null> {
    const { fetch = globalThis.fetch } = this.#options;
    // A redirect rejects the fetch, as the deadline's signal does when it aborts, and the caller
    // falls back on the saved icon.
    const response = await fetch(url, {
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      redirect: 'error',
      signal: deadlineSignal(FETCH_DEADLINE_MS),
    });
    // Drops parameters, so "image/png; x=1" counts as "image/png".
    const type = response.headers.get('content-type')?.split(';', 1)[0];
    if (response.ok && type === 'image/png') return boundedPng(response);
    discardBody(response);
    return null;
  }

  async #save(file: string, icon: Icon): Promise<void> {
    const { folder } = this.#options;
    await replacePrivateFile(file, icon);
    // Runs after the write, so the new icon is among the files counted.
    const names = (await readdir(folder)).filter((name) => ICON_FILE.test(name));
    if (names.length <= MAX_FILES) return;
    const files = await Promise.all(
      names.map(async (name) => {
        const place = path.join(folder, name);
        return { place, savedAt: (await stat(place)).mtimeMs };
      }),
    );
    // With 257 files, slice(0, -256) leaves the single oldest one to remove.
    const oldest = files.toSorted((left, right) => left.savedAt - right.savedAt).slice(0, -MAX_FILES);
    // With force, a file that has already gone is no error.
    await Promise.all(oldest.map(({ place }) => rm(place, { force: true })));
  }
}

/** Serves the icons in a window's session; the answered function ends that. */
export function installConnectorFaviconProtocol(
  session: WebSession,
  options: FaviconCacheOptions,
): () => void {
  const cache = new ConnectorFaviconDiskCache(options);
  return session.serve(CONNECTOR_FAVICON_SCHEME, async ({ method, url }) => {
    const domain = method === 'GET' ? connectorFaviconDomain(url) : null;
    const icon = domain === null ? null : await cache.load(domain);
    if (icon === null) return new Response(null, { status: 404 });
    return new Response(icon, {
      headers: {
        'Content-Type': 'image/png',
        'Cache-Control': 'no-store',
        'X-Content-Type-Options': 'nosniff',
        'Content-Security-Policy': "default-src 'none'",
      },
    });
  });
}

async function boundedPng(response: Response): Promise<Icon | null> {
  const bytes = await readBodyWithin(response, MAX_BYTES);
  return bytes && validPng(bytes) ? bytes : null;
}

/**
 * Applied both to fetched and to saved bytes. It looks at the size, the signature and the sides,
 * not at the picture data.
 */
export function validPng(bytes: Uint8Array): boolean {
  if (bytes.byteLength < MIN_PNG_BYTES || bytes.byteLength > MAX_BYTES) return false;
  // The offset matters: the bytes may be a part of a larger buffer, as a subarray is.
  const view = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const isSide = (length: number) => length >= 1 && length <= MAX_SIDE_PIXELS;
  return (
    view.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE) &&
    isSide(view.readUInt32BE(16)) &&
    isSide(view.readUInt32BE(20))
  );
}

async function readSaved(file: string): Promise<{ readonly icon: Icon; readonly savedAt: number } | null> {
  // lstat does not follow a symbolic link, so a link is no regular file here and counts as no
  // icon. Size is checked before anything is read.
  const facts = await lstat(file);
  if (!facts.isFile() || facts.size > MAX_BYTES) return null;
  const icon = new Uint8Array(await readFile(file));
  return validPng(icon) ? { icon, savedAt: facts.mtimeMs } : null;
}
