/*
 * Runs the people search against a pretend organization of 90 people that hands them out page by
 * page through a cursor. The first test varies how many of them are known already and expects the
 * rows and the note below them. The second breaks the search at a chosen page, mends it and
 * presses the retry button.
 */
import { expect, test } from 'vitest';
import { after, click, control, refusal, showPage, value } from '../testing/page.tsx';
import { PeopleSearch } from './people-search.tsx';

const PAGE_SIZE = 25;
const people = Array.from({ length: 90 }, (_, index) => ({
  id: `p${index}`,
  name: `Person ${index}`,
  initials: 'P',
}));

/** An organization that answers by the page, as the cloud does, up to a page that cannot be read. */
const pagesUntil = (brokenAt: number) => ({
  'people.search': ({ query }: { readonly query: { readonly cursor: string | null } }) => {
    const start = Number(query.cursor ?? 0);
    const end = start + PAGE_SIZE;
    // Measured against the start of a page: 50 lets the pages at 0 and 25 through and refuses the
    // third, 0 refuses the first, `Infinity` refuses none.
    if (start >= brokenAt) return refusal('offline');
    return value({ items: people.slice(start, end), nextCursor: end < people.length ? String(end) : null });
  },
});

// Pages start at 0, 25, 50 and 75. With 80 known, the first three hold nobody new and the last
// gives p80 to p89. With 20 known, the first gives 5 and the second 25, which makes 30 with more
// to come.
test.each([
  ['colleagues who stand after all members', 80, 10, ''],
  ['a part of many colleagues', 20, 30, 'There are more; type a name.'],
  ['nobody when all are members', 90, 0, 'Nobody else was found.'],
])('the search for people finds %s', async (_, knownCount, foundCount, note) => {
  const known = new Set(people.slice(0, knownCount).map(({ id }) => id));
  await showPage(
    <PeopleSearch label="Search" known={known} onChoose={() => undefined} />,
    pagesUntil(Infinity),
  );
  await after(() => undefined);
  expect(document.querySelectorAll('li')).toHaveLength(foundCount);
  expect(document.querySelector('p')?.textContent ?? '').toBe(note);
});

test.each([0, 50])(
  'a search that fails after %i people can be tried again, and goes on from there',
  async (count) => {
    // The handler below looks this variable up at each request, so a later assignment mends the
    // page that is already shown.
    let cloud = pagesUntil(count);
    await showPage(
      <PeopleSearch
        label="Search"
        known={new Set(people.slice(0, 80).map(({ id }) => id))}
        onChoose={() => undefined}
      />,
      { 'people.search': (request: never) => cloud['people.search'](request) },
    );
    await after(() => undefined);
    expect(document.querySelector('p')?.textContent).toContain('People could not be looked up.');
    cloud = pagesUntil(Infinity);
    await click('Try again');
    await after(() => undefined);
    expect(document.querySelectorAll('li')).toHaveLength(10);
    expect(document.activeElement).toBe(control('Search'));
  },
);
