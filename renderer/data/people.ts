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

/** Each search has its own id, since the runtime refuses one that is still running. One that is overtaken is cancelled. */
export function usePeopleSearch(query: ProductPayload<'people.search'>['query']) {
  const { product } = useRuntime().desktop;
  const key = JSON.stringify(query);
  const { requestId } = useMemo(() => ({ key, requestId: crypto.randomUUID() }), [key]);
  useEffect(() => () => void settle(product['people.cancel']({ requestId })), [product, requestId]);
  const { value, fault } = useReading('people.search', { requestId, query });
  const { region } = useTexts();
  // The cloud orders them by id.
  const people = useMemo(
    () => value?.items.toSorted((left, right) => left.name.localeCompare(right.name, region)),
    [value, region],
  );
  return { people, failed: !people && fault !== null };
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
