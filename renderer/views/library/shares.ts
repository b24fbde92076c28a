import { usePages, type PageSource } from '../../data/pages.ts';
import type { Share } from './items.ts';

export const SHARES: PageSource<'library.sharesPage', { readonly direction: 'received' | 'sent' }, Share> = {
  name: 'library.sharesPage',
  request: ({ direction }, cursor) => ({ direction, page: { cursor, limit: 100 } }),
  read: (page) => page,
  idOf: ({ id }) => id,
};

/** What colleagues offer and the member has not answered yet. */
export function useOffers(): readonly Share[] {
  return usePages(SHARES, { direction: 'received' }).items.filter(({ status }) => status === 'pending');
}
