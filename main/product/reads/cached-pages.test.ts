/*
 * Checks that paging through the local copy neither skips nor repeats records when times are
 * written with different precision. Both tests fill a test copy, hand `CachedPages` an access
 * function for it and compare the ids that come back. The first follows share cursors to the end,
 * the second starts from a cursor with microseconds.
 */
import { expect, test } from 'vitest';
import { uuid } from '../../support/testing/uuid.ts';
import { SCOPE } from '../testing/application.ts';
import { TestLocalData } from '../testing/local-data.ts';
import { CachedPages } from './cached-pages.ts';
import { decodeCachedProductCursor, encodeCursorText } from './cursors.ts';

/** As the backend writes times. */
const written = (fraction: string) => `2026-05-01T09:00:00.${fraction}+00:00`;

test('shares page by page, whatever the form in which the backend writes when they were made', () => {
  // Indexes 1 and 2 share one time, so only the id can separate them, and `12` is a shorter
  // fraction that means .120.
  const access = new TestLocalData().open(SCOPE, {
    library_shares: ['123456', '123455', '123455', '12'].map((fraction, index) => ({
      id: uuid(index),
      recipient_user_id: SCOPE.accountId,
      created_at: written(fraction),
    })),
  });
  const pages = new CachedPages(() => access);
  const seen: string[] = [];
  // The bound of 9 ends the loop even if a cursor never advances; four shares at one per page need
  // only four rounds.
  for (let cursor: string | null = null; seen.length < 9;) {
    const page = pages.cacheLibrarySharesPage(SCOPE.accountId, 'received', { cursor, limit: 1 });
    seen.push(...page.records.map(({ id }) => id));
    cursor = page.nextCursor;
    if (cursor === null) break;
  }
  // Newest first, and of the two equal times index 2 comes before index 1.
  expect(seen).toEqual([0, 2, 1, 3].map(uuid));
});

test('a list whose first page came from the cloud goes on in the copy', () => {
  const branch = (number: number) => ({ id: uuid(number), branch_kind: 'personal', component_type: 'skill' });
  const access = new TestLocalData().open(SCOPE, {
    library_branches: [
      { ...branch(1), updated_at: '2026-05-01T09:00:00.123Z' },
      { ...branch(2), updated_at: '2026-05-01T09:00:00.122Z' },
    ],
  });
  // The cursor's .123456 is cut to .123, the stored time of branch 1. The id then marks that
  // branch as already shown, and only branch 2, at .122, follows.
  const after = decodeCachedProductCursor(encodeCursorText({ id: uuid(1), value: written('123456') }));
  const page = new CachedPages(() => access).cacheLibraryPage({ componentType: null, after, limit: 5 });
  expect(page.records.map(({ id }) => id)).toEqual([uuid(2)]);
});
