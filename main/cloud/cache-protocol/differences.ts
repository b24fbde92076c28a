/*
 * Checks a request for one page of the differences between two snapshots of a collection, and
 * turns the untyped reply into a `DiffPage` or refuses it. A page has two sections, changed
 * records and removed identifiers, each with its own cursor and done flag, so one can end while
 * the other goes on. The reply is read against the input that asked for it, which supplies the
 * scope, the bounds and the positions both sections must continue from. No state is kept between
 * calls: the caller carries the cursors forward.
 */
import type { CacheCollection } from '../../contracts/cloud/collections.ts';
import { nullable } from '../../contracts/values/field-kit.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { assertOpaqueId, type CacheCursor, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { isCacheCollection } from './collections.ts';
import {
  asExactObject,
  assertInput,
  assertPageLimit,
  assertReply,
  assertScope,
  isStrictlyAscending,
  MAXIMUM_REVISION,
  readBoolean,
  readEnvelope,
  readList,
  readOpaqueId,
  readRecords,
  readVersion,
  unreadableVersions,
  readUuid,
  type CacheRecord,
} from './contract.ts';
import { assertCursor, assertNextCursor, assertPosition, assertRecordOrder, readCursor } from './cursors.ts';
import { assertSamePart } from './snapshots.ts';

/** Changed records and removed identifiers page on independently; a section that is done can be skipped. */
export interface DiffPageInput {
  readonly scope: LocalDataScope;
  readonly snapshotToken: string;
  readonly baseSnapshotToken: string;
  readonly collection: CacheCollection;
  readonly targetRemoteRevision: number;
  readonly after: CacheCursor | null;
  /**
   * An identifier alone, since removals are ordered by identifier and carry no time of change.
   */
  readonly removedAfter: string | null;
  readonly limit: number;
  readonly skipRecords?: boolean;
  readonly skipRemovals?: boolean;
}

export interface DiffPage {
  readonly contractVersion: 1;
  readonly scope: LocalDataScope;
  readonly snapshotToken: string;
  readonly baseSnapshotToken: string;
  readonly collection: CacheCollection;
  readonly targetRemoteRevision: number;
  readonly records: readonly CacheRecord[];
  /**
   * Null only when the page has no records, so a final page with records still has a cursor. The
   * end is told by `recordsDone`.
   */
  readonly nextCursor: CacheCursor | null;
  readonly recordsDone: boolean;
  readonly removedIds: readonly string[];
  readonly nextRemovedAfter: string | null;
  readonly removalsDone: boolean;
  /** Changed records that cannot be read, whose older forms must go. */
  readonly unreadableIds: readonly string[];
}

/**
 * Each failed check here leaves as `invalid_argument`. Null cursors are valid and mean the start
 * of a section.
 */
export function validateDiffInput(input: DiffPageInput): void {
  const { after, removedAfter } = input;
  assertScope(input.scope);
  assertInput(isUuid(input.snapshotToken), 'Cache snapshotToken must be a UUID.');
  assertInput(isUuid(input.baseSnapshotToken), 'Cache baseSnapshotToken must be a UUID.');
  assertInput(isCacheCollection(input.collection), 'Cache diff collection is not a protocol v5 collection.');
  assertPosition('Cache diff cursor is invalid.', () => {
    if (after !== null) assertCursor(after);
    if (removedAfter !== null) assertOpaqueId(removedAfter, 'removedAfter');
  });
  assertInput(
    isWholeNumberWithin(input.targetRemoteRevision, 1, MAXIMUM_REVISION),
    'Cache diff target revision is invalid.',
  );
  assertPageLimit(input.limit);
}

/**
 * Throws the bare contract error on a bad reply; `verifyReply` is what turns such an error into a
 * retryable one.
 */
export function parseDiffPage(reply: unknown, input: DiffPageInput): DiffPage {
  const label = 'Cache diff page';
  const fields = asExactObject(reply, label, [
    'baseSnapshotToken',
    'collection',
    'contractVersion',
    'nextCursor',
    'nextRemovedAfter',
    'records',
    'recordsDone',
    'removalsDone',
    'removedIds',
    'scope',
    'snapshotToken',
    'targetRemoteRevision',
  ]);
  const { snapshotToken, baseSnapshotToken, collection, targetRemoteRevision } = input;
  const envelope = readEnvelope(fields, input.scope, label);
  assertSamePart(fields, input, label, 'Cache diff');
  assertReply(
    readUuid(fields.baseSnapshotToken, 'Cache diff baseSnapshotToken') === baseSnapshotToken,
    `${label} returned a different base snapshot.`,
  );
  // Both lengths are checked before any entry is read, so an oversized list is refused without
  // parsing its payloads.
  const records = boundedList(fields.records, input.limit, `${label} exceeds its requested record bound.`);
  const removals = boundedList(
    fields.removedIds,
    input.limit,
    `${label} exceeds its requested removal bound.`,
  );
  const { nextCursor, nextRemovedAfter, recordsDone, removalsDone } = fields;
  // Works on the raw values, before either section is parsed.
  const isClosed = (section: readonly unknown[], next: unknown, done: unknown) =>
    section.length === 0 && next === null && done === true;
  assertReply(
    (input.skipRecords !== true || isClosed(records, nextCursor, recordsDone)) &&
      (input.skipRemovals !== true || isClosed(removals, nextRemovedAfter, removalsDone)),
    `${label} reopened a skipped section.`,
  );
  return {
    ...envelope,
    snapshotToken,
    baseSnapshotToken,
    collection,
    targetRemoteRevision,
    ...readChanged(records, nextCursor, recordsDone, input),
    ...readRemoved(removals, nextRemovedAfter, removalsDone, input),
  };
}

function readChanged(
  values: readonly unknown[],
  next: unknown,
  done: unknown,
  { scope, collection, after, limit }: DiffPageInput,
): Pick<DiffPage, 'records' | 'nextCursor' | 'recordsDone' | 'unreadableIds'> {
  const records = readRecords(collection, values, scope);
  // Taken from all values, including those `readRecords` left out. Of three values with an
  // unreadable payload in the middle, two become records, three give versions, and one id lands in
  // `unreadableIds`. A value without a valid id, revision or time refuses the whole page.
  const versions = values.map(readVersion);
  assertRecordOrder(versions, after);
  const nextCursor = nullable(readCursor)(next, 'Cache diff nextCursor');
  assertNextCursor(versions, nextCursor, 'Cache diff page');
  const recordsDone = readBoolean(done, 'Cache diff recordsDone');
  // Counts values, not records: with a limit of 20 and one unreadable payload, the page is still
  // full although only 19 records come out.
  assertReply(
    recordsDone || values.length === limit,
    'A non-terminal cache diff record page must fill its requested page.',
  );
  const unreadableIds = unreadableVersions(versions, records).map(({ id }) => id);
  return { records, nextCursor, recordsDone, unreadableIds };
}

/**
 * Unlike changed records, one malformed identifier here refuses the page.
 */
function readRemoved(
  values: readonly unknown[],
  next: unknown,
  done: unknown,
  { removedAfter, limit }: DiffPageInput,
): Pick<DiffPage, 'removedIds' | 'nextRemovedAfter' | 'removalsDone'> {
  const removedIds = values.map((value) => readOpaqueId(value, 'Cache diff removed id'));
  // Strict order also rules out repeats: after 'b', a page starting with 'b' is refused.
  assertReply(
    isStrictlyAscending(removedIds, compareCodeUnits, removedAfter),
    'Cache diff removed ids are not in strict identifier order.',
  );
  const nextRemovedAfter = nullable(readOpaqueId)(next, 'Cache diff nextRemovedAfter');
  assertReply(
    nextRemovedAfter === (removedIds.at(-1) ?? null),
    'Cache diff page returned an inconsistent removal cursor.',
  );
  const removalsDone = readBoolean(done, 'Cache diff removalsDone');
  // With a limit of at least 1, an unfinished section always has a last id to go on from. An empty
  // unfinished page would give a null cursor, which means the start again.
  assertReply(
    removalsDone || removedIds.length === limit,
    'A non-terminal cache diff removal page must fill its requested page.',
  );
  return { removedIds, nextRemovedAfter, removalsDone };
}

/**
 * A list of exactly `limit` entries passes; a value that is no list fails with the same message as
 * one too long.
 */
function boundedList(value: unknown, limit: number, message: string): readonly unknown[] {
  const list = readList(value, message);
  assertReply(list.length <= limit, message);
  return list;
}
