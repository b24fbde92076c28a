import { expect, test } from 'vitest';
import { showPage, value } from '../../testing/page.tsx';
import { useOrigins } from './origins.ts';

function Origin({ ownerName = 'Mara', branchKind = 'personal', createdAt = '2027-03-02T10:00:00.000Z' }) {
  return useOrigins()({ id: 'b1', ownerName, branchKind: branchKind as 'personal', createdAt });
}

const OFFER = {
  id: 's1',
  status: 'accepted',
  copiedBranchId: 'b1',
  createdAt: '2027-03-01T10:00:00.000Z',
  sender: { id: 'jo', name: 'Jo' },
};

test.each([
  ['a copy that came with an offer', {}, 'Yours, from Jo'],
  ['an older version that was kept in its place', { createdAt: '2027-02-01T10:00:00.000Z' }, 'Yours'],
  ['a colleague’s', { ownerName: 'Priya' }, 'Priya'],
  ['one that a colleague shares', { ownerName: 'Priya', branchKind: 'shared' }, 'Shared by Priya'],
  ['the organization’s', { ownerName: 'Acme', branchKind: 'standard' }, 'Standard'],
])('%s says whose it is', async (_case, item, expected) => {
  const older = { ...OFFER, id: 's2', copiedBranchId: null };
  await showPage(<Origin {...item} />, {
    // The offer is on the second page.
    'library.sharesPage': ({ page }: { page: { cursor: string | null } }) =>
      value(
        page.cursor === null ? { items: [older], nextCursor: 'next' } : { items: [OFFER], nextCursor: null },
      ),
  });
  await expect.poll(() => document.body.textContent).toBe(expected);
});
