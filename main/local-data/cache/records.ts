import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { CacheCursor, LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';

/** A deletion at a revision: it keeps older versions of the record from coming back. */
export interface CacheTombstone {
  readonly organizationId: string;
  readonly id: string;
  readonly revision: number;
  readonly deletedAt: string;
}

export interface AuthoritativeRecord extends CacheRecord {
  readonly collection: string;
}

/** A stored record with the local change that the cloud hasn't confirmed yet, if there is one. */
export interface CacheRecordView extends AuthoritativeRecord {
  readonly optimistic: OptimisticOverlay | null;
}

export interface OptimisticOverlay {
  readonly state: 'pending' | 'conflict';
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
  readonly payload: JsonValue;
  readonly conflictRemoteRevision: number | null;
  readonly createdAt: string;
}

export interface RecordAddress {
  readonly collection: string;
  readonly id: string;
}

export interface CacheRecordPage<Item extends CacheRecord = CacheRecordView> {
  readonly records: readonly Item[];
  readonly nextCursor: CacheCursor | null;
}

export interface CollectionCheckpoint {
  readonly collection: string;
  readonly remoteRevision: number;
  readonly cursor: CacheCursor | null;
  readonly bootstrapComplete: boolean;
  readonly appliedPages: number;
}

export type GenerationMode = 'bootstrap' | 'delta';

export interface CacheGeneration {
  readonly id: string;
  /** Counts what was changed in place while the generation was active. */
  readonly dataRevision: number;
  readonly scope: LocalDataScope;
  readonly mode: GenerationMode;
  readonly state: 'building' | 'active' | 'retired';
  readonly sourceGenerationId: string | null;
  readonly createdAt: string;
  readonly activatedAt: string | null;
  readonly retiredAt: string | null;
  readonly checkpoints: readonly CollectionCheckpoint[];
}

type RecordVersion = Pick<CacheRecord, 'revision' | 'updatedAt'>;

/** Zero means the same version, whose content must then be the same too. */
export function compareCachedRecordVersions(left: RecordVersion, right: RecordVersion): number {
  return left.revision - right.revision || compareCodeUnits(left.updatedAt, right.updatedAt);
}
