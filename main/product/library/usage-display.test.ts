/*
 * Checks when the usage display sends a change notice, using a metrics source whose counts can be
 * altered or taken away between calls.
 */
import { expect, test, vi } from 'vitest';
import { ACME, BOLT, MEMBER } from '../../cloud/testing/session-fixture.ts';
import { LibraryUsageDisplay } from './usage-display.ts';

const scope = { accountId: MEMBER, organizationId: ACME };

function fixture() {
  // Null makes each request fail; otherwise an item without a count gets 0.
  let counts: Readonly<Record<string, number>> | null = { a: 1, b: 2 };
  const changed = vi.fn();
  const loadUsageCounts = vi.fn(async (_scope: unknown, ids: readonly string[]) => {
    if (!counts) throw new Error('away');
    return new Map(ids.map((id) => [id, counts?.[id] ?? 0]));
  });
  const display = new LibraryUsageDisplay({ metrics: { loadUsageCounts }, changed });
  return { display, changed, loadUsageCounts, set: (next: typeof counts) => (counts = next) };
}

test('counts shown as unknown are corrected with one notice, once they can be had', async () => {
  const { display, changed, set } = fixture();
  set(null);
  expect([...(await display.load(scope, ['a', 'b'], true)).values()]).toEqual([null, null]);
  await display.recheck('unavailable');
  expect(changed).not.toHaveBeenCalled();
  set({ a: 1, b: 2 });
  // Both counts go from null to a number here, yet one notice covers them.
  await display.recheck('unavailable');
  expect(changed).toHaveBeenCalledTimes(1);
  await display.recheck('served');
  expect(changed).toHaveBeenCalledTimes(1);
  set({ a: 1, b: 3 });
  // Item b was last shown as 2 and now reads 3, so the load itself announces that the earlier view
  // is out of date.
  await display.load(scope, ['b'], true);
  expect(changed).toHaveBeenCalledTimes(2);
});

test('a recheck never tells one organization of the counts of another', async () => {
  const { display, changed, loadUsageCounts } = fixture();
  await display.load(scope, ['a'], false);
  // The organization changes while the recheck waits for its answer, so the 9 that arrives belongs
  // to the one left behind and must be dropped. The inner load may not refresh, so it makes no
  // request of its own.
  loadUsageCounts.mockImplementationOnce(async () => {
    await display.load({ ...scope, organizationId: BOLT }, ['a'], false);
    return new Map([['a', 9]]);
  });
  await display.recheck('unavailable');
  expect(changed).not.toHaveBeenCalled();
});
