/*
 * Shows one list through each of three ways of reading and checks that they report the same state.
 * Every list is refused as stale, so any other word on the page comes from the runtime's health,
 * which the second test pushes in step by step. The buttons then check where a retry goes.
 */
import { expect, test } from 'vitest';
import { after, click, refusal, showPage, value } from '../testing/page.tsx';
import { LIBRARY } from '../views/library/items.ts';
import { WAITING } from '../views/pending/waiting.ts';
import { useTaskSections } from '../views/tasks/sections.ts';
import { useReading } from './context.tsx';
import { usePages } from './pages.ts';

/** What each way of reading makes of the same answer. */
function Lists() {
  const whole = useReading('projects.list', {});
  const paged = usePages(LIBRARY, { componentType: null });
  // One section only, so that the page shows exactly three words.
  const { states, reload } = useTaskSections(WAITING.slice(0, 1));
  const shown = [whole, paged, ...states].map(({ fault, loading }) => (loading ? 'loading' : fault));
  return (
    <>
      <p>{shown.join(' ')}</p>
      {[whole.reload, paged.reload, reload].map((retry, index) => (
        <button key={index} type="button" onClick={retry}>{`Try ${index}`}</button>
      ))}
    </>
  );
}

const UNREAD = {
  'projects.list': () => refusal('stale'),
  'library.list': () => refusal('stale'),
  'tasks.list': () => refusal('stale'),
};
const shown = () => document.querySelector('p')?.textContent;

test('the lists of an organization whose copy moves on while it is read tell so', async () => {
  await showPage(<Lists />, { ...UNREAD, 'system.loadRuntime': () => value({ cache: 'stale' }) });
  expect(shown()).toBe('stale stale stale');
});

test('lists that wait for the first copy name the present reason until records come', async () => {
  // Filled when the page subscribes to the runtime, so it does nothing until showPage has rendered
  // the provider.
  let tell: (health: never) => void = () => undefined;
  let refreshes = 0;
  const refresh = () => {
    refreshes += 1;
    return refusal('stale');
  };
  await showPage(
    <Lists />,
    { ...UNREAD, 'system.refreshProductData': refresh },
    {
      onRuntimeChanged(listener) {
        tell = listener;
        return () => undefined;
      },
    },
  );
  // The order matters, because each reason is worked out from the one before: 'unknown' reads as
  // loading at first, but stays offline after 'empty'. A proxy that no longer refuses brings it
  // back to loading.
  const moments = [
    [{ cache: 'unknown' }, 'loading'],
    [{ cache: 'empty' }, 'offline'],
    // The next try has brought nothing yet.
    [{ cache: 'unknown' }, 'offline'],
    [{ cache: 'unknown', proxyRefuses: true }, 'proxy_refuses'],
    [{ cache: 'empty', proxyRefuses: true }, 'proxy_refuses'],
    [{ cache: 'unknown' }, 'loading'],
    [{ cache: 'empty', cacheObstacle: 'storage_full' }, 'storage_full'],
    [{ cache: 'unknown', cacheArriving: true, proxyRefuses: true }, 'loading'],
    [{ cache: 'empty' }, 'offline'],
    [{ cache: 'unknown', cacheUpdatedAt: null }, 'loading'],
  ] as const;
  for (const [health, reason] of moments) {
    await after(() =>
      tell({ cloud: 'online', cacheUpdatedAt: '2026-01-01T00:00:00.000Z', ...health } as never),
    );
    expect(shown()).toBe(`${reason} ${reason} ${reason}`);
  }
  await after(() => tell({ cloud: 'online', cache: 'empty' } as never));
  // With the copy missing for a reason other than loading, a retry asks the cloud instead of the
  // list. Clicks go one at a time, since refreshes that overlap would be merged and counted once.
  for (const index of [0, 1, 2]) await click(`Try ${index}`);
  expect(refreshes).toBe(3);
});
