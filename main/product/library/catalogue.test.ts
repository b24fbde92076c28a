/*
 * Pins how the Library catalogue loader bounds its paging and refuses contradictory answers. A
 * fake cloud and a fake source are passed in, and each failing case replaces just the part that
 * misbehaves.
 */
import { expect, test } from 'vitest';
import type { LibraryBranch } from '../../repositories/library.ts';
import { loadLibraryCatalogue } from './catalogue.ts';

const branch = (id: number) => ({ id: String(id) }) as LibraryBranch;
/**
 * Never ends: cursor 3 gives the ids 300 to 399 and the next cursor 4. No id or cursor repeats, so
 * only the loader's limit of five pages stops it, at 500 items.
 */
const endless = async (_organization: string, _type: unknown, { after }: { after?: unknown }) => {
  const page = Number(after ?? 0);
  const items = Array.from({ length: 100 }, (_, index) => branch(page * 100 + index));
  return { items, nextCursor: String(page + 1) };
};
const source = {
  componentType: 'skill',
  label: 'Skill catalog',
  offers: () => true,
  load: async (ids: readonly string[]) => ids.map((libraryBranchId) => ({ libraryBranchId })),
  matches: () => true,
} as const;

test('a picker offers the newest 500, however many there are', async () => {
  expect(await loadLibraryCatalogue({ listBranches: endless }, 'acme', source)).toHaveLength(500);
});

// The cursor 'same' is accepted once and refused when the second page returns it. The last case
// answers with content for an id that was never listed.
test.each<[string, object, object]>([
  ['cursor is inconsistent', { listBranches: async () => ({ items: [], nextCursor: 'same' }) }, {}],
  [
    'is inconsistent',
    { listBranches: async () => ({ items: [branch(1), branch(1)], nextCursor: null }) },
    {},
  ],
  ['details are inconsistent', { listBranches: endless }, { matches: () => false }],
  ['details are inconsistent', { listBranches: endless }, { load: async () => [{ libraryBranchId: 'x' }] }],
])('a Library that contradicts itself offers nothing: %s', async (message, cloud, changes) => {
  const picker = loadLibraryCatalogue(cloud as never, 'acme', { ...source, ...changes });
  await expect(picker).rejects.toThrow(`Skill catalog ${message}.`);
});
