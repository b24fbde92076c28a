/*
 * Answers list, read and search requests directly from the local cache. Each step first compares
 * the pin with the cache's active generation, and does so again after waiting, so an answer does
 * not mix two generations. A search streams the documents to ripgrep as one long text and notes
 * the line where each begins. The reported line numbers are then traced back to documents, whose
 * contents are made a second time for the matching lines.
 */
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import {
  AgentDataBrokerError,
  throwIfCancelled,
  type RecordReference,
} from '../../contracts/agents/data-broker.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { scopesEqual } from '../../contracts/cloud/local-data.ts';
import {
  createCacheProjectionManifest,
  createProjectionDocument,
  projectionDocumentsFromCache,
  type ProjectionCollection,
  type ProjectionManifest,
} from '../../local-data/projection.ts';
import type { LocalDataAccess } from '../../local-data/runtime.ts';
import { collectMatches, type MatchedLine } from '../search/matches.ts';
import { searchWithRipgrep } from '../search/ripgrep.ts';
import {
  referenceOf,
  type AgentProjectionSource,
  type Listing,
  type SearchResult,
  type SearchTerms,
  type SnapshotPin,
  type SnapshotQuery,
  type SourceOptions,
} from './source.ts';

const PAGE_SIZE = 100;
/**
 * Equals 33,554,432 bytes for one search, over all its documents together.
 */
const MAX_SEARCH_INPUT_BYTES = 32 * 1024 * 1024;

interface CacheSourceOptions extends SourceOptions {
  /** Asked anew for each request; null while nobody's data is open. */
  readonly access: () => Pick<LocalDataAccess, 'scope' | 'cache'> | null;
  readonly collections: readonly ProjectionCollection[];
}

/** Where each document begins in the one text that is searched. The contents are not kept: few of them will match. */
interface SearchIndex {
  /**
   * In the order of the streamed text, so that first lines ascend, as the binary search in
   * documentAt requires.
   */
  readonly documents: (RecordReference & { readonly firstLine: number })[];
  /**
   * Set when the input limit or the entry limit ended the text before the documents did.
   */
  partlySearched: boolean;
  /**
   * Set when a record could not be formatted. It is filled in only at the end of the text; a
   * search that stops sooner already counts as truncated.
   */
  skippedAny: boolean;
}

/** Makes documents from the local cache as they are asked for. Nothing is kept, so a pin holds only while the cache is unchanged. */
export class CacheAgentProjectionSource implements AgentProjectionSource {
  readonly #options: CacheSourceOptions;

  constructor(options: CacheSourceOptions) {
    this.#options = options;
  }

  async loadSnapshot(pin: SnapshotPin): Promise<ProjectionManifest> {
    return this.#pinned(pin).manifest;
  }

  async listDocuments(query: SnapshotQuery, objectType: string | null): Promise<Listing> {
    const { maximumListResults } = this.#options.limits;
    // Each collection comes newest first, so no more of one can be among the newest of all.
    const walks = this.#collectionsOf(objectType).map((source) =>
      this.#walk(query, objectType, [source], { newestFirst: true }),
    );
    const newest = walks
      .flatMap(({ documents }) =>
        documents
          .take(maximumListResults + 1)
          .map((document) => ({ reference: referenceOf(document), updatedAt: document.updatedAt }))
          .toArray(),
      )
      .toSorted((left, right) => compareCodeUnits(right.updatedAt, left.updatedAt));
    return {
      records: newest.slice(0, maximumListResults).map(({ reference }) => reference),
      truncated: newest.length > maximumListResults || walks.some(({ skippedAny }) => skippedAny()),
    };
  }

  async readDocument(
    query: SnapshotQuery,
    { objectType, id, revision, logicalUri }: RecordReference,
  ): Promise<string | null> {
    const { cache } = this.#checkPin(query);
    for (const { collection, format } of this.#collectionsOf(objectType)) {
      const record = cache.getRecord(query.scope, collection, id);
      // A record with another revision counts as absent: the reference asks for one exact version,
      // not for the newest.
      const source = record?.revision === revision ? format(record) : null;
      // A collection that names no type may produce a different one, so the search goes on with
      // the next collection.
      if (source?.objectType !== objectType) continue;
      const document = createProjectionDocument(source, this.#options.limits.maximumReadBytes);
      // The rebuilt document must have the very address that was asked for and belong to the
      // organization of the snapshot. A difference is an integrity failure, not a missing record.
      if (
        document.logicalUri !== logicalUri ||
        document.organizationId.toLowerCase() !== query.manifest.organizationId
      ) {
        throw new AgentDataBrokerError('integrity_failed');
      }
      return document.content;
    }
    return null;
  }

  async search(query: SnapshotQuery, terms: SearchTerms): Promise<SearchResult> {
    const { ripgrepExecutablePath, limits } = this.#options;
    const index: SearchIndex = { documents: [], partlySearched: false, skippedAny: false };
    const found = await searchWithRipgrep({
      ...terms,
      executablePath: ripgrepExecutablePath,
      workingDirectory: path.dirname(ripgrepExecutablePath),
      target: { texts: this.#pages(query, terms.objectType, index) },
      limits,
      signal: query.signal,
    });
    const lines: MatchedLine[] = [];
    // Groups by the index entry itself, so a document with several matches is read once. A line
    // that falls in no document has undefined as its key and fails below.
    for (const [reference, locations] of Map.groupBy(found.matches, ({ lineNumber }) =>
      documentAt(index, lineNumber),
    )) {
      const content = reference && (await this.readDocument(query, reference));
      if (!reference || !content) throw new AgentDataBrokerError('integrity_failed');
      const document = { ...reference, content };
      lines.push(
        ...locations.map(({ lineNumber }) => ({
          document,
          lineNumber: lineNumber - reference.firstLine + 1,
        })),
      );
    }
    // The reads above waited, so the pin is tested once more before the lines are given out.
    this.#checkPin(query);
    const { matches, truncated } = collectMatches(lines, limits);
    return {
      matches,
      truncated: truncated || found.truncated || index.skippedAny,
      ...(index.partlySearched && { partlySearched: true }),
    };
  }

  /** The text to search, made only as ripgrep reads on. Fills `index` on its way. */
  async *#pages(query: SnapshotQuery, objectType: string | null, index: SearchIndex): AsyncGenerator<string> {
    const collections = this.#collectionsOf(objectType);
    const isTasks = ({ collection }: ProjectionCollection) => collection === 'tasks';
    // Long discussions must not keep the tasks themselves from being found.
    const walks = [collections.filter(isTasks), collections.filter((source) => !isTasks(source))].map(
      (part) => this.#walk(query, objectType, part),
    );
    let room = MAX_SEARCH_INPUT_BYTES;
    let firstLine = 1;
    let page = '';
    for (const document of walks.values().flatMap(({ documents }) => documents)) {
      // The size is subtracted first, so a document that would pass the limit is neither indexed
      // nor sent.
      room -= document.byteSize;
      index.partlySearched =
        room < 0 || index.documents.length === this.#options.limits.maximumManifestEntries;
      if (index.partlySearched) break;
      // The entry takes the line count before this document is added; the count then moves on to
      // where the next one begins. This fits only if a content ends with a line break.
      index.documents.push({ ...referenceOf(document), firstLine });
      firstLine += countLines(document.content);
      page += document.content;
      // Gives out pages of 100 documents: 250 become pages of 100, 100 and 50, the last by the
      // yield after the loop.
      if (index.documents.length % PAGE_SIZE !== 0) continue;
      yield page;
      page = '';
      // The window's requests share this event loop.
      await setImmediate();
      // During the pause the cache may have changed, and going on would mix generations in one
      // text.
      this.#checkPin(query);
    }
    index.skippedAny = walks.some(({ skippedAny }) => skippedAny());
    // Empty when the documents filled their last page exactly or when there were none.
    yield page;
  }

  /** Leaves out a malformed record: it would otherwise fail every list and search of the organization. */
  #walk(
    query: SnapshotQuery,
    objectType: string | null,
    sources: readonly ProjectionCollection[],
    { newestFirst = false } = {},
  ) {
    let skipped = false;
    const collections = sources.map((source): ProjectionCollection => ({
      ...source,
      // Null stands for a record without a document, so the walk goes on. The flag lets callers
      // report the result as incomplete.
      format(record) {
        try {
          return source.format(record);
        } catch {
          skipped = true;
          return null;
        }
      },
    }));
    // The documents come lazily, so nothing is formatted until a caller draws them. The pin is
    // tested at once, however, when the walk is created.
    const documents = projectionDocumentsFromCache({
      cache: this.#checkPin(query).cache,
      scope: query.scope,
      cacheGenerationId: query.manifest.cacheGenerationId,
      collections,
      pageSize: PAGE_SIZE,
      maximumBytes: this.#options.limits.maximumReadBytes,
      newestFirst,
    }).filter((document) => objectType === null || document.objectType === objectType);
    // Returned as a function because the flag can still change while the documents are drawn; a
    // plain value would be fixed at false.
    return { documents, skippedAny: () => skipped };
  }

  #collectionsOf(objectType: string | null): readonly ProjectionCollection[] {
    return this.#options.collections.filter(
      (source) => objectType === null || (source.objectType ?? objectType) === objectType,
    );
  }

  #checkPin({ scope, manifest: { generationId, snapshotRevision }, signal }: SnapshotQuery) {
    return this.#pinned({ scope, generationId, snapshotRevision, signal });
  }

  /**
   * Runs without waiting, so the returned cache matches the pin at the moment of return. Callers
   * that wait afterwards have to ask again.
   */
  #pinned({ scope, generationId, snapshotRevision, signal }: SnapshotPin) {
    throwIfCancelled(signal);
    const access = this.#options.access();
    // The scope is compared before the cache is asked, so data opened under another scope counts
    // as unavailable.
    const generation =
      access && scopesEqual(access.scope, scope) ? access.cache.activeGeneration(scope) : null;
    if (!access || !generation) throw new AgentDataBrokerError('unavailable');
    const manifest = createCacheProjectionManifest(scope, generation);
    // Both parts must agree: a cache that has moved on gives snapshot_changed, and the session
    // needs a new pin.
    if (manifest.generationId !== generationId || manifest.snapshotRevision !== snapshotRevision) {
      throw new AgentDataBrokerError('snapshot_changed');
    }
    return { cache: access.cache, manifest };
  }
}

/**
 * Counts line breaks, not pieces between them: a text of two lines that both end in a break gives
 * 2.
 */
function countLines(content: string): number {
  let count = 0;
  for (let at = content.indexOf('\n'); at !== -1; at = content.indexOf('\n', at + 1)) count += 1;
  return count;
}

function documentAt({ documents }: SearchIndex, lineNumber: number) {
  let [low, high] = [0, documents.length - 1];
  while (low < high) {
    // Rounding up is needed for the loop to end: with low 0 and high 1, rounding down would choose
    // 0 again and leave low unchanged.
    const middle = Math.ceil((low + high) / 2);
    if ((documents[middle]?.firstLine ?? Infinity) <= lineNumber) low = middle;
    else high = middle - 1;
  }
  return documents[low];
}
