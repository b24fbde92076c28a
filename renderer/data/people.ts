import { useEffect, useMemo } from 'react';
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
