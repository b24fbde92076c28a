/*
 * Builds a snapshot by walking a queue that starts with the page. Documents that can hold
 * references are rewritten as they are copied, and the references found on the way feed the same
 * queue until it is empty or its limits are reached. A resource that cannot be copied becomes an
 * issue, while a failure of the page, a cancellation or a change of member ends the whole attempt
 * and removes its folder. On success the folder belongs to the PreviewDocument, whose close()
 * deletes it.
 */
import { createHash } from 'node:crypto';
import { mkdtemp, realpath } from 'node:fs/promises';
import path from 'node:path';
import { PreviewUnavailableError } from '../../contracts/ipc/previews.ts';
import { validVirtualPath } from '../../contracts/values/virtual-path.ts';
import { isInside } from '../../support/contained-path.ts';
import { inExactFolder } from '../../support/exact-path.ts';
import { statWithoutLinks } from '../../support/link-free-path.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { fileIdentity, SteadyFile } from '../../support/steady-file.ts';
import type { HtmlSnapshotDiagnostics } from './attempt-record.ts';
import { writeCopy } from './copy.ts';
import { PreviewDocument, type PreviewEntry } from './document.ts';
import { transformAside } from './transform-aside.ts';
import { DOWNLOAD_TYPE, relativeVirtualPath, ResourceQueue, type QueuedResource } from './references.ts';

const MEBI = 1024 * 1024;
export const MAX_ENTRY_BYTES = 8 * MEBI;
const MAX_TOTAL_BYTES = 512 * MEBI;
const MAX_NON_VIDEO_BYTES = 64 * MEBI;
/**
 * Carried along in the content; the copying itself is held to the constants above and to
 * sizeLimit().
 */
const REQUEST_LIMITS = {
  maxResourceBytes: 256 * MEBI,
  maxTotalBytes: MAX_TOTAL_BYTES,
  maxResourceCount: 1024,
};
/**
 * These are read whole and rewritten, other types are copied byte for byte in pieces.
 */
const TRANSFORMED_TYPES = ['text/html', 'text/css', 'text/javascript'];

export interface PreviewSource {
  /** The page itself. */
  readonly path: string;
  /** References may reach every file inside this folder. */
  readonly root?: string;
  /** And these, wherever they lie, by their virtual paths. */
  readonly files?: ReadonlyMap<string, string>;
  /**
   * When absent, the path relative to the root is used, or index.html if there is no root.
   */
  readonly entryPath?: string;
}

export interface BundleOptions {
  /** A canonical folder in which the snapshot's own is made. */
  readonly snapshotDirectory: string;
  /** The page must lie in the root, with no link on the way. */
  readonly requireContainedEntry?: boolean;
  readonly allowDownloadLinks?: boolean;
  readonly signal?: AbortSignal;
  /** Throws when the member has changed; also asked whenever the snapshot is read. */
  readonly assertCurrent?: () => void;
  readonly diagnostics?: HtmlSnapshotDiagnostics;
}

/** Copies a page and the local files that it refers to. Nothing is ever served from the member's own files. */
export async function createLocalPreviewBundle(
  source: PreviewSource,
  options: BundleOptions,
): Promise<PreviewDocument> {
  const file = await realpath(source.path);
  const root = source.root === undefined ? undefined : await realpath(source.root);
  // Both paths must already equal their real paths: a link anywhere in either one makes them
  // differ, even if it leads back inside the root.
  const isContained =
    root !== undefined && root === source.root && file === source.path && isInside(root, file);
  const entryPath = source.entryPath ?? (root === undefined ? 'index.html' : relativeVirtualPath(root, file));
  if ((options.requireContainedEntry && !isContained) || !validVirtualPath(entryPath)) {
    throw new PreviewUnavailableError();
  }
  const queue = new ResourceQueue(
    { virtualPath: entryPath, file, mediaType: 'text/html', depth: 0 },
    { base: root ?? path.dirname(file), root, files: source.files },
  );
  // Made after the arguments are checked, so a refused page needs no cleaning up. From here on a
  // failure has to remove it.
  const directory = await mkdtemp(path.join(options.snapshotDirectory, 'ostrel-html-'));
  try {
    const copies = await new BundleBuilder(queue, directory, options).build();
    const content = { kind: 'html', directory, entryPath, limits: REQUEST_LIMITS, ...copies } as const;
    // Among files that were attached one by one, what is missing may still be attached.
    if (source.files && copies.issues.length > 0) copies.sources.clear();
    // The content holds the same map that was cleared, and isCurrent() answers false when there
    // are no sources, so such a snapshot never counts as current.
    return new PreviewDocument(content, options.assertCurrent ?? (() => {}));
  } catch (error) {
    await removeTree(directory);
    throw error;
  }
}

/** Old icon fonts come as pictures too, which no browser of today needs. */
const FONT = /\.(?:eot|woff2?|ttf|otf|svg)$/i;

/**
 * Does the work of one snapshot and is used once: the issues, the sources and the remaining room
 * build up over a single build() and are not reset.
 */
class BundleBuilder {
  readonly #queue: ResourceQueue;
  readonly #directory: string;
  readonly #options: BundleOptions;
  readonly #issues = new Set<string>();
  /** Without their extensions: a page names a font in several forms, of which it needs one. */
  readonly #missingFonts = new Map<string, string>();
  readonly #sources = new Map<string, string | null>();
  /**
   * What may still be copied. It shrinks after a copy has succeeded, so a failed one costs
   * nothing.
   */
  readonly #room = { total: MAX_TOTAL_BYTES, nonVideo: MAX_NON_VIDEO_BYTES };

  constructor(queue: ResourceQueue, directory: string, options: BundleOptions) {
    this.#queue = queue;
    this.#directory = directory;
    this.#options = options;
  }

  async build() {
    const entries = new Map<string, PreviewEntry>();
    const revision = createHash('sha256');
    let number = 0;
    // The queue grows during this loop, as #transform() follows the references of the document at
    // hand.
    for (const resource of this.#queue) {
      const { virtualPath, mediaType } = resource;
      // Numbers keep names from the page off the disk. A failed copy uses up its number too, which
      // matters because writeCopy() refuses to write over an existing file.
      const file = path.join(this.#directory, String(number++));
      // Looked at before the copy: a change during it then shows at the next look.
      this.#sources.set(resource.file, await fileIdentity(resource.file));
      try {
        this.#check();
        const { byteSize, digest } = await this.#copy(resource, file);
        revision.update(JSON.stringify([virtualPath, mediaType, byteSize, digest]));
        entries.set(virtualPath, { path: virtualPath, file, mediaType, byteSize });
      } catch (error) {
        // Asked again before the error is taken for a missing resource: a cancelled build would
        // otherwise go on and list what is left as unavailable.
        this.#check();
        if (resource.depth === 0) throw error;
        this.#lack(virtualPath, 'preview-resource-unavailable');
      }
    }
    this.#check();
    const fonts = [...entries.values()].filter(({ mediaType }) => mediaType.startsWith('font/'));
    const stems = new Set(fonts.map((font) => stemOf(font.path)));
    // Decided after the loop, since another form of the font may be copied later than the one that
    // failed.
    for (const [stem, issue] of this.#missingFonts) if (!stems.has(stem)) this.#issues.add(issue);
    const issues = [...this.#issues];
    // Issues count as well, so snapshots with equal copies but different gaps have different
    // revisions.
    revision.update(JSON.stringify([...entries.keys()])).update(JSON.stringify(issues));
    return { entries, issues, revision: revision.digest('hex'), sources: this.#sources };
  }

  async #copy(resource: QueuedResource, destination: string) {
    const diagnostics = resource.depth === 0 ? this.#options.diagnostics : undefined;
    const isVideo = resource.mediaType.startsWith('video/');
    // After two images of 22 MiB, leaving aside the small page, a third image gets min(25, 468,
    // 20) = 20 MiB and fails if it also has 22.
    const limit = Math.min(sizeLimit(resource), this.#room.total, isVideo ? Infinity : this.#room.nonVideo);
    diagnostics?.stage('open-source');
    // Not a comparison with the canonical path, which may differ in letter case or in the form of an accent.
    if (!(await statWithoutLinks(resource.file))) throw new PreviewUnavailableError();
    const source = await inExactFolder(resource.file, (place) => SteadyFile.open(place));
    try {
      diagnostics?.opened(source.status);
      // Checked before anything is read, which also bounds what #transform() holds in memory.
      if (source.isHardLinked || source.size > limit) throw new PreviewUnavailableError();
      const isTransformed = TRANSFORMED_TYPES.includes(resource.mediaType);
      const chunks = isTransformed ? [await this.#transform(resource, source, diagnostics)] : source.pieces();
      diagnostics?.stage('write-copy');
      const copy = await writeCopy(destination, chunks, () => this.#check());
      // Rewritten references can be longer than the originals, so the result is measured again.
      if (copy.byteSize > limit) throw new PreviewUnavailableError();
      diagnostics?.stage('validate-source');
      await diagnostics?.sample('validation', source);
      // After the last read, so that a copy mixed from two states of the file is thrown away.
      await source.assertUnchanged();
      this.#room.total -= copy.byteSize;
      if (!isVideo) this.#room.nonVideo -= copy.byteSize;
      diagnostics?.stage('bundle-resources');
      return copy;
    } finally {
      await source.close();
    }
  }

  async #transform(document: QueuedResource, source: SteadyFile, diagnostics?: HtmlSnapshotDiagnostics) {
    diagnostics?.stage('read-source');
    const bytes = await source.read(0, source.size);
    await diagnostics?.sample('read', source);
    diagnostics?.stage('transform-source');
    const map = (reference: string, isDownload = false) => {
      const mapped = this.#queue.follow(document, reference, isDownload);
      if (mapped === null) {
        // The path serves to recognise fonts. From a/page.css, ../f/icons.eot?#iefix gives
        // f/icons.eot, whose stem is then compared with the fonts that were copied.
        const place = path.posix.join(path.posix.dirname(document.virtualPath), reference);
        this.#lack(place.replace(/[?#].*/s, ''), 'preview-resource-denied');
      }
      return mapped ?? 'about:blank';
    };
    const text = await transformAside(
      bytes,
      document.mediaType,
      map,
      this.#options.allowDownloadLinks ?? false,
    );
    await diagnostics?.sample('transform', source);
    return Buffer.from(text);
  }

  /**
   * Sets a missing font aside until build() knows whether another form of it was copied.
   */
  #lack(virtualPath: string, issue: string): void {
    if (FONT.test(virtualPath)) this.#missingFonts.set(stemOf(virtualPath), issue);
    else this.#issues.add(issue);
  }

  #check(): void {
    this.#options.signal?.throwIfAborted();
    this.#options.assertCurrent?.();
  }
}

/**
 * fonts/icons.woff2 gives fonts/icons. A dot in a folder name does not count, so v1.2/icons stays
 * whole.
 */
function stemOf(virtualPath: string): string {
  return virtualPath.replace(/\.[^./]*$/, '');
}

/**
 * The page is told by its depth, before its type is looked at. Fonts, styles and scripts fall
 * under the last 4 MiB.
 */
function sizeLimit({ mediaType, depth }: QueuedResource): number {
  if (depth === 0) return MAX_ENTRY_BYTES;
  if (mediaType === DOWNLOAD_TYPE) return 64 * MEBI;
  if (mediaType.startsWith('video/')) return 256 * MEBI;
  return mediaType.startsWith('image/') ? 25 * MEBI : 4 * MEBI;
}
