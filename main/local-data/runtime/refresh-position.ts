/*
 * Keeps small entries in the device state that tell from where the next refresh of an
 * organization's cache can go on. Each value carries the id of the generation it was written for,
 * and a read answers null for any other generation, so a leftover entry cannot be taken for the
 * position of newer data. The codecs check what comes back; an entry that fails is deleted and
 * counts as missing. After a refresh either the feed position or the base snapshot is kept, never
 * both.
 */
import type { KnownFeedPosition } from '../../cloud/cache-protocol.ts';
import { isOpaqueId, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import type { DeviceStateCodec, SqliteDeviceStateRepository } from '../device/state-store.ts';
import type { CacheRefreshResult, UnfinishedLoad } from '../refresh/request.ts';
import type { FeedMark, FeedTrail } from './feed-trail.ts';

/**
 * An address in the device state with the codec for what lies there. The codec's value always
 * includes the generation id, which the private read compares.
 */
interface Place<Value> {
  readonly namespace: string;
  readonly key: string;
  readonly codec: DeviceStateCodec<Value & { readonly generationId: string }>;
}

const FEED: Place<KnownFeedPosition> = {
  namespace: 'cache-feed',
  key: 'position',
  codec: {
    schemaVersion: 1,
    // The two fingerprints are stored flat beside the revision; decoding nests them again.
    encode: ({ revision, fingerprints, generationId }) => ({ revision, ...fingerprints, generationId }),
    decode(value, schemaVersion) {
      // Another schema version or a value of the wrong shape ends in the throw below, which the
      // private read turns into a deleted entry and null.
      if (schemaVersion === 1 && isPlainRecord(value)) {
        const { revision, organization, library, generationId } = value;
        if (
          isWholeNumberWithin(revision, 0, Infinity) &&
          isSha256Hex(organization) &&
          isSha256Hex(library) &&
          isOpaqueId(generationId)
        ) {
          return { revision, fingerprints: { organization, library }, generationId };
        }
      }
      throw new TypeError('Invalid cache feed position');
    },
  },
};

const BASE_SNAPSHOT: Place<{ readonly snapshot: string }> = {
  namespace: 'cache-refresh',
  key: 'base-snapshot',
  codec: {
    schemaVersion: 1,
    encode: ({ snapshot, generationId }) => ({ snapshot, generationId }),
    decode(value, schemaVersion) {
      if (schemaVersion === 1 && isPlainRecord(value)) {
        const { snapshot, generationId } = value;
        if (isOpaqueId(snapshot) && isOpaqueId(generationId)) return { snapshot, generationId };
      }
      throw new TypeError('Invalid cache base snapshot');
    },
  },
};

/**
 * Shares the namespace and the codec of the feed position. The key of its own keeps the progress
 * of a first load from overwriting a finished position.
 */
const UNFINISHED: Place<UnfinishedLoad> = { ...FEED, key: 'unfinished' };

const TRAIL: Place<FeedTrail & { readonly revision: number }> = {
  namespace: 'cache-feed',
  key: 'trail',
  codec: {
    schemaVersion: 1,
    encode: ({ revision, since, marks, generationId }) => ({
      revision,
      since,
      marks: marks.map((mark) => ({ ...mark })),
      generationId,
    }),
    decode(value, schemaVersion) {
      if (schemaVersion === 1 && isPlainRecord(value)) {
        const { revision, since, marks, generationId } = value;
        // The trail must not begin after the revision it leads to: since 40 with revision 55
        // passes, since 60 does not. One bad mark refuses the whole trail.
        if (
          isWholeNumberWithin(revision, 0, Infinity) &&
          isWholeNumberWithin(since, 0, revision) &&
          Array.isArray(marks) &&
          marks.every(isFeedMark) &&
          isOpaqueId(generationId)
        ) {
          return { revision, since, marks, generationId };
        }
      }
      throw new TypeError('Invalid cache feed trail');
    },
  },
};

function isFeedMark(value: unknown): value is FeedMark {
  return (
    isPlainRecord(value) &&
    isWholeNumberWithin(value['revision'], 0, Infinity) &&
    typeof value['record'] === 'string' &&
    typeof value['version'] === 'string'
  );
}

/**
 * Where a scope's published generation stands in the cloud's history: in the change feed, or at a snapshot of an older
 * protocol. It is kept beside that generation and counts for no other.
 */
export class RefreshPositionStore {
  readonly #state: SqliteDeviceStateRepository;
  readonly #scope: { readonly kind: 'organization'; readonly scope: LocalDataScope };

  constructor(state: SqliteDeviceStateRepository, scope: LocalDataScope) {
    this.#state = state;
    this.#scope = { kind: 'organization', scope };
  }

  /** Null when there is none for this generation; then the next refresh reads everything. */
  feed(generationId: string | null): KnownFeedPosition | null {
    const stored = this.#read(FEED, generationId);
    return stored === null ? null : { revision: stored.revision, fingerprints: stored.fingerprints };
  }

  /** What the device took last on its way to the position. */
  trail(generationId: string | null, { revision }: KnownFeedPosition): FeedTrail | null {
    const stored = this.#read(TRAIL, generationId);
    // The generation alone is not enough, because the position can move on within it. A trail
    // stored at revision 55 answers null once the position is 57.
    return stored?.revision === revision ? { since: stored.since, marks: stored.marks } : null;
  }

  storeTrail(
    trail: FeedTrail,
    { revision }: KnownFeedPosition,
    generationId: string,
    updatedAt: string,
  ): void {
    this.#write(TRAIL, { ...trail, revision, generationId }, updatedAt);
  }

  /** How far a first load had come that this generation is left of. */
  unfinished(generationId: string): UnfinishedLoad | null {
    return this.#read(UNFINISHED, generationId);
  }

  storeUnfinished(load: UnfinishedLoad, generationId: string, updatedAt: string): void {
    this.#write(UNFINISHED, { ...load, generationId }, updatedAt);
  }

  baseSnapshot(generationId: string | null): string | null {
    return this.#read(BASE_SNAPSHOT, generationId)?.snapshot ?? null;
  }

  /** Keeps the position of the protocol that ran, and drops the other one's. */
  store(
    { feedState, snapshotToken, generationId }: CacheRefreshResult,
    { keepsSnapshot, updatedAt }: { readonly keepsSnapshot: boolean; readonly updatedAt: string },
  ): void {
    // The result ends the first load, so its progress must not be offered again.
    this.#delete(UNFINISHED);
    if (feedState !== undefined) {
      this.#write(FEED, { ...feedState, generationId }, updatedAt);
      this.#delete(BASE_SNAPSHOT);
      return;
    }
    // A token is kept when the caller says that it will be of use; otherwise an older one goes
    // too.
    if (snapshotToken !== undefined && keepsSnapshot) {
      this.#write(BASE_SNAPSHOT, { snapshot: snapshotToken, generationId }, updatedAt);
    } else this.#delete(BASE_SNAPSHOT);
    // This run followed no feed, so the old feed position no longer describes the generation's
    // data.
    this.#delete(FEED);
  }

  /**
   * The trail may stay, since it is read only against a position with the same revision.
   */
  forget(): void {
    this.#delete(UNFINISHED);
    this.#delete(FEED);
    this.#delete(BASE_SNAPSHOT);
  }

  #read<Value>({ codec, ...address }: Place<Value>, generationId: string | null) {
    try {
      const stored = this.#state.get({ scope: this.#scope, ...address, codec })?.value;
      // A null generation id matches nothing: a missing entry gives undefined, and a stored one
      // has a string.
      return stored?.generationId === generationId ? stored : null;
    } catch {
      // Deleted, so that the same unreadable entry does not fail at each later read.
      this.#delete(address);
      return null;
    }
  }

  /**
   * A failed write reaches the caller, unlike a failed read or delete. The refresh run answers it
   * by forgetting the positions.
   */
  #write<Value>(
    place: Place<Value>,
    value: Value & { readonly generationId: string },
    updatedAt: string,
  ): void {
    this.#state.set({ scope: this.#scope, ...place, value, updatedAt });
  }

  #delete({ namespace, key }: Pick<Place<never>, 'namespace' | 'key'>): void {
    try {
      this.#state.delete(this.#scope, namespace, key);
    } catch {
      // It names the generation that it belongs to, so that an old one does no harm.
    }
  }
}
