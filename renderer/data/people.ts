import { useEffect, useMemo, useState } from 'react';
import type { PersonView } from '../../main/contracts/product-api/people/people.ts';
import type { ProductPayload } from '../../main/contracts/product-api/requests.ts';
import { useTexts } from '../i18n/context.tsx';
import { useReading, useRuntime } from './context.tsx';
import { settle } from './outcome.ts';

const MEMBERS_REQUEST_ID = crypto.randomUUID();

/** Whose mail address it is; nobody's among the members answers undefined. */
export function useMemberAt(address: string) {
  const { value } = useReading('people.search', {
    requestId: MEMBERS_REQUEST_ID,
    query: { purpose: 'member_assignment', contextId: null, search: '', cursor: null },
  });
  const wanted = address.toLowerCase();
  return value?.items.find(({ email }) => email?.toLowerCase() === wanted);
}

const ENOUGH_PEOPLE = 25;
/** More than the members of the largest project, so that colleagues who stand after all of them are still found. */
const MAX_READ = 2_500;
const NOBODY: ReadonlySet<string> = new Set();

/** What a search found after its first page. */
interface LaterPages {
  readonly requestId: string;
  /** Where the first page ended; another end means that the rest is out of date. */
  readonly start: string | null;
  readonly items: readonly PersonView[];
  readonly cursor: string | null;
  readonly failed: boolean;
}

/**
 * Each search has its own id, since the runtime refuses one that is still running. One that is overtaken is cancelled.
 * It reads on until it has enough people who are not `known`.
 */
export function usePeopleSearch(
  query: ProductPayload<'people.search'>['query'],
  known: ReadonlySet<string> = NOBODY,
) {
  const { product } = useRuntime().desktop;
  const key = JSON.stringify(query);
  const { requestId } = useMemo(() => ({ key, requestId: crypto.randomUUID() }), [key]);
  useEffect(() => () => void settle(product['people.cancel']({ requestId })), [product, requestId]);
  const { value, fault, loading: isReading, reload } = useReading('people.search', { requestId, query });
  const start = value?.nextCursor ?? null;
  const [read, setRead] = useState<LaterPages | null>(null);
  const later = useMemo(
    () =>
      read?.requestId === requestId && read.start === start
        ? read
        : { requestId, start, items: [], cursor: start, failed: false },
    [read, requestId, start],
  );
  const { region } = useTexts();
  // The cloud orders them by id.
  const people = useMemo(
    () =>
      value &&
      [...value.items, ...later.items].toSorted((left, right) => left.name.localeCompare(right.name, region)),
    [value, later, region],
  );
  const newCount = people?.filter(({ id }) => !known.has(id)).length ?? 0;
  const hasMore = later.cursor !== null;
  const readsOn = hasMore && !later.failed && newCount < ENOUGH_PEOPLE && (people?.length ?? 0) < MAX_READ;
  useEffect(() => {
    if (!readsOn) return undefined;
    const page = { requestId: crypto.randomUUID() };
    let isOver = false;
    const readNext = async () => {
      const next = { ...(JSON.parse(key) as typeof query), cursor: later.cursor };
      const outcome = await settle(product['people.search']({ ...page, query: next }));
      if (isOver) return;
      isOver = true;
      const { items, nextCursor } = outcome.ok ? outcome.value : { items: [], nextCursor: later.cursor };
      setRead({ ...later, items: [...later.items, ...items], cursor: nextCursor, failed: !outcome.ok });
    };
    void readNext();
    return () => {
      if (!isOver) void settle(product['people.cancel'](page));
      isOver = true;
    };
  }, [product, key, later, readsOn]);
  const failed = later.failed || (!people && fault !== null && !isReading);
  /** Reads again from where a failure ended the search. */
  const retry = () => (people ? setRead({ ...later, failed: false }) : reload());
  return { people, failed, loading: readsOn || (!people && !failed), hasMore, retry };
}

const MAX_RESOLVED = 200;

/** The e-mail addresses of those who share their name with somebody else in the list, by id. Nothing else tells them apart. */
export function useNamesakes(people: readonly PersonView[]): ReadonlyMap<string, string> {
  const { product } = useRuntime().desktop;
  const [read, setRead] = useState<readonly PersonView[]>([]);
  const namesakes = useMemo(
    () => [...Map.groupBy(people, ({ name }) => name).values()].filter(({ length }) => length > 1).flat(),
    [people],
  );
  const unknown = namesakes.flatMap(({ id, email }) => (email === undefined ? [id] : [])).join(' ');
  useEffect(() => {
    let isOver = false;
    const readAll = async (ids: readonly string[]) => {
      for (let start = 0; start < ids.length && !isOver; start += MAX_RESOLVED) {
        const userIds = ids.slice(start, start + MAX_RESOLVED);
        const query = { purpose: 'member_assignment', contextId: null, userIds } as const;
        const outcome = await settle(product['people.resolve']({ requestId: crypto.randomUUID(), query }));
        if (isOver || !outcome.ok) return;
        setRead((known) => [...known, ...outcome.value.items]);
      }
    };
    void readAll(unknown === '' ? [] : unknown.split(' '));
    return () => {
      isOver = true;
    };
  }, [product, unknown]);
  return useMemo(() => {
    const ids = new Set(namesakes.map(({ id }) => id));
    const known = [...namesakes, ...read].filter(({ id }) => ids.has(id));
    return new Map(known.flatMap(({ id, email }) => (email === undefined ? [] : [[id, email]])));
  }, [namesakes, read]);
}
