/*
 * Checks what is asked of the change feed and turns its untyped replies into typed heads,
 * bootstrap pages and feed pages. The assert functions for input run before a call; the parse
 * functions take the reply together with that input, because many rules relate the two: same
 * scope, no more rows than the limit, rows beyond the cursor. Parsing goes from the exact member
 * list to single values and then to the rules between them. Nothing is kept between calls, so
 * continuity across pages rests on the cursor and until revision the caller hands back.
 */
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import { isNamespace, isOpaqueId, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { nullable } from '../../contracts/values/field-kit.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import {
  CACHE_FEED_V6_COLLECTIONS,
  CACHE_FEED_V6_LIBRARY_COLLECTIONS,
  isCacheCollection,
} from './collections.ts';
import {
  asExactObject,
  assertInput,
  assertPageLimit,
  assertReply,
  assertScope,
  isStrictlyAscending,
  MAXIMUM_RECHECK_AFTER_MS,
  MAXIMUM_REVISION,
  readBoolean,
  readEnvelope,
  readList,
  readNamespace,
  readOpaqueId,
  readRecords,
  readRevision,
  readString,
  type CacheRecord,
} from './contract.ts';

/** Digests of what the member may see; a difference means rebuilding what it covers. */
export interface FeedFingerprints {
  /**
   * A change here alone limits the rebuild to the library collections.
   */
  readonly library: string;
  /**
   * A change here rebuilds every v6 collection, whatever the library digest says.
   */
  readonly organization: string;
}

/** How far a device has followed the feed. */
export interface KnownFeedPosition {
  /**
   * Compared with both ends of the feed: below the horizon means a rebuild, below the head means
   * there are changes to read.
   */
  readonly revision: number;
  readonly fingerprints: FeedFingerprints;
}

interface FeedReply {
  readonly contractVersion: 1;
  readonly scope: LocalDataScope;
  readonly fingerprints: FeedFingerprints;
}

export interface FeedHead extends FeedReply {
  readonly headRevision: number;
  /** The oldest revision from which the feed can still be read. */
  readonly horizonRevision: number;
  /**
   * Either null or a whole number from 0 up to MAXIMUM_RECHECK_AFTER_MS.
   */
  readonly recheckAfterMs: number | null;
  /**
   * Empty unless the status is 'resync', in which case it is one of two fixed lists in their fixed
   * order.
   */
  readonly resyncCollections: readonly CacheCollection[];
  readonly status: 'changed' | 'current' | 'resync';
}

export interface FeedBootstrapInput {
  readonly scope: LocalDataScope;
  readonly collection: CacheCollection;
  readonly afterId: string | null;
  readonly limit: number;
}

export interface FeedBootstrapPage extends FeedReply {
  readonly collection: CacheCollection;
  readonly done: boolean;
  /**
   * Null only on an empty last page. It can lie past the last record here, because a row that
   * could not be read still moves the cursor on.
   */
  readonly nextAfterId: string | null;
  readonly records: readonly CacheRecord[];
}

/**
 * A place in the feed, ordered by revision, then collection, then key. The collection is a plain
 * string because a cursor may name one that this client does not know.
 */
export interface FeedPosition {
  readonly collection: string;
  readonly key: string;
  readonly revision: number;
}

export interface FeedPageInput {
  readonly scope: LocalDataScope;
  /**
   * Lower end of the run. It stays at or below afterRevision, which stays at or below
   * untilRevision once that is set.
   */
  readonly sinceRevision: number;
  readonly afterRevision: number;
  /** Null on the first page of a run; the backend fixes it there for the pages that follow. */
  readonly untilRevision: number | null;
  /**
   * The exact place within afterRevision where the last page stopped. Null means that
   * afterRevision has been read completely.
   */
  readonly after: { readonly collection: string; readonly key: string } | null;
  readonly limit: number;
}

/**
 * Narrows the collection to the known ones: an entry has to be applied, whereas a cursor is only
 * sent back.
 */
interface FeedEntryPosition extends FeedPosition {
  readonly collection: CacheCollection;
}
export interface FeedRecordEntry extends FeedEntryPosition {
  readonly kind: 'record';
  readonly record: CacheRecord;
}
export interface FeedRemovalEntry extends FeedEntryPosition {
  readonly kind: 'removal';
}
export type FeedEntry = FeedRecordEntry | FeedRemovalEntry;

export interface FeedPage extends FeedReply {
  readonly done: boolean;
  readonly entries: readonly FeedEntry[];
  readonly nextCursor: FeedPosition | null;
  /** The run cannot be served: the device must rebuild. */
  readonly resync: boolean;
  readonly untilRevision: number;
}

/**
 * Total order of the feed; each comparison counts only when the one before it gives 0. Revision 7
 * comes before revision 8 whatever the collections are, and two places at revision 7 are told
 * apart by collection and then by key. Subtraction is exact here because revisions are bounded
 * whole numbers.
 */
function comparePositions(left: FeedPosition, right: FeedPosition): number {
  return (
    left.revision - right.revision ||
    compareCodeUnits(left.collection, right.collection) ||
    compareCodeUnits(left.key, right.key)
  );
}

/**
 * Reads a digest, used for entry keys and fingerprints alike. Only the lowercase form passes,
 * since digests are later compared as plain strings and a difference in case would look like a
 * change.
 */
function readKey(value: unknown, label: string): string {
  const text = readString(value, label);
  assertReply(isSha256Hex(text), `${label} must be a lowercase SHA-256.`);
  return text;
}

function readFingerprints(value: unknown, label: string): FeedFingerprints {
  const fields = asExactObject(value, label, ['library', 'organization']);
  return {
    library: readKey(fields.library, `${label} library`),
    organization: readKey(fields.organization, `${label} organization`),
  };
}

function readFeedCollection(value: unknown, label: string): CacheCollection {
  const name = readNamespace(value, label);
  assertReply(isCacheCollection(name), `${label} is not a protocol v6 collection.`);
  return name;
}

// The head

export function assertKnownPosition(known: KnownFeedPosition): void {
  assertRevision(known.revision, 'Cache feed known revision');
  assertInput(
    isSha256Hex(known.fingerprints.organization) && isSha256Hex(known.fingerprints.library),
    'Cache feed known fingerprints must be lowercase SHA-256 values.',
  );
}

function assertRevision(value: number, label: string): void {
  assertInput(
    isWholeNumberWithin(value, 0, MAXIMUM_REVISION),
    `${label} must be a bounded nonnegative integer.`,
  );
}

/**
 * Reads each member by itself first, then reckons the status anew from the revisions and
 * fingerprints and refuses a reply that disagrees. The known position must therefore be the one
 * that was sent, or a correct reply is rejected.
 */
export function parseHead(reply: unknown, scope: LocalDataScope, known: KnownFeedPosition | null): FeedHead {
  const label = 'Cache feed head';
  const fields = asExactObject(reply, label, [
    'contractVersion',
    'fingerprints',
    'headRevision',
    'horizonRevision',
    'recheckAfterMs',
    'resyncCollections',
    'scope',
    'status',
  ]);
  const envelope = readEnvelope(fields, scope, label);
  const headRevision = readRevision(fields.headRevision, 'Cache feed headRevision', 0);
  const horizonRevision = readRevision(fields.horizonRevision, 'Cache feed horizonRevision', 0);
  // The readable range runs from horizon to head, so a horizon of 50 with a head of 40 would
  // describe no range at all.
  assertReply(horizonRevision <= headRevision, 'Cache feed horizon is ahead of its head.');
  const fingerprints = readFingerprints(fields.fingerprints, 'Cache feed head fingerprints');
  const status = readString(fields.status, 'Cache feed head status');
  assertReply(
    status === 'changed' || status === 'current' || status === 'resync',
    'Cache feed head status is unknown to this client.',
  );
  const resyncCollections = readList(
    fields.resyncCollections,
    'Cache feed resyncCollections must be an array.',
  ).map((collection) => readFeedCollection(collection, 'Cache feed resync collection'));
  const { recheckAfterMs } = fields;
  assertReply(
    recheckAfterMs === null || isWholeNumberWithin(recheckAfterMs, 0, MAXIMUM_RECHECK_AFTER_MS),
    'Cache feed recheckAfterMs must be a bounded non-negative integer.',
  );
  const expected = classifyHead(known, { headRevision, horizonRevision, fingerprints });
  // Joining compares names and order at once: the same collections in another order are refused
  // too.
  assertReply(
    status === expected.status && resyncCollections.join() === expected.resyncCollections.join(),
    'Cache feed head status is inconsistent with its request.',
  );
  return {
    ...envelope,
    fingerprints,
    headRevision,
    horizonRevision,
    recheckAfterMs,
    resyncCollections,
    status,
  };
}

/** What the head means for a device. The backend reckons the same, and a difference would lose changes. */
function classifyHead(
  known: KnownFeedPosition | null,
  head: Pick<FeedHead, 'headRevision' | 'horizonRevision' | 'fingerprints'>,
): Pick<FeedHead, 'status' | 'resyncCollections'> {
  // The order of the cases matters, because the wider rebuild must win when both digests differ.
  // The horizon itself is still readable: with a horizon of 40, a device at 40 passes this test
  // and one at 39 must rebuild everything.
  if (
    known === null ||
    known.revision < head.horizonRevision ||
    known.fingerprints.organization !== head.fingerprints.organization
  ) {
    return { status: 'resync', resyncCollections: CACHE_FEED_V6_COLLECTIONS };
  }
  if (known.fingerprints.library !== head.fingerprints.library) {
    return { status: 'resync', resyncCollections: CACHE_FEED_V6_LIBRARY_COLLECTIONS };
  }
  // Reached only when both digests match. A device at 40 gets 'changed' for a head of 42 and
  // 'current' for a head of 40.
  return { status: head.headRevision > known.revision ? 'changed' : 'current', resyncCollections: [] };
}

// Bootstrap pages

export function assertBootstrapInput({ scope, collection, afterId, limit }: FeedBootstrapInput): void {
  assertScope(scope);
  assertInput(isCacheCollection(collection), 'Cache feed collection is not a protocol v6 collection.');
  assertInput(afterId === null || isOpaqueId(afterId), 'Cache feed bootstrap cursor is invalid.');
  assertPageLimit(limit);
}

/**
 * Accepts a page only if it answers this very request: same scope and collection, no more rows
 * than asked for, and ids that go on from the cursor.
 */
export function parseBootstrapPage(reply: unknown, input: FeedBootstrapInput): FeedBootstrapPage {
  const label = 'Cache feed bootstrap page';
  const fields = asExactObject(reply, label, [
    'collection',
    'contractVersion',
    'done',
    'fingerprints',
    'nextAfterId',
    'records',
    'scope',
  ]);
  const envelope = readEnvelope(fields, input.scope, label);
  assertReply(
    readNamespace(fields.collection, 'Cache feed bootstrap collection') === input.collection,
    `${label} returned a different collection.`,
  );
  const fingerprints = readFingerprints(fields.fingerprints, 'Cache feed bootstrap fingerprints');
  const bound = `${label} exceeds its requested record bound.`;
  const values = readList(fields.records, bound);
  // Counts the raw values before any is read, so that an oversized page is refused without parsing
  // its records.
  assertReply(values.length <= input.limit, bound);
  const records = readRecords(input.collection, values, input.scope);
  // May hold fewer ids than there were values, since readRecords can leave out a record it cannot
  // read.
  const ids = records.map((record) => record.id);
  assertReply(
    isStrictlyAscending(ids, compareCodeUnits, input.afterId),
    'Cache feed bootstrap records are not in strict id order.',
  );
  const nextAfterId = nullable(readOpaqueId)(fields.nextAfterId, 'Cache feed bootstrap nextAfterId');
  const done = readBoolean(fields.done, 'Cache feed bootstrap done');
  // Guards the paging loop against a cursor that stands still or skips back. After 'b', a page
  // with 'c', 'd' and an unreadable 'e' may return 'e', but neither 'c', which would repeat 'd',
  // nor 'b'. The null case tests the raw values and not the records, so a page whose rows were all
  // unreadable still has to say where to go on.
  assertReply(
    nextAfterId === null
      ? done && values.length === 0
      : nextAfterId >= (ids.at(-1) ?? '') && nextAfterId > (input.afterId ?? ''),
    `${label} returned an inconsistent next id.`,
  );
  return { ...envelope, fingerprints, collection: input.collection, done, nextAfterId, records };
}

// Feed pages

export function assertFeedInput(input: FeedPageInput): void {
  const { scope, sinceRevision, afterRevision, untilRevision, after, limit } = input;
  assertScope(scope);
  assertRevision(sinceRevision, 'Cache feed sinceRevision');
  assertRevision(afterRevision, 'Cache feed afterRevision');
  assertInput(afterRevision >= sinceRevision, 'Cache feed cursor precedes its run.');
  if (untilRevision !== null) {
    assertRevision(untilRevision, 'Cache feed untilRevision');
    assertInput(untilRevision >= afterRevision, 'Cache feed cursor is past its until revision.');
  }
  if (after !== null) {
    // Any well-formed namespace will do, matching what readPosition accepts, so a returned
    // nextCursor can be sent back even if its collection is unknown here.
    assertInput(isNamespace(after.collection), 'Cache feed cursor is invalid.');
    assertInput(isSha256Hex(after.key), 'Cache feed cursor key is invalid.');
  }
  assertPageLimit(limit);
}

/**
 * Checks a page against the run it belongs to. The until revision comes first because the bounds
 * of the entries and of the next cursor both depend on it.
 */
export function parseFeedPage(reply: unknown, input: FeedPageInput): FeedPage {
  const label = 'Cache feed page';
  const fields = asExactObject(reply, label, [
    'contractVersion',
    'done',
    'entries',
    'fingerprints',
    'nextCursor',
    'resync',
    'scope',
    'untilRevision',
  ]);
  const envelope = readEnvelope(fields, input.scope, label);
  const untilRevision = readRevision(fields.untilRevision, 'Cache feed untilRevision', 0);
  // On the first page the reply's own value is taken, for example 90. Later pages send 90 and must
  // get 90 back; a reply of 95 would move the end of the run while it is being read.
  assertReply(
    (input.untilRevision ?? untilRevision) === untilRevision && untilRevision >= input.afterRevision,
    `${label} returned a different until revision.`,
  );
  const fingerprints = readFingerprints(fields.fingerprints, 'Cache feed page fingerprints');
  const bound = `${label} exceeds its requested entry bound.`;
  const values = readList(fields.entries, bound);
  assertReply(values.length <= input.limit, bound);
  const entries = values.map((value) => parseEntry(value, input.scope));
  assertRunOrder(entries, input, untilRevision);
  const done = readBoolean(fields.done, 'Cache feed done');
  const resync = readBoolean(fields.resync, 'Cache feed resync');
  // A resync page carries no changes, so none can be applied by a device that is about to rebuild.
  assertReply(!resync || (done && entries.length === 0), 'A cache feed resync page must be empty and done.');
  const nextCursor = nullable(readPosition)(fields.nextCursor, 'Cache feed nextCursor');
  const start = startOf(input);
  // A next cursor must lie within the run, not before the last entry, and strictly beyond the
  // start, so that each further request makes progress. It may go past the last entry, and a page
  // without entries may still move it. Leaving it out is accepted only on an empty page that is
  // done.
  assertReply(
    nextCursor === null
      ? done && entries.length === 0
      : nextCursor.revision <= untilRevision &&
          comparePositions(nextCursor, entries.at(-1) ?? start) >= 0 &&
          comparePositions(nextCursor, start) > 0,
    `${label} returned an inconsistent next cursor.`,
  );
  return { ...envelope, fingerprints, done, entries, nextCursor, resync, untilRevision };
}

/**
 * The place a request resumes from. Entries and the next cursor are both measured against it.
 */
function startOf({ after, afterRevision }: FeedPageInput): FeedPosition {
  return { collection: after?.collection ?? '', key: after?.key ?? '', revision: afterRevision };
}

function assertRunOrder(entries: readonly FeedEntry[], input: FeedPageInput, until: number): void {
  // Without a cursor, afterRevision is finished and entries must lie above it. With one, the rest
  // of that revision may follow, so the bound drops to sinceRevision and the order check takes
  // over. For since 10 and after 15, an entry at 15 is refused without a cursor and accepted if it
  // sorts behind the cursor.
  const above = input.after === null ? input.afterRevision : input.sinceRevision;
  assertReply(
    entries.every(({ revision }) => revision > above && revision <= until) &&
      isStrictlyAscending<FeedPosition>(entries, comparePositions, startOf(input)),
    'Cache feed entries are not in strict order within the run.',
  );
  // Strict order alone would let one record appear twice, say at revisions 11 and 14. The set is
  // keyed without the revision and catches that, so a page holds one outcome for each record.
  const records = new Set(entries.map(({ collection, key }) => `${collection}/${key}`));
  assertReply(records.size === entries.length, 'Cache feed page repeats a record key.');
}

/**
 * Reads a cursor. Its collection may be any namespace, unlike that of an entry, which has to be a
 * known collection.
 */
function readPosition(value: unknown, label: string): FeedPosition {
  const fields = asExactObject(value, label, ['collection', 'key', 'revision']);
  return {
    collection: readNamespace(fields.collection, `${label} collection`),
    key: readKey(fields.key, `${label} key`),
    revision: readRevision(fields.revision, `${label} revision`),
  };
}

function parseEntry(value: unknown, scope: LocalDataScope): FeedEntry {
  // The kind is looked at before the member list is checked, because the list depends on it. A
  // value that is no plain record yields undefined and fails the removal check below.
  const kind = isPlainRecord(value) ? value['kind'] : undefined;
  if (kind === 'record') {
    const keys = ['collection', 'key', 'kind', 'record', 'revision'] as const;
    const fields = asExactObject(value, 'Cache feed record entry', keys);
    const collection = readFeedCollection(fields.collection, 'Cache feed entry collection');
    const key = readKey(fields.key, 'Cache feed entry key');
    const revision = readRevision(fields.revision, 'Cache feed entry revision');
    // A record that cannot be read comes back as nothing, and the entry then becomes a removal
    // with the same collection, key and revision. It keeps its place, so the order, the repeat
    // check and the cursor still count it.
    const [record] = readRecords(collection, [fields.record], scope);
    return record
      ? { kind, collection, key, record, revision }
      : { kind: 'removal', collection, key, revision };
  }
  assertReply(kind === 'removal', 'Cache feed entry kind is unknown to this client.');
  const fields = asExactObject(value, 'Cache feed removal entry', ['collection', 'key', 'kind', 'revision']);
  return {
    kind,
    collection: readFeedCollection(fields.collection, 'Cache feed entry collection'),
    key: readKey(fields.key, 'Cache feed entry key'),
    revision: readRevision(fields.revision, 'Cache feed entry revision'),
  };
}
