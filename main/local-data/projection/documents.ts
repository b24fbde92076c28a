/*
 * Turns cached records into the text documents that agents read, each with a URI, a path and a
 * digest. `projectionDocumentsFromCache` takes the collections in key order and follows the
 * cache's cursor through each. The collection's formatter describes a record, `assertSameRecord`
 * holds the description to that record, and `createProjectionDocument` renders, cuts and hashes
 * it. The generators work only as documents are pulled, so the cache is read, and errors are
 * thrown, in the middle of the caller's loop.
 */
import { compareKeys } from '../../support/canonical-json.ts';
import { projectionLogicalUri } from '../../contracts/agents/data-broker.ts';
import {
  assertNamespace,
  assertOpaqueId,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { truncateUtf8 } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import type { AuthoritativeRecord, CacheRecordPage } from '../cache/records.ts';
import type { AuthoritativePageRequest } from '../cache/reads.ts';

/** A record as a formatter describes it to agents. */
export interface ProjectionDocumentSource {
  readonly id: string;
  readonly objectType: string;
  readonly organizationId: string;
  readonly revision: number;
  readonly updatedAt: string;
  readonly title: string;
  /**
   * Null values get no line in the text.
   */
  readonly metadata: Readonly<Record<string, string | number | boolean | null>>;
  readonly sections: readonly { readonly heading: string; readonly content: string }[];
}

/** What a manifest keeps of a document. */
export interface ProjectionEntry {
  readonly logicalUri: string;
  readonly objectType: string;
  readonly id: string;
  readonly revision: number;
  readonly relativePath: string;
  /**
   * Size and digest are those of the final text, after any cut.
   */
  readonly byteSize: number;
  readonly sha256: string;
}

export interface ProjectionDocument extends ProjectionEntry {
  readonly updatedAt: string;
  readonly organizationId: string;
  /** Read and searched line by line; it ends with a line feed. */
  readonly content: string;
}

export interface ProjectionCollection {
  readonly collection: string;
  readonly objectType?: string;
  /** Null leaves the record out. */
  readonly format: (record: AuthoritativeRecord) => ProjectionDocumentSource | null;
}

export interface ProjectionRequest {
  readonly cache: {
    listAuthoritativeRecords(request: AuthoritativePageRequest): CacheRecordPage<AuthoritativeRecord>;
  };
  readonly scope: LocalDataScope;
  readonly cacheGenerationId: string;
  readonly collections: readonly ProjectionCollection[];
  readonly pageSize: number;
  /**
   * For each document, not for all together; when left out, 1,048,576 applies.
   */
  readonly maximumBytes?: number;
  /** In each collection. */
  readonly newestFirst?: boolean;
}

const MAXIMUM_COLLECTIONS = 64;
const MAXIMUM_DOCUMENT_BYTES = 1_048_576;
/**
 * Keep it to ASCII: `cutToBytes` takes its length in characters for its length in bytes.
 */
const TRUNCATED = '\n\n[document truncated by the local projection boundary]\n';

/** Makes the text that agents read. One too long for its bound is cut: refused, it would fail every search. */
export function createProjectionDocument(
  source: ProjectionDocumentSource,
  maximumBytes: number = MAXIMUM_DOCUMENT_BYTES,
): ProjectionDocument {
  const { id, objectType, organizationId, revision, updatedAt } = source;
  // The path is made from the digest of this URI, so the identifier itself doesn't appear in it.
  // The object type does, as it stands.
  const logicalUri = projectionLogicalUri(objectType, id, revision);
  // ripgrep takes a NUL for the end of a line, and every later match would name the wrong line.
  const content = cutToBytes(documentText(source).replaceAll('\0', ''), maximumBytes);
  return {
    logicalUri,
    objectType,
    id,
    revision,
    updatedAt,
    organizationId,
    relativePath: `records/${objectType}/${sha256(logicalUri)}.txt`,
    content,
    byteSize: Buffer.byteLength(content),
    sha256: sha256(content),
  };
}

/** The documents of a published generation, one cache page at a time and only as they are asked for. */
export function* projectionDocumentsFromCache(request: ProjectionRequest): Generator<ProjectionDocument> {
  // As in any generator, these checks run at the first `next()` and not at the call.
  const { cacheGenerationId, collections, pageSize } = request;
  assertOpaqueId(cacheGenerationId, 'cacheGenerationId');
  if (!isWholeNumberWithin(pageSize, 1, 200)) {
    throw new RangeError('Projection cache pageSize must be between one and 200.');
  }
  if (collections.length > MAXIMUM_COLLECTIONS) {
    throw new RangeError('Projection source exceeds the collection bound.');
  }
  const seen = new Set<string>();
  // Sorts a copy, so the order of the documents doesn't depend on the caller's order and the
  // request stays unchanged.
  for (const source of collections.toSorted((left, right) =>
    compareKeys(left.collection, right.collection),
  )) {
    assertNamespace(source.collection, 'collection');
    // Found only on the way: the documents of the first of two equal collections have been handed
    // out by then.
    if (seen.has(source.collection)) throw new TypeError('Projection source collections must be unique.');
    seen.add(source.collection);
    yield* collectionDocuments(request, source);
  }
}

function* collectionDocuments(
  {
    cache,
    scope,
    cacheGenerationId: generationId,
    pageSize: limit,
    maximumBytes,
    newestFirst,
  }: ProjectionRequest,
  { collection, format }: ProjectionCollection,
): Generator<ProjectionDocument> {
  let after: CacheCursor | null = null;
  do {
    const page: CacheRecordPage<AuthoritativeRecord> = cache.listAuthoritativeRecords({
      scope,
      generationId,
      collection,
      after,
      limit,
      newestFirst,
    });
    for (const record of page.records) {
      // Runs for one record at a time as the caller pulls; an error in it ends the whole sequence.
      const source = format(record);
      if (source === null) continue;
      assertSameRecord(record, source);
      yield createProjectionDocument(source, maximumBytes);
    }
    // The cursor alone decides whether to go on, so a page whose records were all left out doesn't
    // end the collection.
    after = page.nextCursor;
  } while (after !== null);
}

/**
 * URI, path and header are made from the formatter's answer, so a wrong identifier or revision
 * would pass one record off as another. Organizations are compared without regard to case, the
 * rest exactly.
 */
function assertSameRecord(record: AuthoritativeRecord, source: ProjectionDocumentSource): void {
  const isSame =
    source.id === record.id &&
    source.organizationId.toLowerCase() === record.organizationId.toLowerCase() &&
    source.revision === record.revision &&
    source.updatedAt === record.updatedAt;
  if (!isSame) throw new TypeError('Projection formatter cannot change authoritative record identity.');
}

function documentText({
  title,
  objectType,
  id,
  revision,
  updatedAt,
  metadata,
  sections,
}: ProjectionDocumentSource) {
  const fields = { type: objectType, id, revision, updated_at: updatedAt, ...metadata };
  const lines = Object.entries(fields)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => `${name}: ${oneLine(String(value))}`);
  // A section without content loses its heading as well.
  const texts = sections
    .filter(({ content }) => content !== '')
    .map(({ heading, content }) => `\n## ${heading}\n\n${content}\n`);
  // The empty last item makes sure of a line feed at the end, and the replacement leaves just one:
  // a last section with the content `Done` ends in `Done` and two line feeds before it, and in one
  // after.
  return [`# ${oneLine(title)}\n`, ...lines, ...texts, ''].join('\n').replace(/\n+$/, '\n');
}

/**
 * A line break within a title or value would look like a further field. `Draft`, a break and an
 * indented `two` become `Draft two`.
 */
function oneLine(text: string): string {
  return text.replaceAll(/\s*[\r\n]+\s*/g, ' ');
}

/**
 * Counts bytes, not characters. The notice takes 56 of them, so a bound of 1,048,576 leaves
 * 1,048,520 for the text; below 56 the room is 0 and not negative.
 */
function cutToBytes(text: string, maximumBytes: number): string {
  if (Buffer.byteLength(text) <= maximumBytes) return text;
  return truncateUtf8(text, Math.max(0, maximumBytes - TRUNCATED.length)) + TRUNCATED;
}
