/*
 * Holds one stored position per organization scope: a feed revision, two fingerprints and the id
 * of the generation they were written for. The codec flattens the position into one record on the
 * way in and checks each field on the way out. The store compares the generation at every read, so
 * a position written for another generation counts as absent. A read that fails drops the stored
 * value and also answers null, which costs a full read but no error.
 */
import type { KnownFeedPosition } from '../../cloud/cache-protocol.ts';
import { isOpaqueId } from '../../contracts/values/local-data.ts';
import type { LocalDataScope } from '../../contracts/values/local-data.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import type { DeviceStateCodec, SqliteDeviceStateRepository } from '../device/state-store.ts';

const NAMESPACE = 'cache-feed';
const KEY = 'position';

interface StoredPosition extends KnownFeedPosition {
  readonly generationId: string;
}

const codec: DeviceStateCodec<StoredPosition> = {
  schemaVersion: 1,
  // The fingerprints are spread beside the revision, and decode takes `organization` and `library`
  // from that top level. Both sides and `schemaVersion` have to change together, or stored
  // positions no longer decode.
  encode: ({ revision, fingerprints, generationId }) => ({ revision, ...fingerprints, generationId }),
  decode(value, schemaVersion) {
    if (schemaVersion === 1 && isPlainRecord(value)) {
      const { revision, organization, library, generationId } = value;
      if (
        isWholeNumberWithin(revision, 0, Infinity) &&
        isDigest(organization) &&
        isDigest(library) &&
        isOpaqueId(generationId)
      ) {
        return { revision, fingerprints: { organization, library }, generationId };
      }
    }
    throw new TypeError('Invalid cache feed position');
  },
};

/** How far a scope's published generation has followed the change feed, kept beside that generation. */
export class FeedPositionStore {
  readonly #state: SqliteDeviceStateRepository;
  readonly #scope: { readonly kind: 'organization'; readonly scope: LocalDataScope };

  constructor(state: SqliteDeviceStateRepository, scope: LocalDataScope) {
    this.#state = state;
    this.#scope = { kind: 'organization', scope };
  }

  /** Null when there is none for this generation; then the next refresh reads everything. */
  read(generationId: string | null): KnownFeedPosition | null {
    try {
      const stored = this.#state.get({ scope: this.#scope, namespace: NAMESPACE, key: KEY, codec })?.value;
      // A stored id is a string, so a null `generationId` matches nothing and gives null here.
      if (stored === undefined || stored.generationId !== generationId) return null;
      const { revision, fingerprints } = stored;
      return { revision, fingerprints };
    } catch {
      // `forget` swallows its own failure, so `read` answers null even when the database itself
      // refuses.
      this.forget();
      return null;
    }
  }

  write(position: KnownFeedPosition, generationId: string, updatedAt: string): void {
    const value = { ...position, generationId };
    // Unlike `read` and `forget`, a failure here reaches the caller.
    this.#state.set({ scope: this.#scope, namespace: NAMESPACE, key: KEY, codec, value, updatedAt });
  }

  forget(): void {
    try {
      this.#state.delete(this.#scope, NAMESPACE, KEY);
    } catch {
      // It names the generation that it belongs to, so that an old one does no harm.
    }
  }
}

function isDigest(value: unknown): value is string {
  return typeof value === 'string' && SHA256_HEX_PATTERN.test(value);
}
