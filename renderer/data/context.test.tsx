import { expect, test } from 'vitest';
import { refusal, showPage, value } from '../testing/page.tsx';
import { useReading } from './context.tsx';

function Projects() {
  const { fault, loading } = useReading('projects.list', {});
  return loading ? 'loading' : fault;
}

test.each([
  ['is being loaded for the first time', 'unknown', 'loading'],
  ['could never be loaded', 'empty', 'offline'],
  ['moves on while it is read', 'stale', 'stale'],
])('a list of an organization that %s', async (_, cache, shown) => {
  await showPage(<Projects />, {
    'system.loadRuntime': () => value({ cache }),
    'projects.list': () => refusal('stale'),
  });
  expect(document.body.textContent).toBe(shown);
});
