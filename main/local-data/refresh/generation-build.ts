import type { CacheGeneration, RecordAddress } from '../cache/records.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import {
  CacheRefreshCancelledError,
  CacheRefreshError,
  type CacheRefreshRequest,
  type CacheRefreshResult,
} from './request.ts';
import { reduceRefreshState, type RefreshEvent, type RefreshMode, type RefreshState } from './states.ts';

type Outcome = Pick<CacheRefreshResult, 'generationId' | 'refreshed' | 'collectionRevisions'>;

/**
 * What every refresh does with the cache, whichever protocol it reads: it fills a generation beside the published one,
 * and publishes it whole or leaves nothing of it. Whoever watches the refresh is told from here.
 */
export class GenerationBuild {
  /** As the refresh found it. */
  readonly published: CacheGeneration | null;
  readonly #cache: SqliteLocalCacheRepository;
  readonly #request: CacheRefreshRequest;
  #state: RefreshState = { status: 'idle' };

  constructor(cache: SqliteLocalCacheRepository, request: CacheRefreshRequest) {
    this.published = cache.activeGeneration(request.scope);
    this.#cache = cache;
    this.#request = request;
  }

  startCheck(): void {
    this.#state = { status: 'idle' };
    this.#tell({ type: 'check_started' });
  }

  /** To be read before the cloud is asked where it stands: every receipt within it is older than that answer. */
  receiptFence(): number {
    return this.#cache.receiptFence(this.#request.scope);
  }

  begin(mode: RefreshMode): void {
    const { scope, generationId, createdAt } = this.#request;
    this.#cache.beginGeneration({
      scope,
      generationId,
      mode: mode === 'bootstrap' ? 'bootstrap' : 'delta',
      expectedActiveGenerationId: this.published?.id ?? null,
      createdAt,
    });
    this.goOn(mode);
  }

  /** The generation stands already. */
  goOn(mode: RefreshMode): void {
    const { generationId } = this.#request;
    // A further attempt within one check never shows as a step back.
    if (this.#state.status === 'checking') this.#tell({ type: 'refresh_started', mode, generationId });
  }

  tellPage(collection: string, page: number, recordsApplied: number): void {
    this.#tell({ type: 'page_applied', collection, page, recordsApplied });
  }

  /** What receipts inserted up to the fence and publishing will remove, since the cloud did not name it. */
  receiptOrphans(receiptFence: number): readonly RecordAddress[] {
    const { scope, generationId } = this.#request;
    return this.#cache.receiptOrphans({ scope, generationId, receiptFence });
  }

  publish(collectionRevisions: Readonly<Record<string, number>>, receiptFence: number): Outcome {
    const { scope, generationId, createdAt } = this.#request;
    const { id } = this.#cache.activateGeneration({
      scope,
      generationId,
      expectedActiveGenerationId: this.published?.id ?? null,
      expectedCollectionRevisions: collectionRevisions,
      activatedAt: createdAt,
      receiptFence,
    });
    return this.#end({ generationId: id, refreshed: true, collectionRevisions });
  }

  /** The cloud has nothing new: only what receipts alone had known may have to go. */
  confirm(
    collectionRevisions: Readonly<Record<string, number>>,
    receiptFence: number,
  ): Omit<CacheRefreshResult, 'snapshotToken' | 'feedState'> {
    if (this.published === null) throw new CacheRefreshError('Current cache generation is missing.');
    const { scope } = this.#request;
    const { id: generationId } = this.published;
    const removedReceiptRecords =
      receiptFence === 0
        ? []
        : this.#cache.pruneReceiptOrphans({ scope, expectedActiveGenerationId: generationId, receiptFence });
    const outcome = this.#end({ generationId, refreshed: false, collectionRevisions });
    return { ...outcome, mode: null, recordsApplied: 0, removedReceiptRecords };
  }

  /** Removes what an attempt has staged. */
  async abandon(): Promise<void> {
    const { scope, generationId } = this.#request;
    try {
      await this.#cache.abandonGeneration(scope, generationId);
    } catch {
      // The failure that ended the attempt says more. The next refresh clears away what is left.
    }
  }

  /** Returns the failure as the caller gets it: whatever a cancelled run stumbled over, it was cancelled. */
  fail(cause: unknown): unknown {
    const isCancellation = cause instanceof CacheRefreshCancelledError;
    const cancelled = isCancellation || this.#request.signal.aborted;
    this.#tell({ type: 'failed', generationId: this.published?.id ?? null, cancelled, cause });
    return cancelled && !isCancellation ? new CacheRefreshCancelledError({ cause }) : cause;
  }

  #end(outcome: Outcome): Outcome {
    this.#tell({ type: 'current', ...outcome });
    return outcome;
  }

  #tell(event: RefreshEvent): void {
    this.#state = reduceRefreshState(this.#state, event);
    this.#request.onState?.(this.#state);
  }
}
