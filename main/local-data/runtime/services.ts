import type { Scheduler } from '../../support/deadline.ts';
import type { ReadBootId } from '../cache/first-load.ts';
import type { AgentProjection } from '../projection/publisher.ts';
import type { CacheRefreshSource } from '../refresh/source.ts';
import type { SupersededCacheRemoval } from '../scope/superseded-files.ts';
import type { UsageServices } from '../usage/outboxes.ts';
import type { SnapshotPublisher } from './snapshot.ts';

export type ReportedStage = 'refresh' | 'projection' | 'receipt';

/** What the parts of the runtime share for as long as the process lives. */
export interface RuntimeServices extends UsageServices {
  readonly cacheRoot: string;
  readonly remote: CacheRefreshSource;
  readonly publisher: SnapshotPublisher;
  readonly projections: AgentProjection;
  readonly receipts: ReceiptCounter;
  readonly scheduler: Scheduler;
  readonly readBootId: ReadBootId;
  /** In milliseconds since 1970. */
  readonly createId: () => string;
  readonly report: (stage: ReportedStage, cause: unknown) => void;
  readonly onAchievementError: (error: unknown) => void;
  readonly onSupersededCacheRemoval: (removal: SupersededCacheRemoval) => void;
}

/** Numbers the receipts by when their reading began, over all scopes. */
export class ReceiptCounter {
  #last = 0;

  get last(): number {
    return this.#last;
  }

  next(): number {
    this.#last += 1;
    return this.#last;
  }
}
