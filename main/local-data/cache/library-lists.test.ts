/*
 * Publishes a few Library records into a cache fixture and checks which of them the two list
 * queries return, and in what order. Each test makes its own device, so no rows pass from one to
 * the other. Several records share a second, so the order by id and a cursor that falls inside
 * such a tie are checked too.
 */
import { expect, test } from 'vitest';
import type { CacheCursor } from '../../contracts/cloud/local-data.ts';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';

const me = scope.accountId;
const other = '99999999-9999-4999-8999-999999999999';
/**
 * Takes a single digit: 3 gives 03.000, but 10 would give 010.000, which is no time.
 */
const time = (second: number) => now.replace('00.000', `0${second}.000`);

/**
 * The columns are spread last, so they replace the defaults of a personal skill.
 */
function branch(id: string, second: number, columns: object = {}) {
  const payload = { component_type: 'skill', branch_kind: 'personal', ...columns };
  return record(id, 1, payload, time(second));
}

test('the Library lists what stands on its own, page by page, of one type or of all', () => {
  const device = new CacheFixture();
  device.publish({
    library_branches: [
      branch('a', 1),
      branch('b', 3, { component_type: 'task_template', branch_kind: 'standard' }),
      branch('c', 3, { branch_kind: 'built_in' }),
      branch('d', 3),
      branch('gone', 4, { deleted_at: now }),
      branch('inside', 4, { branch_kind: 'workflow_scoped' }),
    ],
  });
  const ids = (componentType: string | null, limit: number) => {
    const seen: string[] = [];
    let after: CacheCursor | null = null;
    do {
      const page = device.cache.listLibraryBranchRecords({ scope, componentType, after, limit });
      seen.push(...page.records.map(({ id }) => id));
      after = page.nextCursor;
    } while (after);
    return seen;
  };
  // With one record a page, the cursor has to pass between b, c and d, which share second 3. The
  // two records of second 4 are the latest, yet both are left out: one is deleted, the other
  // belongs to a workflow.
  expect(ids(null, 1)).toEqual(['d', 'c', 'b', 'a']);
  expect(ids('skill', 2)).toEqual(['d', 'c', 'a']);
  expect(() => ids('report', 2)).toThrow('Library component type is invalid.');
});

test('shares are listed for one side, the last made first', () => {
  const device = new CacheFixture();
  const share = (id: string, second: number, from: string, to: string) =>
    record(id, 1, { shared_by_user_id: from, recipient_user_id: to, created_at: time(second) });
  device.publish({
    library_shares: [
      share('a', 1, other, me),
      share('b', 2, other, me),
      share('c', 2, other, me),
      share('d', 3, me, other),
    ],
  });
  const ids = (direction: 'received' | 'sent', after?: CacheCursor) =>
    device.cache
      .listLibraryShareRecords({ scope, userId: me, direction, limit: 2, after: after ?? null })
      .map(({ id }) => id);
  expect(ids('received')).toEqual(['c', 'b']);
  // The cursor stands on b, so c and b itself are behind it, although all three are received
  // shares.
  expect(ids('received', { id: 'b', updatedAt: time(2) })).toEqual(['a']);
  expect(ids('sent')).toEqual(['d']);
});
