/*
 * Runs the workflow search against one started backend, as a signed-in member. It covers letter
 * case, the hiding of finished workflows and paging.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
beforeAll(async () => {
  backend = await startBackend();
  mara = await Desktop.signedIn(backend, 'mara');
});
afterAll(() => backend.close());

test('workflows are found by their words, page by page, finished ones only on request', async () => {
  const organizationId = await mara.organizationId();
  const search = async (request: object) =>
    mara.rpc('search_workflow_runs', { target_organization_id: organizationId, request });
  const titles = ({ runs }: any) => runs.map(({ title }: any) => title);
  expect(titles(await search({ query: 'ROSALÍA' }))).toEqual(['Santa Rosalía']);
  expect(titles(await search({ query: 'harbour' }))).toEqual([]);
  expect(titles(await search({ query: 'harbour', includeCompleted: true }))).toHaveLength(1);
  const whole = titles(await search({ includeCompleted: true, includeArchived: true }));
  // With 8 workflows and a limit of 3 the pages hold 3, 3 and 2, and the last one has no cursor,
  // which ends the loop.
  const pages: string[] = [];
  let cursor: string | undefined;
  do {
    const page = await search({ includeCompleted: true, includeArchived: true, limit: 3, cursor });
    pages.push(...titles(page));
    cursor = page.nextCursor ?? undefined;
  } while (cursor);
  // Comparing the order as well as the content shows that no title is repeated or lost between two
  // pages.
  expect(pages).toEqual(whole);
  expect(whole).toHaveLength(8);
});
