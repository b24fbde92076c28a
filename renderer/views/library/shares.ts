import { useAllPages, type PageSource } from '../../data/pages.ts';
import type { Share } from './items.ts';

interface ShareQuery {
  readonly direction: 'received' | 'sent';
}

const SHARES: PageSource<'library.sharesPage', ShareQuery, Share> = {
  name: 'library.sharesPage',
  request: ({ direction }, cursor) => ({ direction, page: { cursor, limit: 100 } }),
  read: (page) => page,
  idOf: ({ id }) => id,
};

/** Everything that the member was ever offered or has offered, whatever came of it. */
export function useShares(direction: ShareQuery['direction']): readonly Share[] {
  return useAllPages(SHARES, { direction }).items;
}

/** What colleagues offer and the member has not answered yet. */
export function useOffers(): readonly Share[] {
  return useShares('received').filter(({ status }) => status === 'pending');
}
