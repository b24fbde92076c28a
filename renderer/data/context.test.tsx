import { expect, test } from 'vitest';
import { refusal, showPage, value } from '../testing/page.tsx';
import { LIBRARY } from '../views/library/items.ts';
import { WAITING } from '../views/pending/waiting.ts';
import { useTaskSections } from '../views/tasks/sections.ts';
import { useReading } from './context.tsx';
import { usePages } from './pages.ts';

/** What each way of reading makes of the same answer. */
function Lists() {
  const whole = useReading('projects.list', {});
  const paged = usePages(LIBRARY, { componentType: null });
  const { states } = useTaskSections(WAITING.slice(0, 1));
  return [whole, paged, ...states].map(({ fault, loading }) => (loading ? 'loading' : fault)).join(' ');
}

test.each([
  ['is being loaded for the first time', 'unknown', 'loading'],
  ['could never be loaded', 'empty', 'offline'],
  ['moves on while it is read', 'stale', 'stale'],
])('the lists of an organization that %s', async (_, cache, shown) => {
  await showPage(<Lists />, {
    'system.loadRuntime': () => value({ cache }),
    'projects.list': () => refusal('stale'),
    'library.list': () => refusal('stale'),
    'tasks.list': () => refusal('stale'),
  });
  expect(document.body.textContent).toBe(`${shown} ${shown} ${shown}`);
});
