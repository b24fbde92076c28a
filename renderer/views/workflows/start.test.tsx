/*
 * Renders the start menu over a faked library of 120 templates, handed out page by page, and
 * checks both the shortened list and the search.
 */
import { expect, test } from 'vitest';
import { NavigationProvider } from '../../app/route.tsx';
import { click, showPage, type, value } from '../../testing/page.tsx';
import { StartFromTemplate } from './start.tsx';

test('a template beyond those that the menu shows is found by its name', async () => {
  const templates = Array.from({ length: 120 }, (_, index) => ({ id: `b${index}`, title: `Roast ${index}` }));
  await showPage(
    <NavigationProvider>
      <StartFromTemplate />
    </NavigationProvider>,
    {
      'library.sharesPage': () => value({ items: [], nextCursor: null }),
      'library.list': ({
        page,
      }: {
        readonly page: { readonly cursor: string | null; readonly limit: number };
      }) => {
        // A null cursor starts at 0, and the end of one page is the cursor of the next, until the
        // end reaches 120 and null stops the paging.
        const start = Number(page.cursor ?? 0);
        const end = start + page.limit;
        return value({
          items: templates.slice(start, end),
          nextCursor: end < templates.length ? String(end) : null,
        });
      },
    },
  );
  const offered = () =>
    Array.from(document.querySelectorAll('[role=option]'), ({ textContent }) => textContent);
  await click('Start a workflow');
  // 50 templates and the entry that leads to the template view make 51, which leaves 120 - 50 = 70
  // for the line below.
  expect(offered()).toHaveLength(51);
  expect(document.body.textContent).toContain('70 more; type a name.');
  await type('Search', 'roast 119');
  expect(offered()).toEqual(['Roast 119', 'Open the workflow templates']);
});
