/*
 * Finds the local files that a page's snapshot needs and gives each a virtual path for its copy. A
 * reference is resolved against its document twice, once to a file on disk and once to a virtual
 * path, and the pair is then checked against the reach, the media types and the limits. What
 * passes goes into the map that the iterator walks, so references followed while walking extend
 * the same walk.
 */
import path from 'node:path';
import { randomUUID } from 'node:crypto';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { encodeVirtualPath, validVirtualPath } from '../../contracts/values/virtual-path.ts';
import { isInside } from '../../support/contained-path.ts';

/**
 * The entry page counts too, because the constructor puts it into the same map.
 */
const MAX_RESOURCES = 256;
const MAX_DEPTH = 16;
const NOT_LOCAL = /^(?:$|#|data:|blob:|https?:|\/\/)/i;

/** A file of any other extension is never copied, unless as a download. */
const MEDIA_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xhtml': 'text/html',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.ogv': 'video/ogg',
  '.vtt': 'text/vtt',
};
export const DOWNLOAD_TYPE = 'application/octet-stream';

export interface QueuedResource {
  readonly virtualPath: string;
  readonly file: string;
  readonly mediaType: string;
  readonly depth: number;
}

/** What a page's references may reach. */
interface Reach {
  /** What a reference that begins with "/" starts from. */
  readonly base: string;
  readonly root: string | undefined;
  readonly files: ReadonlyMap<string, string> | undefined;
}

/** The files of a page, in the order in which they were found. Iterating also visits those found meanwhile. */
export class ResourceQueue {
  readonly #resources = new Map<string, QueuedResource>();
  /**
   * Keeps downloads apart from the page's own paths, so one file can be queued both as a resource
   * and as a download.
   */
  readonly #downloadPrefix = `__downloads_${randomUUID()}`;
  readonly #reach: Reach;

  constructor(entry: QueuedResource, reach: Reach) {
    this.#resources.set(entry.virtualPath, entry);
    this.#reach = reach;
  }

  [Symbol.iterator]() {
    return this.#resources.values();
  }

  /** Queues what a document refers to, and returns the reference to its copy. Null refuses it. */
  follow(document: QueuedResource, written: string, isDownload: boolean): string | null {
    const reference = written.trim();
    if (NOT_LOCAL.test(reference)) return written;
    try {
      const target = new URL(reference, pathToFileURL(document.file));
      // Other schemes, such as "mailto:", and file URLs that name a host stay as written.
      if (target.protocol !== 'file:' || target.host !== '') return written;
      const key = this.#enqueue(document, this.#locate(document, reference, target), isDownload);
      // The fragment is kept and the query dropped: "a.svg?v=2#icon" ends in "a.svg#icon".
      return key && encodeVirtualPath(key) + target.hash;
    } catch {
      // A malformed URL or escape, such as "%zz", refuses this one reference.
      return null;
    }
  }

  #locate(document: QueuedResource, reference: string, target: URL) {
    const { base } = this.#reach;
    // Query and fragment are cut off before decoding, so that an encoded "%23" stays part of the
    // file name.
    const file = reference.startsWith('/')
      ? path.join(base, decodeURIComponent(reference.replace(/[?#].*/s, '')))
      : fileURLToPath(target);
    if (/^file:/i.test(reference)) return { file, virtualPath: relativeVirtualPath(base, file) };
    // The host serves only to resolve the path: "../img/a.png" in "docs/index.html" gives
    // "img/a.png". Surplus ".." steps stop at the top here, though they do not in the file's path.
    const served = new URL(reference, `https://preview.invalid${encodeVirtualPath(document.virtualPath)}`);
    return { file, virtualPath: decodeURIComponent(served.pathname.slice(1)) };
  }

  #enqueue(document: QueuedResource, found: { file: string; virtualPath: string }, isDownload: boolean) {
    const { root, files } = this.#reach;
    const { virtualPath } = found;
    const file = files?.get(virtualPath) ?? (root !== undefined && isInside(root, found.file) && found.file);
    const mediaType = isDownload ? DOWNLOAD_TYPE : MEDIA_TYPES[path.posix.extname(virtualPath).toLowerCase()];
    if (!validVirtualPath(virtualPath) || !file || !mediaType) return null;
    const key = isDownload ? `${this.#downloadPrefix}/${virtualPath}` : virtualPath;
    // Comes before the limits, so that a full queue still answers for what it already holds.
    if (this.#resources.has(key)) return key;
    if (this.#resources.size >= MAX_RESOURCES || document.depth >= MAX_DEPTH) return null;
    this.#resources.set(key, { virtualPath: key, file, mediaType, depth: document.depth + 1 });
    return key;
  }
}

export function relativeVirtualPath(root: string, file: string): string {
  return path.relative(root, file).replaceAll('\\', '/');
}
