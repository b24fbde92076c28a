/*
 * Drives CloudLink against fake methods: every command fails as offline, a refresh gives the reply
 * chosen by the test, and time moves only when a test changes the clock. The tests then read the
 * unreachable cell and count the refreshes.
 */
import { expect, test, vi } from 'vitest';
import type { ProductMethods } from '../../bridge/desktop-api.ts';
import { ipcSuccess } from '../../main/contracts/ipc/envelope.ts';
import { CloudLink } from './cloud-link.ts';

const OK = ipcSuccess({ ok: true, value: null });
const failure = (issue: string) => ipcSuccess({ ok: false, issue, message: '', retryable: true });

function link(refreshReply: unknown) {
  const clock = { now: 0 };
  const refresh = vi.fn(() => Promise.resolve(refreshReply));
  const methods = {
    'system.refreshProductData': refresh,
    'tasks.execute': () => Promise.resolve(failure('offline')),
  } as unknown as ProductMethods;
  return { clock, refresh, cloud: new CloudLink(methods, () => clock.now) };
}

test.each([
  ['an outage stays', failure('stale'), [true]],
  ['a single lost reply passes', OK, [true, false]],
])('after a command failed as offline, %s', async (_name, refreshReply, expected) => {
  const { cloud } = link(refreshReply);
  const shown: boolean[] = [];
  cloud.unreachable.subscribe(() => shown.push(cloud.unreachable.get()));
  // The second argument marks the call as a command; without it CloudLink would pass the reply
  // through unobserved.
  await cloud.methods['tasks.execute']({} as never, 'id');
  // CloudLink handles the outcome apart from the reply that the caller awaits. A timer runs only
  // after the pending promise steps, including those of the refresh that follows.
  await new Promise((resolve) => setTimeout(resolve));
  expect(shown).toEqual(expected);
});

test('a command that the member no longer waits for begins no refresh, which would wait again', async () => {
  const { cloud, refresh } = link(OK);
  const command = cloud.methods['tasks.execute']({} as never, 'id');
  // Must come before the reply: the count taken at the call is 0 and now becomes 1, so the failure
  // still sets unreachable but starts no refresh.
  cloud.stopWaiting();
  await command;
  await new Promise((resolve) => setTimeout(resolve));
  expect([cloud.unreachable.get(), refresh.mock.calls.length]).toEqual([true, 0]);
});

test('a lost network is checked at once, and not while the runtime waits for it anyway', async () => {
  const { cloud, refresh } = link(failure('stale'));
  await cloud.networkChanged();
  expect(refresh).toHaveBeenCalledTimes(1);
  cloud.follow({ cloud: 'offline' });
  await cloud.networkChanged();
  expect(refresh).toHaveBeenCalledTimes(1);
});

test('a network that returns while its loss is being checked is checked, too', async () => {
  const { cloud, refresh } = link(OK);
  refresh.mockResolvedValueOnce(failure('stale'));
  // This refresh takes the one stale reply. networkChanged waits for it and then asks again, which
  // gets OK, hence two calls and a reachable cloud.
  void cloud.refresh();
  await cloud.networkChanged();
  expect([cloud.unreachable.get(), refresh.mock.calls.length]).toEqual([false, 2]);
});

test('moving through the views refreshes now and then, asking for it always', async () => {
  const { cloud, clock, refresh } = link(OK);
  cloud.refreshThrottled();
  // Joins the refresh that is still running, so both calls count as one. The next throttled call
  // comes 0 ms after it ended, short of the 10,000 needed.
  await cloud.refresh();
  cloud.refreshThrottled();
  expect(refresh).toHaveBeenCalledTimes(1);
  await cloud.refresh();
  clock.now += 60_000;
  cloud.refreshThrottled();
  expect(refresh).toHaveBeenCalledTimes(3);
});
