/*
 * Checks that tasks of an earlier search give way when the answer to a new one is late or fails. A
 * small component prints the titles that the hook returns, and is shown again with another search.
 */
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { refusal, showPage, value } from '../../testing/page.tsx';
import { EVERYTHING, sectionQueries } from './scopes.ts';
import { useTaskSections } from './sections.ts';

afterEach(() => vi.useRealTimers());

function Found({ search }: { readonly search: string }) {
  const { states } = useTaskSections(sectionQueries('archived', { ...EVERYTHING, search }, '', true));
  return <p>{states.flatMap(({ tasks }) => tasks.map(({ title }) => title))}</p>;
}

test.each<[string, () => unknown]>([
  ['waits for its answer', () => new Promise(() => undefined)],
  ['fails', () => refusal('unknown')],
])('what was listed before does not stand below a search that %s', async (_, answer) => {
  // Only timeouts are faked, so promises still settle by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const all = value({ items: [{ id: 't1', title: 'Order bags' }], nextCursor: null });
  const { show } = await showPage(<Found search="" />, {
    'tasks.list': ({ query }: { readonly query: { readonly search: string } }) =>
      query.search === '' ? all : answer(),
  });
  const shown = () => document.querySelector('p')?.textContent;
  expect(shown()).toBe('Order bags');
  await show(<Found search="labels" />);
  // Far beyond the 300 ms for which old tasks may stay.
  await act(async () => void vi.advanceTimersByTime(10_000));
  expect(shown()).toBe('');
});
