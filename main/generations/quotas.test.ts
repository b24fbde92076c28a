/*
 * Tests DesktopUsageQuotas with a clock moved by hand and a load function that each test supplies.
 * The tests cover when a message passes, which snapshots are accepted, and when a load is shared,
 * repeated or dropped.
 */
import { expect, test, vi } from 'vitest';
import { scope } from '../chat/testing/device.ts';
import { MODEL, quotaSnapshot } from '../chat/testing/policy.ts';
import { ManualTime } from '../cloud/testing/manual-time.ts';
import type { UsageQuotaSnapshot } from '../contracts/usage/quota.ts';
import { uuid } from '../support/testing/uuid.ts';
import { DesktopUsageQuotas } from './quotas.ts';

/**
 * Policy revision 1 is the oldest that accept lets in, and a message on the model plan needs no
 * load.
 */
function tracker(load: () => Promise<UsageQuotaSnapshot>) {
  const time = new ManualTime();
  const quotas = new DesktopUsageQuotas(time.now);
  quotas.configure({ scope, load, hasAllowances: true, policyRevision: 1, unmeteredModelIds: ['plan'] });
  return { quotas, time };
}

// The rows sit on both sides of two limits: a new message stops at 4.9 dollars, a cut-off answer
// only at 5.
test.each([
  ['4.899999999999', true, true],
  ['4.9', false, true],
  ['4.999999999999', false, true],
  ['5', false, false],
])(
  'with %s of 5 dollars used, a new message passes: %s, a cut-off answer goes on: %s',
  async (used, ...allowed) => {
    const { quotas } = tracker(async () => quotaSnapshot(used));
    // A refusal is an expected outcome here, so the promises are settled and not awaited for
    // success. false comes first, in the order of the columns.
    const outcomes = await Promise.allSettled(
      [false, true].map((recovery) => quotas.assertMessageAllowed(MODEL, recovery)),
    );
    expect(outcomes.map(({ status }) => status === 'fulfilled')).toEqual(allowed);
  },
);

test('usage that cannot be checked stops a message, but not on the member’s own plan', async () => {
  const { quotas } = tracker(() => Promise.reject(new Error('Offline')));
  await expect(quotas.assertMessageAllowed(MODEL)).rejects.toThrow("Usage couldn't be checked");
  await quotas.assertMessageAllowed('plan');
});

test('a late, foreign or outdated snapshot changes nothing', () => {
  const { quotas } = tracker(async () => quotaSnapshot('0'));
  quotas.accept(quotaSnapshot('3', { policyRevision: 2 }));
  quotas.accept(quotaSnapshot('2', { policyRevision: 2 }));
  // The binding asks for revision 1, so accept does not stop this one; merging has to keep the
  // newer revision 2.
  quotas.accept(quotaSnapshot('4', { policyRevision: 1 }));
  quotas.accept(quotaSnapshot('4', { policyRevision: 2, userId: uuid(8) }));
  expect(quotas.snapshot?.meters[0]?.usedUsd).toBe('3');
  // Lower usage counts this time, because the snapshot belongs to another window.
  quotas.accept(quotaSnapshot('0', { policyRevision: 2, windowStart: '2026-03-02T00:00:00Z' }));
  expect(quotas.snapshot?.meters[0]?.usedUsd).toBe('0');
});

test('readers share a load and its result for 30 seconds; one that ends after a sign-out is dropped', async () => {
  const load = vi.fn(async () => quotaSnapshot('1'));
  const { quotas, time } = tracker(load);
  // The forced call joins the load that is already running.
  await Promise.all([quotas.refresh(), quotas.refresh(true)]);
  await time.advance(29_000);
  await quotas.refresh();
  expect(load).toHaveBeenCalledTimes(1);
  // At exactly 30 seconds the snapshot is no longer recent, so the next refresh loads again.
  await time.advance(1000);
  const late = quotas.refresh();
  // The binding is gone before the load ends, so its result is not accepted and the caller gets
  // undefined.
  quotas.clear();
  expect([await late, load.mock.calls.length]).toEqual([undefined, 2]);
});
