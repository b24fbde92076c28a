/*
 * Checks how a Loadable reaches the page through useLoadable: the placeholder while its promise is
 * pending, the content afterwards, and a retry after a failure. Each view is mounted inside a
 * Boundary, since useLoadable throws a failed load while rendering.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Boundary } from '../app/boundary.tsx';
import { Loadable, useLoadable } from './loadable.tsx';

// React warns about act in an environment that does not set this flag.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function showInPage(loadable: Loadable) {
  const View = () => useLoadable(loadable, {}) ?? 'loading';
  const page = document.createElement('div');
  const root = createRoot(page);
  onTestFinished(() => act(async () => root.unmount()));
  act(() =>
    root.render(
      <Boundary>
        <View />
      </Boundary>,
    ),
  );
  return page;
}

const CONTENT = { default: () => 'content' };

test('what is loaded already shows in the first render, and the rest as soon as it is there', async () => {
  const { promise, resolve } = Promise.withResolvers<typeof CONTENT>();
  const loadable = new Loadable(() => promise);
  const page = showInPage(loadable);
  expect(page.textContent).toBe('loading');
  await act(async () => resolve(CONTENT));
  expect(page.textContent).toBe('content');
  // A second mount of the same Loadable finds its component set, so no placeholder comes first.
  expect(showInPage(loadable).textContent).toBe('content');
});

test('a failed load is told, and the next try loads again', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
  // Only the first call rejects. The failure clears the kept promise, so the next load calls this
  // again and gets the content.
  const read = vi.fn(async () => CONTENT).mockRejectedValueOnce(new Error('The file is gone.'));
  const page = showInPage(new Loadable(read));
  // Lets the rejection arrive and the boundary render before the button is looked up.
  await act(async () => undefined);
  const retry = page.querySelector('button');
  expect(retry).not.toBeNull();
  await act(async () => retry?.click());
  expect(page.textContent).toBe('content');
});
