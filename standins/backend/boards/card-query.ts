/*
 * Reads the cards of a board in pages, counts them up to a cap and finds the one that stands for
 * the board. All of these build their WHERE clause in conditions, so the same filters and the same
 * limits of sight apply throughout. The order is unfinished before finished and then by id, and a
 * CardPosition marks the place in it where the next page begins.
 */
import type { Context } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';

export type CardRow = RowOf<'workflow_cards'>;
export type CardLifecycle = 'all' | 'active' | 'completed' | 'archived';

interface CardQuery {
  readonly organizationId: string;
  readonly branchId: string;
  readonly lifecycle: CardLifecycle;
  readonly query?: string;
  readonly projectId?: string | undefined;
  readonly ownerId?: string | undefined;
  readonly stateId?: string | undefined;
}

/** Unfinished cards come first, then by workflow. */
export interface CardPosition {
  readonly completed: boolean;
  readonly workflowId: string;
}

/**
 * IS NOT NULL yields 0 or 1 and never null, so these expressions can be compared with either
 * number below.
 */
const ARCHIVED = `card.payload ->> '$.archived_at' IS NOT NULL`;
const COMPLETED = `card.payload ->> '$.completed_at' IS NOT NULL`;

/**
 * Even 'all' leaves out archived cards; they appear only under 'archived', finished or not.
 */
const LIFECYCLES: Readonly<Record<CardLifecycle, string>> = {
  all: `(${ARCHIVED}) = 0`,
  active: `(${ARCHIVED}) = 0 AND (${COMPLETED}) = 0`,
  completed: `(${ARCHIVED}) = 0 AND (${COMPLETED}) = 1`,
  archived: `(${ARCHIVED}) = 1`,
};

/**
 * A filter that is not given adds no condition, though its value is still bound as null. An empty
 * search counts as not given.
 */
function conditions({ sight }: Context, query: CardQuery) {
  const { organizationId, branchId, projectId, ownerId, stateId, query: search = '' } = query;
  const parts = [
    `card.collection = 'workflow_cards' AND card.payload ->> '$.branch_id' = :branchId`,
    LIFECYCLES[query.lifecycle],
    `card.organization_id = :organizationId`,
    seen('workflow_cards', 'card'),
    ...(stateId === undefined ? [] : [`card.payload ->> '$.state_id' = :stateId`]),
    ...(ownerId === undefined
      ? []
      : [`:ownerId IN (SELECT value FROM json_each(card.payload, '$.owner_ids'))`]),
    ...(projectId === undefined
      ? []
      : [
          `(SELECT project_id FROM records WHERE collection = 'workflows' AND id = card.workflow_id) = :projectId`,
        ]),
    ...(search === ''
      ? []
      : [
          `(fold(card.payload ->> '$.title') LIKE fold(:search)
            OR fold(card.payload -> '$.entity_data') LIKE fold(:search))`,
        ]),
  ];
  // Ids are bound in lower case to match the stored ones. The search text is wrapped in wildcards,
  // so it may stand anywhere in the title or the entity data.
  const values = {
    ...sight,
    organizationId,
    branchId: branchId.toLowerCase(),
    stateId: stateId?.toLowerCase() ?? null,
    ownerId: ownerId?.toLowerCase() ?? null,
    projectId: projectId?.toLowerCase() ?? null,
    search: `%${search}%`,
  };
  return { sql: parts.join(' AND '), values };
}

export function listCards(
  context: Context,
  query: CardQuery,
  after: CardPosition | null,
  limit: number,
): CardRow[] {
  const { sql, values } = conditions(context, query);
  // Two walks along the index, so that a late page costs no more than the first.
  const part = (completed: 0 | 1) =>
    `SELECT * FROM (SELECT ${completed} AS completed, id, payload FROM records card
      WHERE ${sql} AND (${COMPLETED}) = ${completed} AND id > :after${completed} ORDER BY id LIMIT :limit)`;
  // An empty string sorts before every id. After the unfinished card 'b', the first walk goes on
  // behind 'b' and the second starts at its beginning; after the finished card 'c', the first walk
  // yields nothing and the second goes on behind 'c'. Each walk may fill the page alone, and the
  // outer limit cuts the two together to size.
  const from = after?.workflowId ?? '';
  return context.store.database
    .all<{ payload: string }>(`${part(0)} UNION ALL ${part(1)} ORDER BY completed, id LIMIT :limit`, {
      ...values,
      limit,
      // No identifier comes after this one: the unfinished cards lie behind the position.
      after0: after?.completed === true ? '~' : from,
      after1: after?.completed === true ? from : '',
    })
    .map(({ payload }) => read<'workflow_cards'>(payload));
}

/**
 * Counting stops at the cap: with 250 matches and a cap of 100 the result is 100, which means at
 * least that many.
 */
export function countCards(context: Context, query: CardQuery, cap: number): number {
  const { sql, values } = conditions(context, query);
  const row = context.store.database.get<{ count: number }>(
    `SELECT count(*) AS count FROM (SELECT 1 FROM records card WHERE ${sql} LIMIT :cap)`,
    { ...values, cap },
  );
  return row?.count ?? 0;
}

/** The card with the smallest identifier: it stands for the whole board. */
export function firstCard(
  context: Context,
  query: Omit<CardQuery, 'lifecycle' | 'query'>,
): CardRow | undefined {
  // A page starts with unfinished cards, so its first card need not have the smallest id. With 'm'
  // unfinished and 'c' finished, the first call gives 'm' and the second, which starts behind all
  // unfinished cards, gives 'c'. Archived cards need their own round, because 'all' excludes them.
  const cards = (['all', 'archived'] as const).flatMap((lifecycle) => {
    const ofLifecycle = { ...query, lifecycle };
    const finished: CardPosition = { completed: true, workflowId: '' };
    return [...listCards(context, ofLifecycle, null, 1), ...listCards(context, ofLifecycle, finished, 1)];
  });
  // The same card can come from both calls when none is unfinished, which does not affect the
  // result. Without any card this gives undefined.
  return cards.toSorted((left, right) => (left.workflow_id < right.workflow_id ? -1 : 1)).at(0);
}
