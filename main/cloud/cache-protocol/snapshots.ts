/*
 * Reads a snapshot of the organization's data from the backend in two parts: a manifest, which
 * names the token and the revision of each wanted collection, and then pages of one collection at
 * that revision. A page request carries the token and target revision, and the page must repeat
 * both. Input is checked before anything is sent and replies before anything is returned, so
 * callers get either a whole checked value or an error. Nothing is kept between calls; the caller
 * passes the cursor on from page to page.
 */
import {
  assertNamespace,
  isCacheScopeMarker,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { nullable } from '../../contracts/values/field-kit.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import type { CloudTransport } from '../transport.ts';
import {
  asExactObject,
  assertInput,
  assertPageLimit,
  assertReply,
  assertScope,
  MAXIMUM_REVISION,
  readEnvelope,
  readList,
  readNamespace,
  readRecords,
  readRevision,
  readUuid,
  readVersion,
  unreadableVersions,
  verifyReply,
  type CacheRecord,
} from './contract.ts';
import { assertCursor, assertNextCursor, assertPosition, assertRecordOrder, readCursor } from './cursors.ts';

/**
 * Compared with all names in the reply, the scope marker and ignored collections included.
 */
const MAXIMUM_COLLECTIONS = 64;

/** A consistent state of the organization's data, held still by the backend under a token. */
export interface RevisionManifest {
  readonly contractVersion: 1;
  readonly scope: LocalDataScope;
  readonly snapshotToken: string;
  /** With one scope marker among the collections. */
  readonly collectionRevisions: Readonly<Record<string, number>>;
}

export interface SnapshotPageInput {
  readonly scope: LocalDataScope;
  readonly snapshotToken: string;
  readonly collection: string;
  /** What the device holds already, 0 for nothing. */
  readonly baseRemoteRevision: number;
  /**
   * May equal the base revision but not lie below it.
   */
  readonly targetRemoteRevision: number;
  /**
   * Null asks for the first page; otherwise the place after which this page starts.
   */
  readonly after: CacheCursor | null;
  readonly limit: number;
}

interface SnapshotTombstone {
  readonly organizationId: string;
  readonly id: string;
  readonly revision: number;
  readonly deletedAt: string;
}

export interface SnapshotPage {
  readonly contractVersion: 1;
  readonly scope: LocalDataScope;
  readonly snapshotToken: string;
  readonly collection: string;
  readonly targetRemoteRevision: number;
  readonly records: readonly CacheRecord[];
  /** Records that cannot be read, whose older forms must go. Other removals show as a new scope marker. */
  readonly tombstones: readonly SnapshotTombstone[];
  readonly nextCursor: CacheCursor | null;
  readonly done: boolean;
}

/**
 * `others` settles what happens to a collection that is neither required nor the scope marker:
 * 'reject' fails the whole manifest, 'ignore' drops that entry.
 */
export function parseManifest(
  reply: unknown,
  requested: LocalDataScope,
  required: readonly string[],
  others: 'reject' | 'ignore',
): RevisionManifest {
  const label = 'Cache revision manifest';
  const fields = asExactObject(reply, label, [
    'collectionRevisions',
    'contractVersion',
    'scope',
    'snapshotToken',
  ]);
  return {
    ...readEnvelope(fields, requested, label),
    collectionRevisions: parseCollectionRevisions(fields.collectionRevisions, required, others),
    snapshotToken: readUuid(fields.snapshotToken, 'Cache snapshotToken'),
  };
}

/** Returns the required collections and the scope marker. Others are refused, or checked and left out. */
function parseCollectionRevisions(
  value: unknown,
  required: readonly string[],
  others: 'reject' | 'ignore',
): Readonly<Record<string, number>> {
  assertReply(isPlainRecord(value), 'Collection revisions must be a JSON object.');
  const names = Object.keys(value);
  assertReply(names.length <= MAXIMUM_COLLECTIONS, 'Collection revisions exceed the collection bound.');
  // Object.hasOwn keeps inherited names out: a required collection called 'toString' would not
  // count as present merely because objects inherit that name.
  assertReply(
    required.every((name) => Object.hasOwn(value, name)),
    'Collection revisions are missing a required collection.',
  );
  const isWanted = (name: string) => required.includes(name) || isCacheScopeMarker(name);
  // Exactly one marker must be there in both modes. With 'a' required, the names 'a', 'b' and one
  // marker fail under 'reject' and pass under 'ignore'.
  assertReply(
    names.filter(isCacheScopeMarker).length === 1 && (others === 'ignore' || names.every(isWanted)),
    'Collection revisions contain an unexpected collection.',
  );
  // Runs over the unwanted names too, before they are filtered out, so a malformed revision of an
  // ignored collection still fails the manifest.
  const revisions = names.map((name) => {
    readNamespace(name, 'Collection revision name');
    const revision = readRevision(value[name], `Collection revision ${name}`);
    assertReply(revision === 1 || !isCacheScopeMarker(name), 'The cache scope marker revision must be one.');
    return [name, revision] as const;
  });
  return Object.fromEntries(revisions.filter(([name]) => isWanted(name)));
}

/** One page of a snapshot. The versions that read snapshots share this call. */
export async function readSnapshotPage(
  transport: CloudTransport,
  input: SnapshotPageInput,
  signal?: AbortSignal,
): Promise<SnapshotPage> {
  // Must come before the call: the reply is later judged against this same input, which only means
  // something if the input itself is well formed.
  validateReadInput(input);
  // With a null cursor both `after` fields are undefined, which is how the first page is asked
  // for.
  const sent = {
    after_id: input.after?.id,
    after_updated_at: input.after?.updatedAt,
    base_remote_revision: input.baseRemoteRevision,
    page_limit: input.limit,
    target_collection: input.collection,
    target_organization_id: input.scope.organizationId,
    target_remote_revision: input.targetRemoteRevision,
    target_snapshot_token: input.snapshotToken,
  };
  const reply = await transport.rpc('read_cache_refresh_page', sent, signal);
  // Only the parse runs inside verifyReply. The call itself is awaited outside, so a transport
  // failure keeps its own error and is not reported as a malformed page.
  return verifyReply('Cache refresh service returned a malformed page.', () => parsePage(reply, input));
}

/** A page must be of the collection, the snapshot and the revision that were asked for. */
export function assertSamePart(
  fields: Readonly<Record<'snapshotToken' | 'collection' | 'targetRemoteRevision', unknown>>,
  asked: Pick<SnapshotPageInput, 'snapshotToken' | 'collection' | 'targetRemoteRevision'>,
  label: string,
  field: string,
): void {
  assertReply(
    readUuid(fields.snapshotToken, `${field} snapshotToken`) === asked.snapshotToken,
    `${label} returned a different snapshot.`,
  );
  assertReply(
    readNamespace(fields.collection, `${field} collection`) === asked.collection,
    `${label} returned a different collection.`,
  );
  assertReply(
    readRevision(fields.targetRemoteRevision, `${field} targetRemoteRevision`) === asked.targetRemoteRevision,
    `${label} returned a different target revision.`,
  );
}

function parsePage(reply: unknown, input: SnapshotPageInput): SnapshotPage {
  const label = 'Cache refresh page';
  const fields = asExactObject(reply, label, [
    'collection',
    'contractVersion',
    'done',
    'nextCursor',
    'records',
    'scope',
    'snapshotToken',
    'targetRemoteRevision',
    'tombstones',
  ]);
  // These come from the request, not the reply; assertSamePart below proves the reply's values
  // equal before they are returned.
  const { snapshotToken, collection, targetRemoteRevision, limit } = input;
  const envelope = readEnvelope(fields, input.scope, label);
  assertSamePart(fields, input, label, 'Cache page');
  const tooLong = `${label} exceeds its requested record bound.`;
  const values = readList(fields.records, tooLong);
  assertReply(values.length <= limit, tooLong);
  const { done, tombstones } = fields;
  // The backend's own list must be present and empty. The tombstones in the result are made
  // further down, from records that could not be read.
  assertReply(
    Array.isArray(tombstones) && tombstones.length === 0,
    'This cache refresh contract does not emit tombstones.',
  );
  assertReply(typeof done === 'boolean', `${label} done must be a boolean.`);
  const records = readRecords(collection, values, input.scope);
  // One version per raw value, readable or not, so order and cursor are checked over the full page
  // and an unreadable record cannot hide a gap.
  const versions = values.map(readVersion);
  assertRecordOrder(versions, input.after);
  const nextCursor = nullable(readCursor)(fields.nextCursor, 'Cache page nextCursor');
  assertNextCursor(versions, nextCursor, label);
  // Only the last page may be short. With a limit of 100, a page of 40 with done false is refused;
  // a page of 100 passes here with either value of done.
  assertReply(
    done || values.length === limit,
    'A non-terminal cache refresh page must fill its requested page.',
  );
  // Each version without a readable record becomes a tombstone: its updatedAt is renamed to
  // deletedAt, the other version fields stay, and the organization is taken from the request.
  return {
    ...envelope,
    snapshotToken,
    collection,
    targetRemoteRevision,
    records,
    tombstones: unreadableVersions(versions, records).map(({ updatedAt: deletedAt, ...version }) => ({
      ...version,
      organizationId: input.scope.organizationId,
      deletedAt,
    })),
    nextCursor,
    done,
  };
}

function validateReadInput(input: SnapshotPageInput): void {
  const { after, baseRemoteRevision: base, targetRemoteRevision: target } = input;
  assertScope(input.scope);
  assertInput(isUuid(input.snapshotToken), 'Cache snapshotToken must be a UUID.');
  // The collection is checked in any case, the cursor only when there is one.
  assertPosition('Cache page cursor or collection is invalid.', () => {
    assertNamespace(input.collection, 'collection');
    if (after !== null) assertCursor(after);
  });
  // The base serves as lower bound for the target, so it is checked first. Base 5 with target 5
  // passes, base 5 with target 4 does not.
  assertInput(
    isWholeNumberWithin(base, 0, MAXIMUM_REVISION) && isWholeNumberWithin(target, base, MAXIMUM_REVISION),
    'Cache revision range is invalid.',
  );
  assertPageLimit(input.limit);
}
