import { randomUUID } from 'node:crypto';
import {
  CACHE_FEED_V6_COLLECTIONS,
  CACHE_FEED_V6_LIBRARY_COLLECTIONS,
  RemoteCacheFeedCursorExpiredError,
} from '../../cloud/cache-protocol.ts';
import type {
  CacheCollection,
  CacheReceipt,
  CacheRecord,
  FeedBootstrapInput,
  FeedBootstrapPage,
  FeedEntry,
  FeedHead,
  FeedPage,
  FeedPageInput,
  KnownFeedPosition,
  ReceiptTargets,
} from '../../cloud/cache-protocol.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { LocalDataScope } from '../../contracts/values/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import type { CacheFeedReads } from '../refresh/source.ts';
import { cacheRemovalKey } from '../schema/removal-key.ts';

/** An organization's data in plain maps, served as the change feed and as receipts. */
export class ModelCloud implements CacheFeedReads {
  readonly scope: LocalDataScope;
  readonly records = new Map<string, CacheRecord>();
  /** The last change of every record that ever was. */
  readonly #log = new Map<string, FeedEntry>();
  #revision = 0;
  #horizon = 0;
  /** Two clouds never show the same view, so that a device notices when one took another's place. */
  #fingerprints = { organization: sha256(randomUUID()), library: sha256(randomUUID()) };

  constructor(scope: LocalDataScope = { accountId: randomUUID(), organizationId: randomUUID() }) {
    this.scope = scope;
  }

  save(collection: CacheCollection, id: string, payload: JsonValue): CacheRecord {
    const address = `${collection}/${id}`;
    const { organizationId } = this.scope;
    this.#revision += 1;
    const revision = (this.records.get(address)?.revision ?? this.#lastRevision(address)) + 1;
    const updatedAt = new Date(1_800_000_000_000 + this.#revision).toISOString();
    const record = { organizationId, id, revision, updatedAt, payload };
    const key = cacheRemovalKey(organizationId, collection, id);
    this.records.set(address, record);
    this.#log.set(address, { kind: 'record', collection, key, record, revision: this.#revision });
    return record;
  }

  remove(collection: CacheCollection, id: string): void {
    const address = `${collection}/${id}`;
    const key = cacheRemovalKey(this.scope.organizationId, collection, id);
    this.#revision += 1;
    this.#removedAt.set(address, this.#lastRevision(address));
    this.records.delete(address);
    this.#log.set(address, { kind: 'removal', collection, key, revision: this.#revision });
  }

  /** The member may now see other things: everything, or the Library, must be read anew. */
  changeView(part: 'organization' | 'library'): void {
    this.#fingerprints = { ...this.#fingerprints, [part]: sha256(randomUUID()) };
  }

  /** Lets go of old positions. */
  raiseHorizon(): void {
    this.#horizon = this.#revision;
  }

  async checkFeedHead(scope: LocalDataScope, known: KnownFeedPosition | null): Promise<FeedHead> {
    await Promise.resolve();
    const all =
      known === null ||
      known.revision < this.#horizon ||
      known.fingerprints.organization !== this.#fingerprints.organization;
    const library = !all && known.fingerprints.library !== this.#fingerprints.library;
    const changed = known !== null && this.#revision > known.revision;
    return {
      ...this.#envelope(scope),
      headRevision: this.#revision,
      horizonRevision: this.#horizon,
      recheckAfterMs: null,
      resyncCollections: all ? CACHE_FEED_V6_COLLECTIONS : library ? CACHE_FEED_V6_LIBRARY_COLLECTIONS : [],
      status: all || library ? 'resync' : changed ? 'changed' : 'current',
    };
  }

  async readFeedBootstrap(input: FeedBootstrapInput): Promise<FeedBootstrapPage> {
    await Promise.resolve();
    const { collection, afterId, limit } = input;
    const rest = [...this.records]
      .filter(([address, { id }]) => address === `${collection}/${id}` && (afterId === null || id > afterId))
      .map(([, record]) => record)
      .toSorted((left, right) => compareCodeUnits(left.id, right.id));
    const records = rest.slice(0, limit);
    return {
      ...this.#envelope(input.scope),
      collection,
      records,
      nextAfterId: records.at(-1)?.id ?? null,
      done: rest.length <= limit,
    };
  }

  async readFeedPage(input: FeedPageInput): Promise<FeedPage> {
    await Promise.resolve();
    const { sinceRevision, afterRevision, after, limit } = input;
    if (sinceRevision < this.#horizon) throw new RemoteCacheFeedCursorExpiredError();
    const untilRevision = input.untilRevision ?? this.#revision;
    const start = { revision: afterRevision, collection: after?.collection ?? '~', key: after?.key ?? '' };
    const rest = [...this.#log.values()]
      .filter((entry) => entry.revision <= untilRevision && compareEntries(entry, start) > 0)
      .toSorted(compareEntries);
    const entries = rest.slice(0, limit);
    const last = entries.at(-1);
    return {
      ...this.#envelope(input.scope),
      untilRevision,
      entries,
      nextCursor:
        last === undefined ? null : { revision: last.revision, collection: last.collection, key: last.key },
      resync: false,
      done: rest.length <= limit,
    };
  }

  async readReceipt(scope: LocalDataScope, { taskIds, workflowIds }: ReceiptTargets): Promise<CacheReceipt> {
    await Promise.resolve();
    const absent: { collection: 'tasks' | 'workflows'; id: string }[] = [];
    const find = (collection: 'tasks' | 'workflows', ids: readonly string[]) =>
      ids.flatMap((id) => {
        const record = this.records.get(`${collection}/${id}`);
        if (record === undefined) absent.push({ collection, id });
        return record ?? [];
      });
    const { contractVersion } = this.#envelope(scope);
    return {
      contractVersion,
      scope,
      collections: {
        tasks: find('tasks', taskIds),
        workflows: find('workflows', workflowIds),
        workflow_board_instances: [],
        workflow_cards: [],
        workflow_members: [],
      },
      absent,
      complete: true,
    };
  }

  readonly #removedAt = new Map<string, number>();

  #lastRevision(address: string): number {
    return this.records.get(address)?.revision ?? this.#removedAt.get(address) ?? 0;
  }

  #envelope(scope: LocalDataScope) {
    return { contractVersion: 1, scope, fingerprints: this.#fingerprints } as const;
  }
}

type Position = Pick<FeedEntry, 'revision' | 'key'> & { readonly collection: string };

function compareEntries(left: Position, right: Position): number {
  return (
    left.revision - right.revision ||
    compareCodeUnits(left.collection, right.collection) ||
    compareCodeUnits(left.key, right.key)
  );
}
