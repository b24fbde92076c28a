import { PreviewUnavailableError } from '../../contracts/ipc/previews.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { fileIdentity, SteadyFile } from '../../support/steady-file.ts';
import type { PreviewResourceLimits } from '../policy/budgets.ts';
import { byteRange, type ByteRange } from './ranges.ts';

const CHUNK_BYTES = 64 * 1024;

export interface PreviewEntry {
  /** The virtual path under which it is served. */
  readonly path: string;
  /** The private copy. */
  readonly file: string;
  readonly mediaType: string;
  readonly byteSize: number;
}

export interface PreviewResource {
  readonly mediaType: string;
  readonly contentLength: number;
  readonly status: 200 | 206 | 416;
  readonly headers: Readonly<Record<string, string>>;
  /** Opens the copy at its first read, so a body that nobody reads holds nothing. */
  readonly body: AsyncIterable<Uint8Array> | null;
}

interface ResourceRequest {
  readonly method: string;
  readonly range: string | null;
}

interface PreviewContent {
  readonly kind: 'html' | 'pdf';
  readonly directory: string;
  readonly entryPath: string;
  readonly entries: ReadonlyMap<string, PreviewEntry>;
  readonly issues: readonly string[];
  /** Equal for equal content. */
  readonly revision: string;
  /** The member's own files that were copied or looked for, each as it was then. */
  readonly sources: ReadonlyMap<string, string | null>;
  readonly limits: PreviewResourceLimits;
}

/** What a preview is served from: private copies that never change, each reachable only by its virtual path. */
export class PreviewDocument {
  readonly content: PreviewContent;
  readonly #assertCurrent: () => void;
  #closed: Promise<void> | undefined;

  constructor(content: PreviewContent, assertCurrent: () => void) {
    this.content = content;
    this.#assertCurrent = assertCurrent;
  }

  /** Whether copying the same page again would give the same snapshot. It only looks at the files, and reads none. */
  async isCurrent(): Promise<boolean> {
    const { sources } = this.content;
    this.#assertCurrent();
    const seen = await Promise.all(
      [...sources].map(async ([file, before]) => (await fileIdentity(file)) === before),
    );
    return sources.size > 0 && !seen.includes(false);
  }

  getResource(path: string, signal: AbortSignal, request: ResourceRequest): PreviewResource | null {
    signal.throwIfAborted();
    this.#assertCurrent();
    const entry = this.content.entries.get(path);
    if (!entry || this.#closed) return null;
    const { mediaType, byteSize } = entry;
    const range = byteRange(request.range, byteSize);
    if (!range) {
      const headers = { 'Content-Range': `bytes */${byteSize}` };
      return { mediaType, contentLength: 0, status: 416, headers, body: null };
    }
    return {
      mediaType,
      contentLength: range.length,
      status: range.partial ? 206 : 200,
      headers: {
        'Accept-Ranges': 'bytes',
        ...(range.partial && { 'Content-Range': `bytes ${range.start}-${range.end}/${byteSize}` }),
        ...(this.content.kind === 'pdf' && { 'Content-Disposition': 'inline' }),
      },
      body: request.method === 'HEAD' ? null : this.#read(entry, range, signal),
    };
  }

  /** Deletes the copies. */
  close(): Promise<void> {
    return (this.#closed ??= removeTree(this.content.directory));
  }

  async *#read(entry: PreviewEntry, { start, end }: ByteRange, signal: AbortSignal) {
    const file = await SteadyFile.open(entry.file);
    try {
      for (let at = start; at <= end; at += CHUNK_BYTES) {
        this.#assertCurrent();
        if (this.#closed) throw new PreviewUnavailableError();
        yield await file.read(at, Math.min(CHUNK_BYTES, end + 1 - at), signal);
      }
    } finally {
      await file.close();
    }
  }
}
