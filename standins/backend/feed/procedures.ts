/*
 * Answers a desktop's questions about one organization's change log: whether its copy is still
 * good, a first load of one collection, the changes after a position, and the records around given
 * tasks and workflows. A copy is filled from bootstrap pages and then follows the log by sequence,
 * while the head check reports when part or all of it must be loaded again. Replies carry a scope
 * from scopeOf, which asserts membership, and records are filtered by the seen conditions for the
 * caller. Nothing here writes to the store.
 */
import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../../../main/contracts/values/text-forms.ts';
import { compareCodeUnits } from '../../../main/contracts/values/text.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { refuse } from '../http/errors.ts';
import { type Context, procedure, uuid } from '../procedures/procedure.ts';
import { FEED_COLLECTIONS, type FeedCollection } from '../store/collections.ts';
import { seen } from '../tables/sight.ts';
import {
  CONTRACT_VERSION,
  PAGE_LIMIT,
  type StoredRecord,
  cacheRecord,
  fingerprintsOf,
  scopeOf,
} from './scope.ts';

const RECHECK_AFTER_MS = 60_000;
/**
 * Named in a resync when the library fingerprint alone differs, so that the rest of the copy can
 * stay.
 */
const LIBRARY_COLLECTIONS = ['library_branches', 'skills', 'task_templates', 'workflow_templates'] as const;

const revision = z.int().min(0);
const digest = z.string().regex(SHA256_HEX_PATTERN);
/**
 * At least one, so that a page that is not the last holds an entry and its cursor moves forward.
 */
const pageLimit = z.int().min(1).max(PAGE_LIMIT);

/** One entry of the change log; a removed record has no payload. */
type Change = Omit<StoredRecord, 'payload'> & {
  readonly sequence: number;
  readonly payload: string | null;
  readonly seen: number;
};

/**
 * The outer SELECT has no FROM and so gives one row even for an organization without changes or
 * horizon; coalesce turns each missing number into 0.
 */
function headOf({ store }: Context, organizationId: string) {
  const head = store.database.get<{ head: number; horizon: number }>(
    `SELECT coalesce((SELECT max(sequence) FROM changes WHERE organization_id = :organizationId), 0) AS head,
       coalesce((SELECT revision FROM feed_horizons WHERE organization_id = :organizationId), 0) AS horizon`,
    { organizationId },
  );
  return head ?? { head: 0, horizon: 0 };
}

const checkHead = procedure(
  {
    known_fingerprints: z.strictObject({ library: digest, organization: digest }).optional(),
    known_revision: revision.optional(),
    target_organization_id: uuid,
  },
  (context, { known_fingerprints: known, known_revision: knownRevision = 0, target_organization_id: id }) => {
    const { head, horizon } = headOf(context, id);
    const fingerprints = fingerprintsOf(context, id);
    // With head 12 and horizon 5, a copy at 3 must be read again in full, since 3 < 5. With equal
    // fingerprints a copy at 9 is 'changed' and one at 12 is 'current'. Without known fingerprints
    // the answer is a full resync whatever the revision.
    const everything = !known || knownRevision < horizon || known.organization !== fingerprints.organization;
    const library = !everything && known.library !== fingerprints.library;
    return {
      contractVersion: CONTRACT_VERSION,
      fingerprints,
      headRevision: head,
      horizonRevision: horizon,
      recheckAfterMs: RECHECK_AFTER_MS,
      resyncCollections: everything ? FEED_COLLECTIONS : library ? LIBRARY_COLLECTIONS : [],
      scope: scopeOf(context, id),
      status: everything || library ? 'resync' : head > knownRevision ? 'changed' : 'current',
    };
  },
);

const readBootstrap = procedure(
  {
    after_id: z.string().max(128).optional(),
    page_limit: pageLimit,
    target_collection: z.enum(FEED_COLLECTIONS),
    target_organization_id: uuid,
  },
  (context, { after_id: afterId = '', page_limit: limit, target_collection: collection, ...rest }) => {
    const organizationId = rest.target_organization_id;
    const scope = scopeOf(context, organizationId);
    // One row more than the page is asked for, to learn whether others follow: with a limit of 20,
    // 21 rows make done false and the 20th id becomes nextAfterId. Going on by id instead of an
    // offset keeps the place when earlier records vanish between pages.
    const rows = context.store.database.all<StoredRecord>(
      `SELECT * FROM records WHERE collection = :collection AND organization_id = :organizationId AND id > :afterId
       AND ${seen(collection, 'records')} ORDER BY id LIMIT :most`,
      { ...context.sight, collection, organizationId, afterId, most: limit + 1 },
    );
    const page = rows.slice(0, limit);
    return {
      collection,
      contractVersion: CONTRACT_VERSION,
      done: rows.length <= limit,
      fingerprints: fingerprintsOf(context, organizationId),
      nextAfterId: page.at(-1)?.id ?? null,
      records: page.map(cacheRecord),
      scope,
    };
  },
);

const keyOf = (organizationId: string, collection: string, id: string) =>
  sha256(`${organizationId}/${collection}/${id}`);

/**
 * A page mixes collections while seen gives the condition for one, so the CASE picks it row by
 * row. It is built for the alias change, which the query in readPage must keep.
 */
const SEEN = `CASE change.collection ${FEED_COLLECTIONS.map(
  (collection) => `WHEN '${collection}' THEN ${seen(collection, 'change')}`,
).join(' ')} END`;

/**
 * Sends only the last change of a record up to the end of the run: one changed at 27 and 33 in a
 * run to 40 appears once, at 33. A change at 45 does not hide 33, because it lies beyond the end.
 */
const readPage = procedure(
  {
    after_collection: z.enum(FEED_COLLECTIONS).optional(),
    after_key: digest.optional(),
    after_revision: revision,
    page_limit: pageLimit,
    since_revision: revision,
    target_organization_id: uuid,
    until_revision: revision.optional(),
  },
  (context, input) => {
    const organizationId = input.target_organization_id;
    const scope = scopeOf(context, organizationId);
    const { head, horizon } = headOf(context, organizationId);
    const resync = input.since_revision < horizon;
    // A run that is under way cannot be told to begin anew by an empty page: it has fixed its end already.
    if (resync && input.until_revision !== undefined) throw refuse.positionGone();
    // The first page fixes the end of the run, and later pages send it back as until_revision.
    // With head 40, change 41 waits for the next run. The max keeps the end from falling below a
    // position that is ahead of the head.
    const until = input.until_revision ?? Math.max(head, input.after_revision);
    // Each change has a revision of its own, so the revision alone names the place to go on from.
    const changes = resync
      ? []
      : context.store.database.all<Change>(
          `SELECT change.*, ${SEEN} AS seen FROM changes change
           WHERE organization_id = :organizationId AND sequence > :after AND sequence <= :until AND NOT EXISTS (
             SELECT 1 FROM changes later WHERE later.organization_id = :organizationId
             AND later.collection = change.collection AND later.id = change.id
             AND later.sequence > change.sequence AND later.sequence <= :until
           ) ORDER BY sequence LIMIT :most`,
          {
            ...context.sight,
            organizationId,
            after: input.after_revision,
            until,
            most: input.page_limit + 1,
          },
        );
    const entries = changes.slice(0, input.page_limit).map(({ payload, ...change }) => {
      const place = {
        collection: change.collection,
        key: keyOf(organizationId, change.collection, change.id),
        revision: change.sequence,
      };
      // What the member no longer sees is gone from their copy, like what was removed.
      if (payload === null || !change.seen) return { ...place, kind: 'removal' };
      return { ...place, kind: 'record', record: cacheRecord({ ...change, payload }) };
    });
    // The last page has a cursor too if it holds entries, so the end of a run is told by done, not
    // by a null cursor.
    const last = entries.at(-1);
    return {
      contractVersion: CONTRACT_VERSION,
      done: changes.length <= input.page_limit,
      entries,
      fingerprints: fingerprintsOf(context, organizationId),
      nextCursor: last ? { collection: last.collection, key: last.key, revision: last.revision } : null,
      resync,
      scope,
      untilRevision: until,
    };
  },
);

const RECEIPT_COLLECTIONS = [
  'tasks',
  'workflow_board_instances',
  'workflow_cards',
  'workflow_members',
  'workflows',
] as const satisfies readonly FeedCollection[];
const MAX_RECEIPT_RECORDS = 2_000;

const readReceipt = procedure(
  {
    target_organization_id: uuid,
    target_task_ids: z.array(uuid).max(50),
    target_workflow_ids: z.array(uuid).max(20),
  },
  (context, input) => {
    const organizationId = input.target_organization_id;
    const scope = scopeOf(context, organizationId);
    // The collections share this room in the order of their list. If 10 are left and a collection
    // finds 11 rows, 10 are sent, complete turns false and room is 0. Later collections still ask
    // for one row, which is enough to notice a cut.
    let room = MAX_RECEIPT_RECORDS;
    let complete = true;
    const collections = Object.fromEntries(
      RECEIPT_COLLECTIONS.map((collection) => {
        // A workflow comes with its tasks: finishing one may have opened the next.
        const workflow = collection === 'workflows' ? 'id' : 'workflow_id';
        // The plus keeps SQLite from walking the whole collection in the order asked for.
        const rows = context.store.database.all<StoredRecord>(
          `SELECT * FROM records WHERE collection = :collection AND +organization_id = :organizationId
           AND id IN (
             SELECT id FROM records WHERE collection = :collection
             AND ${workflow} IN (SELECT value FROM json_each(:workflowIds))
             UNION ALL SELECT value FROM json_each(:taskIds))
           AND ${seen(collection, 'records')} ORDER BY updated_at, id LIMIT :most`,
          {
            ...context.sight,
            collection,
            organizationId,
            taskIds: JSON.stringify(collection === 'tasks' ? input.target_task_ids : []),
            workflowIds: JSON.stringify(input.target_workflow_ids),
            most: room + 1,
          },
        );
        if (rows.length > room) complete = false;
        const page = rows.slice(0, room);
        room -= page.length;
        return [collection, page.map(cacheRecord)];
      }),
    );
    // An id counts as missing whether its record does not exist or the member cannot see it; the
    // reply does not tell these apart.
    const missing = (collection: 'tasks' | 'workflows', ids: readonly string[]) => {
      const found = new Set(collections[collection]?.map(({ id }) => id));
      return ids
        .filter((id) => !found.has(id))
        .toSorted(compareCodeUnits)
        .map((id) => ({ collection, id }));
    };
    // A list that was cut short cannot prove that a record is gone, so absent stays empty unless
    // complete is true.
    return {
      absent: complete
        ? [...missing('tasks', input.target_task_ids), ...missing('workflows', input.target_workflow_ids)]
        : [],
      collections,
      complete,
      contractVersion: CONTRACT_VERSION,
      scope,
    };
  },
);

export const FEED_PROCEDURES = {
  check_cache_feed_head_v1: checkHead,
  read_cache_feed_bootstrap_v1: readBootstrap,
  read_cache_feed_page_v1: readPage,
  read_cache_refresh_receipt_v1: readReceipt,
};
