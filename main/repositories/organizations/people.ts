/*
 * Finds and names people for a picker, within what a purpose and its context allow. A search
 * checks its input, calls the procedure, verifies the order and size of the page, and packs the
 * position together with the search into an opaque cursor. The next call unpacks that cursor and
 * refuses it if the organization, purpose, context or text has changed. Resolving starts from
 * known ids and returns one unpaged set. Bad input ends in the same `invalid_argument` error,
 * whichever check found it.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import { fromBase64Url, toBase64Url } from '../shared/paging.ts';
import { invalidRow } from '../shared/row-values.ts';

/**
 * Must equal the page size that the procedure uses: a page with a successor is accepted only when
 * it holds exactly this many people.
 */
const PAGE_SIZE = 25;
/**
 * Bounds the ids that can be resolved at once, and the items in either reply. Search pages are
 * held to the smaller `PAGE_SIZE` afterwards.
 */
const MAX_PEOPLE = 200;
const MAX_SEARCH_LENGTH = 120;
const MAX_CURSOR_LENGTH = 4096;

export type PeoplePurpose = 'workflow_invite' | 'library_share' | 'member_assignment';

interface PeopleContext {
  readonly purpose: PeoplePurpose;
  /** The workflow or Library item that the picker serves; null when members are assigned. */
  readonly contextId: string | null;
}

export interface PeopleSearch extends PeopleContext {
  readonly search: string;
  readonly cursor: string | null;
}

export interface PeopleResolution extends PeopleContext {
  readonly userIds: readonly string[];
}

const policyVersion = z.int().nonnegative();

const PersonSchema = z.strictObject({
  userId: UuidSchema,
  displayName: z.string().min(1).max(120),
  email: z.string().min(1).max(320).nullable(),
});
export type Person = z.infer<typeof PersonSchema>;

const PeopleReplySchema = z.strictObject({
  items: z.array(PersonSchema).max(MAX_PEOPLE),
  nextUserId: UuidSchema.nullable(),
  policyVersion,
});

/**
 * What a cursor carries: the last user id seen, the policy version of that page, and the scope and
 * text that it belongs to.
 */
const PeopleCursorSchema = z.strictObject({
  after: UuidSchema,
  version: policyVersion,
  scope: z.string(),
  search: z.string(),
});

export interface PeoplePage {
  readonly items: readonly Person[];
  readonly policyVersion: number;
  readonly nextCursor: string | null;
}

/** Finds people whom the member may see. A cursor continues only the search that it was made for. */
export async function searchVisiblePeople(
  transport: CloudTransport,
  organizationId: string,
  query: PeopleSearch,
  signal?: AbortSignal,
): Promise<PeoplePage> {
  const { purpose, contextId } = checkContext(query);
  // Normalized before it is measured, sent and compared with the cursor, so `Ann ` and `ann` are
  // the same search and can share a cursor.
  const text = query.search.trim().toLowerCase();
  if (text.length > MAX_SEARCH_LENGTH) throw invalidSearch();
  // An array in JSON keeps the three parts apart, so different combinations cannot run together
  // into the same string.
  const scope = JSON.stringify([organizationId, purpose, contextId]);
  // `encodeURIComponent` throws on a lone surrogate, which a cut-off emoji can leave behind;
  // `toWellFormed` replaces it first. The result is plain ASCII and is used just for the cursor,
  // while the procedure gets `text`.
  const search = encodeURIComponent(text.toWellFormed());
  const cursor = readCursor(query.cursor);
  if (cursor && (cursor.scope !== scope || cursor.search !== search)) throw invalidSearch();
  const reply = await transport.rpc(
    'search_visible_organization_people',
    {
      target_organization_id: organizationId,
      picker_purpose: purpose,
      context_id: contextId,
      search_query: text,
      cursor_user_id: cursor?.after ?? null,
      expected_policy_version: cursor?.version ?? null,
    },
    signal,
  );
  const { items, nextUserId, policyVersion: version } = PeopleReplySchema.parse(reply);
  const ids = items.map(({ userId }) => userId);
  // Each id must be greater than the one before it, which also rules out duplicates. The first is
  // compared with the cursor's id, or with an empty string on the first page, so a page that
  // repeats the end of the previous one is refused.
  const ascending = ids.every((id, index) => id > (ids[index - 1] ?? cursor?.after ?? ''));
  // A successor is believed when the page is full and the cursor id is its last person. With 25
  // people ending in id X, `nextUserId` must be X or null; with 24 it must be null.
  const wholePage = ids.length === PAGE_SIZE && ids.at(-1) === nextUserId;
  if (!ascending || ids.length > PAGE_SIZE || (nextUserId !== null && !wholePage)) {
    invalidRow('The people page is malformed.');
  }
  // The version of this page goes into the cursor and returns as `expected_policy_version` with
  // the next request.
  const nextCursor = nextUserId === null ? null : toBase64Url({ after: nextUserId, version, scope, search });
  return { items, policyVersion: version, nextCursor };
}

/** Names the given people. Those whom the member may not see are left out. */
export async function resolveVisiblePeople(
  transport: CloudTransport,
  organizationId: string,
  query: PeopleResolution,
  signal?: AbortSignal,
): Promise<PeoplePage> {
  const { purpose, contextId } = checkContext(query);
  const asked = new Set(query.userIds);
  // The set is smaller than the list when an id occurs twice, so duplicates are refused and not
  // merged. An empty list passes.
  if (asked.size > MAX_PEOPLE || asked.size !== query.userIds.length || ![...asked].every(isUuid)) {
    throw invalidSearch();
  }
  const reply = await transport.rpc(
    'resolve_visible_organization_people',
    {
      target_organization_id: organizationId,
      picker_purpose: purpose,
      context_id: contextId,
      target_user_ids: [...asked],
    },
    signal,
  );
  const { items, nextUserId, policyVersion: version } = PeopleReplySchema.parse(reply);
  const found = new Set(items.map(({ userId }) => userId));
  // Fewer people than asked for is fine, but a repeated person, one who was not asked for, or a
  // next page is not.
  if (nextUserId !== null || found.size !== items.length || ![...found].every((id) => asked.has(id))) {
    invalidRow('The people resolution is malformed.');
  }
  return { items, nextCursor: null, policyVersion: version };
}

/**
 * Checks that the purpose and context belong together, and returns just these two fields.
 */
function checkContext({ purpose, contextId }: PeopleContext): PeopleContext {
  const fits = {
    workflow_invite: isUuid,
    library_share: isUuid,
    member_assignment: (id: string | null) => id === null,
  };
  // `Object.hasOwn` keeps a purpose such as `toString` from finding an inherited function when a
  // value outside the type arrives at run time.
  if (!Object.hasOwn(fits, purpose) || !fits[purpose](contextId)) throw invalidSearch();
  return { purpose, contextId };
}

function readCursor(cursor: string | null): z.infer<typeof PeopleCursorSchema> | null {
  if (cursor === null) return null;
  try {
    // The length is tested before decoding, so an oversized cursor is never parsed; it falls
    // through to the throw at the end.
    if (cursor.length <= MAX_CURSOR_LENGTH) return PeopleCursorSchema.parse(fromBase64Url(cursor));
  } catch (cause) {
    throw invalidSearch(cause);
  }
  throw invalidSearch();
}

function invalidSearch(cause?: unknown): CloudSupabaseError {
  return new CloudSupabaseError('invalid_argument', 'The people search is invalid.', { cause });
}
