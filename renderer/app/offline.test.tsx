/*
 * Checks that the notice above a stale copy is silent at first and, after ten seconds, names the
 * reason that the runtime's health gives.
 */
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { showPage, value } from '../testing/page.tsx';
import { OfflineNotice } from './offline.tsx';

afterEach(() => vi.useRealTimers());

test.each([
  ['arrives page by page', { cacheArriving: true }, 'Ostrel is getting the newest state.'],
  ['does not arrive', {}, 'The connection is slow or lost.'],
])('above a copy that stays old while newer data %s stands why', async (_, health, notice) => {
  // Only timeouts are faked; dates and other schedulers stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await showPage(<OfflineNotice />, {
    'system.loadRuntime': () => value({ cloud: 'online', cache: 'stale', ...health }),
  });
  // Staleness alone says nothing yet.
  expect(document.body.textContent).toBe('');
  await act(async () => void vi.advanceTimersByTime(10_000));
  expect(document.body.textContent).toContain(notice);
});
