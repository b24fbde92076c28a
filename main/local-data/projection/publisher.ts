import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import type { CacheGeneration } from '../cache/records.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import {
  projectionDocumentsFromCache,
  type ProjectionCollection,
  type ProjectionDocument,
} from './documents.ts';
import { FileProjectionStore } from './file-store.ts';
import { createCacheProjectionManifest, type ProjectionManifest } from './manifest.ts';

const PAGE_SIZE = 100;
const MAXIMUM_CLEANUP_DELETES = 10;

interface AgentProjectionOptions {
  readonly root: string;
  /** What is written to files. Null writes none: the documents are then made from the cache when they are asked for. */
  readonly files: readonly ProjectionCollection[] | null;
  readonly createId: () => string;
  readonly now: Clock;
}

interface ProjectedCache {
  readonly cache: SqliteLocalCacheRepository;
  readonly scope: LocalDataScope;
}

/** Keeps what agents may read in step with the published data. */
export class AgentProjection {
  readonly #options: AgentProjectionOptions;
  readonly #store: FileProjectionStore;
  /** The files in force, and the state of the data that they show. */
  #written: { readonly manifest: ProjectionManifest; readonly dataRevision: number } | null = null;

  constructor(options: AgentProjectionOptions) {
    this.#options = options;
    this.#store = new FileProjectionStore(options.root);
  }

  /** The view that needs no files, at once. Null where files are written, which takes its time. */
  derived(scope: LocalDataScope, generation: CacheGeneration): ProjectionManifest | null {
    return this.#options.files === null ? createCacheProjectionManifest(scope, generation) : null;
  }

  async prepare(scope: LocalDataScope): Promise<void> {
    if (this.#options.files !== null) await this.#store.cleanupCrashArtifacts(scope);
  }

  /** Writes the generation's documents, unless those that are there show exactly this data. */
  async publish(
    { cache, scope }: ProjectedCache,
    generation: CacheGeneration,
    signal: AbortSignal,
  ): Promise<ProjectionManifest> {
    const { files, createId, now } = this.#options;
    if (files === null) return createCacheProjectionManifest(scope, generation);
    const { id: cacheGenerationId, dataRevision } = generation;
    const written = await this.#stillWritten(scope, generation);
    if (written !== null) return written;
    const documents = projectionDocumentsFromCache({
      cache,
      scope,
      cacheGenerationId,
      collections: files,
      pageSize: PAGE_SIZE,
    });
    const generationId = createId();
    const manifest = await this.#store.publish({
      scope,
      generationId,
      cacheGenerationId,
      createdAt: timestamp(now),
      documents: untilAborted(documents, signal),
    });
    this.#written = { manifest, dataRevision };
    await this.#store.cleanupGenerations(scope, [generationId], MAXIMUM_CLEANUP_DELETES);
    return manifest;
  }

  async purgeScope(scope: LocalDataScope): Promise<void> {
    await this.#store.purgeScope(scope);
  }

  async purgeAccount(accountId: string): Promise<void> {
    await this.#store.purgeAccount(accountId);
  }

  async purgeAll(): Promise<void> {
    await this.#store.purgeAll();
  }

  async #stillWritten(
    scope: LocalDataScope,
    { id, dataRevision }: CacheGeneration,
  ): Promise<ProjectionManifest | null> {
    const written = this.#written;
    if (written?.manifest.cacheGenerationId !== id || written.dataRevision !== dataRevision) return null;
    // Files that cannot be read any more are written anew.
    const active = await this.#store.activeManifest(scope).catch(() => null);
    const { generationId, snapshotRevision } = written.manifest;
    return active?.generationId === generationId && active.snapshotRevision === snapshotRevision
      ? active
      : null;
  }
}

function* untilAborted(
  documents: Iterable<ProjectionDocument>,
  signal: AbortSignal,
): Generator<ProjectionDocument> {
  for (const document of documents) {
    signal.throwIfAborted();
    yield document;
  }
}
